#pragma once

#include <opencv2/core.hpp>

// The colour picture in the bytes of a JPEG, PNG or BMP file; empty when there is none, or when it
// has so many pixels that a small file would fill the memory.
cv::Mat DecodePicture(const unsigned char *data, int size);
