#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/pages/cut_page.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <functional>
#include <numeric>

namespace
{

using Contour = std::vector<cv::Point>;
using PointTest = std::function<bool(const cv::Point &)>;
using PointOrder = std::function<bool(const cv::Point &, const cv::Point &)>;

// Where an outline meets the frame's border.
struct End
{
    size_t index = 0;
    cv::Point point;
};

// The first among the points on the border that nothing precedes; the start stands when there is
// none before it.
End FindEnd(const Contour &contour, cv::Point start, const PointTest &isOnBorder,
            const PointOrder &precedes)
{
    End end{0, start};
    for (size_t i = 0; i < contour.size(); i++)
        if (isOnBorder(contour[i]) && precedes(contour[i], end.point))
            end = {i, contour[i]};
    return end;
}

bool IsLeftOf(const cv::Point &a, const cv::Point &b)
{
    return a.x < b.x;
}

bool IsRightOf(const cv::Point &a, const cv::Point &b)
{
    return a.x > b.x;
}

bool IsAbove(const cv::Point &a, const cv::Point &b)
{
    return a.y < b.y;
}

bool IsBelow(const cv::Point &a, const cv::Point &b)
{
    return a.y > b.y;
}

// A page cut off by a corner of the frame meets the border twice: beside the corner and above or
// below it.
struct CutCorner
{
    cv::Point frameCorner;
    End beside;
    End along;
};

bool FindCutCorner(const Contour &contour, cv::Size frame, CutCorner &corner)
{
    const int columns = frame.width, rows = frame.height;
    const auto atTop = [](const cv::Point &p) { return p.y <= 2; };
    const auto atLeft = [](const cv::Point &p) { return p.x <= 2; };
    const auto atRight = [=](const cv::Point &p) { return p.x >= columns - 2; };
    const auto atBottom = [=](const cv::Point &p) { return p.y >= rows - 2; };
    const auto nearBottom = [=](const cv::Point &p) { return p.y >= rows - 3; };

    const cv::Rect box = cv::boundingRect(contour);
    const cv::Point end = box.br();
    if (box.x <= 1 && box.y <= 1)
        corner = {{0, 0},
                  FindEnd(contour, {0, 0}, atTop, IsRightOf),
                  FindEnd(contour, {0, 0}, atLeft, IsBelow)};
    else if (box.y <= 2 && end.x >= columns - 2)
        corner = {{columns - 1, 0},
                  FindEnd(contour, {columns, 0}, atTop, IsLeftOf),
                  FindEnd(contour, {0, 0}, atRight, IsBelow)};
    else if (end.x >= columns - 2 && end.y >= rows - 2)
        corner = {{columns - 1, rows - 1},
                  FindEnd(contour, {columns, 0}, atBottom, IsLeftOf),
                  FindEnd(contour, {0, rows}, atRight, IsAbove)};
    else if (box.x <= 1 && end.y >= rows - 1)
        corner = {{0, rows - 1},
                  FindEnd(contour, {0, 0}, nearBottom, IsRightOf),
                  FindEnd(contour, {0, rows}, atLeft, IsAbove)};
    else
        return false;
    return true;
}

// Keeps the page's own edge, from border to border, and leads it back through the frame's corner.
void CloseThroughCorner(Contour &contour, const CutCorner &corner)
{
    const auto [first, last] = std::minmax(corner.beside.index, corner.along.index);
    contour = Contour(contour.begin() + static_cast<std::ptrdiff_t>(first),
                      contour.begin() + static_cast<std::ptrdiff_t>(last) + 1);
    const bool startsBeside = contour.front() == corner.beside.point;
    contour.push_back(corner.frameCorner);
    contour.push_back(startsBeside ? corner.beside.point : corner.along.point);
}

void DrawLine(cv::Mat &mask, const std::vector<cv::Point> &points)
{
    cv::polylines(mask, points, false, 255, 3);
}

// Fills the contours and joins their first points, and their last ones, in the given order.
bool JoinContours(cv::Mat &mask, const std::vector<Contour> &contours, const PointOrder &precedes,
                  const PointOrder &follows, cv::Point firstStart)
{
    if (IsEmptyPicture(mask) || contours.size() < 2)
        return false;
    const auto any = [](const cv::Point &) { return true; };
    Contour first, last;
    for (const Contour &contour : contours) {
        FillContour(mask, contour, 255);
        first.push_back(FindEnd(contour, firstStart, any, precedes).point);
        last.push_back(FindEnd(contour, {0, 0}, any, follows).point);
    }
    DrawLine(mask, first);
    DrawLine(mask, last);
    return true;
}

double Mean(const Contour &contour, int cv::Point::*coordinate)
{
    return std::accumulate(contour.begin(), contour.end(), 0.0,
                           [=](double sum, const cv::Point &p) { return sum + p.*coordinate; }) /
           static_cast<double>(contour.size());
}

} // namespace

bool CCutPage::CompleteEdgeContour(cv::Mat &mask, std::vector<cv::Point> contour, bool thin)
{
    if (contour.empty())
        return false;
    CutCorner corner;
    if (FindCutCorner(contour, mask.size(), corner))
        CloseThroughCorner(contour, corner);
    if (thin)
        cv::drawContours(mask, std::vector<Contour>{contour}, 0, 0, 3);
    FillContour(mask, contour, thin ? 0 : 255);
    return true;
}

bool CCutPage::CompleteTopDownContour(cv::Mat &mask, std::vector<std::vector<cv::Point>> &contours)
{
    return JoinContours(mask, contours, IsAbove, IsBelow, {0, mask.rows - 1});
}

bool CCutPage::CompleteLeftRightContour(cv::Mat &mask,
                                        std::vector<std::vector<cv::Point>> &contours)
{
    return JoinContours(mask, contours, IsLeftOf, IsRightOf, {mask.cols - 1, 0});
}

bool CCutPage::CompleteSideContour(cv::Mat &mask, std::vector<std::vector<cv::Point>> &contours)
{
    if (IsEmptyPicture(mask) || contours.size() != 1 || contours[0].empty())
        return false;
    const Contour &contour = contours[0];
    const cv::Rect box = cv::boundingRect(contour);
    const int columns = mask.cols, rows = mask.rows;
    const int margin = static_cast<int>(std::max(rows, columns) * 0.02);
    const auto any = [](const cv::Point &) { return true; };

    if (box.x <= 2 && box.br().x >= columns - 2) {
        const double mean = Mean(contour, &cv::Point::y);
        if (mean < margin || mean > rows - margin)
            return false;
        const int border = mean > rows / 2 ? 0 : rows - 1;
        DrawLine(mask, {FindEnd(contour, {columns - 1, 0}, any, IsLeftOf).point,
                        {0, border},
                        {columns - 1, border},
                        FindEnd(contour, {0, 0}, any, IsRightOf).point});
    } else if (box.y <= 2 && box.br().y >= rows - 2) {
        const double mean = Mean(contour, &cv::Point::x);
        if (mean < margin || mean > columns - margin)
            return false;
        const int border = mean < columns / 2 ? columns - 1 : 0;
        DrawLine(mask, {FindEnd(contour, {0, rows - 1}, any, IsAbove).point,
                        {border, 0},
                        {border, rows - 1},
                        FindEnd(contour, {0, 0}, any, IsBelow).point});
    }
    FillContour(mask, contour, 255);
    return true;
}
