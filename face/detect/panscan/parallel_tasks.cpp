#include "face/detect/panscan/parallel_tasks.h"

#include "face/detect/panscan/my_resize.h"

void scaleParallelBodyMultiView::operator()(const tbb::blocked_range<int> &range) const
{
    for (int i = range.begin(); i != range.end(); i++) {
        scaleParallelTaskMultiview &task = m_tasks[m_order[i]];
        myResize(task.source, task.plane.data, task.width, task.height, task.stride);
        if (!task.mirrored.empty())
            myFlip({task.plane.data, task.width, task.height, task.stride}, task.mirrored.data);
    }
}

void detectParallelBodyMultiview::operator()(const tbb::blocked_range<int> &range) const
{
    for (int i = range.begin(); i != range.end(); i++) {
        const detectParallelTaskMultiview &task = m_tasks[m_order[i]];
        const auto search = [&task](const uint8_t *pixels, const View &view, bool mirrored) {
            MBLBPDetectSingleScale(
                {pixels, task.width, task.height, task.stride}, view.cascade, task.scanStep,
                {task.scale, mirrored ? -view.angle : view.angle, mirrored}, task.hits);
        };
        for (const View &view : *task.views) {
            search(task.plane, view, false);
            if (view.alsoMirrored)
                search(task.mirrored, view, true);
        }
    }
}
