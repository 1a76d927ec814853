#include "capture/imaging/dewarp_image.h"

namespace pagecam
{

// No page is found yet: callers keep the photograph.
bool CDewarpImage::DewarpImage(cv::Mat, cv::Mat &, int, bool, bool)
{
    return false;
}

} // namespace pagecam
