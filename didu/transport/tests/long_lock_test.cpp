#include "didu/testkit/simulated_keys.h"
#include "didu/transport/keylink.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace
{

class LongLockOfAKey : public testing::Test
{
protected:
    void TearDown() override { msc_close(transport); }

    SimulatedKeys keys;
    msc_handle *transport = msc_open(keys.PlugIn().Node().c_str());
};

} // namespace

// A release ends the renewal of the lease, and the lock that is taken beside it needs one.
TEST_F(LongLockOfAKey, IsReleasedWhileAnotherThreadTakesIt)
{
    for (int i = 0; i < 200; ++i) {
        ASSERT_EQ(arb_lock_acquire(transport, 0), 0u);
        std::thread taker([this] { EXPECT_EQ(arb_lock_acquire(transport, 10000), 0u); });
        arb_lock_release(transport);
        taker.join();
        arb_lock_release(transport);
    }
}

TEST_F(LongLockOfAKey, HoldsUpNoForkedProcess)
{
    ASSERT_EQ(arb_lock_acquire(transport, 0), 0u);
    std::this_thread::sleep_for(std::chrono::milliseconds(50)); // until it is being renewed
    const pid_t child = fork();
    if (child == 0) {
        alarm(5);
        msc_close(transport);
        _exit(0);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}
