// Text lines as chains of neighbouring letters. No operation of the application asks for them.

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/dewarp_image.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

// A line needs at least 16 letters in all, so short lines and stray marks are dropped.
constexpr size_t kFewestLinks = 15; // besides the letter that a chain starts with

cv::Point CentreOf(cv::Rect box)
{
    return {box.x + box.width / 2, box.y + box.height / 2};
}

// Greedy search: each seed letter grows a chain to the left, then to the right. Both ways share
// m_used, so a letter joins at most one chain.
class LetterChains
{
public:
    LetterChains(std::vector<cv::Rect> boxes, int minSide, int maxSide, int pageEdge)
        : m_boxes(std::move(boxes)),
          m_used(m_boxes.size(), false),
          m_minSide(minSide),
          m_maxSide(maxSide),
          m_pageEdge(pageEdge)
    {
    }

    // The centres of each line's letters, from left to right.
    std::vector<std::vector<cv::Point2f>> Find()
    {
        std::vector<std::vector<cv::Point2f>> lines;
        for (size_t seed = 0; seed < m_boxes.size(); ++seed) {
            // Seeds face stricter tests than the letters that follow them. With a minimum side of
            // 10 a seed needs an area of 200, a follower only 100.
            if (m_used[seed] || !IsSquare(m_boxes[seed], 0.8f) ||
                m_boxes[seed].area() < 2 * m_minSide * m_minSide ||
                m_boxes[seed].area() > m_maxSide * m_maxSide)
                continue;
            // Marked before growing, or the seed would be its own nearest neighbour, at distance
            // 0.
            m_used[seed] = true;
            int reach = std::max(m_boxes[seed].width, m_boxes[seed].height);
            std::vector<size_t> chain = Grow(seed, -1, reach);
            // Starts with the reach that the left side ended with, since Grow changes it by
            // reference.
            const std::vector<size_t> right = Grow(seed, 1, reach);
            // The letters of a chain that is too short stay used, so no later seed can pick them
            // up.
            if (chain.size() + right.size() < kFewestLinks)
                continue;
            // Grow lists letters outwards from the seed, so the left half has to be turned round.
            std::reverse(chain.begin(), chain.end());
            chain.push_back(seed);
            chain.insert(chain.end(), right.begin(), right.end());
            lines.emplace_back();
            for (const size_t letter : chain)
                lines.back().emplace_back(CentreOf(m_boxes[letter]));
        }
        return lines;
    }

private:
    // At 0.4 a box of 10 by 20 passes with 0.5, one of 10 by 30 fails with 0.33.
    static bool IsSquare(cv::Rect box, float ratio)
    {
        const float width = static_cast<float>(box.width), height = static_cast<float>(box.height);
        return width / height >= ratio && height / width >= ratio;
    }

    // Ends because each step uses up a letter. A small letter doesn't lower the reach: from 20, a
    // box of 15 by 30 raises it to 30, if m_maxSide allows.
    std::vector<size_t> Grow(size_t from, int direction, int &reach)
    {
        std::vector<size_t> links;
        for (size_t next = FindNeighbour(from, direction, reach); next < m_boxes.size();
             next = FindNeighbour(next, direction, reach)) {
            links.push_back(next);
            m_used[next] = true;
            const int side = std::max(m_boxes[next].width, m_boxes[next].height);
            reach = std::min(std::max(reach, side), m_maxSide);
        }
        return links;
    }

    // The nearest free letter on that side, or the number of letters when there is none.
    size_t FindNeighbour(size_t from, int direction, int reach) const
    {
        size_t nearest = m_boxes.size();
        // Above any distance that CanFollow lets through, which is 3.5 times the reach at most. Of
        // equally near letters the first wins.
        int smallest = 4 * m_maxSide;
        for (size_t i = 0; i < m_boxes.size(); ++i) {
            if (m_used[i] || !CanFollow(m_boxes[from], m_boxes[i], direction, reach))
                continue;
            const cv::Point way = CentreOf(m_boxes[i]) - CentreOf(m_boxes[from]);
            const int distance = std::abs(way.x) + std::abs(way.y);
            if (distance < smallest) {
                smallest = distance;
                nearest = i;
            }
        }
        return nearest;
    }

    bool CanFollow(cv::Rect current, cv::Rect next, int direction, int reach) const
    {
        const cv::Point way = CentreOf(next) - CentreOf(current);
        // Compares left edges: with the page edge at 500, boxes starting at 480 and 510 can't be
        // linked. A page edge below 1 turns the test off.
        const bool acrossSpine = m_pageEdge >= 1 && std::min(current.x, next.x) < m_pageEdge &&
                                 m_pageEdge < std::max(current.x, next.x);
        // With a reach of 20, centres may lie 50 apart sideways and 20 in height. The boxes must
        // also share some height, or at least touch in it.
        return next.area() >= m_minSide * m_minSide && next.area() <= m_maxSide * m_maxSide &&
               IsSquare(next, 0.4f) && (next.x - current.x) * direction >= 0 && !acrossSpine &&
               std::abs(way.y) <= reach && std::abs(way.x) <= 2.5 * reach &&
               std::max(current.y, next.y) <= std::min(current.br().y, next.br().y);
    }

    // Must stay declared before m_used, which takes its size from the boxes already moved in here.
    std::vector<cv::Rect> m_boxes;
    std::vector<bool> m_used;
    int m_minSide, m_maxSide, m_pageEdge;
};

// False when nothing bright is in the picture.
bool FindPages(const cv::Mat &picture, cv::Mat &mask)
{
    cv::Mat small = DarkestChannel(Shrink(picture, 0.2));
    // Smears the print into the paper, so that a page becomes one bright area. Otsu's method then
    // picks the threshold itself, and the 0 passed for it is ignored.
    cv::blur(small, small, {41, 41});
    cv::threshold(small, small, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
    const auto contours = OuterContours(small);
    mask = cv::Mat::zeros(small.size(), CV_8U);
    for (const std::vector<cv::Point> &contour : contours)
        if (cv::contourArea(contour) > static_cast<int>(small.total()) / 4)
            FillContour(mask, contour, 255);
    cv::resize(mask, mask, picture.size(), 0, 0, cv::INTER_LINEAR);
    // Counts outlines of any size, though only those over a quarter of the picture are filled in.
    // The mask can therefore be empty on true, which leaves no ink and no letters.
    return !contours.empty();
}

std::vector<cv::Rect> FindLetters(const cv::Mat &picture, const cv::Mat &pages, int minSide,
                                  int maxSide)
{
    cv::Mat ink;
    // Ink is at least 15 levels darker than the weighted mean of the 51 by 51 pixels around it, so
    // uneven light matters little.
    cv::adaptiveThreshold(ToGray(picture), ink, 255, cv::ADAPTIVE_THRESH_GAUSSIAN_C,
                          cv::THRESH_BINARY_INV, 51, 15);
    ink &= pages;
    // The parts of one letter flow together.
    for (const std::vector<cv::Point> &contour : OuterContours(ink)) {
        const cv::Rect box = cv::boundingRect(contour);
        // Filling the boxes joins parts whose boxes overlap, and the second search then sees one
        // outline. Specks and large shapes aren't filled but still get a box below; LetterChains
        // sorts them out by area.
        if (box.area() >= minSide * minSide && box.area() <= maxSide * maxSide)
            ink(box).setTo(255);
    }
    std::vector<cv::Rect> letters;
    for (const std::vector<cv::Point> &contour : OuterContours(ink))
        letters.push_back(cv::boundingRect(contour));
    return letters;
}

} // namespace

// On false the curves are left as they were. True only means that the search ran: the list may be
// empty.
bool CDewarpImage::DetectTextLine(cv::Mat picture, std::vector<SRefCurve> &curves, int pageEdge)
{
    cv::Mat pages;
    if (IsEmptyPicture(picture) || !FindPages(picture, pages))
        return false;
    LetterChains chains(FindLetters(picture, pages, m_iMinBlockSize, m_iMaxBlockSize),
                        m_iMinBlockSize, m_iMaxBlockSize, pageEdge);
    curves.clear();
    for (const std::vector<cv::Point2f> &line : chains.Find()) {
        SRefCurve curve;
        // A line that can't be fitted is left out, and the others are kept.
        if (!FitPolynomial(line, curve.vCoeffs, 2, 0.2f))
            continue;
        curve.iStartX = static_cast<int>(line.front().x);
        curve.iEndX = static_cast<int>(line.back().x);
        // The height of the curve at its middle column, rounded down: from 100 to 401 that is
        // column 250.
        curve.fMidY = static_cast<float>(
            PolynomialFunction(curve.vCoeffs, (curve.iStartX + curve.iEndX) / 2));
        curve.iKind = 1;
        curves.push_back(curve);
    }
    return true;
}

} // namespace pagecam
