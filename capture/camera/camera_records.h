#pragma once

#include <string>
#include <vector>

// One frame size.
struct tagResolution
{
    int m_iWidth = 0;
    int m_iHeight = 0;
    int m_iTag = 0;       // travels with the size and is never interpreted here
    bool m_bLegal = true; // may be asked of the camera; false for sizes that are only scaled to
};

enum VideoType
{
    VIDEO_TYPE_YUYV = 0,
    VIDEO_TYPE_MJPG = 1
};

// One camera. The default record is also what a device slot without a camera holds.
struct tagVideoDeviceInfo
{
    int m_iType = -1;               // device type; -1 not settled
    std::string m_strVid, m_strPid; // four hexadecimal digits each, in either case
    std::string m_strName;
    std::string m_strPath; // such as "/dev/video0"
    tagResolution m_defaultResolution;
    tagResolution m_currentResolution;
    // Largest area first.
    std::vector<tagResolution> m_vecYuyvResolutions;
    std::vector<tagResolution> m_vecMjpgResolutions;
    int m_iVideoType = VIDEO_TYPE_MJPG;
};
