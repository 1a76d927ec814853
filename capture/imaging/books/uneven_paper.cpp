#include "capture/imaging/books/uneven_paper.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

float UsualLight(const cv::Mat1f &light, const cv::Mat &where)
{
    std::vector<float> values;
    for (int y = 0; y < light.rows; y++)
        for (int x = 0; x < light.cols; x++)
            if (where.at<uchar>(y, x))
                values.push_back(light(y, x));
    return Median(values);
}

// What changes little by little all over a page is its paper in uneven light. Print ends sharply.
// Empty where a photograph may look the same: its light varies more, or its tint.
cv::Mat FindPaper(const cv::Mat &ground, const cv::Mat1f &light)
{
    constexpr float sudden = 0.035f, alike = 0.08f, sameTint = 0.06f;
    constexpr double leastShare = 0.3, leastAlike = 0.55;
    cv::Mat down, across, parts, boxes, centres;
    cv::morphologyEx(light, down, cv::MORPH_GRADIENT, cv::Mat::ones(2, 1, CV_8U));
    cv::morphologyEx(light, across, cv::MORPH_GRADIENT, cv::Mat::ones(1, 2, CV_8U));
    const int count =
        cv::connectedComponentsWithStats(cv::max(down, across) < sudden, parts, boxes, centres, 4);
    int largest = 0, area = 0;
    for (int part = 1; part < count; part++)
        if (boxes.at<int>(part, cv::CC_STAT_AREA) > area) {
            largest = part;
            area = boxes.at<int>(part, cv::CC_STAT_AREA);
        }
    cv::Mat paper = parts == largest;
    cv::Mat colours, channels[3];
    cv::log(ground, colours);
    cv::split(colours, channels);
    const cv::Mat1f tint = channels[2] - channels[0];
    if (area > 0)
        paper &= cv::abs(tint - UsualLight(tint, paper)) < sameTint;
    area = cv::countNonZero(paper);
    if (area < leastShare * static_cast<double>(light.total()))
        return {};
    const float usual = UsualLight(light, paper);
    const int even = cv::countNonZero((cv::abs(light - usual) < alike) & paper);
    return even >= leastAlike * area ? paper : cv::Mat();
}

} // namespace

void EvenOutPaper(cv::Mat &page)
{
    constexpr double darkest = -0.4, brightest = 0.6;
    constexpr int columns = 160, widestStroke = 7;
    constexpr double softness = 3;
    cv::Mat ground;
    cv::resize(page, ground, {3 * columns, 3 * columns * page.rows / page.cols});
    cv::morphologyEx(ground, ground, cv::MORPH_CLOSE,
                     cv::Mat::ones(widestStroke, widestStroke, CV_8U));
    cv::resize(ground, ground, ground.size() / 3, 0, 0, cv::INTER_AREA);
    cv::Mat1f light;
    cv::Mat(BrightestChannel(ground)).convertTo(light, CV_32F, 1, 2);
    cv::log(light, light);
    ground.convertTo(ground, CV_32F, 1, 2);
    const cv::Mat paper = FindPaper(ground, light);
    if (paper.empty())
        return;
    cv::Mat1f gain = cv::max(cv::min(UsualLight(light, paper) - light, brightest), darkest), weight;
    gain.setTo(0, ~paper);
    paper.convertTo(weight, CV_32F, 1 / 255.0);
    cv::GaussianBlur(gain, gain, {}, softness);
    cv::GaussianBlur(weight, weight, {}, softness);
    gain /= cv::max(weight, 0.05);
    cv::exp(gain, gain);
    constexpr int one = 256;
    cv::Mat1w gains;
    gain.convertTo(gains, CV_16U, one);
    cv::resize(gains, gains, page.size());
    for (int y = 0; y < page.rows; y++) {
        uchar *row = page.ptr(y);
        const ushort *own = gains[y];
        for (int x = 0; x < page.cols; x++)
            for (int channel = 0; channel < 3; channel++, row++)
                *row = static_cast<uchar>(std::min((*row * own[x] + one / 2) / one, 255));
    }
}

} // namespace pagecam
