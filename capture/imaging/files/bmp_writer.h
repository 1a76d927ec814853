#pragma once

#include "capture/imaging/files/file_io.h"

class CSaveImageAsBMP : public CFileIO
{
public:
    bool SaveImage(const char *path, const cv::Mat &image, int, int);
};
