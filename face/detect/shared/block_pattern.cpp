#include "face/detect/shared/block_pattern.h"

namespace detect
{

namespace
{

template <int step>
[[gnu::always_inline]] inline void CodesOfRow(const int *const corners[16], ptrdiff_t offset,
                                              int count, uint8_t *codes)
{
    const int *p[16];
    for (int k = 0; k < 16; k++)
        p[k] = corners[k] + offset;
#pragma GCC ivdep // codes lie apart from the sums
    for (int i = 0; i < count; i++) {
        const int x = i * step;
        const auto sum = [&p, x](int k) {
            return p[k][x] - p[k + 1][x] - p[k + 4][x] + p[k + 5][x];
        };
        const int middle = sum(5);
        const auto bit = [middle](int block, int value) { return block >= middle ? value : 0; };
        codes[i] = static_cast<uint8_t>(bit(sum(0), 128) | bit(sum(1), 64) | bit(sum(2), 32) |
                                        bit(sum(6), 16) | bit(sum(10), 8) | bit(sum(9), 4) |
                                        bit(sum(8), 2) | bit(sum(4), 1));
    }
}

[[gnu::always_inline]] inline void CodesOfAnyRow(const int *const corners[16], ptrdiff_t offset,
                                                 int step, int count, uint8_t *codes)
{
    if (step == 1)
        CodesOfRow<1>(corners, offset, count, codes);
    else if (step == 2)
        CodesOfRow<2>(corners, offset, count, codes);
    else
        for (int i = 0; i < count; i++)
            codes[i] = static_cast<uint8_t>(PatternCode(corners, offset + ptrdiff_t(i) * step));
}

#ifdef __x86_64__
[[gnu::target("avx2")]] void CodesWithAvx2(const int *const corners[16], ptrdiff_t offset, int step,
                                           int count, uint8_t *codes)
{
    CodesOfAnyRow(corners, offset, step, count, codes);
}
#endif

} // namespace

PatternCorners LocatePattern(const cv::Rect &block, const int *sums, ptrdiff_t stride)
{
    PatternCorners corners;
    for (int row = 0; row < 4; row++)
        for (int column = 0; column < 4; column++)
            corners.at[4 * row + column] =
                sums + (block.y + row * block.height) * stride + block.x + column * block.width;
    return corners;
}

void PatternCodes(const int *const corners[16], ptrdiff_t offset, int step, int count,
                  uint8_t *codes)
{
#ifdef __x86_64__
    static const bool hasAvx2 = __builtin_cpu_supports("avx2");
    if (hasAvx2)
        return CodesWithAvx2(corners, offset, step, count, codes);
#endif
    CodesOfAnyRow(corners, offset, step, count, codes);
}

} // namespace detect
