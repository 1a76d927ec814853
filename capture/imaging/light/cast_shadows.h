#pragma once

#include "capture/imaging/light/straight_shadows.h"

#include <vector>

// A shadow of any outline, as an arm or a hand throws it over whatever is printed there.
struct CastShadow
{
    cv::Mat inShadow; // 255 in the cells that lie in it; coarser than the page's
    float light;      // the share that is left in it
    bool isClear;     // else pictures hold such steps too
};

// For pages on which little paper or none tells the light, such as catalogues, covers and
// photographs. The sheet is what shows paper, where any does.
std::vector<CastShadow> FindCastShadows(const PageCells &page, const cv::Mat &sheet = {});

// Then the paper tells its light, however soft the rims are.
bool LiesOnPaperOnly(const CastShadow &shadow, const cv::Mat &sheet);

// The page as if the shadow did not lie on it.
PageCells WithoutShadow(const PageCells &page, const CastShadow &shadow);

// Darkens the light on a page by a shadow: cell by cell, and pixel by pixel, whose rim is as soft
// as the picture's brightness tells and lies exactly there.
void CastShadowOn(const CastShadow &shadow, cv::Mat &cells);
void CastShadowOn(const cv::Mat &value, const CastShadow &shadow, cv::Mat &light);
