#include "capture/imaging/light/straight_edges.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

constexpr float fullTurn = 2 * static_cast<float>(CV_PI);
constexpr int border = 3; // cells

} // namespace

cv::Point2f Line::Across() const
{
    return {std::cos(angle), std::sin(angle)};
}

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

std::vector<Edge> FindEdges(const cv::Mat &logarithm, const cv::Mat &tint)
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
    for (int y = border; y < soft.rows - border; y++)
        for (int x = border; x < soft.cols - border; x++) {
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
                DifferenceOf(tint.at<cv::Vec3b>(cv::Point(x, y) + beside),
                             tint.at<cv::Vec3b>(cv::Point(x, y) - beside)) <= otherColour)
                edges.push_back({cv::Point2f(cv::Point(x, y)), angle});
        }
    return edges;
}

// By votes for their angles and places.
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
