#pragma once

#include "capture/imaging/straight_shadows.h"

#include <vector>

// A shadow of any outline, as an arm or a hand throws it over whatever is printed there.
struct CastShadow
{
    cv::Mat inShadow; // 255 in the cells that lie in it; coarser than the page's
    float light;      // the share that is left in it
};

// For pages without paper, such as covers and photographs: nothing there tells the light.
std::vector<CastShadow> FindCastShadows(const PageCells &page);

// Without paper, a faint edge in a picture may pass for a straight shadow.
bool IsCredible(const StraightShadow &shadow, const PageCells &page);

// Darkens the light on a page by a shadow, whose rim is as soft as the picture's brightness tells
// and lies exactly there. The light is of the value's size.
void CastShadowOn(const cv::Mat &value, const CastShadow &shadow, cv::Mat &light);
