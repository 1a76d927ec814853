#include "didu/legacy/skf/events/device_watch.h"

#include "didu/legacy/skf/card/card_codes.h"
#include "didu/legacy/skf/core/devices.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace
{

constexpr std::chrono::milliseconds kBetweenLooks = 50ms; // while a key is expected
constexpr std::chrono::milliseconds kUntilArrival = 8s, kUntilRemoval = 200ms;
constexpr std::chrono::milliseconds kWithoutUsb = 1s, kWithUsb = 1h;

constexpr uint16_t kVendor = 0x3A59, kFirstProduct = 0x4458, kLastProduct = 0x445A;

bool IsKey(libusb_device *device)
{
    libusb_device_descriptor descriptor;
    return libusb_get_device_descriptor(device, &descriptor) == 0 &&
           descriptor.idVendor == kVendor && descriptor.idProduct >= kFirstProduct &&
           descriptor.idProduct <= kLastProduct;
}

// What `some` has and `others` lack.
std::vector<std::string> Missing(const std::vector<std::string> &some,
                                 const std::vector<std::string> &others)
{
    std::vector<std::string> missing;
    std::copy_if(some.begin(), some.end(), std::back_inserter(missing), [&](const auto &id) {
        return std::find(others.begin(), others.end(), id) == others.end();
    });
    return missing;
}

} // namespace

// Listens first and looks afterwards: nothing falls in between.
DeviceWatch::DeviceWatch()
{
    if (libusb_init(&m_usb) != 0)
        m_usb = nullptr;
    m_isToldByUsb = m_usb && Register(LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED) &&
                    Register(LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT);
    CardResultOf([&] { m_present = IN_EnumDev(); });
}

DeviceWatch::~DeviceWatch()
{
    if (m_usb)
        libusb_exit(m_usb);
}

bool DeviceWatch::Register(libusb_hotplug_event event)
{
    return libusb_hotplug_register_callback(m_usb, event, 0, LIBUSB_HOTPLUG_MATCH_ANY,
                                            LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY,
                                            Notice, this, nullptr) == LIBUSB_SUCCESS;
}

int LIBUSB_CALL DeviceWatch::Notice(libusb_context *, libusb_device *device,
                                    libusb_hotplug_event event, void *watch)
{
    if (g_librarySet.knowsKeysByVendor && !IsKey(device))
        return 0;
    auto &self = *static_cast<DeviceWatch *>(watch);
    const bool isArrival = event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED;
    ++self.m_expected;
    self.m_patience =
        std::max(self.m_patience, Clock::now() + (isArrival ? kUntilArrival : kUntilRemoval));
    return 0; // stays registered
}

void DeviceWatch::Interrupt()
{
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_isInterrupted = true;
    }
    m_hasNews.notify_all();
    if (m_usb)
        libusb_interrupt_event_handler(m_usb);
}

void DeviceWatch::Wait()
{
    if (!m_isToldByUsb) {
        std::unique_lock<std::mutex> lock(m_mutex);
        m_hasNews.wait_for(lock, kWithoutUsb, [&] { return m_isInterrupted; });
        return;
    }
    const std::chrono::microseconds longest =
        m_expected > 0 || !m_present ? std::chrono::microseconds(kBetweenLooks) : kWithUsb;
    timeval patience{static_cast<time_t>(longest.count() / 1000000),
                     static_cast<suseconds_t>(longest.count() % 1000000)};
    libusb_handle_events_timeout_completed(m_usb, &patience, nullptr);
}

std::vector<DeviceEvent> DeviceWatch::Look()
{
    if (m_present && m_isToldByUsb && m_expected == 0)
        return {};
    std::vector<std::string> present;
    if (CardResultOf([&] { present = IN_EnumDev(); }) != kCardDone)
        return {};
    const std::vector<std::string> before = m_present.value_or(present);
    std::vector<DeviceEvent> events;
    for (const std::string &id : Missing(before, present))
        events.push_back({SKF_DEVICE_REMOVED, id});
    for (const std::string &id : Missing(present, before))
        events.push_back({SKF_DEVICE_ARRIVED, id});
    m_present = std::move(present);
    m_expected =
        Clock::now() > m_patience ? 0 : std::max(0, m_expected - static_cast<int>(events.size()));
    return events;
}
