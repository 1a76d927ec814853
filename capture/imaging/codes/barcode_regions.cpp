// Finds linear barcodes by their bars: thin lines of like length that stand side by side.

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/thinning.h"
#include "capture/imaging/codes/recognize_barcode.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <opencv2/imgproc.hpp>

namespace
{

constexpr size_t kMostBars = 3001; // the comparison of all with all grows with the square

struct Bar
{
    std::vector<cv::Point> pixels; // in the order found
    cv::Point mean;
    cv::Point nearEnd, farEnd; // from the picture's origin
    int score = 1;             // 0: no bar of a code after all
    int group = 0;

    double Length() const { return static_cast<double>(pixels.size()); }
};

double SquaredDistance(cv::Point a, cv::Point b)
{
    const cv::Point d = a - b;
    return static_cast<double>(d.x) * d.x + static_cast<double>(d.y) * d.y;
}

bool IsThin(const cv::RotatedRect &box)
{
    const float longer = std::max(box.size.width, box.size.height);
    const float shorter = std::min(box.size.width, box.size.height);
    return longer == shorter || shorter / longer <= 0.05f;
}

// Straight, evenly filled and thin.
bool LooksLikeBar(const std::vector<cv::Point> &pixels, cv::Point2d mean)
{
    const cv::Rect box = cv::boundingRect(pixels);
    const cv::Point2d middle(box.x + (box.width - 1) * 0.5, box.y + (box.height - 1) * 0.5);
    if (std::abs(mean.x - middle.x) > 3 || std::abs(mean.y - middle.y) > 3)
        return false;
    const double diagonal = double(box.width) * box.width + double(box.height) * box.height;
    const double length = static_cast<double>(pixels.size());
    return diagonal >= 0.4 * length * length && IsThin(MinAreaRect(pixels));
}

Bar MakeBar(std::vector<cv::Point> pixels, cv::Point2d mean)
{
    const auto nearer = [](cv::Point a, cv::Point b) {
        return SquaredDistance(a, {}) < SquaredDistance(b, {});
    };
    Bar bar;
    bar.nearEnd = *std::min_element(pixels.begin(), pixels.end(), nearer);
    bar.farEnd = *std::max_element(pixels.begin(), pixels.end(), nearer);
    bar.mean = {static_cast<int>(mean.x), static_cast<int>(mean.y)};
    bar.pixels = std::move(pixels);
    return bar;
}

// How well a bar stands among others of its kind; 0 when it stands alone.
int ScoreAmong(const std::vector<Bar> &bars, const Bar &bar)
{
    const double length = bar.Length(), reach = length * length;
    int nearEnds = 0, farEnds = 0, means = 0, alike = 0;
    for (const Bar &other : bars) {
        if (&other == &bar || other.score == 0)
            continue;
        const double a = SquaredDistance(bar.nearEnd, other.nearEnd);
        const double b = SquaredDistance(bar.farEnd, other.farEnd);
        const double m = SquaredDistance(bar.mean, other.mean);
        nearEnds += a < reach;
        farEnds += b < reach;
        means += m < reach;
        alike += 0.7 * length < other.Length() && other.Length() < 1.4 * length &&
                 std::max({a, b, m}) < 16 * reach;
    }
    const bool inCode = nearEnds >= 2 && farEnds >= 2 && means >= 2 && alike >= 6;
    return inCode ? nearEnds + farEnds + means + alike : 0;
}

void KeepBarsOfCodes(std::vector<Bar> &bars)
{
    for (int round = 0; round < 3; ++round)
        for (Bar &bar : bars)
            if (bar.score != 0)
                bar.score = ScoreAmong(bars, bar);
    bars.erase(std::remove_if(bars.begin(), bars.end(), [](const Bar &b) { return b.score == 0; }),
               bars.end());
}

// Everything within a bar's length of a member joins its group.
void GrowGroup(std::vector<Bar> &bars, Bar &first, int group)
{
    std::vector<Bar *> members{&first};
    first.group = group;
    for (size_t next = 0; next < members.size(); ++next) {
        const double reach = members[next]->Length() * members[next]->Length();
        for (Bar &bar : bars)
            if (bar.group == 0 && SquaredDistance(bar.mean, members[next]->mean) < reach) {
                bar.group = group;
                members.push_back(&bar);
            }
    }
}

int GroupBars(std::vector<Bar> &bars)
{
    const auto weaker = [](const Bar &a, const Bar &b) {
        return a.score * a.Length() < b.score * b.Length();
    };
    int groups = 1;
    GrowGroup(bars, *std::max_element(bars.begin(), bars.end(), weaker), groups);
    for (Bar &bar : bars)
        if (bar.group == 0)
            GrowGroup(bars, bar, ++groups);
    return groups;
}

// Each group as one line through all its bars: its outline is the code's.
cv::Mat DrawGroups(const std::vector<Bar> &bars, int groups, cv::Size size)
{
    cv::Mat drawing = cv::Mat::zeros(size, CV_8U);
    for (int group = 1; group <= groups; ++group) {
        std::vector<cv::Point> chain;
        for (const Bar &bar : bars)
            if (bar.group == group)
                chain.insert(chain.end(), bar.pixels.begin(), bar.pixels.end());
        cv::polylines(drawing, chain, false, 255);
    }
    return drawing;
}

} // namespace

int CRecognizeBarcode::ImageToBool(cv::Mat &image, bool *bars, int borderX, int borderY,
                                   bool invert)
{
    int count = 0;
    for (int y = 0; y < image.rows; ++y) {
        const unsigned char *row = image.ptr(y);
        const bool insideY = y >= borderY && y < image.rows - borderY;
        for (int x = 0; x < image.cols; ++x) {
            const bool inside = insideY && x >= borderX && x < image.cols - borderX;
            const bool isBar = inside && (row[x] == 0) == invert;
            *bars++ = isBar;
            count += isBar;
        }
    }
    return count;
}

void CRecognizeBarcode::FaiThin(bool *bars, int width, int height, int, int borderX, int borderY)
{
    ThinMap(reinterpret_cast<unsigned char *>(bars), width, height, borderX, borderY);
}

int CRecognizeBarcode::FindOneConnection(bool *bars, int *pixelsX, int *pixelsY, int *queueX,
                                         int *queueY, int width, int, int x, int y, int capacity)
{
    static const cv::Point around[] = {{-1, -1}, {0, -1}, {1, -1}, {1, 0},
                                       {1, 1},   {0, 1},  {-1, 1}, {-1, 0}};
    int count = 0;
    const auto take = [&](int atX, int atY) {
        bool &bar = bars[static_cast<size_t>(atY) * width + atX];
        if (!bar || count >= capacity)
            return;
        bar = false;
        pixelsX[count] = queueX[count] = atX;
        pixelsY[count] = queueY[count] = atY;
        ++count;
    };
    take(x, y);
    for (int next = 0; next < count; ++next)
        for (const cv::Point &step : around)
            take(queueX[next] + step.x, queueY[next] + step.y);
    return count;
}

void CRecognizeBarcode::FindAllConnection(bool *bars, int width, int height,
                                          std::vector<cv::RotatedRect> &regions)
{
    regions.clear();
    const int capacity = static_cast<int>(width * static_cast<double>(height) * 0.02);
    std::vector<int> pixelsX(capacity), pixelsY(capacity), queueX(capacity), queueY(capacity);
    std::vector<Bar> found;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width && found.size() < kMostBars; ++x) {
            const int count = FindOneConnection(bars, pixelsX.data(), pixelsY.data(), queueX.data(),
                                                queueY.data(), width, height, x, y, capacity);
            if (count < 15 || count >= std::min(width, height))
                continue;
            std::vector<cv::Point> pixels(static_cast<size_t>(count));
            cv::Point2d sum;
            for (int i = 0; i < count; ++i) {
                pixels[i] = {pixelsX[i], pixelsY[i]};
                sum += cv::Point2d(pixels[i]);
            }
            const cv::Point2d mean = sum / count;
            if (LooksLikeBar(pixels, mean))
                found.push_back(MakeBar(std::move(pixels), mean));
        }
    }

    KeepBarsOfCodes(found);
    if (found.size() < 2)
        return;
    const int groups = GroupBars(found);
    const cv::Mat drawing = DrawGroups(found, groups, {width, height});
    for (const std::vector<cv::Point> &contour : OuterContours(drawing))
        regions.push_back(MinAreaRect(contour));
}

int CRecognizeBarcode::Detect1DBarcode(cv::Mat image, std::vector<cv::RotatedRect> &regions,
                                       bool alreadyBinarized)
{
    regions.clear();
    if (IsEmptyPicture(image))
        return 0;
    cv::Mat picture = ToGrayBlueHeavy(image);
    if (!alreadyBinarized) {
        cv::Mat binary;
        cv::adaptiveThreshold(picture, binary, 255, cv::ADAPTIVE_THRESH_GAUSSIAN_C,
                              cv::THRESH_BINARY, m_blockSize, m_offset);
        picture = binary;
    }
    const std::unique_ptr<bool[]> bars(new bool[picture.total()]);
    const int count = ImageToBool(picture, bars.get(), 1, 1, true);
    FaiThin(bars.get(), picture.cols, picture.rows, count, 1, 1);
    FindAllConnection(bars.get(), picture.cols, picture.rows, regions);
    for (cv::RotatedRect &region : regions)
        if (region.size.width < region.size.height) {
            std::swap(region.size.width, region.size.height);
            region.angle += 90;
        }
    return static_cast<int>(regions.size());
}

void DrawRotatedRect(cv::Mat &image, cv::RotatedRect rect)
{
    const std::vector<cv::Point> corners = GetRotatedRectCorners(rect);
    for (int i = 0; i < 3; ++i)
        cv::line(image, corners[i], corners[i + 1], cv::Scalar(255, 0, 0, 0), 9);
}
