// Lists the cameras that the capture application would open; fails when there is none. Other
// webcams don't count.

#include "capture/camera/manager/video_manager_v4l2.h"

#include <QCoreApplication>
#include <cstdio>

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    CVideoManagerV4L2 cameras;
    cameras.CheckDevice(true);
    for (int slot = 0; slot < SLOT_COUNT; ++slot) {
        const tagVideoDeviceInfo camera = cameras.GetDeviceInfo(slot);
        if (cameras.GetDeviceStatus(slot) != SLOT_EMPTY)
            printf("%s %s:%s\n", camera.m_strPath.c_str(), camera.m_strVid.c_str(),
                   camera.m_strPid.c_str());
    }
    return cameras.GetDeviceCount() > 0 ? 0 : 1;
}
