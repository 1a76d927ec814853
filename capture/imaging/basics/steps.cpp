#include "capture/imaging/basics/steps.h"

#include <utility>

namespace
{

thread_local StepWatcher watcher; // written by WatchSteps alone

} // namespace

void WatchSteps(StepWatcher newWatcher)
{
    watcher = std::move(newWatcher);
}

void ShowStep(const char *step, const cv::Mat &picture)
{
    if (watcher)
        watcher(step, picture);
}
