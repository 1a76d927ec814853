#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Finds upright frontal faces. Everything that liblbpscan offers.

#define LBPSCAN_MAX_FACES 512

struct YvfaceDetTraDataStruct
{
    unsigned char *data; // rows follow each other without padding
    int width;
    int height;
    int channels; // 1 gray, 3 blue green red, 4 with alpha
};

struct faceDetResult
{
    int count;
    struct
    {
        int x, y, width, height;
    } faces[LBPSCAN_MAX_FACES];
};

extern "C" {

// 0, or -1 with a null handle.
int YvFaceDetectFrontal_init(void **handle);

// 0, or -1 for a null handle. The caller's variable stays as it is.
int YvFaceDetectFrontal_release(void **handle);

// Fills the process's one result block, widest face first, and hands out its address: it holds
// until the next call in the process, so callers take turns. Of more than 512 faces the widest
// stay. 0 also without a face; -1 for a bad argument, a scale factor of 1 or less among them; -2
// for another number of channels. minSize and maxSize are edges in pixels, a maxSize of 0 sets no
// bound. With parallel 1 the search uses several threads. Also -1 without memory.
int YvFaceDetectFrontal(void **handle, faceDetResult **result, YvfaceDetTraDataStruct image,
                        float scaleFactor, int minNeighbors, int minSize, int maxSize, int parallel,
                        int, int);

// The same for a gray picture, without the block and its limit; several threads may call it.
int YvFaceDetectFrontal_inner(void **handle, std::vector<cv::Rect> &faces, const cv::Mat &gray,
                              float scaleFactor, int minNeighbors, int minSize, int maxSize,
                              int parallel, int, int);
}
