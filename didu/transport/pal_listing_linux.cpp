#include "didu/transport/pal.h"
#include "didu/transport/udev_objects.h"

namespace
{

std::string TextOf(const char *text)
{
    return text ? text : "";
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
                               TextOf(udev_device_get_sysname(usb))});
    }
    return true;
}
