#include "capture/imaging/basics/line.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

struct AngleRange
{
    double first;
    double step;
    int count;

    double At(int i) const { return first + step * i; }
};

// Votes of the set pixels for lines: a row for each angle, a column for each distance.
struct Votes
{
    cv::Mat raw;    // CV_64F
    cv::Mat scaled; // 8 bits, the strongest line has 255
    AngleRange angles;
    double rhoStep;
    int rhoCentre; // the column of lines through the origin

    double RhoAt(int column) const { return (column - rhoCentre) * rhoStep; }
};

struct Voter
{
    int x;
    int y;
    double weight;
};

std::vector<Voter> SetPixels(const cv::Mat &edges)
{
    std::vector<Voter> voters;
    for (int y = 0; y < edges.rows; y++) {
        const unsigned char *row = edges.ptr(y);
        for (int x = 0; x < edges.cols; x++)
            if (row[x] != 0)
                voters.push_back({x, y, row[x] == 255 ? 1.0 : row[x]});
    }
    return voters;
}

// Each pixel's vote is split between the two nearest distances.
void Vote(Votes &votes, const std::vector<Voter> &voters)
{
    for (int i = 0; i < votes.angles.count; i++) {
        const double c = std::cos(votes.angles.At(i));
        const double s = std::sin(votes.angles.At(i));
        double *row = votes.raw.ptr<double>(i);
        for (const Voter &voter : voters) {
            const double r = (c * voter.x + s * voter.y) / votes.rhoStep + votes.rhoCentre;
            const int k = static_cast<int>(r);
            row[k] += (k + 1 - r) * voter.weight;
            row[k + 1] += (r - k) * voter.weight;
        }
    }
}

void SmoothFineSteps(Votes &votes)
{
    if (votes.rhoStep >= 1)
        return;
    const int side = static_cast<int>(0.5 / votes.rhoStep) * 2 + 1;
    cv::GaussianBlur(votes.raw, votes.raw, {side, side}, side * 0.15 + 0.5);
}

// False when no pixel voted.
bool CountVotes(const cv::Mat &edges, Votes &votes)
{
    if (votes.angles.count < 1 || votes.rhoStep <= 0 || edges.empty())
        return false;
    const double diagonal = std::hypot(edges.rows, edges.cols);
    votes.rhoCentre = static_cast<int>(diagonal / votes.rhoStep) + 1;
    votes.raw = cv::Mat::zeros(votes.angles.count, 2 * votes.rhoCentre + 1, CV_64F);
    Vote(votes, SetPixels(edges));
    SmoothFineSteps(votes);

    double most = 0;
    cv::minMaxLoc(votes.raw, nullptr, &most);
    if (most <= 0)
        return false;
    votes.raw.convertTo(votes.scaled, CV_8U, 255 / most);
    return true;
}

// The cells that no neighbour outdoes and that got enough votes.
std::vector<LineFtu> StrongestOfTheirKind(const Votes &votes, int voteThreshold)
{
    const int side = std::max(1, static_cast<int>(5 / votes.rhoStep));
    cv::Mat best;
    cv::dilate(votes.scaled, best, cv::getStructuringElement(cv::MORPH_RECT, {side, side}));

    std::vector<LineFtu> lines;
    for (int i = 0; i < votes.scaled.rows; i++) {
        for (int j = 0; j < votes.scaled.cols; j++) {
            if (votes.scaled.at<uchar>(i, j) < best.at<uchar>(i, j) ||
                votes.raw.at<double>(i, j) < voteThreshold)
                continue;
            LineFtu line;
            line.dTheta = votes.angles.At(i);
            line.dRho = votes.RhoAt(j);
            const double c = std::cos(line.dTheta), s = std::sin(line.dTheta);
            line.vLine = cv::Vec4d(-s, c, line.dRho * c, line.dRho * s);
            line.dStrength = votes.scaled.at<uchar>(i, j);
            lines.push_back(line);
        }
    }
    return lines;
}

std::vector<LineFtu> FindLines(const cv::Mat &edges, int voteThreshold, double rhoStep,
                               double thetaStep, double minTheta, double maxTheta)
{
    if (thetaStep <= 0)
        return {};
    Votes votes;
    votes.angles = {minTheta, thetaStep, static_cast<int>((maxTheta - minTheta) / thetaStep) - 1};
    votes.rhoStep = rhoStep;
    if (!CountVotes(edges, votes))
        return {};
    return StrongestOfTheirKind(votes, voteThreshold);
}

void KeepStrongest(std::vector<LineFtu> &lines, int maxLines)
{
    std::stable_sort(lines.begin(), lines.end(), sort_by_line);
    if (maxLines >= 1 && lines.size() > static_cast<size_t>(maxLines))
        lines.resize(static_cast<size_t>(maxLines));
}

// The line's pixels, from one border of the picture to the other.
std::vector<cv::Point> WalkLine(cv::Size size, double theta, double rho)
{
    const double s = std::sin(theta), c = std::cos(theta);
    const bool isFlat = theta > CV_PI / 4 && theta <= CV_PI * 3 / 4;
    std::vector<cv::Point> points;
    for (int i = 0; i < (isFlat ? size.width : size.height); i++) {
        const double other = isFlat ? rho / s + 0.5 - i * c / s : rho / c + 0.5 - i * s / c;
        if (other <= -1 || other >= (isFlat ? size.height : size.width))
            continue;
        const int truncated = static_cast<int>(other);
        points.emplace_back(isFlat ? cv::Point(i, truncated) : cv::Point(truncated, i));
    }
    return points;
}

cv::Mat SetAlong(const cv::Mat &picture, const std::vector<cv::Point> &points, double maxGap)
{
    cv::Mat flags(1, static_cast<int>(points.size()), CV_8U);
    for (int i = 0; i < flags.cols; i++)
        flags.at<uchar>(i) = picture.at<uchar>(points[i]) != 0;
    const int side = std::max(1, static_cast<int>(maxGap));
    const cv::Mat kernel = cv::getStructuringElement(cv::MORPH_RECT, {side, side});
    cv::dilate(flags, flags, kernel);
    cv::erode(flags, flags, kernel);
    return flags;
}

} // namespace

void DetectHoughLines(cv::Mat &edges, std::vector<LineFtu> &lines, int maxLines, int voteThreshold,
                      double rhoStep, double thetaStep, double minTheta, double maxTheta)
{
    lines = FindLines(edges, voteThreshold, rhoStep, thetaStep, minTheta, maxTheta);
    KeepStrongest(lines, maxLines);
}

void DetectHoughLines(cv::Mat &edges, std::vector<LineFtu> &lines, int maxLines, int voteThreshold,
                      double minLength, double maxGap, double rhoStep, double thetaStep,
                      double minTheta, double maxTheta)
{
    lines.clear();
    cv::Mat thick;
    if (!edges.empty())
        cv::dilate(edges, thick, cv::getStructuringElement(cv::MORPH_ELLIPSE, {5, 5}));
    for (LineFtu line : FindLines(edges, voteThreshold, rhoStep, thetaStep, minTheta, maxTheta)) {
        cv::Vec4i segment;
        line.dStrength = GetLine(thick, segment, maxGap, line.dTheta, line.dRho);
        if (line.dStrength < minLength)
            continue;
        line.vSegment = segment;
        lines.push_back(line);
    }
    KeepStrongest(lines, maxLines);
}

double GetLine(cv::Mat &picture, cv::Vec4i &segment, double maxGap, double theta, double rho)
{
    segment = {};
    const std::vector<cv::Point> points = WalkLine(picture.size(), theta, rho);
    if (points.empty())
        return 0;
    const cv::Mat flags = SetAlong(picture, points, maxGap);

    int longest = 0, end = 0;
    for (int i = 0, run = 0; i < flags.cols; i++) {
        run = flags.at<uchar>(i) ? run + 1 : 0;
        if (run > longest) {
            longest = run;
            end = i;
        }
    }
    if (longest == 0)
        return 0;
    const cv::Point first = points[end - longest + 1], last = points[end];
    segment = {first.x, first.y, last.x, last.y};
    return std::hypot(last.x - first.x, last.y - first.y);
}
