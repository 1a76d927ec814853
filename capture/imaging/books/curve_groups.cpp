// Sorts the reference curves of a spread into one group a page.

#include "capture/imaging/books/dewarp_image.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

// The curve joins the page that lies under the same columns. One that overlaps a page without
// matching its width belongs to none.
void JoinGroup(std::vector<CurveGroup> &groups, SRefCurve &curve)
{
    CurveGroup *best = nullptr;
    double bestOverlap = 0, bestMatch = 0;
    for (CurveGroup &group : groups) {
        double overlap = 0, match = 0;
        CurveOverlapRate(group, curve, overlap, match);
        if (overlap > bestOverlap) {
            best = &group;
            bestOverlap = overlap;
            bestMatch = match;
        }
    }
    if (!best || bestOverlap <= 0.75)
        groups.push_back({curve});
    else if (bestMatch > 0.6)
        best->push_back(curve);
}

int HeightOf(const CurveGroup &group)
{
    const auto [top, bottom] = std::minmax_element(group.begin(), group.end(), sort_curve);
    return static_cast<int>(bottom->fMidY) - static_cast<int>(top->fMidY);
}

cv::Rect BoxOf(const CurveGroup &group)
{
    std::vector<cv::Point> points;
    for (const SRefCurve &curve : group)
        for (int x = curve.iStartX; x <= curve.iEndX; x += 5)
            points.emplace_back(x, static_cast<int>(::PolynomialFunction(curve.vCoeffs, x) + 0.5));
    return cv::boundingRect(points);
}

// Removes the smaller one of two groups that cover each other; false when there are none.
bool RemoveCoveredGroup(std::vector<CurveGroup> &groups)
{
    std::vector<cv::Rect> boxes;
    std::transform(groups.begin(), groups.end(), std::back_inserter(boxes), BoxOf);
    for (size_t i = 0; i < boxes.size(); ++i) {
        for (size_t j = i + 1; j < boxes.size(); ++j) {
            if (RectOverlap(boxes[i], boxes[j]) <= 0.5f)
                continue;
            const size_t smaller = boxes[j].area() < boxes[i].area() ? j : i;
            groups.erase(groups.begin() + static_cast<ptrdiff_t>(smaller));
            return true;
        }
    }
    return false;
}

} // namespace

void CDewarpImage::GroupCurves(std::vector<SRefCurve> &curves, std::vector<CurveGroup> &groups,
                               int minSpan)
{
    groups.clear();
    for (SRefCurve &curve : curves)
        JoinGroup(groups, curve);

    const auto isNoPage = [minSpan](const CurveGroup &group) {
        return group.size() < 2 || HeightOf(group) < minSpan;
    };
    groups.erase(std::remove_if(groups.begin(), groups.end(), isNoPage), groups.end());
    while (groups.size() > 1 && RemoveCoveredGroup(groups)) {
    }
}

// The outermost curves are often edges of the pages below: one that lies close to its neighbour
// keeps its place but doesn't bend the page.
void CDewarpImage::FilterCurves(std::vector<CurveGroup> &groups, float ratio)
{
    for (CurveGroup &group : groups) {
        for (SRefCurve &curve : group)
            curve.bUseInFit = true;
        if (group.size() < 3)
            continue;
        const std::vector<float> rows = RowsInCentre(group);
        const float top = rows.front(), height = rows.back() - top;
        if ((rows[1] - top) / height < ratio)
            group.front().bUseInFit = false;
        if ((rows[rows.size() - 2] - top) / height > 1 - ratio)
            group.back().bUseInFit = false;
    }
}

} // namespace pagecam
