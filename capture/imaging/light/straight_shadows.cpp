#include "capture/imaging/light/straight_shadows.h"

#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

namespace
{

constexpr float fullTurn = 2 * static_cast<float>(CV_PI);
constexpr int sharpRim = 3; // cells that belong to neither side of it

struct Edge
{
    cv::Point2f cell;
    float angle; // of the way to the light
};

struct Line
{
    float angle, place;
    cv::Point2f Across() const { return {std::cos(angle), std::sin(angle)}; }
    float DistanceTo(const cv::Point2f &cell) const { return cell.dot(Across()) - place; }
};

// Print lies along the page, and shadows seldom do.
bool LiesAlongPage(float angle)
{
    constexpr float leastTurn = 0.035f; // 2 degrees
    return std::abs(std::remainder(angle, fullTurn / 4)) < leastTurn;
}

float DifferenceOf(const cv::Vec3b &a, const cv::Vec3b &b)
{
    return static_cast<float>(
        std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])}));
}

cv::Mat Logarithm(const cv::Mat &brightness)
{
    constexpr double darkest = 4;
    cv::Mat logarithm;
    brightness.convertTo(logarithm, CV_32F);
    cv::log(cv::max(logarithm, darkest), logarithm);
    return logarithm;
}

// Where brightness changes, but not the colour.
std::vector<Edge> FindEdges(const PageCells &page, const cv::Mat &logarithm)
{
    constexpr float least = 0.03f, most = 0.5f, otherColour = 40;
    cv::Mat soft, acrossX, acrossY;
    cv::GaussianBlur(logarithm, soft, {5, 5}, 1);
    cv::Sobel(soft, acrossX, CV_32F, 1, 0, 3, 0.125);
    cv::Sobel(soft, acrossY, CV_32F, 0, 1, 3, 0.125);
    const auto strength = [&](int x, int y) {
        const float dx = acrossX.at<float>(y, x), dy = acrossY.at<float>(y, x);
        return dx * dx + dy * dy;
    };
    std::vector<Edge> edges;
    for (int y = sharpRim; y < soft.rows - sharpRim; y++)
        for (int x = sharpRim; x < soft.cols - sharpRim; x++) {
            const float step = strength(x, y);
            if (step < least * least || step > most * most)
                continue;
            const float dx = acrossX.at<float>(y, x), dy = acrossY.at<float>(y, x);
            const cv::Point way = std::abs(dx) > std::abs(dy) ? cv::Point(1, 0) : cv::Point(0, 1);
            if (strength(x + way.x, y + way.y) > step || strength(x - way.x, y - way.y) >= step)
                continue;
            const float angle = std::atan2(dy, dx);
            const cv::Point beside(cvRound(2.5f * std::cos(angle)),
                                   cvRound(2.5f * std::sin(angle)));
            if (!LiesAlongPage(angle) &&
                DifferenceOf(page.tint.at<cv::Vec3b>(cv::Point(x, y) + beside),
                             page.tint.at<cv::Vec3b>(cv::Point(x, y) - beside)) <= otherColour)
                edges.push_back({cv::Point2f(cv::Point(x, y)), angle});
        }
    return edges;
}

// Lines that many edges lie on, by votes for their angles and places.
std::vector<Line> FindLines(const std::vector<Edge> &edges, cv::Size page)
{
    constexpr int angles = 180, spread = 2, most = 8, fewestVotes = 12;
    constexpr int nearAngle = 4, nearPlace = 5;
    std::vector<cv::Point2f> ways;
    for (int i = 0; i < angles; i++)
        ways.push_back(Line{i * fullTurn / angles, 0}.Across());
    const int reach = cvCeil(std::hypot(page.width, page.height));
    cv::Mat votes = cv::Mat::zeros(angles, 2 * reach + 1, CV_16S);
    for (const Edge &edge : edges) {
        const int angle = cvRound(edge.angle / fullTurn * angles) + angles;
        for (int i = angle - spread; i <= angle + spread; i++)
            votes.at<short>(i % angles,
                            cvRound(edge.cell.dot(ways[static_cast<size_t>(i % angles)])) +
                                reach)++;
    }
    std::vector<Line> lines;
    for (int i = 0; i < most; i++) {
        double count;
        cv::Point at;
        cv::minMaxLoc(votes, nullptr, &count, nullptr, &at);
        if (count < fewestVotes)
            break;
        lines.push_back({at.y * fullTurn / angles, static_cast<float>(at.x - reach)});
        const cv::Range near(std::max(0, at.x - nearPlace),
                             std::min(votes.cols, at.x + nearPlace + 1));
        for (int k = -nearAngle; k <= nearAngle; k++)
            votes.row((at.y + k + angles) % angles).colRange(near).setTo(0);
    }
    return lines;
}

std::vector<cv::Point2f> EdgesOn(const Line &line, const std::vector<Edge> &edges, float near)
{
    constexpr float alike = 0.25f; // of their angles
    std::vector<cv::Point2f> cells;
    for (const Edge &edge : edges)
        if (std::abs(line.DistanceTo(edge.cell)) < near &&
            std::abs(std::remainder(edge.angle - line.angle, fullTurn)) < alike)
            cells.push_back(edge.cell);
    return cells;
}

Line Refine(Line line, const std::vector<Edge> &edges)
{
    constexpr size_t fewest = 10;
    for (const float near : {4, 2, 2}) {
        const std::vector<cv::Point2f> cells = EdgesOn(line, edges, near);
        if (cells.size() < fewest)
            break;
        cv::Vec4f fitted;
        cv::fitLine(cells, fitted, cv::DIST_HUBER, 0, 0.1, 0.01);
        cv::Point2f across(-fitted[1], fitted[0]);
        if (across.dot(line.Across()) < 0)
            across = -across;
        line = {std::atan2(across.y, across.x), across.dot({fitted[2], fitted[3]})};
    }
    return line;
}

// How the page looks on both sides of a line.
struct Sides
{
    std::vector<float> steps; // of brightness, as logarithms
    std::vector<bool> isSameColour;
};

Sides LookBeside(const Line &line, const PageCells &page, const cv::Mat &logarithm)
{
    constexpr float sameColour = 30;
    const cv::Point2f across = line.Across(), along(-across.y, across.x);
    const cv::Rect inside(1, 1, logarithm.cols - 2, logarithm.rows - 2);
    const int reach = logarithm.cols + logarithm.rows;
    Sides sides;
    for (int i = -reach; i <= reach; i++) {
        const cv::Point2f on = across * line.place + along * static_cast<float>(i);
        const cv::Point lit = on + across * sharpRim, dark = on - across * sharpRim;
        if (!inside.contains(lit) || !inside.contains(dark))
            continue;
        sides.steps.push_back(logarithm.at<float>(lit) - logarithm.at<float>(dark));
        sides.isSameColour.push_back(
            DifferenceOf(page.tint.at<cv::Vec3b>(lit), page.tint.at<cv::Vec3b>(dark)) < sameColour);
    }
    return sides;
}

// The commonest of them lie between that one and as much more.
float LowestOfCommonest(std::vector<float> steps, float spread)
{
    std::sort(steps.begin(), steps.end());
    float lowest = 0;
    size_t most = 0;
    for (size_t from = 0, to = 0; from < steps.size(); from++) {
        while (to < steps.size() && steps[to] <= steps[from] + spread)
            to++;
        if (to - from > most) {
            most = to - from;
            lowest = steps[from];
        }
    }
    return lowest;
}

// Most steps are alike, from one end of the line to the other.
bool IsEven(const std::vector<float> &steps, float spread, double mostOfAll, double mostOfPart)
{
    constexpr size_t parts = 4;
    const float lowest = LowestOfCommonest(steps, spread);
    std::array<double, parts> even{};
    for (size_t i = 0; i < steps.size(); i++)
        if (steps[i] >= lowest && steps[i] <= lowest + spread)
            even[i * parts / steps.size()] += parts / static_cast<double>(steps.size());
    return *std::min_element(even.begin(), even.end()) >= mostOfPart &&
           std::accumulate(even.begin(), even.end(), 0.0) >= mostOfAll * parts;
}

// A shadow takes the same share of the light from all that it lies on.
float LightBehind(const Sides &sides)
{
    constexpr size_t shortest = 60;
    constexpr float spread = 0.16f, narrow = 0.07f;
    constexpr double even = 0.6, narrowlyEven = 0.5, sameColour = 0.6;
    constexpr float brightest = 0.9f, darkest = 0.35f;
    if (sides.steps.size() < shortest || !IsEven(sides.steps, spread, even, 0.22) ||
        !IsEven(sides.steps, narrow, narrowlyEven, 0))
        return 1;
    const float lowest = LowestOfCommonest(sides.steps, spread);
    float sum = 0, count = 0, same = 0;
    for (size_t i = 0; i < sides.steps.size(); i++)
        if (sides.steps[i] >= lowest && sides.steps[i] <= lowest + spread) {
            sum += sides.steps[i];
            same += sides.isSameColour[i];
            count++;
        }
    const float light = std::exp(-sum / count);
    return light <= brightest && light >= darkest && same >= sameColour * count ? light : 1;
}

// The share that all shadows together leave in every cell.
cv::Mat LightLeft(const std::vector<StraightShadow> &shadows, cv::Size cells)
{
    cv::Mat left(cells, CV_32F, cv::Scalar(1));
    for (const StraightShadow &shadow : shadows)
        for (int y = 0; y < cells.height; y++)
            for (int x = 0; x < cells.width; x++)
                if (shadow.DistanceTo({x, y}) < 0)
                    left.at<float>(y, x) *= shadow.light;
    return left;
}

cv::Mat LightUp(const PageCells &page, const std::vector<StraightShadow> &shadows)
{
    const cv::Size cells = page.brightness.size();
    cv::Mat lit;
    cv::divide(page.brightness, LightLeft(shadows, cells), lit, MostLight(shadows, cells), CV_32F);
    return lit;
}

// Behind the end of an arm's shadow the page would become brighter than white.
bool CanLieOn(const PageCells &page, const std::vector<StraightShadow> &shadows)
{
    constexpr double tooBright = 270, most = 0.02;
    return cv::countNonZero(LightUp(page, shadows) > tooBright) <=
           most * static_cast<double>(page.brightness.total());
}

} // namespace

std::vector<StraightShadow> FindStraightShadows(const PageCells &page)
{
    const cv::Mat logarithm = Logarithm(page.brightness);
    std::vector<Edge> edges = FindEdges(page, logarithm);
    std::vector<StraightShadow> shadows;
    for (const Line &found : FindLines(edges, logarithm.size())) {
        constexpr float near = 2;
        constexpr double seen = 0.33; // of the rim: writing hides it
        const Line line = Refine(found, edges);
        const Sides sides = LookBeside(line, page, logarithm);
        const float light = LightBehind(sides);
        if (light == 1 || LiesAlongPage(line.angle) ||
            static_cast<double>(EdgesOn(line, edges, near).size()) <
                seen * static_cast<double>(sides.steps.size()))
            continue;
        shadows.push_back({line.Across(), line.place, light});
        edges.erase(std::remove_if(edges.begin(), edges.end(),
                                   [&line](const Edge &edge) {
                                       return std::abs(line.DistanceTo(edge.cell)) < 2 * near;
                                   }),
                    edges.end());
    }
    while (!shadows.empty() && !CanLieOn(page, shadows))
        shadows.pop_back();
    return shadows;
}

float MostLight(const std::vector<StraightShadow> &shadows, cv::Size cells)
{
    double most;
    cv::minMaxLoc(LightLeft(shadows, cells), nullptr, &most);
    return static_cast<float>(most);
}

PageCells WithoutShadows(const PageCells &page, const std::vector<StraightShadow> &shadows)
{
    const cv::Size cells = page.brightness.size();
    const cv::Rect inside({}, cells);
    cv::Mat lit = LightUp(page, shadows), before;
    for (const StraightShadow &shadow : shadows) { // within the rims: like the cells beside them
        lit.copyTo(before);
        for (int y = 0; y < cells.height; y++)
            for (int x = 0; x < cells.width; x++) {
                const float distance = shadow.DistanceTo({x, y});
                if (std::abs(distance) >= sharpRim)
                    continue;
                const float way = (distance > 0 ? sharpRim : -sharpRim) - distance;
                const cv::Point beside = cv::Point2f(cv::Point(x, y)) + shadow.toLight * way;
                if (inside.contains(beside))
                    lit.at<float>(y, x) = before.at<float>(beside);
            }
    }
    PageCells result = page;
    result.brightness = cv::Mat(); // the caller keeps its own
    lit.convertTo(result.brightness, CV_8U);
    ShowStep("without straight shadows", result.brightness);
    return result;
}

void CastShadows(const std::vector<StraightShadow> &shadows, cv::Mat &cells)
{
    if (!shadows.empty())
        cv::multiply(cells, LightLeft(shadows, cells.size()), cells,
                     1 / MostLight(shadows, cells.size()), CV_8U);
}
