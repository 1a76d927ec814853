#include "didu/transport/keylink.h"

#include <gtest/gtest.h>
#include <set>

namespace
{

msc_handle *const kTransport =
    reinterpret_cast<msc_handle *>(4711); // no address: never looked into
int g_destroyed = 0;

void CountDestroyed(void *)
{
    ++g_destroyed;
}

} // namespace

TEST(HandlePool, RefusesAHandleWhosePlaceIsTakenAgain)
{
    std::set<void *> seen;
    for (int i = 0; i < 1000; ++i) {
        void *handle = handle_create(HANDLE_CONTAINER, kTransport, 7);
        EXPECT_TRUE(seen.insert(handle).second);
        EXPECT_EQ(handle_validate(handle, HANDLE_CONTAINER), handle);
        EXPECT_EQ(handle_validate(handle, HANDLE_APPLICATION), nullptr);
        handle_destroy(handle);
    }
    void *next = handle_create(HANDLE_CONTAINER, kTransport, 7);
    for (void *old : seen) {
        EXPECT_EQ(handle_validate(old, HANDLE_ANY), nullptr);
        handle_destroy(old);
    }
    EXPECT_EQ(handle_validate(next, HANDLE_ANY), next);
    handle_destroy(next);
}

TEST(HandlePool, HoldsSixtyFourAndDestroysThemWithTheirConnection)
{
    g_destroyed = 0;
    void *other = handle_create(HANDLE_DEVICE, nullptr, 0);
    int count = 0;
    while (void *handle = handle_create(HANDLE_HASH, kTransport, 0)) {
        handle_set_private_data(handle, &count, CountDestroyed);
        ++count;
    }
    EXPECT_EQ(count, 63);
    EXPECT_EQ(handle_count_by_transport(kTransport), 63);
    handle_destroy_by_transport(kTransport);
    EXPECT_EQ(g_destroyed, 63);
    EXPECT_EQ(handle_get_type(other), HANDLE_DEVICE);
    handle_destroy(other);
}
