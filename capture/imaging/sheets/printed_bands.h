#pragma once

#include "capture/imaging/sheets/close_view.h"
#include "capture/imaging/sheets/sheet.h"

#include <opencv2/core.hpp>

// A band or frame that is printed up to a sheet's edge may stand out from the paper far more than
// from the desk, and then the sheet seems to end before it. Moves such sides out. The picture
// (blue, green and red) should be small and free of writing; the view shows the same in detail.
void ExtendOverBands(const cv::Mat &picture, const CloseView &view, Sheet &sheet);
