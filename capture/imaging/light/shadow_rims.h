#pragma once

#include <opencv2/core.hpp>

// The rim of a lamp's shadow is sharper than the grid on which light is measured. Where the grid
// has steps, this follows the brightness of the paper pixel by pixel. The light is of the value's
// size. The ground tells how bright bare print is there, of 255 on bare paper; 0 in pictures.
void FollowShadowRims(const cv::Mat &value, const cv::Mat &grid, const cv::Mat &ground,
                      cv::Mat &light);
