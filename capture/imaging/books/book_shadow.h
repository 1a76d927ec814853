#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// Where the rim of a lamp's shadow runs along the spine at a slant, it leaves a wedge there that no
// brightening of whole columns takes away. Gives such a shadow its light back, and leaves other
// pictures as they are. In place; the spine is a column of the flat picture.
void LiftShadowAtSpine(cv::Mat &picture, int spine);

} // namespace pagecam
