// Finds printed pictures by their rims: a shadow comes in over the page's edge or fades out, a
// picture lies inside evenly lit margins and ends sharply.

#include "capture/imaging/light/printed_pictures.h"

#include "capture/imaging/basics/picture_tools.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

using Contour = std::vector<cv::Point>;

const cv::Size lookedAt(384, 544);
constexpr int margin = 4;            // how far inside the page's edges its paper is looked at
constexpr double print = 0.88 * 255; // is darker than this on white paper

// The light along one side of the page, as a row; empty where a shadow or print crosses it.
cv::Mat LightAlong(const cv::Mat &strip)
{
    constexpr int apart = 8, corner = 12;
    constexpr double mostChange = 0.12;
    cv::Mat row;
    cv::reduce(strip, row, 0, cv::REDUCE_AVG);
    for (int x = 0; x < corner; x++) { // the desk may show there
        row.col(corner).copyTo(row.col(x));
        row.col(row.cols - 1 - corner).copyTo(row.col(row.cols - 1 - x));
    }
    cv::medianBlur(row, row, 15);
    const cv::Mat light = BrightestChannel(row);
    for (int x = apart; x < light.cols; x++) {
        const int before = light.at<uchar>(x - apart), here = light.at<uchar>(x);
        if (std::abs(here - before) > mostChange * std::max(here, before))
            return {};
    }
    row.convertTo(row, CV_32F);
    return row;
}

// How bright bare paper would be everywhere on the page, judged by its four margins.
cv::Mat PaperLight(const cv::Mat &small)
{
    if (small.channels() != 3)
        return {};
    const int rows = small.rows, columns = small.cols;
    const cv::Mat top = LightAlong(small.rowRange(margin, margin + 3)),
                  bottom = LightAlong(small.rowRange(rows - margin - 3, rows - margin)),
                  left = LightAlong(small.colRange(margin, margin + 3).t()),
                  right = LightAlong(small.colRange(columns - margin - 3, columns - margin).t());
    if (top.empty() || bottom.empty() || left.empty() || right.empty())
        return {};
    const auto corner = [](const cv::Mat &side, int at, const cv::Mat &other, int otherAt) {
        return (side.at<cv::Vec3f>(at) + other.at<cv::Vec3f>(otherAt)) * 0.5f;
    };
    const cv::Vec3f topLeft = corner(top, 0, left, 0),
                    topRight = corner(top, columns - 1, right, 0),
                    bottomLeft = corner(bottom, 0, left, rows - 1),
                    bottomRight = corner(bottom, columns - 1, right, rows - 1);
    cv::Mat light(small.size(), CV_32FC3);
    for (int y = 0; y < rows; y++) {
        const float v = static_cast<float>(y) / static_cast<float>(rows - 1);
        const cv::Vec3f fromLeft = left.at<cv::Vec3f>(y) - topLeft * (1 - v) - bottomLeft * v,
                        fromRight = right.at<cv::Vec3f>(y) - topRight * (1 - v) - bottomRight * v;
        for (int x = 0; x < columns; x++) {
            const float u = static_cast<float>(x) / static_cast<float>(columns - 1);
            const cv::Vec3f here = top.at<cv::Vec3f>(x) * (1 - v) + bottom.at<cv::Vec3f>(x) * v +
                                   fromLeft * (1 - u) + fromRight * u;
            for (int channel = 0; channel < 3; channel++)
                light.at<cv::Vec3f>(y, x)[channel] = std::max(here[channel], 1.0f);
        }
    }
    return light;
}

// A page as if its paper were white and blank but for pictures.
struct EvenPage
{
    cv::Mat light, darkest, steps;
};

EvenPage Even(const cv::Mat &blank)
{
    const cv::Mat light = PaperLight(blank);
    if (light.empty())
        return {};
    cv::Mat even, steps;
    blank.convertTo(even, CV_32F);
    cv::divide(even, light, even, 255);
    even.convertTo(even, CV_8U);
    const cv::Mat darkest = DarkestChannel(even);
    cv::morphologyEx(darkest, steps, cv::MORPH_GRADIENT, cv::Mat::ones(5, 5, CV_8U));
    return {light, darkest, steps};
}

struct Print
{
    Contour outline;
    cv::Rect box;
    double sharp; // the part of the outline that is a clear step
};

// What is darker than paper and lies inside the margins.
std::vector<Print> FindPrint(const EvenPage &page, double leastArea)
{
    constexpr int leastStep = 20;
    const cv::Rect inside(margin, margin, lookedAt.width - 2 * margin,
                          lookedAt.height - 2 * margin);
    std::vector<Print> found;
    for (Contour &outline : OuterContours(page.darkest < print, cv::CHAIN_APPROX_NONE)) {
        const cv::Rect box = cv::boundingRect(outline);
        if (box.area() < leastArea * lookedAt.area() || (box & inside) != box)
            continue;
        const auto sharp = std::count_if(outline.begin(), outline.end(), [&](cv::Point point) {
            return page.steps.at<uchar>(point) >= leastStep;
        });
        const double share = static_cast<double>(sharp) / static_cast<double>(outline.size());
        found.push_back({std::move(outline), box, share});
    }
    return found;
}

// The pictures of which something came out white.
cv::Mat FindBleached(const EvenPage &page, const cv::Mat &cleaned)
{
    constexpr double leastArea = 0.002, leastBleached = 0.0005, leastFilled = 0.5, leastOfBox = 0.6;
    // Shading fades out everywhere, a picture at most where it is as bright as paper.
    constexpr double leastSharp = 0.5;
    constexpr int white = 248;
    const cv::Mat printed = page.darkest < print;
    cv::Mat bleached = printed & (DarkestChannel(cleaned) >= white);
    cv::morphologyEx(bleached, bleached, cv::MORPH_OPEN, cv::Mat::ones(3, 3, CV_8U));
    const auto isBleached = [&](const cv::Mat &part) {
        return cv::countNonZero(part) >= leastBleached * lookedAt.area();
    };
    cv::Mat pictures = cv::Mat::zeros(lookedAt, CV_8U);
    if (!isBleached(bleached))
        return pictures;
    for (const Print &found : FindPrint(page, leastArea)) {
        cv::Mat whole = cv::Mat::zeros(lookedAt, CV_8U);
        FillContour(whole, found.outline, 255);
        const cv::Mat part = whole & printed;
        if (found.sharp < leastSharp || !isBleached(part & bleached))
            continue;
        // A sky as bright as paper belongs to its picture; a frame only runs around paper.
        const int area = cv::countNonZero(part);
        if (area >= leastOfBox * found.box.area())
            pictures(found.box) = 255;
        else
            pictures |= area >= leastFilled * cv::countNonZero(whole) ? whole : part;
    }
    return pictures;
}

// As bright as it would be on white paper.
cv::Mat OnWhitePaper(const cv::Mat &page, const cv::Mat &paperLight)
{
    constexpr double quiteWhite = 255 / 0.97;
    cv::Mat light, restored;
    cv::resize(paperLight, light, page.size(), 0, 0, cv::INTER_LINEAR);
    page.convertTo(restored, CV_32F);
    cv::divide(restored, light, restored, quiteWhite);
    restored.convertTo(restored, CV_8U);
    return restored;
}

void PutBack(const cv::Mat &page, cv::Mat &cleaned, cv::Mat pictures, const cv::Mat &paperLight)
{
    cv::dilate(pictures, pictures, cv::Mat::ones(3, 3, CV_8U));
    cv::Mat mask;
    cv::resize(pictures, mask, page.size(), 0, 0, cv::INTER_LINEAR);
    OnWhitePaper(page, paperLight).copyTo(cleaned, mask >= 128);
}

// False where the margins are not evenly lit.
bool RestoreInside(const cv::Mat &page, cv::Mat cleaned, const cv::Mat &before,
                   const cv::Mat &after)
{
    const EvenPage even = Even(before);
    if (even.light.empty())
        return false;
    const cv::Mat pictures = FindBleached(even, after);
    if (cv::countNonZero(pictures) > 0)
        PutBack(page, cleaned, pictures, even.light);
    return true;
}

// What may be pictures on a page that a shadow or print crosses, each with some paper around it.
std::vector<cv::Rect> PictureAreas(const cv::Mat &blank, cv::Size page)
{
    constexpr int around = 8;
    constexpr double leastArea = 0.02, darker = 0.88;
    const cv::Mat dark = DarkestChannel(blank);
    std::vector<int> margins;
    for (int y = margin; y < dark.rows - margin; y++)
        for (const int x : {margin, dark.cols - 1 - margin})
            margins.push_back(dark.at<uchar>(y, x));
    for (int x = margin; x < dark.cols - margin; x++)
        for (const int y : {margin, dark.rows - 1 - margin})
            margins.push_back(dark.at<uchar>(y, x));
    const auto lit = margins.begin() + static_cast<std::ptrdiff_t>(margins.size() * 3 / 4);
    std::nth_element(margins.begin(), lit, margins.end());

    const double right = static_cast<double>(page.width) / dark.cols,
                 down = static_cast<double>(page.height) / dark.rows;
    std::vector<cv::Rect> areas;
    for (const Contour &outline : OuterContours(dark < darker * *lit)) {
        const cv::Rect box = cv::boundingRect(outline);
        const cv::Rect area(box.x - around, box.y - around, box.width + 2 * around,
                            box.height + 2 * around);
        if (box.area() >= leastArea * lookedAt.area() && (area & cv::Rect({}, lookedAt)) == area)
            areas.emplace_back(
                cv::Point(cvFloor(area.x * right), cvFloor(area.y * down)),
                cv::Point(cvFloor(area.br().x * right), cvFloor(area.br().y * down)));
    }
    return areas;
}

} // namespace

cv::Mat WithoutWriting(const cv::Mat &page)
{
    cv::Mat small;
    cv::resize(page, small, lookedAt * 2, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(small, small, cv::MORPH_CLOSE, cv::Mat::ones(9, 9, CV_8U));
    cv::resize(small, small, lookedAt, 0, 0, cv::INTER_AREA);
    return small;
}

bool HasPictureOnPaper(const cv::Mat &blank)
{
    constexpr double leastArea = 0.05, leastSharp = 0.95, leastOfBox = 0.95;
    const EvenPage even = Even(blank);
    if (even.light.empty())
        return false;
    const std::vector<Print> found = FindPrint(even, leastArea);
    return std::any_of(found.begin(), found.end(), [](const Print &part) {
        return part.sharp >= leastSharp &&
               cv::contourArea(part.outline) >= leastOfBox * part.box.area();
    });
}

cv::Mat WhitenMargins(const cv::Mat &page)
{
    const cv::Mat light = PaperLight(WithoutWriting(page));
    return light.empty() ? cv::Mat() : OnWhitePaper(page, light);
}

void RestoreBleachedPictures(const cv::Mat &page, cv::Mat &cleaned, const cv::Mat &before,
                             const cv::Mat &after)
{
    if (RestoreInside(page, cleaned, before, after))
        return;
    for (const cv::Rect &area : PictureAreas(before, page.size())) {
        if (area.empty())
            continue;
        const cv::Mat picture = page(area), cleanedPicture = cleaned(area);
        RestoreInside(picture, cleanedPicture, WithoutWriting(picture),
                      WithoutWriting(cleanedPicture));
    }
}

} // namespace pagecam
