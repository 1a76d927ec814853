#include "capture/imaging/dewarp_image.h"

namespace pagecam
{

// No page is found yet: callers keep the photograph.
bool CDewarpImage::DewarpImage(cv::Mat, std::vector<cv::Mat> &pages, int, bool, bool)
{
    pages.clear();
    return false;
}

} // namespace pagecam
