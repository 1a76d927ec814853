#pragma once

#include <opencv2/core.hpp>

// Exchanges pictures with callers that hold them as raw memory. Matrices have 8-bit samples,
// colours as blue, green, red. Results are the codes below; operations that fill a buffer report
// the size that they need when the buffer is null.
class CMatProgress
{
public:
    enum Code
    {
        DONE = 0,
        BUFFER_TOO_SMALL = -5,
        BAD_ARGUMENT = -13,
        EMPTY_HALF = -9981,
        UNKNOWN_SPLIT = -9982,
        NOT_THREE_CHANNELS = -9983,
        UNKNOWN_CHANNELS = -9984,
        NO_JPEG = -9987,
        EMPTY_RESULT = -9992,
        EMPTY_SOURCE = -9993,
        UNKNOWN_FILE_TYPE = -9994,
        NO_TIFF_PAGE = -9995,
        NO_TIFF = -9996,
        NOT_WRITTEN = -9997,
    };

    // The matrix looks into the buffer, which must outlive it.
    static int UChar2Mat(cv::Mat &matrix, unsigned char *buffer, int width, int height,
                         int channels, int bytesPerLine);
    static int Mat2UChar(cv::Mat &matrix, unsigned char *buffer, int &width, int &height,
                         int &channels);
    static int Mat2JPGData(cv::Mat &matrix, unsigned char *buffer, unsigned long &length, int xDpi,
                           int yDpi, int quality);
    static int Mat2BMPData(cv::Mat &matrix, unsigned char *buffer, unsigned long &length);
    static int Mat2DIBData(cv::Mat &matrix, unsigned char *buffer, unsigned long &length);

    static int ResizeImage(cv::Mat &source, cv::Mat &destination, float factor);
    // By quarter turns, counter-clockwise. 1 when done, 0 for other angles.
    static int RotateImage(cv::Mat &source, cv::Mat &destination, int angle);
    static int SaveImage(cv::Mat &matrix, const char *path, int tiffMode, int xDpi, int yDpi,
                         int quality);
    // Pixels of the transparent colour (0xRRGGBB) are left out.
    static int AddWatermark(cv::Mat &source, cv::Mat &mark, cv::Mat &destination,
                            cv::Point position, long transparentColor);
    static int EnhanceRedSeal(cv::Mat &source, cv::Mat &destination);
    static int EnhanceBlueSeal(cv::Mat &source, cv::Mat &destination);
    // Modes: 0 across the longer side, 1 left and right, 2 top and bottom.
    static int SpliteImage(cv::Mat &source, cv::Mat &first, cv::Mat &second, int mode);
    static bool CutImage(cv::Mat &source, cv::Mat &destination, cv::Rect rect);
};
