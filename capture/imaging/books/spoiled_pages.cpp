#include "capture/imaging/books/spoiled_pages.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/bare_paper.h"
#include "capture/imaging/books/book_bands.h"
#include "capture/imaging/books/dark_card.h"
#include "capture/imaging/books/lost_print.h"
#include "capture/imaging/books/page_exposure.h"
#include "capture/imaging/books/spread_pages.h"
#include "capture/imaging/light/printed_pictures.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

// The even parts of a gray photograph look like paper in a shadow. But paper is written on, or has
// a picture amid its margins.
bool IsGrayPhotograph(const cv::Mat &page, const cv::Mat &blank, const Margins &margins,
                      double paper)
{
    constexpr double darker = 0.85;
    return margins.light < darker * paper && !HasPictureOnPaper(blank) && !IsWrittenPaper(page);
}

// Lamps tint all paper, and it is meant to be white. What has more colour than that may keep it.
bool IsCream(const Margins &cleaned)
{
    constexpr double bright = 240, slightTint = 0.75;
    const cv::Scalar &colour = cleaned.colour;
    return cleaned.light >= bright &&
           std::min({colour[0], colour[1], colour[2]}) >= slightTint * cleaned.light;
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

// The paper beside a picture tells the lamp's tint.
cv::Mat WithoutTint(const cv::Mat &picture, const Margins &paper)
{
    cv::Scalar gain;
    for (int channel = 0; channel < picture.channels(); channel++)
        gain[channel] = paper.light / std::max(paper.colour[channel], 1.0);
    cv::Mat untinted;
    cv::multiply(picture, gain, untinted);
    return untinted;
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

void RestorePage(const cv::Mat &original, cv::Mat cleaned, const CleanPart &part,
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
    const Margins cleanMargins = LookAtMargins(rest);
    if (!areAlike && IsGrayPhotograph(page, before, part.margins, paper))
        ExposedLike(page, other).copyTo(rest);
    else if (areAlike && cleanMargins.light < white)
        WithWhiteMargins(page, part.margins).copyTo(rest);
    else
        RestoreLostPrint(page, rest, before, after,
                         (areAlike && isOtherWhite) || IsCream(cleanMargins));
    rest.copyTo(cleaned(part.part));
    for (const cv::Range &band :
         {cv::Range(0, part.part.y), cv::Range(part.part.br().y, original.rows)})
        if (!band.empty())
            ExposedLike(WithoutTint(original.rowRange(band), part.margins), part.margins)
                .copyTo(cleaned.rowRange(band));
}

} // namespace

void RestoreSpoiledPages(const cv::Mat &original, cv::Mat &cleaned, int spine)
{
    const std::vector<cv::Range> columns = PagesOf(cleaned, spine);
    std::vector<cv::Mat> pages;
    for (const cv::Range &page : columns)
        pages.push_back(original.colRange(page));
    const std::vector<CleanPart> parts = FindCleanParts(pages);
    double paper = 0;
    std::vector<bool> areWhite;
    for (size_t i = 0; i < pages.size(); i++) {
        paper = std::max(paper, parts[i].margins.light);
        areWhite.push_back(HasWhiteMargins(cleaned.colRange(columns[i])(parts[i].part)));
    }
    for (size_t i = 0; i < pages.size(); i++)
        RestorePage(pages[i], cleaned.colRange(columns[i]), parts[i],
                    pages.size() == 2 ? parts[1 - i].margins : Margins(), paper,
                    pages.size() == 2 && areWhite[1 - i]);
}

} // namespace pagecam
