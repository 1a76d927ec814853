#include "face/framework/common/yv_thread.h"
#include "face/framework/common/yv_timer.h"

#include <boost/date_time/posix_time/posix_time.hpp>
#include <boost/make_shared.hpp>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;

namespace
{

class Loop : public CYvThread
{
public:
    void Run() override
    {
        while (IsRunning())
            std::this_thread::sleep_for(1ms);
    }
};

PTime Now()
{
    return boost::posix_time::microsec_clock::universal_time();
}

// Counts its calls and does something at each.
class Bell : public CYvTimerHandle
{
public:
    explicit Bell(std::function<void(int)> action = {}) : m_action(std::move(action)) {}
    void OnTime(void *pArg) override
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        argument = pArg;
        ++m_calls;
        m_rung.notify_all();
        if (m_action)
            m_action(m_calls);
    }
    bool WaitFor(int calls)
    {
        std::unique_lock<std::mutex> lock(m_mutex);
        return m_rung.wait_for(lock, 10s, [&] { return m_calls >= calls; });
    }
    int Calls()
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_calls;
    }
    void *argument = nullptr;

private:
    std::mutex m_mutex;
    std::condition_variable m_rung;
    int m_calls = 0;
    std::function<void(int)> m_action;
};

double CpuSeconds()
{
    return double(clock()) / CLOCKS_PER_SEC;
}

int ThreadCount()
{
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;)
        if (word == "Threads:") {
            int count;
            status >> count;
            return count;
        }
    return -1;
}

bool Eventually(const std::function<bool()> &isTrue)
{
    for (int i = 0; i < 1000 && !isTrue(); ++i)
        std::this_thread::sleep_for(10ms);
    return isTrue();
}

} // namespace

TEST(YvThread, RunsAgainAndAgain)
{
    const auto loop = boost::make_shared<Loop>();
    loop->Stop();
    loop->WaitThreadStopped(); // never started: returns at once
    for (int i = 0; i < 3; ++i) {
        loop->Start();
        EXPECT_TRUE(loop->IsRunning());
        loop->Stop();
        loop->WaitThreadStopped();
        EXPECT_TRUE(loop->IsExited());
        loop->WaitThreadDone();
    }
    EXPECT_THROW(Loop().Start(), boost::bad_weak_ptr);
}

TEST(YvThread, RunsOnSomebodyElsesThread)
{
    Loop loop;
    for (int i = 0; i < 2; ++i) {
        std::thread thread([&] { loop.ThreadEntity(); });
        EXPECT_TRUE(Eventually([&] { return loop.IsRunning(); }));
        loop.Stop();
        thread.join();
        EXPECT_TRUE(loop.IsExited());
    }
}

TEST(YvThreadGroup, StopsItsThreadsTogether)
{
    YvThreadPtr threads[] = {boost::make_shared<Loop>(), boost::make_shared<Loop>()};
    {
        CYvThreadGroup group("pair");
        for (const YvThreadPtr &thread : threads)
            group.AddThread(thread);
        YvThreadPtr found;
        group.GetThread(-1, found);
        group.GetThread(2, found);
        EXPECT_FALSE(found);
        group.GetThread(1, found);
        EXPECT_EQ(threads[1], found);
        group.Stop();
        group.Start();
        EXPECT_TRUE(threads[1]->IsRunning());
    }
    for (const YvThreadPtr &thread : threads)
        thread->WaitThreadDone();
}

TEST(YvTimerThread, EndsHoweverQuicklyItIsStopped)
{
    const int threads = ThreadCount();
    std::vector<boost::weak_ptr<CYvTimerThread>> all;
    for (int i = 0; i < 10000; ++i) {
        const auto thread = boost::make_shared<CYvTimerThread>();
        all.push_back(thread);
        thread->registerTimer(boost::make_shared<Bell>(), TIMER_LOOP, nullptr, 3600000, Now());
        thread->Start();
        thread->Stop();
        if (i % 100 == 0) {
            thread->WaitThreadDone();
            thread->Start(); // stopped once, it ends at once
        }
    }
    EXPECT_TRUE(Eventually([&] { return ThreadCount() == threads; }));
    for (const auto &thread : all)
        EXPECT_TRUE(thread.expired());
    const double before = CpuSeconds();
    std::this_thread::sleep_for(200ms);
    EXPECT_LT(CpuSeconds() - before, 0.1);
}

class Timers : public testing::Test
{
protected:
    Timers() { thread->Start(); }
    ~Timers() override
    {
        thread->Stop();
        thread->WaitThreadDone();
    }
    const boost::shared_ptr<CYvTimerThread> thread = boost::make_shared<CYvTimerThread>();
};

TEST_F(Timers, CallOnceOrUntilCancelled)
{
    const auto once = boost::make_shared<Bell>(), loop = boost::make_shared<Bell>();
    const auto start = std::chrono::steady_clock::now();
    int argument;
    long onceId = thread->registerTimer(once, TIMER_ONCE, &argument, 100, Now());
    long loopId = thread->registerTimer(loop, TIMER_LOOP, nullptr, 20, Now());
    EXPECT_EQ(1, onceId);
    EXPECT_EQ(2, loopId);
    ASSERT_TRUE(once->WaitFor(1));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 99ms);
    EXPECT_EQ(&argument, once->argument);
    ASSERT_TRUE(loop->WaitFor(3));
    EXPECT_TRUE(Eventually([&] { return once.use_count() == 1; })); // it was let go

    thread->cancelTimer(loopId);
    EXPECT_EQ(-1, loopId);
    const int calls = loop->Calls();
    long unknown = 77;
    thread->cancelTimer(unknown);
    EXPECT_EQ(77, unknown);
    std::this_thread::sleep_for(60ms);
    EXPECT_LE(loop->Calls(), calls + 1); // one may have been under way
    EXPECT_EQ(1, once->Calls());
}

TEST_F(Timers, SurviveTheirCallbacks)
{
    const auto quitter = boost::make_shared<Bell>([&](int) {
        long id = 1;
        thread->cancelTimer(id);
    });
    const auto thrower =
        boost::make_shared<Bell>([](int) { throw std::runtime_error("callback"); });
    ASSERT_EQ(1, thread->registerTimer(quitter, TIMER_LOOP, nullptr, 30, Now()));
    thread->registerTimer(thrower, TIMER_LOOP, nullptr, 10, Now());
    ASSERT_TRUE(quitter->WaitFor(1));
    ASSERT_TRUE(thrower->WaitFor(5));
    EXPECT_EQ(1, quitter->Calls());
}

TEST(YvTimerMgr, IsDrivenByItsOwner)
{
    const auto manager = boost::make_shared<CYvTimerMgr>(false);
    const auto bell = boost::make_shared<Bell>();
    for (int i = 1; i <= 2; ++i) {
        manager->registerTimer(bell, TIMER_ONCE, nullptr, 10,
                               Now() - boost::posix_time::seconds(1)); // overdue
        EXPECT_EQ(i - 1, bell->Calls());
        EXPECT_TRUE(Eventually([&] {
            manager->driverTimer();
            return bell->Calls() == i;
        }));
    }
}
