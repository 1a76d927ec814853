#include "face/detect/triscan/yv_face_det_dl.h"

#include "face/detect/triscan/mtcnn.h"

#include <algorithm>
#include <exception>
#include <memory>

namespace
{

constexpr int kBadArgument = -2;
constexpr int kFailed = -10;
constexpr float kThresholds[] = {0.7f, 0.8f, 0.9f};

bool GreaterSort(const cv::Rect &a, const cv::Rect &b)
{
    return a.area() > b.area();
}

cv::Rect WithinImage(const FaceRect &face, const cv::Mat &image)
{
    const int x = face.x1 > 0 ? static_cast<int>(face.x1) : 0;
    const int y = face.y1 > 0 ? static_cast<int>(face.y1) : 0;
    const int right = face.x2 > image.cols ? image.cols : static_cast<int>(face.x2);
    const int bottom = face.y2 > image.rows ? image.rows : static_cast<int>(face.y2);
    return {x, y, right - x, bottom - y};
}

} // namespace

int YvFaceDetDLCreate(const char *path, void *&handle)
{
    if (!path || !OpenModelFile(path))
        return kBadArgument;
    try {
        auto detector = std::make_unique<MTCNN>(path);
        if (!detector->IsComplete())
            return kFailed;
        handle = detector.release();
        return 0;
    } catch (const std::exception &) {
        return kFailed;
    }
}

int YvFaceDetDL(void *handle, std::vector<cv::Rect> &rects, cv::Mat &image, float factor,
                int minSize, int maxSize, int parallel, int, int)
{
    if (maxSize == 0)
        maxSize = std::min(image.cols, image.rows);
    const bool hasEnd = minSize > 0 && factor > 0 && factor < 1; // the pyramid of scales
    if (!handle || image.empty() || image.type() != CV_8UC3 || maxSize < minSize || !hasEnd)
        return kBadArgument;
    try {
        std::vector<FaceInfo> faces;
        static_cast<MTCNN *>(handle)->Detect(image, faces, kThresholds, minSize, factor,
                                             parallel != 0);
        for (const FaceInfo &face : faces) {
            const cv::Rect rect = WithinImage(face.bbox, image);
            if (rect.width > 0 && rect.height > 0)
                rects.push_back(rect);
        }
        std::sort(rects.begin(), rects.end(), GreaterSort);
        return 0;
    } catch (const std::exception &) {
        return kFailed;
    }
}

void YvFaceDetDLRelease(void *&handle)
{
    MTCNN *const detector = static_cast<MTCNN *>(handle);
    handle = nullptr;
    if (!detector)
        return;
    detector->destroy();
    delete detector;
}
