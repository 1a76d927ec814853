#pragma once

#include <opencv2/core.hpp>

// Reads and writes picture files through OpenCV. Writers stand on it.
class CFileIO
{
public:
    // Always three channels (blue, green, red); empty when the file cannot be read.
    cv::Mat ReadImage(const char *path);
    // The ending of the path decides the format. False when there is none, when no writer knows it
    // or when the file could not be written whole; an older file is then untouched.
    bool WriteImage(const char *path, cv::Mat image);
};

// Copies a path into a buffer of that many bytes, terminated always and cut when it doesn't fit.
void DPCvtChar(const char *source, char *destination, int size);
