#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>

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
