#include "capture/imaging/books/page_exposure.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/books/spread_pages.h"
#include "capture/imaging/light/printed_pictures.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

// That of the page's paper, or of the lights in its pictures.
double BrightLight(const cv::Mat &page)
{
    constexpr double share = 0.99; // of the page isn't brighter
    cv::Mat small;
    cv::resize(BrightestChannel(page), small, {96, 136}, 0, 0, cv::INTER_AREA);
    const std::vector<uchar> lights(small.begin<uchar>(), small.end<uchar>());
    return std::max<double>(Quantile(lights, share), 1);
}

} // namespace

cv::Mat ExposedLike(const cv::Mat &page, const Margins &other)
{
    constexpr double mostGain = 1.5;
    cv::Mat exposed;
    const double level = std::max(other.light, BrightLight(page));
    page.convertTo(exposed, -1, other.arePaper ? std::min(255 / level, mostGain) : 1);
    return exposed;
}

// The margin at the spine may be out of sight: together with its mirror image a page needs none.
cv::Mat WithPagesLitAlike(const cv::Mat &spread, int pageEdge)
{
    constexpr double noticeable = 1.2;
    const std::vector<cv::Range> pages = PagesOf(spread, pageEdge);
    if (pages.size() < 2)
        return spread;
    const Margins left = LookAtMargins(spread.colRange(pages[0])),
                  right = LookAtMargins(spread.colRange(pages[1]));
    const bool isLeftDarker = left.light < right.light;
    const Margins &lit = isLeftDarker ? right : left;
    const cv::Range &columns = pages[isLeftDarker ? 0 : 1];
    const cv::Mat darker = spread.colRange(columns);
    const double gain = lit.light / BrightLight(darker); // a part of it may be lit already
    if (!lit.arePaper || gain < noticeable)
        return spread;
    cv::Mat mirrored, both;
    cv::flip(darker, mirrored, 1);
    cv::hconcat(isLeftDarker ? darker : mirrored, isLeftDarker ? mirrored : darker, both);
    if (!LookAtMargins(both).arePaper || !HasPictureOnPaper(WithoutWriting(both)))
        return spread;
    const cv::Mat alike = spread.clone();
    darker.convertTo(alike.colRange(columns), -1, gain);
    return alike;
}

} // namespace pagecam
