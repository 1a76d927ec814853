#pragma once

#include <atomic>
#include <thread>
#include <vector>

namespace testkit
{

// Calls the function with every number below the count, on all processors.
template <typename Function>
void InThreads(unsigned count, const Function &function)
{
    std::atomic<unsigned> next{0};
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < std::thread::hardware_concurrency(); i++)
        threads.emplace_back([&] {
            for (unsigned at = next++; at < count; at = next++)
                function(at);
        });
    for (std::thread &thread : threads)
        thread.join();
}

} // namespace testkit
