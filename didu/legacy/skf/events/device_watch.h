#pragma once

#include "didu/shared/skf_records.h"

#include <chrono>
#include <condition_variable>
#include <libusb.h>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

struct DeviceEvent
{
    ULONG code = 0; // SKF_DEVICE_ARRIVED, SKF_DEVICE_REMOVED, or 0 after a cancel
    std::string id;
};

// Sees keys come and go while it lives. What is there is always found by listing the keys: USB only
// tells when it's time to look. Belongs to one thread.
class DeviceWatch
{
public:
    DeviceWatch();
    ~DeviceWatch();
    DeviceWatch(const DeviceWatch &) = delete;
    DeviceWatch &operator=(const DeviceWatch &) = delete;

    // Returns when it's time to look, or sooner.
    void Wait();
    // Keys that went, then those that came since the last look.
    std::vector<DeviceEvent> Look();

    // Ends a Wait, or the next one. Any thread may call.
    void Interrupt();

private:
    using Clock = std::chrono::steady_clock;

    static int LIBUSB_CALL Notice(libusb_context *, libusb_device *device,
                                  libusb_hotplug_event event, void *watch);
    bool Register(libusb_hotplug_event event);

    libusb_context *m_usb = nullptr;
    bool m_isToldByUsb = false; // else the keys are listed now and then
    std::mutex m_mutex;
    std::condition_variable m_hasNews;
    bool m_isInterrupted = false;                      // guarded by the mutex
    std::optional<std::vector<std::string>> m_present; // none before a first good look
    // A key shows up, or is missed, only a while after USB has told of it.
    int m_expected = 0;
    Clock::time_point m_patience;
};
