#pragma once

#include "capture/imaging/files/file_io.h"

#include <opencv2/core.hpp>

#include <string>

// JPEG files with a resolution in dots per inch, and JPEG in memory. Make one on the stack for each
// call; several threads may, each with its own.
class CSaveImageAsJPG : public CFileIO
{
public:
    // Gray or colour pictures. False when the picture has other channels or the file could not be
    // written whole; an older file is then untouched.
    bool SaveImage(const char *path, const cv::Mat &image, int xDpi, int yDpi, int quality);
    // Set *buffer to null and *size to 0 before; release *buffer with free() afterwards.
    bool SaveImage(unsigned char **buffer, unsigned long *size, const cv::Mat &image, int xDpi,
                   int yDpi, int quality);

    // A camera's frame: one channel for a gray JPEG, three (blue, green, red) for a colour one;
    // empty on any failure, also when the frame was cut off. Frames may lack their own Huffman
    // tables.
    cv::Mat DecodeImage(const unsigned char *data, unsigned long length);
    // The same frame as it goes to the screen: four bytes a pixel, opaque, and 1, 2, 4 or 8 times
    // smaller. Reducing while decoding costs far less than decoding it whole. The picture's memory
    // is used again where it fits. Returns the size of the whole frame; empty on any failure.
    cv::Size DecodeForScreen(const unsigned char *data, unsigned long length, int reduction,
                             cv::Mat &picture);

    std::string GetFileName() const { return m_fileName; } // the last file written whole
    bool SaveJ2KImage(const char *path, const cv::Mat &image, int, int, int); // not provided: false

private:
    std::string m_fileName;
};

// The file ends before its picture does: a stick was pulled out, say. Most programs show what there
// is, and gray below.
bool IsCutOffJpeg(const std::string &path);
