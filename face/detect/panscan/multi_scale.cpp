#include "face/detect/panscan/multi_scale.h"

#include "face/detect/panscan/my_resize.h"

#include <tbb/blocked_range.h>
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
    int scanStep;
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
        const Scale scale = {int(s), shrunken(picture.width), shrunken(picture.height),
                             s < 2049 ? 2 : 1};
        if (scale.width <= window || scale.height <= window)
            break; // from here on no window fits
        scales.push_back(scale);
    }
    return scales;
}

void SearchScale(const GrayPlane &picture, const std::vector<View> &views, const Scale &scale,
                 FaceRects &hits)
{
    const int stride = (scale.width + 3) / 4 * 4;
    std::vector<uint8_t> pixels(static_cast<size_t>(stride) * scale.height), mirrored;
    const GrayPlane plane = {pixels.data(), scale.width, scale.height, stride};
    myResize(picture, pixels.data(), scale.width, scale.height, stride);
    for (const View &view : views) {
        MBLBPDetectSingleScale(plane, *view.cascade, scale.scanStep,
                               {scale.value, view.angle, false}, hits);
        if (!view.alsoMirrored)
            continue;
        if (mirrored.empty()) {
            mirrored.resize(pixels.size());
            myFlip(plane, mirrored.data());
        }
        MBLBPDetectSingleScale({mirrored.data(), plane.width, plane.height, stride}, *view.cascade,
                               scale.scanStep, {scale.value, -view.angle, true}, hits);
    }
}

// Tasks start in their order, whatever part of the range a thread got.
void RunAtOnce(int begin, int end, const std::function<void(int)> &task)
{
    std::atomic<int> next = begin;
    tbb::parallel_for(
        tbb::blocked_range<int>(begin, end), [&](const tbb::blocked_range<int> &) { task(next++); },
        tbb::simple_partitioner());
}

void RunInBursts(int count, const Bursts &bursts, const std::function<void(int)> &task)
{
    int next = 0;
    if (bursts.parts > 0) {
        const int threads = tbb::this_task_arena::max_concurrency();
        const int burst = std::min(count, std::max({threads / 2, count / bursts.parts, 2}));
        for (int done = 0; done < bursts.parts && burst > 0 && next + burst <= count; done++) {
            RunAtOnce(next, next + burst, task);
            std::this_thread::sleep_for(std::chrono::milliseconds(bursts.pause));
            next += burst;
        }
    }
    RunAtOnce(next, count, task);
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

using SearchScales = std::function<void(const std::vector<Scale> &scales, FaceRects &hits)>;

std::unique_ptr<FaceRects> Search(const char *function, const GrayPlane &picture,
                                  const std::vector<View> &views, const SearchSettings &settings,
                                  const SearchScales &searchScales)
{
    const int window = views.front().cascade->windowWidth;
    if (std::any_of(views.begin(), views.end(),
                    [window](const View &view) { return view.cascade->windowWidth != window; })) {
        std::fprintf(stderr, "%s: The window size in the classifiers must be the same", function);
        return nullptr;
    }
    const Sizes sizes = SearchedSizes(picture, window, settings);
    if (settings.scaleStep <= 1024 || sizes.largest < sizes.smallest)
        return nullptr;
    try {
        auto hits = std::make_unique<FaceRects>();
        searchScales(Schedule(picture, window, settings), *hits);
        GroupRects(*hits, settings.minNeighbors);
        return hits;
    } catch (const std::bad_alloc &) {
        std::fprintf(stderr, "%s: can not alloc memory.\n", function);
        return nullptr;
    }
}

} // namespace

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_Multiview_st(const GrayPlane &picture,
                                                              const std::vector<View> &views,
                                                              const SearchSettings &settings)
{
    return Search(__func__, picture, views, settings,
                  [&](const std::vector<Scale> &scales, FaceRects &hits) {
                      for (const Scale &scale : scales)
                          SearchScale(picture, views, scale, hits);
                  });
}

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_Multiview_mt(const GrayPlane &picture,
                                                              const std::vector<View> &views,
                                                              const SearchSettings &settings,
                                                              const Bursts &bursts)
{
    return Search(__func__, picture, views, settings,
                  [&](const std::vector<Scale> &scales, FaceRects &hits) {
                      std::vector<FaceRects> hitsOfScale(scales.size());
                      const std::vector<int> order = OrderOfScales(scales.size(), bursts);
                      RunInBursts(static_cast<int>(scales.size()), bursts, [&](int i) {
                          const int k = order[i];
                          SearchScale(picture, views, scales[k], hitsOfScale[k]);
                      });
                      for (const FaceRects &some : hitsOfScale)
                          for (int i = 0; i < some.count; i++)
                              hits.Append(some.entries[i]);
                  });
}
