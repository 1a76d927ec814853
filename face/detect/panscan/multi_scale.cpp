#include "face/detect/panscan/multi_scale.h"

#include "face/detect/panscan/parallel_tasks.h"

#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <functional>
#include <new>
#include <numeric>
#include <random>
#include <thread>

namespace
{

struct Scale
{
    int value; // from the shrunken plane back to the picture, in 1/1024
    int width, height;
};

// The edges of the faces that are looked for.
struct Sizes
{
    int64_t smallest, largest;
};

Sizes SearchedSizes(const GrayPlane &picture, int window, const SearchSettings &settings)
{
    return {std::max(window, settings.minSize),
            settings.maxSize > 0 ? settings.maxSize : std::min(picture.width, picture.height)};
}

std::vector<Scale> Schedule(const GrayPlane &picture, int window, const SearchSettings &settings)
{
    const auto [smallest, largest] = SearchedSizes(picture, window, settings);
    const int64_t last = largest * 1024 / window;
    std::vector<Scale> scales;
    for (int64_t s = (smallest * 1024 + window / 2) / window; s <= last;
         s = (settings.scaleStep * s + 512) >> 10) {
        const auto shrunken = [s](int size) { return int((size * 1024ll + s / 2) / s); };
        const Scale scale = {int(s), shrunken(picture.width), shrunken(picture.height)};
        if (scale.width <= window || scale.height <= window)
            break; // from here on no window fits
        scales.push_back(scale);
    }
    return scales;
}

scaleParallelTask ScaleTask(const GrayPlane &picture, const Scale &scale,
                            const std::vector<View> &views)
{
    const int stride = (scale.width + 3) / 4 * 4;
    scaleParallelTask task = {
        picture, cv::Mat(scale.height, stride, CV_8U), {}, scale.width, scale.height, stride};
    if (std::any_of(views.begin(), views.end(), [](const View &view) { return view.alsoMirrored; }))
        task.mirrored.create(scale.height, stride, CV_8U);
    return task;
}

detectParallelTask DetectTask(const scaleParallelTask &scaled, const Scale &scale,
                              const std::vector<View> &views, FaceRects &hits)
{
    const int step = scale.value < 2049 ? 2 : 1;
    return {scaled.plane.data,      scaled.mirrored.data, scaled.width,
            scaled.height,          scaled.stride,        &views,
            createSize(step, step), scale.value,          &hits};
}

using Body = std::function<void(const tbb::blocked_range<int> &range)>;

// Tasks start in their order, whatever part of the range a thread got.
void RunAtOnce(int begin, int end, const Body &body)
{
    std::atomic<int> next = begin;
    tbb::parallel_for(
        tbb::blocked_range<int>(begin, end),
        [&](const tbb::blocked_range<int> &) {
            const int i = next++;
            body(tbb::blocked_range<int>(i, i + 1));
        },
        tbb::simple_partitioner());
}

void RunInBursts(int count, const Bursts &bursts, const Body &body)
{
    int next = 0;
    if (bursts.parts > 0) {
        const int threads = tbb::this_task_arena::max_concurrency();
        const int burst = std::min(count, std::max({threads / 2, count / bursts.parts, 2}));
        for (int done = 0; done < bursts.parts && burst > 0 && next + burst <= count; done++) {
            RunAtOnce(next, next + burst, body);
            std::this_thread::sleep_for(std::chrono::milliseconds(bursts.pause));
            next += burst;
        }
    }
    RunAtOnce(next, count, body);
}

// The largest planes come first, so that no thread is left alone with one at the end. In bursts
// they are mixed, else the first burst would have all the large ones.
std::vector<int> OrderOfScales(size_t count, const Bursts &bursts)
{
    std::vector<int> order(count);
    std::iota(order.begin(), order.end(), 0);
    if (bursts.parts > 0)
        std::shuffle(order.begin(), order.end(), std::minstd_rand());
    return order;
}

void SearchOneByOne(const GrayPlane &picture, const std::vector<View> &views,
                    const std::vector<Scale> &scales, FaceRects &hits)
{
    const std::vector<int> order = {0};
    const tbb::blocked_range<int> only(0, 1);
    for (const Scale &scale : scales) {
        std::vector<scaleParallelTask> scaled = {ScaleTask(picture, scale, views)};
        scaleParallelBody(scaled, order)(only);
        detectParallelBody({DetectTask(scaled[0], scale, views, hits)}, order)(only);
    }
}

void SearchTogether(const GrayPlane &picture, const std::vector<View> &views,
                    const std::vector<Scale> &scales, const Bursts &bursts, FaceRects &hits)
{
    const int count = static_cast<int>(scales.size());
    const std::vector<int> order = OrderOfScales(scales.size(), bursts);
    std::vector<scaleParallelTask> scaled;
    for (const Scale &scale : scales)
        scaled.push_back(ScaleTask(picture, scale, views));
    RunInBursts(count, bursts, scaleParallelBody(scaled, order));

    std::vector<FaceRects> hitsOfScale(scales.size()); // each its own: nobody waits for a lock
    std::vector<detectParallelTask> searches;
    for (size_t i = 0; i < scales.size(); i++)
        searches.push_back(DetectTask(scaled[i], scales[i], views, hitsOfScale[i]));
    RunInBursts(count, bursts, detectParallelBody(searches, order));

    for (const FaceRects &some : hitsOfScale)
        for (int i = 0; i < some.count; i++)
            hits.Append(some.entries[i]);
}

// What is missing goes to standard error, with the function that was called.
bool AreSound(const char *function, const std::vector<View> &views)
{
    if (views.empty()) {
        std::fprintf(stderr, "%s: classifier number must be a positive number", function);
        return false;
    }
    for (size_t i = 0; i < views.size(); i++) {
        if (!views[i].cascade) {
            std::fprintf(stderr, "%s: The %d classifier is invalid", function, int(i));
            return false;
        }
        if (views[i].cascade->windowWidth != views[0].cascade->windowWidth) {
            std::fprintf(stderr, "%s: The window size in the classifiers must be the same",
                         function);
            return false;
        }
    }
    return true;
}

// With bursts the search is parallel.
std::unique_ptr<FaceRects> Search(const char *function, const GrayPlane &picture,
                                  const std::vector<View> &views, const SearchSettings &settings,
                                  const Bursts *bursts)
{
    if (!picture.pixels) {
        std::fprintf(stderr, "%s: null image pointer", function);
        return nullptr;
    }
    if (!AreSound(function, views))
        return nullptr;
    const int window = views[0].cascade->windowWidth;
    const Sizes sizes = SearchedSizes(picture, window, settings);
    if (settings.scaleStep <= 1024 || sizes.largest < sizes.smallest)
        return nullptr;
    try {
        auto hits = std::make_unique<FaceRects>();
        const std::vector<Scale> scales = Schedule(picture, window, settings);
        if (bursts)
            SearchTogether(picture, views, scales, *bursts, *hits);
        else
            SearchOneByOne(picture, views, scales, *hits);
        GroupRects(*hits, settings.minNeighbors);
        return hits;
    } catch (const std::exception &) { // OpenCV has its own for missing memory
        std::fprintf(stderr, "%s: can not alloc memory.\n", function);
        return nullptr;
    }
}

std::unique_ptr<FaceRects> SearchFrontal(const char *function, const GrayPlane &picture,
                                         const MBLBPCascade_ *cascade,
                                         const SearchSettings &settings, const Bursts *bursts)
{
    if (picture.pixels && !cascade) {
        std::fprintf(stderr, "%s: Invalid classifier cascade", function);
        return nullptr;
    }
    return Search(function, picture, {{cascade}}, settings, bursts);
}

} // namespace

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_st(const GrayPlane &picture,
                                                    const MBLBPCascade_ *cascade,
                                                    const SearchSettings &settings)
{
    return SearchFrontal(__func__, picture, cascade, settings, nullptr);
}

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_mt(const GrayPlane &picture,
                                                    const MBLBPCascade_ *cascade,
                                                    const SearchSettings &settings,
                                                    const Bursts &bursts)
{
    return SearchFrontal(__func__, picture, cascade, settings, &bursts);
}

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_Multiview_st(const GrayPlane &picture,
                                                              const std::vector<View> &views,
                                                              const SearchSettings &settings)
{
    return Search(__func__, picture, views, settings, nullptr);
}

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_Multiview_mt(const GrayPlane &picture,
                                                              const std::vector<View> &views,
                                                              const SearchSettings &settings,
                                                              const Bursts &bursts)
{
    return Search(__func__, picture, views, settings, &bursts);
}
