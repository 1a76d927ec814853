#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Finds whatever a cascade file was trained for. Everything that libcascadex offers.
extern "C" {

// The detector of a ".bin" cascade; of a file that can't be read, one that finds nothing. Null for
// a null path.
void *CreateMDetObj(const char *path);

// Sets the handle to null; a null handle does nothing.
void ReleaseMDetObj(void **handle);

// Replaces objects by what is found; an empty detector leaves them. 0, or -1 for a null handle.
// Throws cv::Exception unless the scale factor is above 1 and the picture has 8 bits a channel.
// A detector serves one call at a time.
int YvDetect(void *handle, const cv::Mat &image, std::vector<cv::Rect> &objects, double scaleFactor,
             int minNeighbors, int flags, cv::Size minSize, cv::Size maxSize);
}
