#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// Paper that shines, or lies in the soft shadow of a lamp, is lit unevenly from side to side and
// from top to bottom. Gives all of a flattened page's paper its usual light, in place.
// A page that may be a photograph stays as it is.
void EvenOutPaper(cv::Mat &page);

} // namespace pagecam
