#pragma once

#include <random>
#include <vector>

// The same values at every run.
inline std::vector<float> RandomValues(size_t count, float from = -1, float to = 1,
                                       unsigned seed = 1)
{
    std::mt19937 generator(seed + static_cast<unsigned>(count));
    std::uniform_real_distribution<float> distribution(from, to);
    std::vector<float> values(count);
    for (float &value : values)
        value = distribution(generator);
    return values;
}
