#include "capture/camera/manager/video_manager_v4l2.h"

#include "capture/base/log.h"
#include "capture/base/settings.h"
#include "capture/camera/discovery/key_device_linux.h"

#include <QReadLocker>
#include <QWriteLocker>
#include <opencv2/imgproc.hpp>
#include <thread>

namespace
{

// Cameras need a moment between two streams.
constexpr auto kRestartPause = std::chrono::milliseconds(100);

using FindOperation = int (CKeyDeviceLinux::*)(tagVideoDeviceInfo &);
constexpr FindOperation kFindOperations[SLOT_COUNT] = {
    &CKeyDeviceLinux::FindDOCDevice, &CKeyDeviceLinux::FindPORDevice,
    &CKeyDeviceLinux::FindADVDevice, &CKeyDeviceLinux::FindPORIRDevice,
    &CKeyDeviceLinux::FindADVIRDevice};

bool ArePartners(int a, int b)
{
    const auto isPair = [&](int one, int other) {
        return (a == one && b == other) || (a == other && b == one);
    };
    return isPair(SLOT_POR, SLOT_PORIR) || isPair(SLOT_ADV, SLOT_ADVIR);
}

bool IsSameCamera(const tagVideoDeviceInfo &a, const tagVideoDeviceInfo &b)
{
    return a.m_strPid == b.m_strPid && a.m_strVid == b.m_strVid && a.m_strPath == b.m_strPath;
}

// Hardware that nobody knows has no default size: its best picture serves.
tagResolution LargestSize(const tagVideoDeviceInfo &camera)
{
    for (const auto *sizes : {&camera.m_vecMjpgResolutions, &camera.m_vecYuyvResolutions})
        for (const tagResolution &size : *sizes)
            if (size.m_bLegal)
                return size;
    return camera.m_currentResolution;
}

} // namespace

CVideoManagerV4L2::CVideoManagerV4L2() = default;

CVideoManagerV4L2::~CVideoManagerV4L2()
{
    for (int slot = 0; slot < SLOT_COUNT; ++slot)
        CVideoManagerV4L2::CloseDevice(slot, true);
}

void CVideoManagerV4L2::CheckDevice(bool force)
{
    const std::lock_guard check(m_checkMutex);
    if (m_bDeviceChecked && !force)
        return;

    // The cameras are asked without any lock, so that running ones keep delivering meanwhile.
    tagVideoDeviceInfo cameras[SLOT_COUNT];
    bool found[SLOT_COUNT] = {};
    CKeyDeviceLinux machine;
    if (machine.RefreshDevices() > 0) {
        m_bDeviceChecked = true;
        for (int slot = 0; slot < SLOT_COUNT; ++slot) {
            const FindOperation find = kFindOperations[slot];
            const int result = (machine.*find)(cameras[slot]);
            found[slot] = result == 0 && cameras[slot].m_iType >= 0 && cameras[slot].m_iType <= 500;
        }
    }
    for (int slot = 0; slot < SLOT_COUNT; ++slot)
        Publish(slot, found[slot] ? &cameras[slot] : nullptr);
    if (!found[SLOT_DOC] && !found[SLOT_POR] && !found[SLOT_ADV])
        LogWarning("found no camera");
}

// Puts what a check found into the slot; null: nothing. A camera that is still the same keeps the
// size and the video type that were chosen for it.
void CVideoManagerV4L2::Publish(int slot, const tagVideoDeviceInfo *camera)
{
    const QWriteLocker lock(&m_lock[slot]);
    if (camera && IsSameCamera(m_deviceInfo[slot], *camera)) {
        m_bDeviceFound[slot] = true;
        return;
    }
    StopDevice(slot);
    m_iOpenCount[slot] = 0;
    m_deviceInfo[slot] = camera ? *camera : tagVideoDeviceInfo();
    m_deviceInfo[slot].m_currentResolution = m_deviceInfo[slot].m_defaultResolution;
    m_chosenSize[slot] = tagResolution();
    m_bDeviceFound[slot] = camera != nullptr;
}

void CVideoManagerV4L2::GetDeviceStatus(int *statuses)
{
    for (int slot = 0; slot < SLOT_COUNT; ++slot)
        statuses[slot] = GetDeviceStatus(slot);
}

int CVideoManagerV4L2::OpenDevice(int slot)
{
    if (!IsSlot(slot))
        return CAMERA_BAD_SLOT;
    if (!m_bDeviceChecked)
        CheckDevice(false);
    if (!m_bDeviceFound[slot])
        return CAMERA_NOT_FOUND;

    std::unique_lock opening(m_openMutex, std::defer_lock);
    if (g_bOnlyOneCamera) {
        opening.lock();
        for (int other = 0; other < SLOT_COUNT; ++other)
            if (other != slot && !ArePartners(slot, other))
                CloseDevice(other, true);
    }

    const QWriteLocker lock(&m_lock[slot]);
    if (!m_bDeviceFound[slot])
        return CAMERA_NOT_FOUND; // went since
    if (m_pDevice[slot] && m_pDevice[slot]->GetStreamingStatus() != CUVCInput::STREAMING_ON)
        StopDevice(slot); // it was unplugged; its openers get the new one
    const int result = m_pDevice[slot] ? 0 : StartInCurrentSize(slot);
    if (result != 0) {
        m_iOpenCount[slot] = 0;
        return result;
    }
    ++m_iOpenCount[slot];
    return 0;
}

int CVideoManagerV4L2::StartInCurrentSize(int slot)
{
    tagResolution target = m_deviceInfo[slot].m_currentResolution;
    if (target.m_iWidth <= 0)
        target = LargestSize(m_deviceInfo[slot]);
    tagResolution legal{0, 0, 0, true};
    const int result = ChooseSize(slot, target, legal);
    if (result != 0)
        return result;
    return StartDevice(slot, {legal, m_deviceInfo[slot].m_iVideoType}) ? 0 : CAMERA_NOT_STARTED;
}

int CVideoManagerV4L2::CloseDevice(int slot, bool force)
{
    if (!IsSlot(slot))
        return CAMERA_BAD_SLOT;
    const QWriteLocker lock(&m_lock[slot]);
    if (!m_pDevice[slot])
        return 0;
    if (force || m_iOpenCount[slot] <= 1) {
        StopDevice(slot);
        m_iOpenCount[slot] = 0;
    } else {
        --m_iOpenCount[slot];
    }
    return 0;
}

void CVideoManagerV4L2::ConfigCameraFilter(int) {}

int CVideoManagerV4L2::SetResolution(int slot, int &width, int &height, bool isStopgap)
{
    if (!IsSlot(slot))
        return CAMERA_BAD_SLOT;
    const QWriteLocker lock(&m_lock[slot]);
    if (!m_bDeviceFound[slot])
        return CAMERA_NOT_FOUND;
    tagVideoDeviceInfo &camera = m_deviceInfo[slot];
    const tagResolution formerSize = camera.m_currentResolution;
    tagResolution legal{0, 0, 0, true};
    if (!isStopgap)
        m_chosenSize[slot] = {width, height};
    const int result = ChooseSize(slot, {width, height, 1, true}, legal);
    if (result != 0 || !m_pDevice[slot])
        return result;

    const StreamFormat former = m_running[slot];
    StopDevice(slot); // the slot counts as open meanwhile
    std::this_thread::sleep_for(kRestartPause);
    if (!StartDevice(slot, {legal, camera.m_iVideoType})) {
        camera.m_currentResolution = formerSize;
        camera.m_iVideoType = former.videoType;
        if (!StartDevice(slot, former)) {
            m_iOpenCount[slot] = 0;
            return CAMERA_NOT_STARTED;
        }
    }
    return 0;
}

// The size to ask of the camera for a target, in the slot's video type or else in the other one.
// The slot's current size becomes the listed size nearest to the target.
int CVideoManagerV4L2::ChooseSize(int slot, const tagResolution &target, tagResolution &legal)
{
    tagVideoDeviceInfo &camera = m_deviceInfo[slot];
    for (int attempt = 0; attempt < 2; ++attempt) {
        const bool isMjpg = camera.m_iVideoType == VIDEO_TYPE_MJPG;
        if (!isMjpg && camera.m_iVideoType != VIDEO_TYPE_YUYV)
            return CAMERA_NO_USABLE_SIZE;
        if (FindLegalResolution(isMjpg ? camera.m_vecMjpgResolutions : camera.m_vecYuyvResolutions,
                                target, camera.m_currentResolution, legal))
            return 0;
        LogWarning(QString("the camera offers no usable size in %1").arg(isMjpg ? "MJPG" : "YUYV"));
        if (attempt == 0)
            camera.m_iVideoType = isMjpg ? VIDEO_TYPE_YUYV : VIDEO_TYPE_MJPG;
    }
    return CAMERA_NO_USABLE_SIZE;
}

bool CVideoManagerV4L2::StartDevice(int slot, const StreamFormat &format)
{
    auto device = std::make_shared<CUVCInput>();
    device->SetVideoDevice(m_deviceInfo[slot].m_strPath.c_str());
    device->SetFormat(format.size.m_iWidth, format.size.m_iHeight, format.videoType);
    if (device->Init() != 0 || device->Run() != 0)
        return false;
    m_pDevice[slot] = device;
    m_running[slot] = format;
    return true;
}

void CVideoManagerV4L2::StopDevice(int slot)
{
    if (m_pDevice[slot])
        m_pDevice[slot]->Stop(); // here, not in whichever thread drops the last reference
    m_pDevice[slot].reset();
}

std::shared_ptr<CUVCInput> CVideoManagerV4L2::Device(int slot)
{
    if (!IsSlot(slot))
        return nullptr;
    const QReadLocker lock(&m_lock[slot]);
    return m_pDevice[slot];
}

bool CVideoManagerV4L2::GetFrameData(int slot, ImageBuffer &frame)
{
    const std::shared_ptr<CUVCInput> device = Device(slot);
    return device && device->GetFrameData(frame);
}

// A device keeps its size as long as it lives: both are looked up in one go.
bool CVideoManagerV4L2::GetFrameData(int slot, ImageBuffer &frame, tagResolution &size)
{
    if (!IsSlot(slot))
        return false;
    QReadLocker lock(&m_lock[slot]);
    const std::shared_ptr<CUVCInput> device = m_pDevice[slot];
    size = m_deviceInfo[slot].m_currentResolution;
    lock.unlock();
    return device && device->GetFrameData(frame);
}

bool CVideoManagerV4L2::GetFrameTime(int slot, timeval &taken)
{
    const std::shared_ptr<CUVCInput> device = Device(slot);
    return device && device->GetFrameTime(taken);
}

bool CVideoManagerV4L2::WaitForFrame(int slot, const timeval &after, int timeoutMilliseconds)
{
    const std::shared_ptr<CUVCInput> device = Device(slot);
    return device && device->WaitForFrame(after, std::chrono::milliseconds(timeoutMilliseconds));
}

bool CVideoManagerV4L2::GetImageData(int slot, ImageBuffer &image, float &scale)
{
    tagResolution size;
    if (!GetFrameData(slot, image, size))
        return false;
    scale = 1.0f;
    if (image.length == 0)
        return true;
    cv::Mat picture = DecodeFrame(image);
    if (picture.empty()) {
        image = ImageBuffer();
        return false;
    }
    const int width = size.m_iWidth, height = size.m_iHeight;
    int widthInUse = image.width;
    if (width > 0 && height > 0 && (width != image.width || height != image.height)) {
        cv::resize(picture, picture, {width, height}, 0, 0, cv::INTER_LINEAR);
        widthInUse = width;
    }
    scale = static_cast<float>(widthInUse) / static_cast<float>(picture.cols);
    if (!picture.isContinuous())
        picture = picture.clone();
    image.SaveData(picture.data, static_cast<int>(picture.total() * picture.elemSize()));
    image.format = ImageBuffer::FORMAT_BGR;
    image.width = picture.cols;
    image.height = picture.rows;
    return true;
}

bool CVideoManagerV4L2::SetProperty(int, int, bool, std::string)
{
    return false;
}

int CVideoManagerV4L2::GetStreamingStatus(int slot)
{
    const std::shared_ptr<CUVCInput> device = Device(slot);
    return device ? device->GetStreamingStatus() : CUVCInput::STREAMING_OFF;
}

int CVideoManagerV4L2::SetCameraPara(int, long, long)
{
    return 0;
}

int CVideoManagerV4L2::GetCameraPara(int, long, long &, long &)
{
    return 0;
}

int CVideoManagerV4L2::GetCameraParaRange(int, long, long *, long *, long *, long *, long *)
{
    return 0;
}

tagVideoDeviceInfo CVideoManagerV4L2::GetDeviceInfo(int slot)
{
    if (!IsSlot(slot))
        return {};
    const QReadLocker lock(&m_lock[slot]);
    return m_deviceInfo[slot];
}
