#pragma once

#include "capture/imaging/sheets/close_view.h"

// Whether a black line is drawn along most sides of an outline, on paper that is bright on both
// sides of the line. The corners are pixels of the shrunk picture.
bool IsDrawnBox(const CloseView &view, const std::array<cv::Point2f, 4> &corners);
