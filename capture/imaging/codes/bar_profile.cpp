#include "capture/imaging/codes/bar_profile.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace
{

struct Extreme
{
    int at;
    float dark;
};

float ChangeBetween(const Extreme &one, const Extreme &other)
{
    return std::abs(one.dark - other.dark);
}

// Spaces and bars in turn, from a space to a space.
std::vector<Extreme> FindExtremes(const std::vector<float> &dark)
{
    std::vector<Extreme> extremes{{0, dark[0]}};
    for (int x = 1; x < static_cast<int>(dark.size()); x++) {
        Extreme &last = extremes.back();
        const bool isSpace = extremes.size() % 2 == 1;
        if (isSpace ? dark[x] <= last.dark : dark[x] >= last.dark)
            last = {x, dark[x]};
        else
            extremes.push_back({x, dark[x]});
    }
    if (extremes.size() % 2 == 0)
        extremes.pop_back();
    return extremes;
}

// Takes the weakest ones away, a bar with a space beside it.
void DropWeak(std::vector<Extreme> &extremes, float leastChange)
{
    while (extremes.size() > 1) {
        auto weakest = extremes.begin();
        for (auto i = weakest; i + 1 != extremes.end(); i++)
            if (ChangeBetween(i[0], i[1]) < ChangeBetween(weakest[0], weakest[1]))
                weakest = i;
        if (ChangeBetween(weakest[0], weakest[1]) >= leastChange)
            return;
        extremes.erase(weakest, weakest + 2);
    }
}

// Half way between a bar and the space beside it.
double EdgeBetween(const std::vector<float> &dark, const Extreme &bar, const Extreme &space)
{
    const float middle = (bar.dark + space.dark) / 2;
    const int step = space.at > bar.at ? 1 : -1;
    int x = bar.at;
    while (dark[x + step] > middle)
        x += step;
    return x + step * (dark[x] - middle) / (dark[x] - dark[x + step]);
}

// The narrowest bars and spaces come in pairs, and blur leaves their distance as it is.
double GuessModule(const std::vector<double> &edges)
{
    std::vector<double> pairs;
    for (size_t i = 2; i < edges.size(); i++)
        pairs.push_back(edges[i] - edges[i - 2]);
    const auto narrow = pairs.begin() + static_cast<std::ptrdiff_t>(pairs.size() / 10);
    std::nth_element(pairs.begin(), narrow, pairs.end());
    return *narrow / 2;
}

// Whether there is but paper so far from a code's end: no deep shadow, and no bar, though glare may
// make it pale.
bool IsQuiet(const std::vector<float> &dark, double end, double length)
{
    constexpr float palest = 0.2f; // of a bar's darkness
    const int first = static_cast<int>(end) + (length > 0), way = length > 0 ? 1 : -1;
    const int last = static_cast<int>(end + length) + (length > 0);
    if (std::min(first, last) < 1 || std::max(first, last) + 1 >= static_cast<int>(dark.size()))
        return false;
    float darkest = std::max(dark[first], dark[first - way]); // at the edge of the last bar
    for (int x = first; x != last + way; x += way) {
        if (dark[x] > darkest)
            return false;
        darkest = std::min(darkest, dark[x] + palest);
    }
    return true;
}

} // namespace

std::vector<float> MeanDarkness(const cv::Mat &rows)
{
    cv::Mat mean;
    cv::reduce(rows, mean, 0, cv::REDUCE_AVG, CV_32F);
    mean = 255 - mean;
    return {mean.begin<float>(), mean.end<float>()};
}

std::vector<float> WithoutGlare(const std::vector<float> &dark)
{
    constexpr double palest = 0.3; // of the difference between the darkest and the lightest
    const cv::Mat row = cv::Mat(dark).reshape(1, 1);
    const cv::Size around(row.cols / 20 * 2 + 1, 1); // about two digits
    const cv::Mat kernel = cv::Mat::ones(around, CV_8U);
    cv::Mat darkest, lightest;
    cv::dilate(row, darkest, kernel);
    cv::erode(row, lightest, kernel);
    cv::blur(darkest, darkest, around);
    cv::blur(lightest, lightest, around);
    const cv::Mat range = darkest - lightest;
    double widest = 0;
    cv::minMaxLoc(range, nullptr, &widest);
    return cv::Mat1f((row - lightest) / cv::max(range, std::max(palest * widest, 1.0)));
}

bool HasUprightBars(const cv::Mat &rows)
{
    constexpr double leastCommon = 0.6;
    const auto variance = [](const cv::Mat &row) {
        cv::Scalar mean, deviation;
        cv::meanStdDev(row, mean, deviation);
        return deviation[0] * deviation[0];
    };
    double ofRows = 0;
    for (int y = 0; y < rows.rows; y++)
        ofRows += variance(rows.row(y)) / rows.rows;
    return variance(cv::Mat(MeanDarkness(rows))) > leastCommon * ofRows;
}

std::vector<BarProfile> SplitAtQuietZones(const std::vector<float> &dark, float leastChange)
{
    constexpr double widestSpace = 5.2; // modules; quiet zones have seven or more
    constexpr double quietZone = 4;
    constexpr size_t fewestEdges = 26; // of a single letter in Code 128
    const auto [lightest, darkest] = std::minmax_element(dark.begin(), dark.end());
    std::vector<Extreme> extremes = FindExtremes(dark);
    DropWeak(extremes, leastChange * (*darkest - *lightest));
    std::vector<double> edges;
    for (size_t bar = 1; bar < extremes.size(); bar += 2) {
        edges.push_back(EdgeBetween(dark, extremes[bar], extremes[bar - 1]));
        edges.push_back(EdgeBetween(dark, extremes[bar], extremes[bar + 1]));
    }
    std::vector<BarProfile> codes;
    if (edges.size() < fewestEdges)
        return codes;
    const double module = GuessModule(edges), widest = widestSpace * module;
    for (size_t first = 0, next = 2; next <= edges.size(); next += 2) {
        if (next < edges.size() && edges[next] - edges[next - 1] < widest)
            continue;
        const bool isWhole = IsQuiet(dark, edges[first], -quietZone * module) &&
                             IsQuiet(dark, edges[next - 1], quietZone * module);
        if (isWhole && next - first >= fewestEdges)
            codes.push_back({dark,
                             {edges.begin() + static_cast<std::ptrdiff_t>(first),
                              edges.begin() + static_cast<std::ptrdiff_t>(next)}});
        first = next;
    }
    return codes;
}

BarProfile Reversed(const BarProfile &profile)
{
    BarProfile reversed{{profile.dark.rbegin(), profile.dark.rend()}, {}};
    for (auto edge = profile.edges.rbegin(); edge != profile.edges.rend(); ++edge)
        reversed.edges.push_back(static_cast<double>(profile.dark.size() - 1) - *edge);
    return reversed;
}
