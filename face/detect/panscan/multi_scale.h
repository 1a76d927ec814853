#pragma once

#include "face/detect/panscan/single_scale.h"

#include <memory>
#include <vector>

// A cascade and the angle from which it sees faces, in degrees. Cascades of turned faces also
// search the mirrored picture; what they find there gets the negated angle.
struct View
{
    const MBLBPCascade_ *cascade;
    int angle = 0;
    bool alsoMirrored = false;
};

struct SearchSettings
{
    int scaleStep = 1126; // from one size to the next, in 1/1024, above 1024
    int minNeighbors = 3;
    int minSize = 0;
    int maxSize = 0; // 0 or less: as large as the picture allows
};

// How a parallel search leaves room for other work: in so many bursts with a pause after each, or
// with 0 parts all at once.
struct Bursts
{
    int parts = 0;
    int pause = 1; // ms
};

// These find faces of all sizes, grouped. Null when the settings admit no face at all, for missing
// arguments, which standard error then names, or without memory. `_mt` finds the same as `_st`,
// with several threads.

std::unique_ptr<FaceRects> MBLBPDetectMultiScale_st(const GrayPlane &picture,
                                                    const MBLBPCascade_ *cascade,
                                                    const SearchSettings &settings);
std::unique_ptr<FaceRects> MBLBPDetectMultiScale_mt(const GrayPlane &picture,
                                                    const MBLBPCascade_ *cascade,
                                                    const SearchSettings &settings,
                                                    const Bursts &bursts);

// All cascades need windows of one width.
std::unique_ptr<FaceRects> MBLBPDetectMultiScale_Multiview_st(const GrayPlane &picture,
                                                              const std::vector<View> &views,
                                                              const SearchSettings &settings);
std::unique_ptr<FaceRects> MBLBPDetectMultiScale_Multiview_mt(const GrayPlane &picture,
                                                              const std::vector<View> &views,
                                                              const SearchSettings &settings,
                                                              const Bursts &bursts);
