#include "didu/transport/pal.h"
#include "didu/transport/udev_objects.h"

namespace
{

std::string TextOf(const char *text)
{
    return text ? text : "";
}

std::string Padded(const char *text, size_t length)
{
    std::string padded = TextOf(text);
    padded.resize(length, ' ');
    return padded;
}

// As the kernel read it when the device came.
std::string InquiryOf(udev_device *node)
{
    udev_device *scsi = udev_device_get_parent_with_subsystem_devtype(node, "scsi", "scsi_device");
    const char *vendor = scsi ? udev_device_get_sysattr_value(scsi, "vendor") : nullptr;
    return vendor ? Padded(vendor, 8) + Padded(udev_device_get_sysattr_value(scsi, "model"), 16)
                  : "";
}

} // namespace

bool ListUsbScsiDevices(std::vector<UsbScsiDevice> &devices)
{
    devices.clear();
    using namespace udev_objects;
    const Context udev(udev_new());
    const Listing listing(udev ? udev_enumerate_new(udev.get()) : nullptr);
    if (!listing || udev_enumerate_add_match_subsystem(listing.get(), "scsi_generic") < 0 ||
        udev_enumerate_scan_devices(listing.get()) < 0)
        return false;
    udev_list_entry *entry;
    udev_list_entry_foreach(entry, udev_enumerate_get_list_entry(listing.get()))
    {
        const Device device(
            udev_device_new_from_syspath(udev.get(), udev_list_entry_get_name(entry)));
        const char *node = device ? udev_device_get_devnode(device.get()) : nullptr;
        udev_device *usb =
            node ? udev_device_get_parent_with_subsystem_devtype(device.get(), "usb", "usb_device")
                 : nullptr; // belongs to the device
        if (usb)
            devices.push_back({node, TextOf(udev_device_get_sysattr_value(usb, "serial")),
                               TextOf(udev_device_get_sysname(usb)), InquiryOf(device.get())});
    }
    return true;
}
