#pragma once

#include <opencv2/core.hpp>
#include <sys/time.h>

// The bytes of one raw camera frame. Grows when it must and never shrinks, so that a steady stream
// of frames is copied without allocating.
class ImageBuffer
{
public:
    enum Format
    {
        FORMAT_NONE = -1,
        FORMAT_MJPEG = 100,
        FORMAT_YUYV = 101,
        FORMAT_BGR = 102
    };

    ImageBuffer() = default;
    ImageBuffer(const ImageBuffer &other);
    ImageBuffer &operator=(const ImageBuffer &other);
    ~ImageBuffer();
    void Swap(ImageBuffer &other); // without a copy

    bool AllocateBuffer(int neededLength);
    bool SaveData(const unsigned char *source, int sourceLength);

    unsigned char *data = nullptr;
    int capacity = 0;
    int length = 0;
    int format = FORMAT_NONE;
    int width = 0;
    int height = 0;
    timeval timestamp = {0, 0}; // when the frame was taken from the camera
};

// The frame as blue, green and red; empty when the buffer holds less than its size promises.
cv::Mat YUYV2Mat(const ImageBuffer &frame);

// The frame of any format as blue, green and red; empty when it is damaged.
cv::Mat DecodeFrame(const ImageBuffer &frame);
// The frame as it goes to the screen: see CSaveImageAsJPG::DecodeForScreen.
cv::Size DecodeForScreen(const ImageBuffer &frame, int reduction, cv::Mat &picture);
