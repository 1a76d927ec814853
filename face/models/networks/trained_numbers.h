#pragma once

#include <string>
#include <vector>

// The numbers of one trained network in the order in which it uses them, stored as 16-bit floats in
// FOLDER/NAME.1.f16, NAME.2.f16 and so on.
class TrainedNumbers
{
public:
    TrainedNumbers(const std::string &folder, const std::string &name);

    std::vector<float> Take(size_t count); // throws when there aren't as many
    bool AllTaken() const { return m_taken == m_numbers.size(); }

private:
    std::vector<float> m_numbers;
    size_t m_taken = 0;
};
