#include "face/detect/lbpscan/lbpscan.h"

#include "face/detect/lbpscan/classifier.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

using lbpscan::CascadeClassifier;

namespace
{

// Written by YvFaceDetectFrontal alone.
faceDetResult lastResult;

// Widest first.
bool Utility_CmpRectByYPosAscend(const cv::Rect &a, const cv::Rect &b)
{
    return a.width > b.width;
}

// Empty for a number of channels that isn't known.
cv::Mat GrayPicture(const YvfaceDetTraDataStruct &image)
{
    if (image.channels != 1 && image.channels != 3 && image.channels != 4)
        return {};
    const cv::Mat picture(image.height, image.width, CV_8UC(image.channels), image.data);
    if (image.channels == 1)
        return picture;
    cv::Mat gray;
    cv::cvtColor(picture, gray, image.channels == 3 ? cv::COLOR_BGR2GRAY : cv::COLOR_BGRA2GRAY);
    return gray;
}

void Publish(const std::vector<cv::Rect> &faces)
{
    lastResult.count = static_cast<int>(std::min<size_t>(faces.size(), LBPSCAN_MAX_FACES));
    for (int i = 0; i < lastResult.count; i++)
        lastResult.faces[i] = {faces[i].x, faces[i].y, faces[i].width, faces[i].height};
}

// Programs in C can't catch what OpenCV throws, for lack of memory for example.
template <typename Call>
int Guarded(const Call &call)
{
    try {
        return call();
    } catch (const std::exception &) {
        return -1;
    }
}

} // namespace

int YvFaceDetectFrontal_init(void **handle)
{
    if (!handle)
        return -1;
    auto classifier = std::make_unique<CascadeClassifier>();
    classifier->Yvinit();
    *handle = classifier->empty() ? nullptr : classifier.release();
    return *handle ? 0 : -1;
}

int YvFaceDetectFrontal_release(void **handle)
{
    if (!handle || !*handle)
        return -1;
    delete static_cast<CascadeClassifier *>(*handle);
    return 0;
}

int YvFaceDetectFrontal(void **handle, faceDetResult **result, YvfaceDetTraDataStruct image,
                        float scaleFactor, int minNeighbors, int minSize, int maxSize, int parallel,
                        int, int)
{
    if (!result || !image.data || image.width <= 0 || image.height <= 0 || image.channels <= 0)
        return -1;
    return Guarded([&] {
        const cv::Mat gray = GrayPicture(image);
        if (gray.empty())
            return -2;
        std::vector<cv::Rect> faces;
        const int failure = YvFaceDetectFrontal_inner(
            handle, faces, gray, scaleFactor, minNeighbors, minSize, maxSize, parallel, 0, 0);
        if (failure)
            return failure;
        Publish(faces);
        *result = &lastResult;
        return 0;
    });
}

int YvFaceDetectFrontal_inner(void **handle, std::vector<cv::Rect> &faces, const cv::Mat &gray,
                              float scaleFactor, int minNeighbors, int minSize, int maxSize,
                              int parallel, int, int)
{
    if (!handle || !*handle || gray.empty() || gray.type() != CV_8UC1 || !(scaleFactor > 1))
        return -1;
    return Guarded([&] {
        const auto *classifier = static_cast<const CascadeClassifier *>(*handle);
        faces = classifier->detectMultiScale(gray, scaleFactor, minNeighbors, {minSize, minSize},
                                             {maxSize, maxSize}, parallel == 1);
        std::stable_sort(faces.begin(), faces.end(), Utility_CmpRectByYPosAscend);
        return 0;
    });
}
