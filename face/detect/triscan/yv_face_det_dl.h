#pragma once

#include <opencv2/core.hpp>
#include <vector>

// What libtriscan offers. A detector serves one call at a time. Nothing here throws.
extern "C" {

// 0, and the handle is a detector made of the model file (model_detect.bin beside libfacematch.so);
// -2 when the file can't be opened, -10 when it holds no detector. The handle stays as it was then.
int YvFaceDetDLCreate(const char *path, void *&handle);

// Appends the faces of a colour picture (8 bits, three channels) and sorts all rectangles by their
// size, the largest first. factor is the ratio of neighbouring scales, above 0 and below 1 (0.709
// is usual); maxSize 0 stands for the shorter side, and limits nothing. parallel other than 0 uses
// three threads. Returns 0, also when there is no face; -2 for arguments that can't be, -10 when
// the detection failed.
int YvFaceDetDL(void *handle, std::vector<cv::Rect> &rects, cv::Mat &image, float factor,
                int minSize, int maxSize, int parallel, int unused1, int unused2);

void YvFaceDetDLRelease(void *&handle); // which is null then
}
