#include "capture/ui/screen_room.h"

#include <gtest/gtest.h>

TEST(ScreenRoom, DrawsTheWindowAsLargeAsTheScreenAllows)
{
    const struct
    {
        QSize pixels;
        double density, drawn; // as the desktop wants it, and as there is room for it
    } screens[] = {
        {{3840, 2160}, 2, 2}, {{2560, 1440}, 2, 2}, {{1920, 1080}, 1, 1}, {{1920, 1080}, 2, 1.5},
        {{1366, 768}, 2, 1},  {{3840, 2160}, 3, 3}, {{1024, 768}, 1, 1}, // it can't be helped
    };
    for (const auto &screen : screens) {
        const double scale = ScaleThatFits(screen.pixels / screen.density, screen.density);
        EXPECT_NEAR(scale * screen.density, screen.drawn, 0.1) << screen.pixels.width();
        if (screen.density > 1) {
            EXPECT_LE(kSmallestWindow.width() * scale * screen.density, screen.pixels.width());
            EXPECT_LE(kSmallestWindow.height() * scale * screen.density, screen.pixels.height());
        }
    }
}
