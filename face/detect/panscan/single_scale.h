#pragma once

#include "face/detect/panscan/face_rects.h"
#include "face/detect/panscan/mblbp_cascade.h"
#include "face/detect/shared/block_pattern.h"

#include <cstdint>
#include <vector>

// A gray picture that belongs to somebody else.
struct GrayPlane
{
    const uint8_t *pixels;
    int width, height;
    int step; // from one row to the next
};

struct Size
{
    int width, height;
};
Size createSize(int width, int height);

// How a plane was made of the searched picture.
struct PlaneOrigin
{
    int scale = 1024; // from the plane back to the picture, in 1/1024
    int angle = 0;    // to note beside each hit
    bool mirrored = false;
};

// Missing arguments are named on standard error, and nothing else happens.

// Sums of all pixels above and left of each place: one row and column more than the plane has.
void myIntegral(const GrayPlane &plane, int *sums, int stride);

// Where the patterns of all stages lie in an integral image.
std::vector<detect::PatternCorners> UpdateCascade(const MBLBPCascade_ *cascade, const int *sums,
                                                  int stride);

// Appends a hit for each window that passes all stages. Windows lie scanStep apart.
void MBLBPDetectSingleScale(const GrayPlane &plane, const MBLBPCascade_ *cascade, Size scanStep,
                            const PlaneOrigin &origin, FaceRects *hits);

// True when the window that lies offset sums behind the first one passes the stages from firstStage
// on; corner points at that stage's first pattern.
bool PassesStages(const MBLBPCascade_ &cascade, int firstStage,
                  const detect::PatternCorners *corner, ptrdiff_t offset);
