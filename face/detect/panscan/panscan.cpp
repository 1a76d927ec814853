#include "face/detect/panscan/panscan.h"

#include "face/detect/panscan/plane_search.h"

#include <algorithm>

namespace
{

template <typename... Settings>
int Detect(PlaneSearch search, std::vector<cv::Rect> &faces, const cv::Mat &image,
           Settings... settings)
{
    if (image.empty() || image.type() != CV_8UC1)
        return -1;
    const std::unique_ptr<FaceRects> found =
        search(image.data, image.cols, image.rows, static_cast<int>(image.step[0]), settings...);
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
    return Detect(panscan_frontal, faces, image, scaleFactor, minNeighbors, minSize, maxSize, mode,
                  parts, pause);
}

int FaceDetectMultiview(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                        int minNeighbors, int minSize, int maxSize, int mode, int parts, int pause)
{
    return Detect(panscan_multiview, faces, image, scaleFactor, minNeighbors, minSize, maxSize,
                  mode, parts, pause);
}

int FaceDetectMultiviewReinforce(std::vector<cv::Rect> &faces, cv::Mat image, float scaleFactor,
                                 int minNeighbors, int minSize, int maxSize, int mode, int parts,
                                 int pause)
{
    return Detect(panscan_multiview_reinforce, faces, image, scaleFactor, minNeighbors, minSize,
                  maxSize, mode, parts, pause);
}
