#include "capture/imaging/books/book_bands.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/bare_paper.h"
#include "capture/imaging/light/printed_pictures.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

// The share of each row that is darker or more coloured than paper. The rows are blurred along the
// page only, so that an edge across it stays sharp.
cv::Mat1f ShareOfPrint(const cv::Mat &page, cv::Size size)
{
    constexpr double darker = 0.75, mostColour = 0.25; // of the light on the paper
    cv::Mat small;
    cv::resize(page, small, size, 0, 0, cv::INTER_AREA);
    cv::medianBlur(small, small, 3); // writing
    const cv::Mat light = BrightestChannel(small), dark = DarkestChannel(small);
    cv::Mat sorted, colour;
    cv::sort(light.reshape(1, 1), sorted, cv::SORT_EVERY_ROW | cv::SORT_ASCENDING);
    const double paper = sorted.at<uchar>(sorted.cols * 3 / 4);
    cv::subtract(light, dark, colour);
    const cv::Mat print = (light < darker * paper) | (colour > mostColour * paper);
    cv::Mat1f shares;
    cv::reduce(print.colRange(size.width / 20, size.width - size.width / 20), shares, 1,
               cv::REDUCE_AVG, CV_32F);
    return shares / 255;
}

// How many rows from the first on are print from side to side. 0 when they don't end sharply: a
// shadow hardly ever lies so straight.
int DepthOfBand(const cv::Mat1f &shares)
{
    constexpr float nearlyAll = 0.7f, little = 0.35f;
    constexpr int rim = 2, edge = 2; // rows that may show the desk, or both
    const int farthest = shares.rows * 2 / 3;
    int depth = rim;
    while (depth < farthest && shares(depth) >= nearlyAll)
        depth++;
    if (depth == rim || depth == farthest || shares(depth + edge) > little)
        return 0;
    return depth + edge;
}

double ShareOf(const cv::Mat &mask)
{
    return cv::mean(mask)[0] / 255;
}

// A row of paper that is blank from side to side.
bool IsBlank(const cv::Mat &row)
{
    constexpr int around = 61;
    constexpr double sameColour = 0.03, nearlyAll = 0.95;
    cv::Mat smooth;
    cv::blur(row, smooth, {around, 1});
    return ShareOf(BrightestOf(cv::abs(row - smooth)) < sameColour) >= nearlyAll;
}

// Whether something else than that paper lies along the page's edge and one side at least, and not
// as evenly as a shadow does.
bool FillsEdges(const cv::Mat &colours, const cv::Mat &paper)
{
    constexpr int inset = 8; // the desk may show before
    constexpr double differs = 0.05, mostOfEdge = 0.5, nearlyAllOfSide = 0.8, leastUneven = 0.1;
    const cv::Mat off = colours - cv::repeat(paper, colours.rows, 1);
    const cv::Mat edge = off.row(inset), left = off.col(inset).rowRange(inset, off.rows).t(),
                  right = off.col(off.cols - 1 - inset).rowRange(inset, off.rows).t();
    const auto share = [](const cv::Mat &side) {
        return ShareOf(BrightestOf(cv::abs(side)) > differs);
    };
    cv::Mat all;
    cv::hconcat(std::vector<cv::Mat>{edge, left, right}, all);
    cv::Scalar mean, unevenness;
    cv::meanStdDev(all, mean, unevenness);
    return share(edge) >= mostOfEdge && std::max(share(left), share(right)) >= nearlyAllOfSide &&
           *std::max_element(unevenness.val, unevenness.val + 3) >= leastUneven;
}

// The same for a photograph that fills the page up to its edges and may be as pale as paper in
// places: it ends along a line from side to side, with blank paper beyond. The colours are
// logarithms, without writing.
int DepthOfPicture(const cv::Mat &colours)
{
    constexpr int shallowest = 50, apart = 3, margin = 12, tilt = 5;
    constexpr double differs = 0.05, nearlyAll = 0.95;
    cv::Mat smooth, steps;
    cv::blur(colours, smooth, {1, apart});
    cv::absdiff(smooth.rowRange(0, smooth.rows - 2 * apart),
                smooth.rowRange(2 * apart, smooth.rows), steps);
    cv::dilate(BrightestOf(steps), steps, cv::Mat::ones(tilt, 1, CV_8U));
    steps = steps.colRange(margin, steps.cols - margin) > differs;
    for (int y = colours.rows * 2 / 3; y >= shallowest; y--) {
        if (ShareOf(steps.row(y - apart)) < nearlyAll)
            continue;
        cv::Mat paper;
        cv::reduce(colours.rowRange(y + apart + 1, y + 3 * apart), paper, 0, cv::REDUCE_AVG);
        if (IsBlank(paper.colRange(margin, paper.cols - margin)) &&
            FillsEdges(colours.rowRange(0, y - apart), paper))
            return y + apart;
    }
    return 0;
}

// How deep a band is that was found there: none where it covers much of the page and has writing on
// it, for that lies in a shadow.
int DepthUnlessShadow(const cv::Mat &page, cv::Range rows)
{
    constexpr double leastDeep = 0.25; // of the page
    const bool isShadow =
        rows.size() >= leastDeep * page.rows && IsWrittenPaper(page.rowRange(rows));
    return isShadow ? 0 : rows.size();
}

} // namespace

cv::Rect WithoutBands(const cv::Mat &page)
{
    const cv::Size size(96, 136);
    const cv::Mat1f down = ShareOfPrint(page, size);
    cv::Mat1f up;
    cv::flip(down, up, 0);
    const int above = DepthOfBand(down), below = DepthOfBand(up);
    if (above + below > size.height * 3 / 4)
        return {{}, page.size()};
    const auto upper = [&](int rows) { return DepthUnlessShadow(page, {0, rows}); };
    const auto lower = [&](int rows) {
        return DepthUnlessShadow(page, {page.rows - rows, page.rows});
    };
    int first = upper(page.rows * above / size.height),
        last = lower(page.rows * below / size.height);
    if (page.channels() == 3) { // the dark part of a sky may look like a band
        cv::Mat colours = Logarithms(WithoutWriting(page));
        if (last == 0)
            first = std::max(first, upper(page.rows * DepthOfPicture(colours) / colours.rows));
        cv::flip(colours, colours, 0);
        if (first == 0)
            last = std::max(last, lower(page.rows * DepthOfPicture(colours) / colours.rows));
    }
    return {0, first, page.cols, page.rows - first - last};
}

} // namespace pagecam
