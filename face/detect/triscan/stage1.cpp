/*
 * Runs the first network over the picture in several sizes. PyramidScales lists the scales, and
 * ScanAtScale brings the picture to one of them and reads it strip by strip: LookAt leaves its
 * answers in the network's output blobs, and GenerateBoundingBox must take them before the next
 * strip replaces them. For that reason Parallel_stage1 gives each group of scales networks of its
 * own.
 */
#include "face/detect/triscan/stage1.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <stdexcept>

namespace
{

// Answers of the first network that are worked out at once: a whole large picture would take
// gigabytes, and more time.
constexpr int kStripRows = 64;

void LookAt(Net<float> &net, const cv::Mat &picture)
{
    cv::Mat values;
    // Brings the pixels evenly around zero: 0 becomes about -0.996 and 255 about 0.996.
    picture.convertTo(values, CV_32FC3, 0.0078125, -0.99609375);
    Blob<float> *const input = net.input_blobs()[0];
    input->Reshape(1, 3, picture.rows, picture.cols);
    net.Reshape();
    std::vector<cv::Mat> planes;
    if (!net.failed()) {
        WrapInputLayer(planes, input, picture.rows, picture.cols);
        cv::split(values, planes);
        net.ForwardExtract();
    }
    if (net.failed())
        throw std::runtime_error("the first network can't work at this scale");
}

} // namespace

// For 640 x 480 pixels, minSize 40 and factor 0.709 the shorter side goes 102, 72, 51, 36, 25, 17,
// 12: seven scales. The factor must be below 1, or side would not shrink and the loop would not
// end.
std::vector<float> PyramidScales(const cv::Size &image, int minSize, float factor)
{
    const double largest = 8.508 / minSize;
    std::vector<float> scales;
    int side = static_cast<int>(std::min(image.width, image.height) * largest);
    while (side >= kCellSide) {
        const float step = static_cast<float>(std::pow(factor, static_cast<float>(scales.size())));
        scales.push_back(static_cast<float>(step * largest));
        side = static_cast<int>(side * factor);
    }
    return scales;
}

std::vector<FaceInfo> ScanAtScale(Net<float> &net, const cv::Mat &image, float scale,
                                  float threshold)
{
    const int width = static_cast<int>(std::ceil(image.cols * scale));
    const int height = static_cast<int>(std::ceil(image.rows * scale));
    cv::Mat scaled;
    cv::resize(image, scaled, {width, height}, 0, 0, cv::INTER_LINEAR);

    std::vector<FaceInfo> boxes, found;
    for (int row = 0, end = 0; end < height; row += kStripRows) {
        // 64 rows of answers need 63 * 2 + 12 = 138 rows of pixels. The next strip starts at 128,
        // so the two share ten rows and no square between them is left out.
        end = std::min(height, (row + kStripRows - 1) * kCellStride + kCellSide);
        LookAt(net, scaled.rowRange(row * kCellStride, end));
        GenerateBoundingBox(net.output_blobs()[1], net.output_blobs()[0], scale, threshold, width,
                            end - row * kCellStride, found, row);
        boxes.insert(boxes.end(), found.begin(), found.end());
    }
    return NonMaximumSuppression(boxes, 0.3f, 'u');
}

// The groups are consecutive: 7 scales give {0}, {1, 2}, {3 to 6}, and 10 give {0, 1}, {2 to 5},
// {6 to 9}. Fewer than four leave the last group empty.
std::vector<std::vector<int>> GroupScales(int count)
{
    const int firstEnd = count > 8 ? 2 : 1, secondEnd = count > 8 ? 6 : 3;
    std::vector<std::vector<int>> groups(3);
    for (int i = 0; i < count; ++i)
        groups[i < firstEnd ? 0 : i < secondEnd ? 1 : 2].push_back(i);
    return groups;
}

// Only pointers are kept: the copies that TBB makes of this object write into the same results,
// which must outlive the loop.
Parallel_stage1::Parallel_stage1(float threshold, cv::Mat *image,
                                 std::vector<MTCExtractor *> *extractors,
                                 std::vector<float> *scales,
                                 std::vector<std::vector<FaceInfo>> *results,
                                 std::vector<std::vector<int>> *groups)
    : threshold(threshold),
      image(image),
      extractors(extractors),
      scales(scales),
      results(results),
      groups(groups)
{
}

void Parallel_stage1::operator()(const tbb::blocked_range<int> &range) const
{
    for (int group = range.begin(); group != range.end(); ++group)
        for (int index : (*groups)[group]) {
            const std::vector<FaceInfo> found =
                ScanAtScale(*(*extractors)[group]->pnet, *image, (*scales)[index], threshold);
            std::vector<FaceInfo> &result = (*results)[group];
            result.insert(result.end(), found.begin(), found.end());
        }
}
