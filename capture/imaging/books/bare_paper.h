#pragma once

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

// Where the paper of a flattened page lies bare, and what light falls on it. All pictures are in
// the size of WithoutWriting; colours are its natural logarithms, in which light is a sum.
cv::Mat Logarithms(const cv::Mat &withoutWriting);
cv::Mat1f BrightestOf(const cv::Mat &colours);

// Along the page's edges, inside the strip where the desk may show.
cv::Mat RimOf(cv::Size page);

// Where no colour changes suddenly.
cv::Mat FindEven(const cv::Mat &colours);

// Printed colours, by how much lighter each place is than paper: shadows are darker than they are
// tinted.
cv::Mat FindTinted(const cv::Mat &lighter);

// Those of most of the places there, in light.
cv::Scalar UsualColours(const cv::Mat &colours, const cv::Mat &where);

// Paper begins at the page's edges and changes little by little, shadows and all. What ends sharply
// inside of it or darkens without reaching an edge is print.
cv::Mat FindBarePaper(const cv::Mat &colours);

// How much of the paper is covered with letters, which no photograph has.
double ShareOfWriting(const cv::Mat &page, const cv::Mat &withoutWriting, const cv::Mat &paper);

// A binder or a photograph may hide the margins, and a shadow may lie over all of the page: bare
// paper with writing is paper all the same. On the even ground of a photograph there may stand a
// title.
bool IsWrittenPaper(const cv::Mat &page);

// The colours that the paper has or would have, also where something is printed on it.
cv::Mat SpreadOverPrint(const cv::Mat &colours, const cv::Mat &paper);

// Calls back with the mask of each connected part, the box around it and its area.
template <typename Look>
void ForEachPart(const cv::Mat &mask, const Look &look)
{
    cv::Mat parts, boxes, centres;
    const int count = cv::connectedComponentsWithStats(mask, parts, boxes, centres, 4);
    for (int part = 1; part < count; part++) {
        const int *stats = boxes.ptr<int>(part);
        const cv::Rect box(stats[cv::CC_STAT_LEFT], stats[cv::CC_STAT_TOP],
                           stats[cv::CC_STAT_WIDTH], stats[cv::CC_STAT_HEIGHT]);
        look(parts(box) == part, box, stats[cv::CC_STAT_AREA]);
    }
}

} // namespace pagecam
