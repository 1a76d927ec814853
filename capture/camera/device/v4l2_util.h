#pragma once

#include "capture/camera/camera_records.h"

#include <cstdint>
#include <string>
#include <vector>

// What a V4L2 control reports of itself.
struct ControlRange
{
    int minimum = 0;
    int maximum = 0;
    int defaultValue = 0;
    int step = 0;
    int flags = 0;
};

// Talking to V4L2 device nodes: retries, control ranges and frame sizes. The operations that take
// a path open the node for themselves and close it again; false when it can't be opened.
class V4l2Util
{
public:
    // Opens a node for reading and writing; -1 with errno. A camera that was unplugged has none,
    // which is seen without trying: tools that simulate devices stumble over many vain attempts.
    static int OpenNode(const std::string &path, int flags = 0);

    // Repeats an interrupted or not yet possible request, five calls in all.
    static int xioctl(int descriptor, unsigned long request, void *argument);

    static bool GetControlRange(const std::string &path, int controlId, ControlRange &range);
    static bool SetControlValue(const std::string &path, int controlId, int value);

    // The discrete sizes that the camera offers in a pixel format, in the camera's order, each
    // once.
    static bool EnumFrameSizes(const std::string &path, std::vector<tagResolution> &sizes,
                               uint32_t pixelFormat);
};
