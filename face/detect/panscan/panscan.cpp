#include "face/detect/panscan/panscan.h"

#include "face/detect/panscan/multi_scale.h"

#include <algorithm>
#include <cstdint>

namespace
{

const std::vector<View> frontalViews = {{&frontal72_cascade}};
const std::vector<View> multiviewViews = {{&frontal72_cascade}, {&multiview2_cascade, 80, true}};
const std::vector<View> reinforcedViews = {
    {&multiview0_cascade}, {&multiview1_cascade, 45, true}, {&multiview2_cascade, 90, true}};

struct Request
{
    float scaleFactor;
    int minNeighbors, minSize, maxSize, mode, parts, pause;
};

std::unique_ptr<FaceRects> Search(const cv::Mat &image, const std::vector<View> &views,
                                  const Request &request)
{
    if (image.empty() || image.type() != CV_8UC1 || image.cols > INT16_MAX ||
        image.rows > INT16_MAX || !(request.scaleFactor > 1))
        return nullptr;
    constexpr float largestFactor = 1000; // keeps the scale a whole number
    const GrayPlane picture = {image.data, image.cols, image.rows, static_cast<int>(image.step[0])};
    const SearchSettings settings = {
        static_cast<int>(std::min(request.scaleFactor, largestFactor) * 1024 + 0.5f),
        request.minNeighbors, request.minSize, request.maxSize};
    if (request.mode == 0)
        return MBLBPDetectMultiScale_Multiview_st(picture, views, settings);
    if (request.mode == 1)
        return MBLBPDetectMultiScale_Multiview_mt(
            picture, views, settings,
            {std::clamp(request.parts, 0, 10), std::clamp(request.pause, 1, 20)});
    return nullptr;
}

int Detect(std::vector<cv::Rect> &faces, const cv::Mat &image, const std::vector<View> &views,
           const Request &request)
{
    const std::unique_ptr<FaceRects> found = Search(image, views, request);
    if (!found || found->count == 0)
        return -1;
    faces.clear();
    for (int i = 0; i < found->count; i++) {
        const FaceRectEntry &face = found->entries[i];
        faces.emplace_back(face.x, face.y, face.width, face.height);
    }
    const auto isSmaller = [](const cv::Rect &a, const cv::Rect &b) { return a.area() < b.area(); };
    std::iter_swap(faces.begin(), std::max_element(faces.begin(), faces.end(), isSmaller));
    return 0;
}

} // namespace

int FaceDetectFrontal(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                      int minNeighbors, int minSize, int maxSize, int mode, int parts, int pause)
{
    return Detect(faces, image, frontalViews,
                  {scaleFactor, minNeighbors, minSize, maxSize, mode, parts, pause});
}

int FaceDetectMultiview(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                        int minNeighbors, int minSize, int maxSize, int mode, int parts, int pause)
{
    return Detect(faces, image, multiviewViews,
                  {scaleFactor, minNeighbors, minSize, maxSize, mode, parts, pause});
}

int FaceDetectMultiviewReinforce(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                                 int minNeighbors, int minSize, int maxSize, int mode, int parts,
                                 int pause)
{
    return Detect(faces, image, reinforcedViews,
                  {scaleFactor, minNeighbors, minSize, maxSize, mode, parts, pause});
}
