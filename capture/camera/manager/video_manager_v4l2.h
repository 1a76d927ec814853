#pragma once

#include "capture/camera/device/uvc_input.h"
#include "capture/camera/manager/video_manager_base.h"

#include <memory>
#include <mutex>

// The video manager over V4L2. A slot's device is set exactly while its open count is above 0.
//
// Locks are taken in this order: m_checkMutex, then one slot's lock; nobody holds two slots' locks.
class CVideoManagerV4L2 : public CVideoManagerBase
{
public:
    CVideoManagerV4L2();
    ~CVideoManagerV4L2() override;

    void CheckDevice(bool force) override;
    using CVideoManagerBase::GetDeviceStatus;
    void GetDeviceStatus(int *statuses) override;
    int OpenDevice(int slot) override;
    int CloseDevice(int slot, bool force) override;
    void ConfigCameraFilter(int slot) override;
    int SetResolution(int slot, int &width, int &height, bool reserved) override;
    bool GetFrameData(int slot, ImageBuffer &frame) override;
    bool GetImageData(int slot, ImageBuffer &image, float &scale) override;
    bool SetProperty(int slot, int property, bool automatic, std::string value) override;
    int GetStreamingStatus(int slot) override;
    int SetCameraPara(int slot, long property, long value) override;
    int GetCameraPara(int slot, long property, long &value, long &flags) override;
    int GetCameraParaRange(int slot, long property, long *minimum, long *maximum, long *step,
                           long *defaultValue, long *flags) override;
    tagVideoDeviceInfo GetDeviceInfo(int slot) override;
    bool GetFrameTime(int slot, timeval &taken) override;
    bool WaitForFrame(int slot, const timeval &after, int timeoutMilliseconds) override;

private:
    std::shared_ptr<CUVCInput> Device(int slot);
    int ChooseSize(int slot, const tagResolution &target, tagResolution &legal);
    std::shared_ptr<CUVCInput> StartDevice(int slot, const tagResolution &size);
    void CloseOtherSlots(int slot);

    std::shared_ptr<CUVCInput> m_pDevice[SLOT_COUNT];
    std::mutex m_checkMutex;
};
