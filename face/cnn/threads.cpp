#include "face/cnn/threads.h"

#include <algorithm>
#include <atomic>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

namespace
{
std::atomic<int> g_threads{1}; // written by SetThreadCount
}

void SetThreadCount(int count)
{
    g_threads = std::max(1, count);
}

int ThreadCount()
{
    return g_threads;
}

void ForPieces(int count, const std::function<void(int begin, int end)> &work)
{
    const int threads = std::min(ThreadCount(), count);
    if (threads <= 1) {
        work(0, count);
        return;
    }
    const auto border = [=](int piece) {
        return static_cast<int>(int64_t(count) * piece / threads);
    };
    tbb::task_arena(threads).execute(
        [&] { tbb::parallel_for(0, threads, [&](int i) { work(border(i), border(i + 1)); }); });
}
