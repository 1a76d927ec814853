#include "testkit/pages/photo_box.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace testkit
{

namespace
{

// A sky over hills and things, with the soft tones and the hard outlines of a photograph.
cv::Mat DrawPhoto(Dice &dice)
{
    cv::Mat photo(600, 800, CV_8UC3), tones(4, 5, CV_8UC3);
    cv::RNG random(dice.Seed());
    random.fill(tones, cv::RNG::UNIFORM, 10, 235);
    cv::resize(tones, photo, photo.size(), 0, 0, cv::INTER_CUBIC);
    for (int i = dice.Count(4, 14); i > 0; i--) {
        const int y = dice.Count(0, 600), x = dice.Count(0, 800);
        const int height = dice.Count(20, 160), width = dice.Count(20, 260);
        const cv::Scalar colour = dice.Colour(0, 250);
        const double turn = dice.Between(0, 180);
        cv::ellipse(photo, {x, y}, {width, height}, turn, 0, 360, colour, cv::FILLED, cv::LINE_AA);
    }
    for (int i = dice.Count(3, 30); i > 0; i--) {
        const int width = dice.Count(1, 9);
        const cv::Scalar colour = dice.Colour(0, 250);
        const cv::Point to{dice.Count(0, 800), dice.Count(0, 600)};
        const cv::Point from{dice.Count(0, 800), dice.Count(0, 600)};
        cv::line(photo, from, to, colour, width, cv::LINE_AA);
    }
    cv::GaussianBlur(photo, photo, {}, dice.Between(0.6, 2.5));
    return photo;
}

} // namespace

PhotoBox::PhotoBox(const std::string &folder)
{
    std::vector<std::string> files;
    if (!folder.empty())
        cv::glob(folder + "/*", files);
    std::sort(files.begin(), files.end());
    for (const std::string &file : files) {
        const cv::Mat photo = cv::imread(file, cv::IMREAD_COLOR);
        if (!photo.empty())
            m_photos.push_back(photo);
    }
}

cv::Mat PhotoBox::Take(cv::Size size, Dice &dice) const
{
    const cv::Mat photo = m_photos.empty() ? DrawPhoto(dice) : dice.Pick(m_photos);
    const double scale = std::max(static_cast<double>(size.width) / photo.cols,
                                  static_cast<double>(size.height) / photo.rows);
    cv::Mat filling;
    cv::resize(photo, filling, {}, scale, scale, scale < 1 ? cv::INTER_AREA : cv::INTER_CUBIC);
    const cv::Size fitted(std::min(size.width, filling.cols), std::min(size.height, filling.rows));
    const cv::Rect middle({(filling.cols - fitted.width) / 2, (filling.rows - fitted.height) / 2},
                          fitted);
    cv::resize(filling(middle), filling, size); // by a pixel at most
    return filling;
}

} // namespace testkit
