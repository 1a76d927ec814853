#include "capture/imaging/page_map.h"

#include "capture/imaging/picture_tools.h"

#include <opencv2/dnn.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <mutex>
#include <vector>

// The trained network, as a part of the program.
extern "C" const uchar trainedPageMap[], trainedPageMapEnd[];
__asm__(".pushsection .rodata\n"
        ".global trainedPageMap, trainedPageMapEnd\n"
        "trainedPageMap: .incbin \"" TRAINED_PAGE_MAP "\"\n"
        "trainedPageMapEnd:\n"
        ".popsection\n");

namespace
{

const cv::Size inputSize(192, 144);

// Any thread may run it. Networks keep what they are working on: each call takes one of its own,
// and gives it back.
class TrainedNetwork
{
public:
    cv::Mat Run(const cv::Mat &input)
    {
        cv::dnn::Net network = Take();
        network.setInput(input);
        const cv::Mat told = network.forward().clone(); // the next call writes over the original
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_idle.push_back(network);
        return told;
    }

private:
    cv::dnn::Net Take()
    {
        {
            const std::lock_guard<std::mutex> lock(m_mutex);
            if (!m_idle.empty()) {
                const cv::dnn::Net network = m_idle.back();
                m_idle.pop_back();
                return network;
            }
        }
        return cv::dnn::readNetFromONNX(reinterpret_cast<const char *>(trainedPageMap),
                                        static_cast<size_t>(trainedPageMapEnd - trainedPageMap));
    }

    std::mutex m_mutex;
    std::vector<cv::dnn::Net> m_idle;
};

TrainedNetwork pageMap;

// How likely each cell is what a plane of the answer stands for.
cv::Mat LikelinessIn(cv::Mat &told, int plane, bool isUpright)
{
    const cv::Mat odds(told.size[2], told.size[3], CV_32F, told.ptr<float>(0, plane));
    cv::Mat likeliness;
    // Sharpened, since traces of doubt all over the desk add up to more than a small card.
    cv::exp(-2 * odds, likeliness);
    likeliness = 1 / (1 + likeliness);
    if (isUpright)
        cv::transpose(likeliness, likeliness);
    return likeliness;
}

cv::Mat Resized(const cv::Mat &likeliness, cv::Size size)
{
    cv::Mat resized;
    cv::resize(likeliness, resized, size, 0, 0, cv::INTER_LINEAR);
    return resized;
}

} // namespace

PageMap::PageMap(const cv::Mat &picture)
{
    const bool isUpright = picture.rows > picture.cols;
    // It was trained on pictures that lie across.
    const double scale = 3.0 * inputSize.width / std::max(picture.cols, picture.rows);
    cv::Mat small = scale < 1 ? Shrink(picture, scale) : picture; // much faster in two steps
    cv::resize(small, small, isUpright ? cv::Size(inputSize.height, inputSize.width) : inputSize, 0,
               0, cv::INTER_AREA);
    if (isUpright)
        cv::transpose(small, small);
    if (small.channels() == 1)
        cv::cvtColor(small, small, cv::COLOR_GRAY2BGR);
    const cv::Mat input =
        cv::dnn::blobFromImage(small, 1 / 255.0, inputSize, cv::Scalar::all(127.5));
    cv::Mat told = pageMap.Run(input);
    m_likeliness = LikelinessIn(told, 0, isUpright);
    m_overEdge = LikelinessIn(told, 1, isUpright);
    m_cell = {static_cast<double>(picture.cols) / m_likeliness.cols,
              static_cast<double>(picture.rows) / m_likeliness.rows};
    cv::Mat sums;
    cv::integral(m_likeliness, sums, CV_64F);
    m_sums = sums.rowRange(1, sums.rows) - sums.rowRange(0, sums.rows - 1);
    m_total = cv::sum(m_likeliness)[0];
}

PageMap PageMap::Scaled(double scale) const
{
    PageMap scaled = *this;
    scaled.m_cell *= scale;
    return scaled;
}

double PageMap::Share() const
{
    return m_total / static_cast<double>(m_likeliness.total());
}

std::vector<cv::Point2f> PageMap::Region() const
{
    constexpr int finer = 4;
    const cv::Mat fine = Likeliness(m_likeliness.size() * finer);
    std::vector<cv::Point2f> region;
    double largest = 0;
    for (const std::vector<cv::Point> &contour : OuterContours(fine > 0.5)) {
        const double area = cv::contourArea(contour);
        if (area <= largest)
            continue;
        largest = area;
        region.clear();
        for (const cv::Point &at : contour)
            region.emplace_back((at.x + 0.5) * m_cell.x / finer, (at.y + 0.5) * m_cell.y / finer);
    }
    return region;
}

cv::Mat PageMap::Likeliness(cv::Size size) const
{
    return Resized(m_likeliness, size);
}

cv::Mat PageMap::OverEdge(cv::Size size) const
{
    return Resized(m_overEdge, size);
}

cv::Mat PageMap::AnyPaper(cv::Size size) const
{
    return cv::max(Likeliness(size), OverEdge(size));
}

double PageMap::SumBefore(int row, double x) const
{
    const int column = static_cast<int>(x);
    const auto *sums = m_sums.ptr<double>(row);
    return column >= m_likeliness.cols
               ? sums[m_likeliness.cols]
               : sums[column] + (sums[column + 1] - sums[column]) * (x - column);
}

double PageMap::Agreement(const std::array<cv::Point2f, 4> &corners) const
{
    const Part inside = Inside(corners);
    return inside.sheet / std::max(1e-9, inside.area + m_total - inside.sheet);
}

double PageMap::Enclosed(const std::array<cv::Point2f, 4> &corners) const
{
    return Inside(corners).sheet / std::max(1e-9, m_total);
}

double PageMap::Around(const std::array<cv::Point2f, 4> &corners) const
{
    const Part inside = Inside(corners);
    const double area = static_cast<double>(m_likeliness.total()) - inside.area;
    return (m_total - inside.sheet) / std::max(1.0, area);
}

PageMap::Part PageMap::Inside(const std::array<cv::Point2f, 4> &corners) const
{
    Part inside;
    for (int row = 0; row < m_likeliness.rows; row++) {
        const double y = (row + 0.5) * m_cell.y;
        double left = m_likeliness.cols, right = 0;
        for (size_t i = 0; i < corners.size(); i++) {
            const cv::Point2f &a = corners[i], &b = corners[(i + 1) % corners.size()];
            if ((a.y <= y) == (b.y <= y))
                continue;
            const double x = (a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y)) / m_cell.x;
            left = std::min(left, x);
            right = std::max(right, x);
        }
        left = std::max(left, 0.0);
        right = std::min(right, static_cast<double>(m_likeliness.cols));
        if (left >= right)
            continue;
        inside.sheet += SumBefore(row, right) - SumBefore(row, left);
        inside.area += right - left;
    }
    return inside;
}
