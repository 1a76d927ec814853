#pragma once

#include "testkit/pages/dice.h"

#include <opencv2/core.hpp>

#include <string>
#include <vector>

namespace testkit
{

// Photographs to print on pages: those of a folder, or drawn ones where there are none.
class PhotoBox
{
public:
    explicit PhotoBox(const std::string &folder = {});

    // One of them, scaled and trimmed to fill the size.
    cv::Mat Take(cv::Size size, Dice &dice) const;

private:
    std::vector<cv::Mat> m_photos;
};

} // namespace testkit
