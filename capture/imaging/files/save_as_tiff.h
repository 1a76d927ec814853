#pragma once

#include "capture/imaging/files/file_io.h"

#include <opencv2/core.hpp>

#include <string>
#include <vector>

typedef struct tiff TIFF;

// One black-and-white page, eight pixels a byte, a set bit is black.
struct tagTIFImageInfo
{
    int width = 0;
    int height = 0;
    int bytesPerRow = 0;
    int reserved = 1;
    std::vector<unsigned char> bits;
};

// Black-and-white documents that are held in memory and written anew with every page.
class CSaveAsTiff : public CFileIO
{
public:
    bool Initialize(const char *path);
    bool SetDPI(int x, int y); // false and unchanged unless both are positive

    // 0 written, 1 nothing to add, 2 the file could not be written (the page is kept for the next
    // attempt, the older file too).
    int AddImage(const cv::Mat &image);
    int AddImage(const char *sourcePath);

    int WriteImageInfo(TIFF *file, const tagTIFImageInfo *page);
    bool SaveSingleImage(const tagTIFImageInfo *page);

private:
    std::string m_path;
    std::vector<tagTIFImageInfo> m_pages;
    int m_xDpi = 96;
    int m_yDpi = 96;
};
