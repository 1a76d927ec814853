#include "face/detect/cascadex/cascadex.h"

#include "face/detect/cascadex/cascade_classifier_ex.h"

void *CreateMDetObj(const char *path)
{
    if (!path)
        return nullptr;
    auto detector = std::make_unique<CascadeClassifierEx>();
    detector->load(path);
    return detector.release();
}

void ReleaseMDetObj(void **handle)
{
    if (!handle)
        return;
    delete static_cast<CascadeClassifierEx *>(*handle);
    *handle = nullptr;
}

int YvDetect(void *handle, const cv::Mat &image, std::vector<cv::Rect> &objects, double scaleFactor,
             int minNeighbors, int flags, cv::Size minSize, cv::Size maxSize)
{
    if (!handle)
        return -1;
    static_cast<CascadeClassifierEx *>(handle)->detectMultiScale(
        image, objects, scaleFactor, minNeighbors, flags, minSize, maxSize);
    return 0;
}
