#pragma once

#include <opencv2/core/types.hpp>

#include <cstddef>
#include <cstdint>

namespace detect
{

// A pattern is a grid of 3 x 3 equal blocks. Its code tells which of the eight outer blocks are at
// least as bright as the middle one: bit 7 for the upper left block, then clockwise down to bit 0.

// The 16 corners of the grid in an integral image of 32-bit sums, row by row, as they lie for the
// window at the upper left corner of the picture.
struct PatternCorners
{
    const int *at[16];
};

// block: place of the upper left block in the window, and the size of every block.
PatternCorners LocatePattern(const cv::Rect &block, const int *sums, ptrdiff_t stride);

// The pattern's code for the window that lies offset sums behind the first one.
inline int PatternCode(const int *const corners[16], ptrdiff_t offset)
{
    const auto sum = [corners, offset](int k) {
        return corners[k][offset] - corners[k + 1][offset] - corners[k + 4][offset] +
               corners[k + 5][offset];
    };
    const int middle = sum(5);
    return (sum(0) >= middle) << 7 | (sum(1) >= middle) << 6 | (sum(2) >= middle) << 5 |
           (sum(6) >= middle) << 4 | (sum(10) >= middle) << 3 | (sum(9) >= middle) << 2 |
           (sum(8) >= middle) << 1 | (sum(4) >= middle) << 0;
}

// The codes of a whole row of windows, each step sums behind the one before; several at once where
// the processor can.
void PatternCodes(const int *const corners[16], ptrdiff_t offset, int step, int count,
                  uint8_t *codes);

} // namespace detect
