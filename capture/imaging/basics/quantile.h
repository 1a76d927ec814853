#pragma once

#include <opencv2/core.hpp>

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

// The value below which that share (less than 1) of the values lies. There must be one at least.
template <typename Values>
auto Quantile(Values values, double share)
{
    const auto at =
        values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size()));
    std::nth_element(values.begin(), at, values.end());
    return *at;
}

template <typename Values>
auto Median(Values values)
{
    return Quantile(std::move(values), 0.5);
}

// Of each channel by itself.
inline cv::Vec3f MedianColour(const std::vector<cv::Vec3f> &colours)
{
    cv::Vec3f median;
    std::vector<float> levels(colours.size());
    for (int i = 0; i < 3; i++) {
        std::transform(colours.begin(), colours.end(), levels.begin(),
                       [i](const cv::Vec3f &colour) { return colour[i]; });
        median[i] = Median(levels);
    }
    return median;
}
