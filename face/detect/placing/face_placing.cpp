#include "face/detect/placing/face_placing.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <stdexcept>

namespace
{

// Where the eyes lie in a placed face: level, as far apart as this, their middle in the middle
// column and in this row. Found by trying; the network learned from faces placed much like it.
constexpr float kEyeDistance = 35.2f;
constexpr float kEyeRow = 51.6f;

// Halves the picture while a face of `side` pixels is at least twice as large as wanted, so that no
// detail is skipped when it is scaled. Returns the scale of the result.
float Shrink(cv::Mat &picture, float side, int wanted)
{
    float scale = 1;
    for (; side * scale >= 2 * wanted && std::min(picture.cols, picture.rows) > 1; scale /= 2)
        cv::resize(picture, picture, {}, 0.5, 0.5, cv::INTER_AREA);
    return scale;
}

// The part of a picture around a face that its squares can reach, so that only that is scaled.
cv::Mat Surroundings(const cv::Mat &picture, cv::Point2f middle, float reach, cv::Point2f &corner)
{
    const cv::Rect wanted(cvFloor(middle.x - reach), cvFloor(middle.y - reach),
                          cvCeil(2 * reach) + 1, cvCeil(2 * reach) + 1);
    const cv::Rect part = wanted & cv::Rect({}, picture.size());
    corner = part.tl();
    return part.empty() ? cv::Mat() : picture(part);
}

} // namespace

std::unique_ptr<EyeFinder> EyeFinder::Load(const std::string &path)
{
    std::shared_ptr<Net<float>> net = LoadNet(path.c_str());
    const bool fits = net && net->input_blobs()[0]->channels() == 3 && net->num_outputs() == 1 &&
                      net->output_blobs()[0]->count() == 10;
    return std::unique_ptr<EyeFinder>(fits ? new EyeFinder(std::move(net)) : nullptr);
}

Eyes EyeFinder::Find(const cv::Mat &picture, const cv::Rect &face)
{
    CV_Assert(picture.type() == CV_8UC3 && face.width > 0 && face.height > 0);
    const cv::Point2f middle(face.x + face.width / 2.0f, face.y + face.height / 2.0f);
    const float side = std::max(face.width, face.height);
    Blob<float> &input = *m_net->input_blobs()[0];
    const int size = input.width();

    cv::Point2f corner;
    cv::Mat part = Surroundings(picture, middle, side, corner);
    CV_Assert(!part.empty());
    const float shrunk = Shrink(part, side, size), scale = size / (side * shrunk);
    const cv::Point2f at = (middle - corner) * shrunk;
    const cv::Matx23f onto(scale, 0, (size - 1) / 2.0f - at.x * scale, 0, scale,
                           (size - 1) / 2.0f - at.y * scale);
    cv::Mat square;
    cv::warpAffine(part, square, onto, {size, size}, cv::INTER_LINEAR);

    float *planes = input.mutable_cpu_data();
    for (int channel = 0; channel < 3; ++channel)
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x)
                // Only the first channel is shifted: so the network learned.
                *planes++ =
                    (square.at<cv::Vec3b>(y, x)[channel] - (channel ? 0 : 127.5f)) * 0.0078125f;
    const float *const points = m_net->ForwardExtract()[0]->cpu_data();
    if (m_net->failed())
        throw std::runtime_error("the network of the eyes failed");

    // Five x, then five y, as parts of the square; the eyes come first.
    const auto place = [&](int i) {
        return middle + side * cv::Point2f(points[i] - 0.5f, points[i + 5] - 0.5f);
    };
    return {place(0), place(1)};
}

cv::Mat PlaceFace(const cv::Mat &picture, const Eyes &eyes)
{
    const cv::Point2f across = eyes.right - eyes.left, middle = (eyes.left + eyes.right) / 2;
    const float distance = std::max(1.0f, std::hypot(across.x, across.y));
    const float side = kPlacedSize * distance / kEyeDistance;

    cv::Point2f corner;
    cv::Mat part = Surroundings(picture, middle, side, corner);
    if (part.empty())
        return cv::Mat::zeros(kPlacedSize, kPlacedSize, picture.type());
    const float shrunk = Shrink(part, side, kPlacedSize);
    const float scale = kEyeDistance / (distance * shrunk);
    const float cosine = scale * across.x / distance, sine = scale * across.y / distance;
    const cv::Point2f at = (middle - corner) * shrunk;
    const cv::Matx23f onto(cosine, sine, (kPlacedSize - 1) / 2.0f - cosine * at.x - sine * at.y, //
                           -sine, cosine, kEyeRow + sine * at.x - cosine * at.y);
    cv::Mat placed;
    cv::warpAffine(part, placed, onto, {kPlacedSize, kPlacedSize}, cv::INTER_LINEAR);
    return placed;
}
