#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// What shows in a flattened spread without being part of it: the desk, as a sliver along the edges
// and as wedges where the pages dip into the fold, the hands that hold the book, and the fold as a
// line. The spread's paper is white already; the spine is one of its columns, or -1.
void WhitenDeskAndHands(cv::Mat &cleaned, int spine);

} // namespace pagecam
