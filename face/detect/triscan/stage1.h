#pragma once

#include "face/detect/triscan/face_boxes.h"
#include "face/detect/triscan/mtc_extractor.h"

#include <opencv2/core.hpp>
#include <tbb/blocked_range.h>
#include <vector>

// The scales at which a face of minSize pixels and larger ones fit the first network.
std::vector<float> PyramidScales(const cv::Size &image, int minSize, float factor);

// What the first network finds at one scale.
std::vector<FaceInfo> ScanAtScale(Net<float> &net, const cv::Mat &image, float scale,
                                  float threshold);

// Indices of scales for three threads: the first scales take the longest.
std::vector<std::vector<int>> GroupScales(int count);

// Scans groups of scales, each with the networks and into the list of its own.
class Parallel_stage1
{
public:
    Parallel_stage1(float threshold, cv::Mat *image, std::vector<MTCExtractor *> *extractors,
                    std::vector<float> *scales, std::vector<std::vector<FaceInfo>> *results,
                    std::vector<std::vector<int>> *groups);
    void operator()(const tbb::blocked_range<int> &range) const;

private:
    float threshold;
    cv::Mat *image;
    std::vector<MTCExtractor *> *extractors;
    std::vector<float> *scales;
    std::vector<std::vector<FaceInfo>> *results;
    std::vector<std::vector<int>> *groups;
};
