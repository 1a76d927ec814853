#include "capture/imaging/books/reference_curves.h"

#include "capture/imaging/basics/geometry.h"

#include <algorithm>
#include <map>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

int CentreColumn(const CurveGroup &group)
{
    int sum = 0;
    for (const SRefCurve &curve : group)
        sum += (curve.iStartX + curve.iEndX) / 2;
    return group.empty() ? 0 : sum / static_cast<int>(group.size());
}

} // namespace

std::vector<float> RowsInCentre(const CurveGroup &group)
{
    const int centre = CentreColumn(group);
    std::vector<float> rows;
    for (const SRefCurve &curve : group)
        rows.push_back(static_cast<float>(PolynomialFunction(curve.vCoeffs, centre)));
    return rows;
}

bool sort_curve(const SRefCurve &a, const SRefCurve &b)
{
    return a.fMidY < b.fMidY;
}

bool sort_curve_group(const CurveGroup &a, const CurveGroup &b)
{
    return CentreColumn(a) < CentreColumn(b);
}

bool NearPageBoundary(std::vector<cv::Point> &points, cv::Rect page, float ratio)
{
    const cv::Rect box = cv::boundingRect(points);
    const int band = static_cast<int>(page.height * ratio + 0.5f);
    return box.y < page.y + band || box.br().y > page.br().y - band;
}

void FilterEdgePixels(std::vector<cv::Point> &points, int centreRow, cv::Mat &mask)
{
    const cv::Rect inside({}, mask.size());
    std::map<int, std::pair<int, int>> columns; // topmost and lowest row
    for (const cv::Point &point : points) {
        if (!inside.contains(point) || !mask.at<uchar>(point))
            continue;
        auto &[top, bottom] = columns.try_emplace(point.x, point.y, point.y).first->second;
        top = std::min(top, point.y);
        bottom = std::max(bottom, point.y);
    }
    points.clear();
    for (const auto &[x, rows] : columns)
        points.emplace_back(x, rows.first > centreRow ? rows.first : rows.second);
}

void CurveOverlapRate(CurveGroup &group, SRefCurve &curve, double &firstRate, double &secondRate)
{
    firstRate = 0;
    secondRate = 1;
    const double length = curve.iEndX - curve.iStartX;
    double longest = 0;
    for (const SRefCurve &member : group) {
        const double overlap =
            std::min(curve.iEndX, member.iEndX) - std::max(curve.iStartX, member.iStartX);
        const double memberLength = member.iEndX - member.iStartX;
        if (memberLength > longest) {
            longest = memberLength;
            secondRate = overlap / (std::max(curve.iEndX, member.iEndX) -
                                    std::min(curve.iStartX, member.iStartX));
        }
        firstRate = std::max({firstRate, overlap / memberLength, overlap / length});
    }
}

float RectOverlap(cv::Rect &a, cv::Rect &b)
{
    return static_cast<float>((a & b).area()) / static_cast<float>(std::min(a.area(), b.area()));
}

} // namespace pagecam
