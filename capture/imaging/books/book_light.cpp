#include "capture/imaging/books/book_light.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/page_margins.h"
#include "capture/imaging/books/spread_pages.h"
#include "capture/imaging/cleaning/image_process.h"
#include "capture/imaging/light/printed_pictures.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

constexpr int cellsAcross = 200; // a spread, on which the light is measured

// Empty when there is too little paper that tells the light.
cv::Mat Stretched(cv::Mat picture, int cells, int darkestPaper)
{
    cv::Mat result;
    if (!CImageProcess().GrayStretchEx(picture, result, cells, 255, darkestPaper, ePageDocument))
        result.release();
    return result;
}

// The light in some of a page's rows, and what it would be without writing.
struct Rows
{
    explicit Rows(const cv::Mat &page)
    {
        constexpr int count = 100, widestStroke = 15;
        cv::resize(page, light, {page.cols, count}, 0, 0, cv::INTER_NEAREST);
        light = BrightestChannel(light);
        cv::morphologyEx(light, ground, cv::MORPH_CLOSE, cv::Mat::ones(1, widestStroke, CV_8U));
    }
    cv::Mat light, ground;
};

// Tells how well the light on a page with writing was evened out.
class WrittenPage
{
public:
    WrittenPage(const cv::Mat &page, bool isLeft)
    {
        constexpr double darker = 0.7, sameGround = 0.2;
        constexpr int word = 61;
        const Rows rows(page);
        cv::Mat unevenness, shares;
        cv::morphologyEx(rows.ground, unevenness, cv::MORPH_GRADIENT,
                         cv::Mat::ones(3, word, CV_8U));
        m_ink = (rows.light < darker * rows.ground) & (unevenness < sameGround * rows.ground);
        cv::divide(rows.light, rows.ground, shares, 255);
        m_inkOnWhite = cv::mean(shares, m_ink)[0];
        const int margin = std::max(1, page.cols / 25);
        m_atSpine = isLeft ? cv::Range(page.cols - margin, page.cols) : cv::Range(0, margin);
    }

    bool HasWriting() const
    {
        constexpr double fewest = 0.002;
        return cv::countNonZero(m_ink) >= fewest * static_cast<double>(m_ink.total());
    }

    // In gray levels: how much the writing has faded, and how gray the paper at the spine is.
    double FlawOf(const cv::Mat &evened) const
    {
        constexpr double usualFading = 25, worse = 5; // than gray paper, which can be read
        const Rows rows(evened);
        const double faded = cv::mean(rows.light, m_ink)[0] - m_inkOnWhite - usualFading;
        return worse * std::max(0.0, faded) + 255 - cv::mean(rows.ground.colRange(m_atSpine))[0];
    }

private:
    cv::Mat m_ink;
    double m_inkOnWhite;
    cv::Range m_atSpine;
};

// A gray photograph on the other page may have passed for the paper, or the rim of a shadow at the
// spine for print. By itself a page with writing or with margins tells its light well enough.
void MendByItself(const cv::Mat &page, cv::Mat evened, bool isLeft)
{
    constexpr double noticeable = 4;
    constexpr int darkestPaper = 50; // all of it may lie in the shadow
    const WrittenPage written(page, isLeft);
    const double flaw = written.FlawOf(evened);
    if (flaw < noticeable)
        return;
    const bool hasMargins = LookAtMargins(page).arePaper;
    cv::Mat alone;
    if (hasMargins || written.HasWriting())
        alone = Stretched(page, cellsAcross / 2, darkestPaper);
    if (hasMargins && alone.empty())
        alone = WhitenMargins(page);
    if (!alone.empty() && written.FlawOf(alone) < flaw / 2)
        alone.copyTo(evened);
}

} // namespace

cv::Mat EvenlyLit(const cv::Mat &spread, int spine)
{
    constexpr int darkestPaper = 90;
    // Both pages together: one that is mostly a picture has too little paper of its own.
    cv::Mat evened = Stretched(spread, cellsAcross, darkestPaper);
    if (evened.empty())
        evened = spread.clone();
    const std::vector<cv::Range> pages = PagesOf(spread, spine);
    if (pages.size() == 2)
        for (const cv::Range &page : pages)
            MendByItself(spread.colRange(page), evened.colRange(page), page.start == 0);
    return evened;
}

} // namespace pagecam
