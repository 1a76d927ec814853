#pragma once

#include "capture/camera/camera_records.h"
#include "capture/camera/device/image_buffer.h"

#include <QReadWriteLock>
#include <QSharedPointer>
#include <atomic>
#include <string>
#include <vector>

// One slot for each kind of camera.
enum CameraSlot
{
    SLOT_DOC = 0, // the document camera
    SLOT_POR = 1,
    SLOT_ADV = 2,
    SLOT_PORIR = 3, // the infrared partner of POR
    SLOT_ADVIR = 4, // the infrared partner of ADV
    SLOT_COUNT = 5,
};

enum SlotStatus
{
    SLOT_EMPTY = 200, // no camera of this kind
    SLOT_PRESENT = 202,
    SLOT_OPEN = 203,
};

// Results of the slot operations; 0 is success.
enum CameraResult
{
    CAMERA_BAD_SLOT = -17,
    CAMERA_NOT_STARTED = -1984,
    CAMERA_NO_SIZE_LIST = -1992,
    CAMERA_NO_USABLE_SIZE = -1999,
    CAMERA_NOT_FOUND = -2000,
};

// The application's one way to its cameras. There is one manager in the process; all operations may
// be called from any thread, and none of them throws.
class CVideoManagerBase
{
public:
    // The first call, on the main thread, makes the manager; null once it has been destroyed at
    // program end.
    static QSharedPointer<CVideoManagerBase> GetInstance();

    CVideoManagerBase();
    virtual ~CVideoManagerBase();
    CVideoManagerBase(const CVideoManagerBase &) = delete;
    CVideoManagerBase &operator=(const CVideoManagerBase &) = delete;

    virtual void CleanEnvironment();
    // Discovers the cameras; without force only when that never succeeded. Takes some milliseconds
    // for each camera and holds up nobody who reads frames.
    virtual void CheckDevice(bool force) = 0;
    virtual bool IsDeviceChecked();
    virtual void GetDeviceStatus(int *statuses) = 0; // five SlotStatus values
    virtual int GetDeviceStatus(int slot);           // or CAMERA_BAD_SLOT
    virtual int GetDeviceCount();
    virtual int GetDeviceType(int slot); // -1 when there is none
    virtual std::string GetDeviceSN();

    // Opening counts: each successful OpenDevice wants its CloseDevice; force closes at once. A
    // camera that has gone since it was opened is replaced by the one that is there now.
    virtual int OpenDevice(int slot) = 0;
    virtual int CloseDevice(int slot, bool force) = 0;
    virtual void ConfigCameraFilter(int slot) = 0; // no effect

    // The slot takes the listed size nearest to the request; an open camera restarts, in its former
    // size when it refuses the new one. CAMERA_NOT_STARTED when it doesn't come back at all. The
    // request is remembered as somebody's choice, unless it is only a stopgap.
    virtual int SetResolution(int slot, int &width, int &height, bool isStopgap) = 0;
    virtual int GetResolutions(int slot, std::vector<tagResolution> &sizes);
    virtual int GetResolution(int slot, int &width, int &height);
    // Out of a list with the largest area first: the entry nearest to the target, and the size to
    // ask of the camera for the target's proportions.
    virtual bool FindLegalResolution(std::vector<tagResolution> sizes, tagResolution target,
                                     tagResolution &nearest, tagResolution &legal);
    virtual bool CheckResolutionAspectRatio(tagResolution size, float ratio); // height over width

    // The newest frame as the camera sent it. False when the slot isn't open or its camera has
    // gone; true with length 0 before the first frame.
    virtual bool GetFrameData(int slot, ImageBuffer &frame) = 0;
    // The same, and the slot's size as it was chosen for this frame: larger than the frame where
    // the camera's pictures are to be enlarged.
    virtual bool GetFrameData(int slot, ImageBuffer &frame, tagResolution &size) = 0;
    // The newest frame as BGR pixels in the slot's size.
    virtual bool GetImageData(int slot, ImageBuffer &image, float &scale) = 0;

    virtual bool SetProperty(int slot, int property, bool automatic, std::string value) = 0;
    virtual int GetStreamingStatus(int slot) = 0; // CUVCInput::EStreamingState
    virtual int SetCameraPara(int slot, long property, long value) = 0;
    virtual int GetCameraPara(int slot, long property, long &value, long &flags) = 0;
    virtual int GetCameraParaRange(int slot, long property, long *minimum, long *maximum,
                                   long *step, long *defaultValue, long *flags) = 0;
    virtual tagVideoDeviceInfo GetDeviceInfo(int slot) = 0; // the default record for a bad slot

    virtual bool GetVideoType(int slot, int &videoType); // VideoType
    // Takes the chosen size in the new type, or what comes nearest to it.
    virtual bool SetVideoType(int slot, int videoType);
    virtual std::vector<int> GetAvailableVideoType(int slot);
    // The sizes to choose from in the slot's present video type, largest area first.
    std::vector<tagResolution> GetSizesOfVideoType(int slot);

    // When the slot's newest frame was taken, without copying it; zero before the first frame.
    // False like GetFrameData.
    virtual bool GetFrameTime(int slot, timeval &taken) = 0;
    // Sleeps until the slot has a frame taken after the given time. False at the time-out, and at
    // once when the slot is closed or its camera goes; GetFrameData then tells which it was.
    // Other threads may use and close the slot meanwhile.
    virtual bool WaitForFrame(int slot, const timeval &after, int timeoutMilliseconds) = 0;

protected:
    static bool IsSlot(int slot) { return slot >= 0 && slot < SLOT_COUNT; }

    std::atomic<bool> m_bDeviceChecked{false};
    // Each slot's lock guards its record, its chosen size and its device. Status polls take none:
    // they must not wait while a camera starts.
    QReadWriteLock m_lock[SLOT_COUNT];
    tagVideoDeviceInfo m_deviceInfo[SLOT_COUNT];
    tagResolution m_chosenSize[SLOT_COUNT]; // 0x0 before somebody has chosen
    std::atomic<bool> m_bDeviceFound[SLOT_COUNT] = {};
    std::atomic<int> m_iDeviceCount{0};
    std::string m_strDeviceSN;
    std::atomic<int> m_iOpenCount[SLOT_COUNT] = {};

private:
    static QSharedPointer<CVideoManagerBase> pVideoManager;
    static bool s_bInstanceDestroyed;
};
