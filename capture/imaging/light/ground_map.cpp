#include "capture/imaging/light/ground_map.h"

#include "capture/imaging/basics/steps.h"
#include "capture/imaging/basics/trained_network.h"

#include <opencv2/imgproc.hpp>

EMBED_FILE(trainedGroundMap, TRAINED_MAP);

namespace
{

TrainedNetwork network(trainedGroundMap, trainedGroundMapEnd);

// The colours between the writing, and where there is some.
cv::Mat InputOf(const PageCells &page, bool isUpright)
{
    const cv::Size size(96, 128);
    cv::Mat light, colours, input;
    cv::merge(std::vector<cv::Mat>(3, page.brightness), light);
    cv::multiply(page.tint, light, colours, 1.0 / 255);
    cv::merge(std::vector<cv::Mat>{colours, page.isWritten}, input);
    if (!isUpright)
        cv::transpose(input, input);
    cv::resize(input, input, size, 0, 0, cv::INTER_AREA);
    return cv::dnn::blobFromImage(input, 1 / 255.0, size, cv::Scalar::all(127.5));
}

} // namespace

cv::Mat MapGround(const PageCells &page)
{
    const cv::Size cells = page.brightness.size();
    const bool isUpright = cells.height >= cells.width; // as it was trained
    cv::Mat told = network.Run(InputOf(page, isUpright));
    cv::Mat odds(told.size[2], told.size[3], CV_32F, told.ptr<float>()), ground;
    if (!isUpright)
        cv::transpose(odds, odds);
    cv::resize(odds, odds, cells, 0, 0, cv::INTER_LINEAR);
    cv::exp(-odds, odds);
    odds = 255 / (1 + odds);
    odds.convertTo(ground, CV_8U);
    ShowStep("ground likely", ground);
    return ground;
}
