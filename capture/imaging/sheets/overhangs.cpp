#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>

namespace
{

// All lengths are pixels of the small picture.
constexpr double leastStep = 18;    // gray levels, between paper and what lies beside it
constexpr double mostContrast = 60; // with the desk: what differs more is no desk either
constexpr size_t shortestEdge = 10; // between two things over it: what is shorter is noise
constexpr size_t margin = 20;       // beside a thing, where the desk can't be told from it
constexpr float beside = 5;         // from the edge to what is surely desk, or lies over the edge
constexpr double leastArea = 150;
constexpr double narrowest = 0.12;    // paper, of the sheet's length: pens and rubbers are narrower
constexpr double leastClear = 0.75;   // of a paper's outline
constexpr double leastStraight = 0.7; // the rest are its corners
constexpr double leastLikely = 0.2, veryLikely = 0.5; // that the map takes it for paper
constexpr double surelyPaper = 0.9;                   // whatever its outline looks like

struct Stretch
{
    size_t from, to; // beyond the rim's last point it goes on at the first
};

double StepAcross(const cv::Mat &picture, cv::Point2f a, cv::Point2f b)
{
    const cv::Rect frame({}, picture.size());
    const cv::Point from(a), to(b);
    if (!frame.contains(from) || !frame.contains(to))
        return 0; // arms reach in from outside
    return cv::norm(picture.at<cv::Vec3b>(from), picture.at<cv::Vec3b>(to), cv::NORM_INF);
}

bool IsLike(const cv::Vec3f &a, const cv::Vec3f &b)
{
    return cv::norm(a, b, cv::NORM_INF) < leastStep;
}

// What is left of a surface's light when it lies in a shadow. 0 when the colour is no shadow on it.
double Darkening(const cv::Vec3f &colour, const cv::Vec3f &surface)
{
    constexpr float darkest = 0.35f;
    const float left = colour.dot(surface) / std::max(1.0f, surface.dot(surface));
    return left < 1 && left > darkest && IsLike(colour, surface * left) ? left : 0;
}

// Colours along a closed way, and what most of them are there: light changes slowly, what lies on a
// surface begins at once.
class Surface
{
public:
    void Add(const cv::Vec3f &colour) { m_colours.push_back(colour); }
    void Follow() // when all are added
    {
        constexpr float pace = 0.1f;
        const cv::Vec3f middle = Middle();
        const size_t count = m_colours.size();
        const auto start = static_cast<size_t>(
            std::min_element(m_colours.begin(), m_colours.end(),
                             [&middle](const cv::Vec3f &a, const cv::Vec3f &b) {
                                 return cv::norm(a - middle) < cv::norm(b - middle);
                             }) -
            m_colours.begin());
        m_usual.assign(count, {});
        for (const size_t step : {size_t(1), count - 1}) {
            cv::Vec3f usual = m_colours[start];
            for (size_t i = 0, at = start; i < count; i++, at = (at + step) % count) {
                if (IsLike(m_colours[at], usual))
                    usual += (m_colours[at] - usual) * pace;
                m_usual[at] += usual * 0.5f;
            }
        }
    }

    const cv::Vec3f &At(size_t i) const { return m_colours[i]; }
    const cv::Vec3f &UsualAt(size_t i) const { return m_usual[i]; }
    bool IsUsual(size_t i) const { return IsLike(m_colours[i], m_usual[i]); }
    cv::Vec3f Middle() const { return MedianColour(m_colours); }

private:
    std::vector<cv::Vec3f> m_colours, m_usual;
};

// The sides of a sheet, with what lies on them and beside them.
class Rim
{
public:
    Rim(const cv::Mat &picture, const Sheet &sheet)
    {
        const cv::Point2f centre = (sheet.corners[0] + sheet.corners[2]) * 0.5f;
        for (size_t i = 0; i < 4; i++)
            AddSide(picture, sheet.corners[i], sheet.corners[(i + 1) % 4], centre);
        if (m_points.empty())
            return;
        m_sheet.Follow();
        m_desk.Follow();
        for (size_t i = 0; i < m_points.size(); i++)
            m_isCovered.push_back(IsCovered(i));
    }

    // Where something lies over the edge of the sheet, or goes on beyond it.
    std::vector<Stretch> FindCovered() const
    {
        const auto start = static_cast<size_t>(
            std::find(m_isCovered.begin(), m_isCovered.end(), false) - m_isCovered.begin());
        std::vector<Stretch> stretches;
        for (size_t i = start; i < start + Length(); i++) {
            if (!m_isCovered[i % Length()])
                continue;
            if (!stretches.empty() && i - stretches.back().to <= shortestEdge)
                stretches.back().to = i + 1;
            else
                stretches.push_back({i, i + 1});
        }
        stretches.erase(
            std::remove_if(stretches.begin(), stretches.end(),
                           [this](const Stretch &stretch) { return !IsWideEnough(stretch); }),
            stretches.end());
        return stretches;
    }

    // Labels the desk, or what covers it, beside a stretch.
    void Mark(cv::Mat &marks, const Stretch &stretch, bool isCovered, int label) const
    {
        for (size_t i = stretch.from; i < stretch.to; i++)
            if (m_isCovered[i % Length()] == isCovered)
                marks.at<int>(m_points[i % Length()]) = label;
    }

    float LongestSide() const { return m_longestSide; }
    size_t Length() const { return m_points.size(); }
    cv::Vec3f Desk() const { return m_desk.Middle(); }

private:
    bool IsWideEnough(const Stretch &stretch) const
    {
        return static_cast<double>(stretch.to - stretch.from) >= narrowest * m_longestSide;
    }

    void AddSide(const cv::Mat &picture, cv::Point2f from, cv::Point2f to, cv::Point2f centre)
    {
        const auto length = static_cast<float>(cv::norm(to - from));
        m_longestSide = std::max(m_longestSide, length);
        const cv::Point2f way = (to - from) / length;
        cv::Point2f outwards(way.y, -way.x);
        if (outwards.dot(from - centre) < 0)
            outwards = -outwards;
        const cv::Rect frame({}, picture.size());
        for (float t = 0; t < length; t++) {
            const cv::Point out = from + way * t + outwards * beside;
            const cv::Point in = from + way * t - outwards * beside;
            if (!frame.contains(in) || !frame.contains(out))
                continue;
            m_points.push_back(out);
            m_desk.Add(picture.at<cv::Vec3b>(out));
            m_sheet.Add(picture.at<cv::Vec3b>(in));
        }
    }

    // Dark streaks in the desk end at the sheet, and a shadow darkens both alike.
    bool IsCovered(size_t i) const
    {
        if (m_desk.IsUsual(i))
            return false;
        constexpr double alike = 0.12;
        const double onDesk = Darkening(m_desk.At(i), m_desk.UsualAt(i));
        const double onSheet = Darkening(m_sheet.At(i), m_sheet.UsualAt(i));
        return onDesk == 0 || !(m_sheet.IsUsual(i) || std::abs(onDesk - onSheet) < alike);
    }

    std::vector<cv::Point> m_points; // on the desk
    Surface m_desk, m_sheet;         // beside them
    std::vector<bool> m_isCovered;
    float m_longestSide = 0;
};

constexpr int deskLabel = 1, sheetLabel = 2, coverLabel = 3;

// How far each pixel is from the desk's colour. Whatever is printed on a paper, it all differs.
cv::Mat ContrastWith(const cv::Vec3f &desk, const cv::Mat &picture)
{
    cv::Mat contrast;
    cv::absdiff(picture, cv::Scalar(desk), contrast);
    std::array<cv::Mat, 3> channels;
    cv::split(contrast, channels.data());
    return cv::min(cv::max(channels[0], cv::max(channels[1], channels[2])), mostContrast);
}

// What lies beside the stretches is grown until it meets the desk.
cv::Mat Grow(const cv::Mat &picture, const cv::Mat &sheet, const Rim &rim,
             const std::vector<Stretch> &stretches)
{
    cv::Mat marks = cv::Mat::zeros(picture.size(), CV_32S);
    rim.Mark(marks, {0, rim.Length()}, false, deskLabel);
    for (const Stretch &stretch : stretches) {
        const size_t from = stretch.from + rim.Length(), to = stretch.to + rim.Length();
        rim.Mark(marks, {from - margin, from + margin}, false, 0);
        rim.Mark(marks, {to - margin, to + margin}, false, 0);
        rim.Mark(marks, {from + 3, to - 3}, true, coverLabel);
    }
    cv::Mat contrast = ContrastWith(rim.Desk(), picture);
    cv::Mat border = cv::Mat::zeros(picture.size(), CV_8U);
    cv::rectangle(border, {0, 0}, {marks.cols - 1, marks.rows - 1}, 255, 2);
    marks.setTo(deskLabel, border & (contrast < 2 * leastStep));
    marks.setTo(sheetLabel, sheet);

    contrast.setTo(255, sheet); // nothing grows into the sheet or out of it
    cv::cvtColor(contrast, contrast, cv::COLOR_GRAY2BGR);
    cv::watershed(contrast, marks);
    const cv::Mat grown = marks == coverLabel;
    ShowStep("what may belong to the sheet", grown);
    return grown;
}

// Arms reach in from outside the picture. What is as wide as the sheet is more of the sheet.
bool ReachesIn(const cv::Mat &nearSheet, const std::vector<cv::Point> &outline, float sheetLength)
{
    constexpr float narrow = 0.5; // of the sheet
    const auto isAtSheet = [&nearSheet](cv::Point point) { return nearSheet.at<uchar>(point) > 0; };
    return ReachesBorder(outline, nearSheet.size()) &&
           static_cast<float>(std::count_if(outline.begin(), outline.end(), isAtSheet)) <
               narrow * sheetLength;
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

Overhangs FindOverhangs(const cv::Mat &picture, const Sheet &sheet, const PageMap &map)
{
    Overhangs found;
    found.arms = cv::Mat::zeros(picture.size(), CV_8U);
    const Rim rim(picture, sheet);
    const std::vector<Stretch> stretches = rim.FindCovered();
    if (stretches.empty())
        return found;
    cv::Mat covered = cv::Mat::zeros(picture.size(), CV_8U), nearSheet;
    FillContour(covered, {sheet.corners.begin(), sheet.corners.end()}, 255);
    cv::dilate(covered, covered, cv::Mat::ones(3, 3, CV_8U));
    cv::dilate(covered, nearSheet, cv::Mat::ones(9, 9, CV_8U));

    const cv::Mat likeliness = map.AnyPaper(picture.size());
    for (const std::vector<cv::Point> &outline :
         OuterContours(Grow(picture, covered, rim, stretches), cv::CHAIN_APPROX_NONE)) {
        if (cv::contourArea(outline) < leastArea)
            continue;
        cv::Mat region = cv::Mat::zeros(picture.size(), CV_8U);
        FillContour(region, outline, 255);
        const double likely = cv::mean(likeliness, region)[0];
        const bool isPaper = likely >= surelyPaper ||
                             (likely >= leastLikely && IsPaper(picture, nearSheet, outline));
        // Long papers run out of the picture too.
        if (ReachesIn(nearSheet, outline, rim.LongestSide()) && !(isPaper && likely >= veryLikely))
            found.arms |= region;
        else if (isPaper)
            found.papers.insert(found.papers.end(), outline.begin(), outline.end());
    }
    return found;
}
