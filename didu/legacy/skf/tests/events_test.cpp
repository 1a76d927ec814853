#include "didu/legacy/skf/tests/older_skf_test.h"

#include <atomic>
#include <dlfcn.h>
#include <future>
#include <libusb.h>
#include <thread>

using namespace std::chrono_literals;

namespace
{

std::atomic<bool> g_canRegister{true};
std::atomic<int> g_refused{0};
std::atomic<int> g_waits{0};

template <typename Function>
Function *SystemsOwn(Function *, const char *name)
{
    return reinterpret_cast<Function *>(dlsym(RTLD_NEXT, name));
}

} // namespace

// These stand before the system's functions of their names.
extern "C" int LIBUSB_CALL libusb_handle_events_timeout_completed(libusb_context *context,
                                                                  timeval *patience, int *completed)
{
    static const auto real = SystemsOwn(&libusb_handle_events_timeout_completed, __func__);
    ++g_waits;
    return real(context, patience, completed);
}

extern "C" int LIBUSB_CALL libusb_hotplug_register_callback(
    libusb_context *context, int events, int flags, int vendor, int product, int deviceClass,
    libusb_hotplug_callback_fn callback, void *data, libusb_hotplug_callback_handle *handle)
{
    static const auto real = SystemsOwn(&libusb_hotplug_register_callback, __func__);
    if (g_canRegister)
        return real(context, events, flags, vendor, product, deviceClass, callback, data, handle);
    ++g_refused;
    return LIBUSB_ERROR_NOT_SUPPORTED;
}

namespace
{

class EventsTest : public OlderSkfTest
{
protected:
    // "1 770", or "0 " after a cancel.
    static std::string Next()
    {
        char name[128] = "?";
        ULONG length = sizeof name, event = 9;
        EXPECT_EQ(SKF_WaitForDevEvent(name, &length, &event), SAR_OK);
        EXPECT_EQ(length, strlen(name));
        return std::to_string(event) + " " + name;
    }
    // Where USB tells nothing, nobody knows when a thread begins to wait.
    static void UntilThereAreWaits(int count)
    {
        if (!g_canRegister)
            std::this_thread::sleep_for(1s);
        while (g_canRegister && g_waits < count)
            std::this_thread::sleep_for(1ms);
    }
    static std::string WhileWaiting(const std::function<void()> &act)
    {
        const int before = g_waits;
        std::future<std::string> next = std::async(std::launch::async, Next);
        UntilThereAreWaits(before + 1);
        act();
        if (next.wait_for(10s) == std::future_status::timeout) {
            SKF_CancelWaitForDevEvent();
            return "nothing";
        }
        return next.get();
    }
};

TEST_F(EventsTest, TellsWhichKeyCameAndWent)
{
    SimulatedKey *second = nullptr;
    EXPECT_EQ(WhileWaiting([&] { second = &keys.PlugIn(Older()); }), "1 770");
    EXPECT_EQ(WhileWaiting([&] { keys.Unplug(key); }), "2 769");
    EXPECT_EQ(WhileWaiting([&] { keys.Unplug(*second); }), "2 770");
    EXPECT_EQ(WhileWaiting([&] { keys.Replug(key); }), "1 769");
}

TEST_F(EventsTest, LooksForItselfWhereUsbTellsNothing)
{
    g_canRegister = false;
    EXPECT_EQ(WhileWaiting([&] { keys.PlugIn(Older()); }), "1 770");
    EXPECT_EQ(WhileWaiting([&] { keys.Unplug(key); }), "2 769");
    EXPECT_EQ(WhileWaiting([] { SKF_CancelWaitForDevEvent(); }), "0 ");
    g_canRegister = true;
    EXPECT_GE(g_refused, 3);
}

TEST_F(EventsTest, TellsAllThatHappenedAtOnce)
{
    std::string first, second;
    const int before = g_waits;
    std::thread listener([&] {
        first = Next();
        second = Next();
    });
    UntilThereAreWaits(before + 1);
    // While the library is busy, nobody can look what happens.
    key.ResetCounts();
    key.Plan({KeyFault::Delay, 0x8400, 1500});
    std::thread busy([&] {
        BYTE random[8];
        EXPECT_EQ(SKF_GenRandom(device, random, sizeof random), SAR_OK);
    });
    while (key.Count(0x8400) == 0)
        std::this_thread::sleep_for(1ms);
    keys.PlugIn(Older());
    keys.PlugIn(Older());
    busy.join();
    listener.join();
    EXPECT_EQ(first, "1 770");
    EXPECT_EQ(second, "1 771");
}

TEST_F(EventsTest, CancelEndsAWaitAtAnyMoment)
{
    for (const auto delay : {0ms, 1ms, 5ms, 50ms, 200ms}) {
        std::future<std::string> next = std::async(std::launch::async, Next);
        std::this_thread::sleep_for(delay);
        // A cancel that comes before the wait has begun is none.
        while (next.wait_for(20ms) == std::future_status::timeout)
            SKF_CancelWaitForDevEvent();
        EXPECT_EQ(next.get(), "0 ");
    }
    keys.Unplug(key); // nobody waits
    EXPECT_EQ(WhileWaiting([&] { keys.Replug(key); }), "1 769");
}

TEST_F(EventsTest, SmallRoomLosesNoEvent)
{
    std::string told;
    const int before = g_waits;
    std::thread listener([&] {
        char name[3];
        ULONG length = sizeof name, event = 0;
        EXPECT_EQ(SKF_WaitForDevEvent(name, &length, &event), SAR_BUFFER_TOO_SMALL);
        EXPECT_EQ(length, 3u);
        told = Next();
    });
    UntilThereAreWaits(before + 1);
    keys.Unplug(key);
    listener.join();
    EXPECT_EQ(told, "2 769");
}

} // namespace
