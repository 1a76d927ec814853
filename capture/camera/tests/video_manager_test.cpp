#include "capture/camera/manager/video_manager_v4l2.h"
#include "testkit/camera/simulated_camera.h"

#include <chrono>
#include <gtest/gtest.h>
#include <iostream>

TEST(VideoManager, Opens)
{
    SimulatedDesk desk;
    desk.PlugIn();
    CVideoManagerV4L2 manager;
    auto t = std::chrono::steady_clock::now();
    auto ms = [&] {
        return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - t)
            .count();
    };
    manager.CheckDevice(true);
    std::cout << "check " << ms() << "\n";
    ASSERT_EQ(0, manager.OpenDevice(0));
    std::cout << "open " << ms() << "\n";
    timeval last{};
    for (int i = 0; i < 30; ++i) {
        ASSERT_TRUE(manager.WaitForFrame(0, last, 3000));
        ImageBuffer frame;
        ASSERT_TRUE(manager.GetFrameData(0, frame));
        last = frame.timestamp;
        if (i % 10 == 0)
            std::cout << "frame " << ms() << " " << frame.length << " " << frame.width << "\n";
    }
    std::cout << "end " << ms() << "\n";
}
