#pragma once

#include <opencv2/core.hpp>

class CExposureDetect
{
public:
    // The gray level that the brightest fifth of the bright pixels reach; 0 when there are none.
    int DetectExposure(cv::Mat picture);
};
