// Cleans a flattened spread: in black and white, or with an even, white background.

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/basics/steps.h"
#include "capture/imaging/books/bare_paper.h"
#include "capture/imaging/books/book_bands.h"
#include "capture/imaging/books/book_light.h"
#include "capture/imaging/books/dark_card.h"
#include "capture/imaging/books/desk_and_hands.h"
#include "capture/imaging/books/dewarp_image.h"
#include "capture/imaging/books/lost_print.h"
#include "capture/imaging/books/page_margins.h"
#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/light/printed_pictures.h"
#include "capture/imaging/pages/cut_page.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

// The outlines of letters: edges that belong to nothing larger.
cv::Mat LetterEdges(const cv::Mat &picture)
{
    cv::Mat edges;
    cv::Canny(ToGray(picture), edges, 60, 180);
    for (const std::vector<cv::Point> &contour : OuterContours(edges)) {
        const cv::Rect box = cv::boundingRect(contour);
        if (std::max(box.width, box.height) > 48)
            FillContour(edges, contour, 0);
    }
    return edges;
}

// The columns of the one page or of both.
std::vector<cv::Range> PagesOf(const cv::Mat &spread, int pageEdge)
{
    const int spine = std::clamp(pageEdge, 0, spread.cols);
    std::vector<cv::Range> pages;
    for (const cv::Range &page : {cv::Range(0, spine), cv::Range(spine, spread.cols)})
        if (!page.empty())
            pages.push_back(page);
    return pages;
}

// Whether the clean-up took a gray photograph for paper in a shadow: a large part of the page was
// darker than paper, came out white, and has no writing on it.
bool IsBleached(const cv::Mat &cleaned, const cv::Mat &blankBefore, const cv::Mat &blankAfter,
                double paper)
{
    constexpr double darker = 0.85, leastShare = 0.25, mostWriting = 0.005;
    constexpr int white = 248, ink = 140;
    const cv::Size size(192, 272);
    cv::Mat before, after, writing;
    cv::resize(blankBefore, before, size, 0, 0, cv::INTER_AREA);
    cv::resize(blankAfter, after, size, 0, 0, cv::INTER_AREA);
    cv::Mat bleached =
        (BrightestChannel(before) < darker * paper) & (DarkestChannel(after) >= white);
    cv::morphologyEx(bleached, bleached, cv::MORPH_OPEN, cv::Mat::ones(3, 3, CV_8U));
    if (cv::countNonZero(bleached) < leastShare * size.area())
        return false;
    cv::resize(cleaned, writing, size * 4, 0, 0, cv::INTER_AREA);
    cv::resize(DarkestChannel(writing) < ink, writing, size, 0, 0, cv::INTER_AREA);
    cv::Mat parts, boxes, centres;
    const int count = cv::connectedComponentsWithStats(bleached, parts, boxes, centres);
    for (int part = 1; part < count; part++)
        if (boxes.at<int>(part, cv::CC_STAT_AREA) >= leastShare * size.area() &&
            cv::mean(writing, parts == part)[0] < mostWriting * 255)
            return true;
    return false;
}

// That of the page's paper, or of the lights in its pictures.
double BrightLight(const cv::Mat &page)
{
    constexpr double share = 0.99; // of the page isn't brighter
    cv::Mat small;
    cv::resize(BrightestChannel(page), small, {96, 136}, 0, 0, cv::INTER_AREA);
    const std::vector<uchar> lights(small.begin<uchar>(), small.end<uchar>());
    return std::max<double>(Quantile(lights, share), 1);
}

// A page that can't be cleaned beside one that was: it gets the same exposure, as far as its own
// bright parts bear it.
cv::Mat ExposedLike(const cv::Mat &page, const Margins &other)
{
    constexpr double mostGain = 1.5;
    cv::Mat exposed;
    const double level = std::max(other.light, BrightLight(page));
    page.convertTo(exposed, -1, other.arePaper ? std::min(255 / level, mostGain) : 1);
    return exposed;
}

// A picture whose page lies in a shadow has too little paper around it to tell that beside a lit
// page. That page gets the other one's light. Its margin at the spine may be out of sight: together
// with its mirror image it needs none.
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

bool IsDark(const cv::Mat &page)
{
    constexpr double darkest = 90;
    return cv::mean(ToGray(page))[0] < darkest;
}

// As single pages are made.
cv::Mat BlackAndWhite(const cv::Mat &page)
{
    CBinarization binarization;
    cv::Mat result = binarization.AdaptiveThreshold(page, 121, 10, 0.35);
    binarization.RemoveNoise(result, 5);
    return result;
}

// A page of pictures may show too little paper to tell its light everywhere. Its margins become
// white all the same, as those of the other page do.
cv::Mat WithWhiteMargins(const cv::Mat &page, const Margins &margins)
{
    cv::Mat white = OnWhitePaper(page, WithoutWriting(page));
    if (!white.empty())
        return white;
    cv::Scalar gain;
    for (int channel = 0; channel < page.channels(); channel++)
        gain[channel] = 255 / std::max(margins.colour[channel], 1.0);
    cv::multiply(page, gain, white);
    return white;
}

// A binder or a photograph may hide the margins, and a shadow may lie over all of the page: bare
// paper with writing is paper all the same. On the even ground of a photograph there may stand a
// title.
bool IsWrittenPaper(const cv::Mat &page)
{
    constexpr double mostColour = 0.2, leastBare = 0.4, mostlyBare = 0.7;
    constexpr double someWriting = 0.004, muchWriting = 0.06;
    if (page.channels() != 3)
        return false;
    const cv::Mat blank = WithoutWriting(page), colours = Logarithms(blank),
                  paper = FindBarePaper(colours);
    const double bare = cv::countNonZero(paper) / static_cast<double>(paper.total());
    if (bare < leastBare)
        return false;
    const cv::Scalar usual = UsualColours(colours, paper);
    const auto [least, most] = std::minmax({usual[0], usual[1], usual[2]});
    return most - least < mostColour &&
           ShareOfWriting(page, blank, paper) >= (bare < mostlyBare ? muchWriting : someWriting);
}

// Whether both pages' margins have one colour, though something may lie over those of one.
bool AreOfOneColour(const Margins &one, const Margins &other)
{
    constexpr double mostDarker = 0.8, sameTint = 0.04;
    std::vector<double> shares;
    for (int channel = 0; channel < 3; channel++)
        shares.push_back(one.colour[channel] / std::max(other.colour[channel], 1.0));
    const auto [least, most] = std::minmax_element(shares.begin(), shares.end());
    return *least >= mostDarker && *most <= 1 / mostDarker && *most - *least <= sameTint;
}

bool AreAlike(const Margins &one, const Margins &other)
{
    return (one.arePaper || other.arePaper) && AreOfOneColour(one, other);
}

bool HasWhiteMargins(const cv::Mat &page)
{
    constexpr double white = 240;
    const cv::Scalar colour = LookAtMargins(page).colour;
    return std::min({colour[0], colour[1], colour[2]}) >= white;
}

// What the clean-up works on: the page between printed bands.
struct CleanPart
{
    cv::Rect part;
    Margins margins;
};

// Dark card isn't whitened, nor is a page of it that has no photographs.
void ExceptDarkCard(std::vector<CleanPart> &parts, const std::vector<cv::Mat> &pages)
{
    std::vector<Margins> cards;
    for (size_t i = 0; i < pages.size(); i++)
        if (parts[i].margins.arePaper && IsDarkCard(WithoutWriting(pages[i])))
            cards.push_back(parts[i].margins);
    for (CleanPart &part : parts)
        for (const Margins &card : cards)
            if (AreOfOneColour(part.margins, card))
                part.margins.arePaper = false;
}

std::vector<CleanPart> FindCleanParts(const std::vector<cv::Mat> &pages)
{
    std::vector<CleanPart> parts;
    for (const cv::Mat &page : pages) {
        const cv::Rect part = WithoutBands(page);
        parts.push_back({part, LookAtMargins(page(part))});
    }
    // One page would come out white and the other one gray.
    if (std::any_of(parts.begin(), parts.end(),
                    [](const CleanPart &part) { return !part.margins.arePaper; }))
        for (size_t i = 0; i < pages.size(); i++)
            parts[i] = {cv::Rect({}, pages[i].size()), LookAtMargins(pages[i])};
    ExceptDarkCard(parts, pages);
    return parts;
}

// The clean-up takes what is no paper for shadows. Puts back what it has spoiled on a page.
void RestorePictures(const cv::Mat &original, cv::Mat cleaned, const CleanPart &part,
                     const Margins &other, double paper, bool isOtherWhite)
{
    constexpr double white = 240;
    const bool areAlike = AreAlike(part.margins, other);
    if (!part.margins.arePaper) {
        (areAlike || IsWrittenPaper(original) ? WithWhiteMargins(original, part.margins)
                                              : ExposedLike(original, other))
            .copyTo(cleaned);
        return;
    }
    const cv::Mat page = original(part.part);
    cv::Mat rest = cleaned(part.part).clone();
    const cv::Mat before = WithoutWriting(page), after = WithoutWriting(rest);
    if (IsBleached(rest, before, after, areAlike ? part.margins.light : paper) &&
        !HasPictureOnPaper(before) && !IsWrittenPaper(page))
        ExposedLike(page, other).copyTo(rest);
    else if (areAlike && LookAtMargins(rest).light < white)
        WithWhiteMargins(page, part.margins).copyTo(rest);
    else
        RestoreLostPrint(page, rest, before, after, areAlike && isOtherWhite);
    rest.copyTo(cleaned(part.part));
    for (const cv::Range &band :
         {cv::Range(0, part.part.y), cv::Range(part.part.br().y, original.rows)})
        if (!band.empty())
            ExposedLike(original.rowRange(band), part.margins).copyTo(cleaned.rowRange(band));
}

void RestorePictures(const cv::Mat &original, cv::Mat &picture, int pageEdge)
{
    const std::vector<cv::Range> columns = PagesOf(picture, pageEdge);
    std::vector<cv::Mat> pages;
    for (const cv::Range &page : columns)
        pages.push_back(original.colRange(page));
    const std::vector<CleanPart> parts = FindCleanParts(pages);
    double paper = 0;
    std::vector<bool> areWhite;
    for (size_t i = 0; i < pages.size(); i++) {
        paper = std::max(paper, parts[i].margins.light);
        areWhite.push_back(HasWhiteMargins(picture.colRange(columns[i])(parts[i].part)));
    }
    for (size_t i = 0; i < pages.size(); i++)
        RestorePictures(pages[i], picture.colRange(columns[i]), parts[i],
                        pages.size() == 2 ? parts[1 - i].margins : Margins(), paper,
                        pages.size() == 2 && areWhite[1 - i]);
}

} // namespace

void CDewarpImage::Binarize(cv::Mat &picture, int pageEdge, float, int)
{
    if (IsEmptyPicture(picture))
        return;
    cv::Mat result(picture.size(), CV_8U);
    // The rim of a shadow would come out as a line.
    const cv::Mat even = EvenlyLit(picture, pageEdge);
    for (const cv::Range &columns : PagesOf(picture, pageEdge)) {
        const cv::Mat page = picture.colRange(columns);
        cv::Mat target = result.colRange(columns);
        if (LookAtMargins(page).arePaper) {
            BlackAndWhite(even.colRange(columns)).copyTo(target);
            CCutPage().FillBlackEdgeRegion(target, 0.05f, 21);
        } else if (IsDark(page)) { // writing is what is brighter
            cv::bitwise_not(BlackAndWhite(~page), target);
        } else {
            BlackAndWhite(page).copyTo(target);
        }
    }
    picture = result;
}

void CDewarpImage::RemoveBackground(cv::Mat &picture, int &pageEdge, float ratio, int offset)
{
    if (IsEmptyPicture(picture))
        return;
    const cv::Mat original = WithPagesLitAlike(picture, pageEdge);
    ShowStep("flattened", original);
    picture = EvenlyLit(original, pageEdge);
    ShowStep("evenly lit", picture);
    // Letters keep the colours that they were photographed with.
    cv::Mat content, unused;
    DetectKeyInfo(picture, content, unused, pageEdge, ratio, offset);
    original.copyTo(picture, content & LetterEdges(picture));
    RestorePictures(original, picture, pageEdge);
    ShowStep("with its pictures", picture);
    WhitenDeskAndHands(picture, pageEdge);
}

} // namespace pagecam
