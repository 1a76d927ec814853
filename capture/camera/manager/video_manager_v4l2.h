#pragma once

#include "capture/camera/device/uvc_input.h"
#include "capture/camera/manager/video_manager_base.h"

#include <memory>
#include <mutex>

// The video manager over V4L2. Outside a slot's lock, its device is set exactly while its open
// count is above 0.
//
// Locks are taken in this order: m_checkMutex or m_openMutex, then one slot's lock; nobody holds
// two slots' locks.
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
    int SetResolution(int slot, int &width, int &height, bool isStopgap) override;
    bool GetFrameData(int slot, ImageBuffer &frame) override;
    bool GetFrameData(int slot, ImageBuffer &frame, tagResolution &size) override;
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
    struct StreamFormat
    {
        tagResolution size;
        int videoType = VIDEO_TYPE_MJPG;
    };

    void Publish(int slot, const tagVideoDeviceInfo *camera);
    // These are called with the slot's lock held for writing.
    int ChooseSize(int slot, const tagResolution &target, tagResolution &legal);
    int StartInCurrentSize(int slot); // 0 or a CameraResult
    bool StartDevice(int slot, const StreamFormat &format);
    void StopDevice(int slot); // leaves the open count to the caller

    std::shared_ptr<CUVCInput> Device(int slot);

    std::shared_ptr<CUVCInput> m_pDevice[SLOT_COUNT];
    StreamFormat m_running[SLOT_COUNT]; // of the open cameras
    std::mutex m_checkMutex;            // one discovery at a time
    std::mutex m_openMutex;             // one opening at a time, where only one camera may be open
};
