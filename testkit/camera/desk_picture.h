#pragma once

#include "testkit/camera/simulated_camera.h"

#include <opencv2/core.hpp>

// What a document camera sees: a wooden desk, and on it what the scene says. Drawn by code, always
// the same. Needs a QGuiApplication for its fonts.
cv::Mat DrawDesk(DeskScene scene, int width, int height);
