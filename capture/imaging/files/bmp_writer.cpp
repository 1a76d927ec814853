#include "capture/imaging/files/bmp_writer.h"

bool CSaveImageAsBMP::SaveImage(const char *path, const cv::Mat &image, int, int)
{
    return WriteImage(path, image);
}
