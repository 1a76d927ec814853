#include "capture/ui/mainwindow/check_device_thread.h"

#include "capture/camera/manager/video_manager_base.h"

#include <algorithm>
#include <iterator>

CCheckDeviceThread::CCheckDeviceThread()
{
    moveToThread(&m_thread);
    m_thread.start();
}

CCheckDeviceThread::~CCheckDeviceThread()
{
    m_thread.quit();
    m_thread.wait();
}

void CCheckDeviceThread::on_checkDevice()
{
    if (const auto manager = CVideoManagerBase::GetInstance()) {
        manager->CheckDevice(true);
        int status[SLOT_COUNT] = {};
        manager->GetDeviceStatus(status);
        if (std::any_of(std::begin(status), std::end(status),
                        [](int s) { return s == SLOT_PRESENT || s == SLOT_OPEN || s == 0; }))
            emit sg_newDeviceConnected();
    }
    emit sg_checkFinished();
}
