#pragma once

#include <opencv2/core.hpp>

// Parabolas follow the light of a lamp but not the rim of a shadow: they leave a gray ghost of it.
// This corrects a grid of light where the measured brightness (0 where there is no paper) leads
// away from it in small steps, as a soft rim does. Pictures and shaded boxes have hard edges and
// stay.
cv::Mat FollowSoftShadows(const cv::Mat &measured, cv::Mat &light);

// Forgets the brightness that was measured in pictures.
void KeepSheetOnly(cv::Mat &measured);
