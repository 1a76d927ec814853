#include "face/models/networks/trained_numbers.h"

#include <cmath>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace
{

float FromHalf(uint16_t half)
{
    const int exponent = half >> 10 & 31, fraction = half & 1023;
    const float size = exponent ? std::ldexp(1024.0f + fraction, exponent - 25)
                                : std::ldexp(static_cast<float>(fraction), -24);
    return half >> 15 ? -size : size;
}

} // namespace

TrainedNumbers::TrainedNumbers(const std::string &folder, const std::string &name)
{
    for (int part = 1;; ++part) {
        std::ifstream file(folder + "/" + name + "." + std::to_string(part) + ".f16",
                           std::ios::binary);
        if (!file)
            break;
        const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
        for (size_t i = 0; i + 1 < bytes.size(); i += 2)
            m_numbers.push_back(
                FromHalf(static_cast<uint8_t>(bytes[i]) | static_cast<uint8_t>(bytes[i + 1]) << 8));
    }
}

std::vector<float> TrainedNumbers::Take(size_t count)
{
    if (count > m_numbers.size() - m_taken)
        throw std::runtime_error("numbers are missing");
    const auto begin = m_numbers.begin() + m_taken;
    m_taken += count;
    return {begin, begin + count};
}
