#pragma once

#include <array>
#include <string>

// A boosted cascade over brightness patterns of 3 x 3 blocks, in whole numbers. Once built it is
// only read.

constexpr int MBLBPBins = 59;

struct MBLBPWeak
{
    int x, y; // of the upper left block in the window
    int cellWidth, cellHeight;
    int rejectThreshold; // a window whose stage has summed up to less by now is out
    int scores[MBLBPBins];
};

struct MBLBPStage
{
    int weakCount;
    int threshold; // a window whose sum is less is out
    const MBLBPWeak *weaks;
};

struct MBLBPCascade_
{
    int stageCount;
    int windowWidth, windowHeight;
    const MBLBPStage *stages;
};

// The bin of each of a pattern's 256 codes. Codes whose bits, read as a circle, change at most
// twice have bins of their own, from 1 in ascending order; all others share bin 0.
extern const std::array<unsigned char, 256> LBPMAP;

// The built-in cascades: made at build time of the trained ones in face/models/cascades.
extern const MBLBPCascade_ frontal72_cascade;  // upright frontal faces
extern const MBLBPCascade_ multiview0_cascade; // the same, with fewer stages
extern const MBLBPCascade_ multiview1_cascade; // half turned
extern const MBLBPCascade_ multiview2_cascade; // turned further

// Reads a cascade file; null when it can't be read, is cut off or holds blocks outside the window.
// The caller owns the cascade.
MBLBPCascade_ *LoadMBLBPCascade(const std::string &path);

// For loaded cascades only. The caller's pointer stays as it is; null does nothing.
void ReleaseMBLBPCascade(MBLBPCascade_ **cascade);
