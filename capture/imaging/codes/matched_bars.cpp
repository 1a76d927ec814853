#include "capture/imaging/codes/matched_bars.h"

#include "capture/imaging/codes/bar_layouts.h"
#include "capture/imaging/codes/bar_profile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace
{

// What the camera and the printer do to bars, in modules.
struct Optics
{
    double blur, spreadInk;
};

struct Span
{
    double from, to;
};

// From 0 to 1 across a blurred edge; the distance counts in standard deviations.
float AcrossEdge(double distance)
{
    constexpr int reach = 3, steps = 100; // to either side
    static const auto table = [] {
        std::array<float, 2 * reach * steps + 1> values{};
        for (int i = 0; i <= 2 * reach * steps; i++)
            values[i] =
                static_cast<float>(0.5 * std::erfc((reach * steps - i) / (steps * std::sqrt(2.0))));
        return values;
    }();
    const double at = (distance + reach) * steps + 0.5;
    return at <= 0 ? 0 : at >= 2 * reach * steps ? 1 : table[static_cast<int>(at)];
}

// How much of the darkness along one place of a code is left unexplained, as the square of a
// difference, when these widths stand there.
double Misfit(const BarProfile &profile, int first, Span place, const Widths &widths, Optics optics)
{
    double sum = 0;
    for (const double width : widths)
        sum += width;
    const double module = (place.to - place.from) / sum;
    const double blur = std::max(optics.blur * module, 0.3), spread = optics.spreadInk * module;
    std::array<double, 16> edges;
    int count = 0;
    if (first > 0)
        edges[count++] = profile.edges[first - 1];
    const int firstKind = first > 0 ? (first - 1) % 2 : 0; // 0: there a bar begins
    const auto addEdge = [&](double at) {
        edges[count] = (firstKind + count) % 2 ? at + spread : at - spread;
        count++;
    };
    double at = place.from;
    addEdge(at);
    for (const double width : widths)
        addEdge(at += width * module);
    const size_t next = first + widths.size() + 1;
    if (next < profile.edges.size())
        edges[count++] = profile.edges[next];

    const double step = std::max(1.0, std::floor(module / 4));
    const double end = std::min(place.to + 0.6 * module, profile.dark.size() - 1.0);
    double n = 0, e = 0, s = 0, ee = 0, ss = 0, es = 0;
    for (double x = std::max(0.0, std::ceil(place.from - 0.6 * module)); x <= end; x += step) {
        float expected = static_cast<float>(firstKind);
        for (int i = 0; i < count; i++) {
            const float crossed = AcrossEdge((x - edges[i]) / blur);
            expected += (firstKind + i) % 2 ? -crossed : crossed;
        }
        const double seen = profile.dark[static_cast<size_t>(x)];
        n++;
        e += expected;
        s += seen;
        ee += expected * expected;
        ss += seen * seen;
        es += expected * seen;
    }
    const double ofExpected = ee - e * e / n, ofSeen = ss - s * s / n, common = es - e * s / n;
    return (common > 0 ? ofSeen - common * common / ofExpected : ofSeen) / n;
}

struct Match
{
    std::vector<Widths> widths;
    std::vector<double> misfits; // of each place
    std::vector<double> seconds; // of what fits next best there

    double MeanMisfit() const
    {
        double sum = 0;
        for (const double misfit : misfits)
            sum += misfit;
        return sum / static_cast<double>(misfits.size());
    }

    // How many times worse everything else fits, at the most doubtful place.
    double Certainty() const
    {
        const double mean = MeanMisfit();
        double least = std::numeric_limits<double>::max();
        for (size_t i = 0; i < misfits.size(); i++)
            least = std::min(least, seconds[i] / std::max(misfits[i], mean));
        return least;
    }
};

std::vector<double> EdgesOf(const std::vector<Widths> &places)
{
    std::vector<double> edges{0};
    for (const Widths &widths : places)
        for (const double width : widths)
            edges.push_back(edges.back() + width);
    return edges;
}

// Gives up, with an empty match, when more than that is left unexplained.
Match MatchPlaces(const BarProfile &profile, const std::vector<double> &edges, const Layout &layout,
                  Optics optics, double mostMisfit)
{
    Match match;
    double left = mostMisfit * static_cast<double>(layout.size());
    int first = 0;
    for (const Alphabet *alphabet : layout) {
        const int last = first + static_cast<int>(alphabet->front().size());
        const Widths *chosen = &alphabet->front();
        double best = std::numeric_limits<double>::max(), second = best;
        for (const Widths &widths : *alphabet) {
            const double misfit =
                Misfit(profile, first, {edges[first], edges[last]}, widths, optics);
            if (misfit < best) {
                second = best;
                best = misfit;
                chosen = &widths;
            } else
                second = std::min(second, misfit);
        }
        match.widths.push_back(*chosen);
        match.misfits.push_back(best);
        match.seconds.push_back(second);
        left -= best;
        if (left < 0)
            return {};
        first = last;
    }
    return match;
}

// Where an edge should lie, judged by the middles of the bars and spaces around it: neither blur
// nor ink moves those.
double SmoothEdge(const std::vector<double> &seen, const std::vector<double> &expected, int index)
{
    constexpr int reach = 10;
    const int end = std::min(static_cast<int>(seen.size()) - 1, index + reach);
    double n = 0, e = 0, s = 0, ee = 0, es = 0;
    for (int i = std::max(0, index - reach); i < end; i++) {
        const double middle = (expected[i] + expected[i + 1]) / 2 - expected[index];
        const double at = (seen[i] + seen[i + 1]) / 2;
        n++;
        e += middle;
        s += at;
        ee += middle * middle;
        es += middle * at;
    }
    const double slope = (n * es - e * s) / (n * ee - e * e);
    return (s - slope * e) / n;
}

Optics FindOptics(const BarProfile &profile, const std::vector<double> &edges, const Match &match)
{
    std::vector<Alphabet> chosen;
    for (const Widths &widths : match.widths)
        chosen.push_back({widths});
    Layout layout;
    for (const Alphabet &alphabet : chosen)
        layout.push_back(&alphabet);
    Optics best{};
    double least = std::numeric_limits<double>::max();
    for (const double blur : {0.2, 0.35, 0.5, 0.65, 0.8})
        for (const double spread : {-0.15, -0.075, 0.0, 0.075, 0.15}) {
            const Match better = MatchPlaces(profile, edges, layout, {blur, spread}, least);
            if (!better.widths.empty()) {
                least = better.MeanMisfit();
                best = {blur, spread};
            }
        }
    return best;
}

// Again with the blur and the ink of this picture.
Match Refine(const BarProfile &profile, const Layout &layout, Match match, double mostMisfit)
{
    for (int round = 0; round < 2 && !match.widths.empty(); round++) {
        const std::vector<double> expected = EdgesOf(match.widths);
        std::vector<double> edges;
        for (int i = 0; i < static_cast<int>(expected.size()); i++)
            edges.push_back(SmoothEdge(profile.edges, expected, i));
        match = MatchPlaces(profile, edges, layout, FindOptics(profile, edges, match), mostMisfit);
    }
    return match;
}

// As they were meant to be printed.
cv::Mat DrawBars(const std::vector<Widths> &places)
{
    constexpr int module = 4, quietZone = 12 * module, rows = 12;
    const std::vector<double> edges = EdgesOf(places);
    cv::Mat drawing(rows, 2 * quietZone + cvRound(edges.back() * module), CV_8U, cv::Scalar(255));
    for (size_t i = 0; i + 1 < edges.size(); i += 2)
        drawing
            .colRange(quietZone + cvRound(edges[i] * module),
                      quietZone + cvRound(edges[i + 1] * module))
            .setTo(0);
    return drawing;
}

double Variance(const BarProfile &profile)
{
    double n = 0, s = 0, ss = 0;
    for (double x = std::ceil(profile.edges.front()); x < profile.edges.back(); x++) {
        const double d = profile.dark[static_cast<size_t>(x)];
        n++;
        s += d;
        ss += d * d;
    }
    return ss / n - s * s / n / n;
}

// The code that explains the bars, when nothing else would.
void AddCode(const BarProfile &found, std::vector<ScannedCode> &codes)
{
    constexpr double mostUnexplained = 0.12, leastCertainty = 2, hopeless = 0.4;
    const double variance = Variance(found);
    double mostMisfit = mostUnexplained * variance;
    Match chosen;
    const BarProfile reversed = Reversed(found);
    for (const Layout &layout : LayoutsOf(static_cast<int>(found.edges.size()) / 2)) {
        const bool isSymmetric = std::equal(layout.begin(), layout.end(), layout.rbegin());
        for (const BarProfile *profile : {&found, &reversed}) {
            if (isSymmetric && profile == &reversed)
                continue;
            const Match rough =
                MatchPlaces(*profile, profile->edges, layout, {0.4, 0}, hopeless * variance);
            const Match match = Refine(*profile, layout, rough, mostMisfit);
            if (match.widths.empty())
                continue;
            mostMisfit = match.MeanMisfit();
            chosen = match;
        }
    }
    std::vector<ScannedCode> read;
    if (!chosen.widths.empty() && chosen.Certainty() > leastCertainty)
        ScanWithZBar(DrawBars(chosen.widths), CodeKinds::AllButQr, read);
    codes.insert(codes.end(), read.begin(), read.end());
}

} // namespace

std::vector<ScannedCode> MatchBars(const cv::Mat &cut)
{
    const std::vector<float> dark = MeanDarkness(cut);
    std::vector<ScannedCode> codes;
    for (const float leastChange : {0.12f, 0.25f, 0.06f}) {
        for (const BarProfile &profile : SplitAtQuietZones(dark, leastChange))
            if (HasUprightBars(cut.colRange(static_cast<int>(profile.edges.front()),
                                            static_cast<int>(profile.edges.back()))))
                AddCode(profile, codes);
        if (!codes.empty())
            break;
    }
    return codes;
}
