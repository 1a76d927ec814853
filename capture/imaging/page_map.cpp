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

// Networks keep what they are working on: each call takes one of its own, and gives it back.
class LentNetwork
{
public:
    LentNetwork()
    {
        const std::lock_guard<std::mutex> lock(s_mutex);
        if (!s_idle.empty()) {
            m_network = s_idle.back();
            s_idle.pop_back();
        }
    }
    ~LentNetwork()
    {
        const std::lock_guard<std::mutex> lock(s_mutex);
        s_idle.push_back(m_network);
    }
    LentNetwork(const LentNetwork &) = delete;
    LentNetwork &operator=(const LentNetwork &) = delete;

    cv::Mat Run(const cv::Mat &input)
    {
        if (m_network.empty())
            m_network = cv::dnn::readNetFromONNX(reinterpret_cast<const char *>(trainedPageMap),
                                                 trainedPageMapEnd - trainedPageMap);
        m_network.setInput(input);
        return m_network.forward().clone(); // the next call writes over the original
    }

private:
    static std::mutex s_mutex;
    static std::vector<cv::dnn::Net> s_idle;
    cv::dnn::Net m_network;
};

std::mutex LentNetwork::s_mutex;
std::vector<cv::dnn::Net> LentNetwork::s_idle;

} // namespace

PageMap::PageMap(const cv::Mat &picture)
{
    // It was trained on pictures that lie across.
    const bool isUpright = picture.rows > picture.cols;
    const double scale = 3.0 * inputSize.width / std::max(picture.cols, picture.rows);
    cv::Mat small = scale < 1 ? Shrink(picture, scale) : picture; // much faster in two steps
    cv::resize(small, small, isUpright ? cv::Size(inputSize.height, inputSize.width) : inputSize, 0,
               0, cv::INTER_AREA);
    if (isUpright)
        cv::transpose(small, small);
    if (small.channels() == 1)
        cv::cvtColor(small, small, cv::COLOR_GRAY2BGR);
    cv::Mat told = LentNetwork().Run(
        cv::dnn::blobFromImage(small, 1 / 255.0, inputSize, cv::Scalar::all(127.5)));
    const cv::Mat odds(told.size[2], told.size[3], CV_32F, told.data);
    // Sharpened, since traces of doubt all over the desk add up to more than a small card.
    cv::exp(-2 * odds, m_likeliness);
    m_likeliness = 1 / (1 + m_likeliness);
    if (isUpright)
        cv::transpose(m_likeliness, m_likeliness);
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
    cv::Mat likeliness;
    cv::resize(m_likeliness, likeliness, size, 0, 0, cv::INTER_LINEAR);
    return likeliness;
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
