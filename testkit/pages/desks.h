#pragma once

#include "testkit/pages/dice.h"

#include <opencv2/core.hpp>

namespace testkit
{

enum class Desk
{
    Plain,    // one colour, hardly any grain
    Wood,     // fine grain
    Grained,  // strong grain, dark streaks, joints between boards
    Checked,  // a table cloth
    Blotched, // stone or camouflage
    Ruled,    // a cutting mat: thin pale lines
    Tiled,    // with dark joints
    Coarse    // short, broad grain
};

// What things lie on, as blue, green and red in CV_32F. The tone is its mean brightness.
cv::Mat DrawDesk(Desk desk, cv::Size frame, double tone, Dice &dice);

} // namespace testkit
