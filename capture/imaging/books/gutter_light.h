#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// The pages of an open book darken towards its spine, alike from top to bottom. Brightens the
// columns beside it by what they have lost. In place; the spine is a column of the flat picture.
void LightenGutter(cv::Mat &picture, int spine);

} // namespace pagecam
