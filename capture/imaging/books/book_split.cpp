// Cuts a flattened spread at its spine.

#include "capture/imaging/books/dewarp_image.h"

namespace pagecam
{

bool CDewarpImage::DewarpImage(cv::Mat source, std::vector<cv::Mat> &pages, int margin,
                               bool removeBackground, bool binarize)
{
    pages.clear();
    int pageEdge = -1;
    cv::Mat spread;
    if (!Dewarp2Page(source, spread, pageEdge, margin, removeBackground))
        return false;
    if (binarize)
        Binarize(spread, pageEdge, 0.1f, m_iBgOffset);
    else if (removeBackground)
        RemoveBackground(spread, pageEdge, 0.1f, m_iBgOffset);

    if (pageEdge > 0 && pageEdge < spread.cols)
        pages = {spread.colRange(0, pageEdge).clone(),
                 spread.colRange(pageEdge, spread.cols).clone()};
    else
        pages = {spread};
    return true;
}

} // namespace pagecam
