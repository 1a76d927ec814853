#pragma once

#include "face/detect/panscan/multi_scale.h"

#include <opencv2/core.hpp>
#include <tbb/blocked_range.h>

#include <vector>

// The work of one size of the picture: first it is shrunken, then searched. A search for one view
// has the same tasks as one for several.

struct scaleParallelTaskMultiview
{
    GrayPlane source;
    cv::Mat plane, mirrored; // the latter only when a view asks for it
    int width, height, stride;
};
using scaleParallelTask = scaleParallelTaskMultiview;

struct detectParallelTaskMultiview
{
    const uint8_t *plane, *mirrored; // null, or turned from left to right
    int width, height, stride;
    const std::vector<View> *views;
    Size scanStep;
    int scale; // from the plane back to the picture, in 1/1024
    FaceRects *hits;
};
using detectParallelTask = detectParallelTaskMultiview;

// These take tasks by their place in an order.

class scaleParallelBodyMultiView
{
public:
    scaleParallelBodyMultiView(std::vector<scaleParallelTaskMultiview> &tasks,
                               const std::vector<int> &order)
        : m_tasks(tasks), m_order(order)
    {
    }
    void operator()(const tbb::blocked_range<int> &range) const;

private:
    std::vector<scaleParallelTaskMultiview> &m_tasks;
    const std::vector<int> &m_order;
};
using scaleParallelBody = scaleParallelBodyMultiView;

class detectParallelBodyMultiview
{
public:
    detectParallelBodyMultiview(const std::vector<detectParallelTaskMultiview> &tasks,
                                const std::vector<int> &order)
        : m_tasks(tasks), m_order(order)
    {
    }
    void operator()(const tbb::blocked_range<int> &range) const;

private:
    const std::vector<detectParallelTaskMultiview> &m_tasks;
    const std::vector<int> &m_order;
};
using detectParallelBody = detectParallelBodyMultiview;
