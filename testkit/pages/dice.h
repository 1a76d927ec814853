#pragma once

#include <opencv2/core/types.hpp>

#include <random>
#include <vector>

namespace testkit
{

// Random numbers for scenes: the same seed throws the same ones. Compilers choose the order in
// which the arguments of a call are made, so no call's arguments may hold two throws.
class Dice
{
public:
    explicit Dice(unsigned seed) : m_random(seed) {}

    double Between(double low, double high)
    {
        return std::uniform_real_distribution<double>(low, high)(m_random);
    }
    int Count(int low, int high) { return std::uniform_int_distribution<int>(low, high)(m_random); }
    bool Chance(double share) { return Between(0, 1) < share; }
    unsigned Seed() { return m_random(); }
    std::mt19937 &Generator() { return m_random; }
    cv::Scalar Colour(double darkest, double palest)
    {
        const double red = Between(darkest, palest), green = Between(darkest, palest);
        return {Between(darkest, palest), green, red};
    }

    template <typename Thing>
    const Thing &Pick(const std::vector<Thing> &things)
    {
        return things[static_cast<size_t>(Count(0, static_cast<int>(things.size()) - 1))];
    }

private:
    std::mt19937 m_random;
};

} // namespace testkit
