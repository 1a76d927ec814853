#include "capture/imaging/overhangs.h"

#include "capture/imaging/desk_colours.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>

namespace
{

// All lengths are pixels of the small picture.
constexpr double leastStep = 18;    // gray levels, between paper and what lies beside it
constexpr size_t shortestGap = 20;  // in a sheet's edge, by a paper over it: pens are narrower
constexpr size_t shortestEdge = 10; // between two gaps: what is shorter is no edge but noise
constexpr size_t margin = 20;       // beside a gap the desk can't be told from what lies there
constexpr size_t nearCorner = 16;   // from a corner to where the desk's colour is read
constexpr float beside = 5;         // from the edge to what is surely desk, or lies over the edge
constexpr double leastArea = 150;
constexpr double leastClear = 0.75;   // of a paper's outline
constexpr double leastStraight = 0.7; // the rest are its corners

struct Stretch
{
    size_t from, to; // beyond the rim's last point it goes on at the first
};

double StepAcross(const cv::Mat &picture, cv::Point2f a, cv::Point2f b)
{
    const cv::Rect frame({}, picture.size());
    const cv::Point from(a), to(b);
    if (!frame.contains(from) || !frame.contains(to))
        return 255; // what the frame cuts off hides nothing
    return cv::norm(picture.at<cv::Vec3b>(from), picture.at<cv::Vec3b>(to), cv::NORM_INF);
}

// The points along a sheet's four sides.
class Rim
{
public:
    Rim(const cv::Mat &picture, const Sheet &sheet) : m_picture(picture)
    {
        for (size_t i = 0; i < 4; i++) {
            m_sides[i].from = m_points.size();
            AddSide(sheet.corners[i], sheet.corners[(i + 1) % 4],
                    (sheet.corners[0] + sheet.corners[2]) * 0.5f);
            m_sides[i].to = m_points.size();
        }
        const cv::Vec3b paper = ColourOfPaper();
        for (size_t i = 0; i < m_points.size(); i++)
            if (const cv::Point at = Beside(i);
                cv::Rect({}, picture.size()).contains(at) &&
                cv::norm(picture.at<cv::Vec3b>(at), paper, cv::NORM_INF) < leastStep)
                m_points[i].isSeen = false;
        for (const Stretch &side : m_sides)
            HideCovered(side, paper);
    }

    // Where the sheet's edge can't be seen, because something may lie over it.
    std::vector<Stretch> FindGaps() const
    {
        const auto isSeen = [](const Point &point) { return point.isSeen; };
        const auto start = static_cast<size_t>(
            std::find_if(m_points.begin(), m_points.end(), isSeen) - m_points.begin());
        std::vector<Stretch> gaps;
        for (size_t i = start; i < start + m_points.size(); i++) {
            if (At(i).isSeen)
                continue;
            if (!gaps.empty() && i - gaps.back().to <= shortestEdge)
                gaps.back().to = i + 1;
            else
                gaps.push_back({i, i + 1});
        }
        gaps.erase(std::remove_if(gaps.begin(), gaps.end(), IsShort), gaps.end());
        return gaps;
    }

    // The desk goes on around a corner. A side where it doesn't is no edge of the sheet, but ends
    // at a band that is printed on it or at a paper that covers all of the edge.
    std::vector<Stretch> FindSidesWithoutDesk() const
    {
        std::array<bool, 4> changes; // of colour, at the corner before the side
        for (size_t i = 0; i < 4; i++)
            changes[i] = cv::norm(ColourBeside(m_sides[i].from + nearCorner),
                                  ColourBeside(m_sides[(i + 3) % 4].to - nearCorner),
                                  cv::NORM_INF) >= leastStep;
        std::vector<Stretch> sides;
        for (size_t i = 0; i < 4; i++)
            if (changes[i] && changes[(i + 1) % 4])
                sides.push_back(m_sides[i]);
        return sides;
    }

    // Labels what lies beside a stretch.
    void Mark(cv::Mat &marks, const Stretch &stretch, int label) const
    {
        for (size_t i = stretch.from; i < stretch.to; i++)
            if (const cv::Point at = Beside(i); cv::Rect({}, marks.size()).contains(at))
                marks.at<int>(at) = label;
    }

    size_t Length() const { return m_points.size(); }

private:
    struct Point
    {
        cv::Point2f at, outwards;
        bool isSeen; // as the edge between the sheet and something else
    };

    static bool IsShort(const Stretch &gap) { return gap.to - gap.from < shortestGap; }

    void AddSide(cv::Point2f from, cv::Point2f to, cv::Point2f centre)
    {
        const auto length = static_cast<float>(cv::norm(to - from));
        const cv::Point2f way = (to - from) / length;
        cv::Point2f outwards(way.y, -way.x);
        if (outwards.dot(from - centre) < 0)
            outwards = -outwards;
        for (float t = 0; t < length; t++) {
            Point point{from + way * t, outwards, false};
            for (const float offset : {-2.0f, 0.0f, 2.0f})
                point.isSeen |= StepAcross(m_picture, point.at + outwards * (offset - 3),
                                           point.at + outwards * (offset + 3)) >= leastStep;
            m_points.push_back(point);
        }
    }

    // Writing on a paper that lies over the edge may look like the edge itself. But where the same
    // desk lies at both ends of a side, what resembles the sheet more is no desk.
    void HideCovered(const Stretch &side, const cv::Vec3d &paper)
    {
        if (side.to - side.from < 4 * nearCorner)
            return;
        const cv::Vec3d desk = ColourBeside(side.from + nearCorner);
        if (cv::norm(desk, ColourBeside(side.to - nearCorner), cv::NORM_INF) >= leastStep)
            return;
        for (size_t i = side.from; i < side.to; i++) {
            const cv::Point at = Beside(i);
            if (!cv::Rect({}, m_picture.size()).contains(at))
                continue;
            const cv::Vec3d colour = m_picture.at<cv::Vec3b>(at);
            const double step = cv::norm(colour, desk, cv::NORM_INF);
            if (step >= 2 * leastStep && step > 2 * cv::norm(colour, paper, cv::NORM_INF))
                m_points[i].isSeen = false;
        }
    }

    const Point &At(size_t i) const { return m_points[i % m_points.size()]; }
    cv::Point Beside(size_t i) const { return At(i).at + At(i).outwards * beside; }

    // In the middle of what lies along the sheet's edges.
    cv::Vec3b ColourOfPaper() const
    {
        std::array<std::vector<uchar>, 3> channels;
        for (const Point &point : m_points)
            if (const cv::Point at = point.at - point.outwards * beside;
                cv::Rect({}, m_picture.size()).contains(at))
                for (int i = 0; i < 3; i++)
                    channels[i].push_back(m_picture.at<cv::Vec3b>(at)[i]);
        cv::Vec3b colour;
        for (int i = 0; i < 3; i++) {
            const auto middle =
                channels[i].begin() + static_cast<std::ptrdiff_t>(channels[i].size() / 2);
            std::nth_element(channels[i].begin(), middle, channels[i].end());
            colour[i] = middle == channels[i].end() ? 0 : *middle;
        }
        return colour;
    }

    cv::Vec3d ColourBeside(size_t position) const
    {
        cv::Vec3d sum;
        double count = 0;
        for (size_t i = position - 8; i <= position + 8; i++)
            if (const cv::Point at = Beside(i); cv::Rect({}, m_picture.size()).contains(at)) {
                sum += m_picture.at<cv::Vec3b>(at);
                count++;
            }
        return sum / std::max(count, 1.0);
    }

    const cv::Mat m_picture;
    std::vector<Point> m_points;
    std::array<Stretch, 4> m_sides;
};

constexpr int deskLabel = 1, sheetLabel = 2, firstLabel = 3;

// What lies beside each stretch is grown until it meets the desk. Stretch i gets the label
// firstLabel + i.
cv::Mat Grow(const cv::Mat &picture, const cv::Mat &sheet, const Rim &rim,
             const std::vector<Stretch> &stretches)
{
    cv::Mat marks = cv::Mat::zeros(picture.size(), CV_32S);
    rim.Mark(marks, {0, rim.Length()}, deskLabel);
    int label = firstLabel;
    for (const Stretch &stretch : stretches) {
        const size_t from = stretch.from + rim.Length(), to = stretch.to + rim.Length();
        rim.Mark(marks, {from - margin, to + margin}, 0);
        rim.Mark(marks, {from + 3, to - 3}, label++);
    }
    cv::rectangle(marks, {0, 0}, {marks.cols - 1, marks.rows - 1}, deskLabel, 2);
    marks.setTo(sheetLabel, sheet);

    cv::Mat walled = picture.clone();
    walled.setTo(cv::Scalar(255, 0, 255), sheet); // nothing grows into the sheet or out of it
    cv::watershed(walled, marks);
    ShowStep("what may belong to the sheet", marks >= firstLabel);
    return marks;
}

// Whether a region has the straight, clear sides of a paper where it doesn't touch the sheet.
bool IsPaper(const cv::Mat &picture, const cv::Mat &nearSheet,
             const std::vector<cv::Point> &outline)
{
    constexpr size_t reach = 5;
    constexpr int slack = 9; // degrees
    std::array<int, 90> directions{};
    int length = 0, clear = 0;
    const size_t count = outline.size();
    for (size_t i = 0; i < count; i++) {
        if (nearSheet.at<uchar>(outline[i]))
            continue;
        const cv::Point2f way = outline[(i + reach) % count] - outline[(i + count - reach) % count];
        const cv::Point2f at = outline[i];
        const cv::Point2f aside =
            cv::Point2f(way.y, -way.x) / std::max(1.0f, static_cast<float>(cv::norm(way)));
        clear += StepAcross(picture, at - aside * 4, at + aside * 4) >= leastStep;
        directions[cvRound(cv::fastAtan2(way.y, way.x)) % 90]++;
        length++;
    }
    int straight = 0;
    for (int i = 0; i < 90; i++) {
        int along = 0;
        for (int j = -slack; j <= slack; j++)
            along += directions[(i + j + 90) % 90];
        straight = std::max(straight, along);
    }
    return length > 15 && clear >= leastClear * length && straight >= leastStraight * length;
}

} // namespace

std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const Sheet &sheet)
{
    const Rim rim(picture, sheet);
    std::vector<Stretch> stretches = rim.FindSidesWithoutDesk();
    for (const Stretch &gap : rim.FindGaps())
        stretches.push_back(gap);
    if (stretches.empty())
        return {};
    cv::Mat covered = cv::Mat::zeros(picture.size(), CV_8U), nearSheet;
    FillContour(covered, {sheet.corners.begin(), sheet.corners.end()}, 255);
    cv::dilate(covered, covered, cv::Mat::ones(3, 3, CV_8U));
    cv::dilate(covered, nearSheet, cv::Mat::ones(9, 9, CV_8U));

    const cv::Mat regions = Grow(picture, covered, rim, stretches);
    std::vector<cv::Point2f> overhangs;
    for (size_t i = 0; i < stretches.size(); i++) {
        const cv::Mat region = regions == firstLabel + static_cast<int>(i);
        for (const std::vector<cv::Point> &outline : OuterContours(region, cv::CHAIN_APPROX_NONE))
            if (cv::contourArea(outline) >= leastArea && IsPaper(picture, nearSheet, outline) &&
                !IsColouredAsDesk(picture, nearSheet, region))
                overhangs.insert(overhangs.end(), outline.begin(), outline.end());
    }
    return overhangs;
}
