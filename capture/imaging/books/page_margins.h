#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// The clean-up measures light and desk by the white paper around the print. A photograph up to the
// edges, coloured or dark paper has none: there it would take the page itself for shadow and desk.
struct Margins
{
    bool arePaper = false;
    double light = 0; // of their brightest channel, usually
    cv::Scalar colour;
};

Margins LookAtMargins(const cv::Mat &page);

} // namespace pagecam
