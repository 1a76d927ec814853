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

// What lies beside a sheet, all along its four sides.
class Rim
{
public:
    Rim(const cv::Mat &picture, const Sheet &sheet)
    {
        const cv::Point2f centre = (sheet.corners[0] + sheet.corners[2]) * 0.5f;
        for (size_t i = 0; i < 4; i++)
            AddSide(picture, sheet.corners[i], sheet.corners[(i + 1) % 4], centre);
        if (!m_points.empty())
            FollowDesk();
    }

    // Where something lies over the edge of the sheet, or goes on beyond it.
    std::vector<Stretch> FindCovered() const
    {
        const auto start = static_cast<size_t>(
            std::find_if(m_points.begin(), m_points.end(), IsDesk) - m_points.begin());
        std::vector<Stretch> stretches;
        for (size_t i = start; i < start + m_points.size(); i++) {
            if (IsDesk(At(i)))
                continue;
            if (!stretches.empty() && i - stretches.back().to <= shortestEdge)
                stretches.back().to = i + 1;
            else
                stretches.push_back({i, i + 1});
        }
        stretches.erase(std::remove_if(stretches.begin(), stretches.end(), IsShort),
                        stretches.end());
        return stretches;
    }

    // Labels the desk, or what covers it, beside a stretch.
    void Mark(cv::Mat &marks, const Stretch &stretch, bool isDesk, int label) const
    {
        for (size_t i = stretch.from; i < stretch.to; i++)
            if (At(i).isDesk == isDesk)
                marks.at<int>(At(i).at) = label;
    }

    size_t Length() const { return m_points.size(); }

private:
    struct Point
    {
        cv::Point at;
        cv::Vec3f colour;
        bool isDesk;
    };

    static bool IsDesk(const Point &point) { return point.isDesk; }
    static bool IsShort(const Stretch &stretch) { return stretch.to - stretch.from < shortestGap; }

    void AddSide(const cv::Mat &picture, cv::Point2f from, cv::Point2f to, cv::Point2f centre)
    {
        const auto length = static_cast<float>(cv::norm(to - from));
        const cv::Point2f way = (to - from) / length;
        cv::Point2f outwards(way.y, -way.x);
        if (outwards.dot(from - centre) < 0)
            outwards = -outwards;
        for (float t = 0; t < length; t++)
            if (const cv::Point at = from + way * t + outwards * beside;
                cv::Rect({}, picture.size()).contains(at))
                m_points.push_back({at, picture.at<cv::Vec3b>(at), false});
    }

    // Most of the rim is desk. The light on it changes slowly, what lies on it begins at once.
    void FollowDesk()
    {
        constexpr float pace = 0.1f;
        const cv::Vec3f usual = MiddleColour();
        const auto nearest = std::min_element(
            m_points.begin(), m_points.end(), [&usual](const Point &a, const Point &b) {
                return cv::norm(a.colour, usual) < cv::norm(b.colour, usual);
            });
        const size_t count = m_points.size();
        const auto start = static_cast<size_t>(nearest - m_points.begin());
        for (const size_t step : {size_t(1), count - 1}) {
            cv::Vec3f desk = nearest->colour;
            for (size_t i = 0, at = start; i < count; i++, at = (at + step) % count) {
                Point &point = m_points[at];
                if (cv::norm(point.colour, desk, cv::NORM_INF) >= leastStep)
                    continue;
                desk += (point.colour - desk) * pace;
                point.isDesk = true;
            }
        }
    }

    const Point &At(size_t i) const { return m_points[i % m_points.size()]; }

    cv::Vec3f MiddleColour() const
    {
        cv::Vec3f colour;
        std::vector<float> values(m_points.size());
        const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
        for (int i = 0; i < 3; i++) {
            std::transform(m_points.begin(), m_points.end(), values.begin(),
                           [i](const Point &point) { return point.colour[i]; });
            std::nth_element(values.begin(), middle, values.end());
            colour[i] = *middle;
        }
        return colour;
    }

    std::vector<Point> m_points;
};

constexpr int deskLabel = 1, sheetLabel = 2, firstLabel = 3;

// What lies beside each stretch is grown until it meets the desk. Stretch i gets the label
// firstLabel + i.
cv::Mat Grow(const cv::Mat &picture, const cv::Mat &sheet, const Rim &rim,
             const std::vector<Stretch> &stretches)
{
    cv::Mat marks = cv::Mat::zeros(picture.size(), CV_32S);
    rim.Mark(marks, {0, rim.Length()}, true, deskLabel);
    int label = firstLabel;
    for (const Stretch &stretch : stretches) {
        const size_t from = stretch.from + rim.Length(), to = stretch.to + rim.Length();
        rim.Mark(marks, {from - margin, from + margin}, true, 0);
        rim.Mark(marks, {to - margin, to + margin}, true, 0);
        rim.Mark(marks, {from + 3, to - 3}, false, label++);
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
    const std::vector<Stretch> stretches = rim.FindCovered();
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
