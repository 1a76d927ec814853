#pragma once

#include "capture/camera/device/image_buffer.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <linux/videodev2.h>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// One USB camera, driven through V4L2. A grab thread of its own keeps the newest frame; any other
// thread copies it out. The video manager makes one for each open slot and serialises SetFormat,
// Init, Run and Stop; the frame operations may come from any thread at any time.
class CUVCInput
{
public:
    enum EStreamingState
    {
        STREAMING_OFF = 0,
        STREAMING_ON = 1,
        STREAMING_PAUSED = 2,
        STREAMING_STOP_FAILED = 10,
    };

    struct MappedBuffer
    {
        void *start = nullptr;
        size_t length = 0;
    };

    struct VIDEOINFO
    {
        int fd = -1; // -1 while closed
        std::string devicePath = "/dev/video0";
        v4l2_capability capability = {};
        v4l2_format format = {};
        v4l2_buffer buffer = {};
        v4l2_requestbuffers requestBuffers = {};
        std::vector<MappedBuffer> mappedBuffers;
        ImageBuffer frame; // guarded by frameMutex
        std::atomic<EStreamingState> streamingState{STREAMING_OFF};
        int width = 2048;
        int height = 1536;
        int fps = 60;
        uint32_t pixelFormat = V4L2_PIX_FMT_MJPEG;
    };

    CUVCInput();
    ~CUVCInput();
    CUVCInput(const CUVCInput &) = delete;
    CUVCInput &operator=(const CUVCInput &) = delete;

    void SetVideoDevice(const char *path);
    void SetFormat(int width, int height, int videoType); // other video types keep the format

    int Init(); // 0, -1, or -2 while streaming
    int Run();  // 0, -1, or -2 while streaming
    int Stop(); // always 0; closes the camera, also after a failed Init or Run

    // False while the camera isn't streaming; true with length 0 before the first frame.
    bool GetFrameData(ImageBuffer &out);
    // When the newest frame was taken, without copying it; false like GetFrameData, and a time of
    // zero before the first frame.
    bool GetFrameTime(timeval &taken);
    // Sleeps until there is a frame taken after the given time; false at the time-out and as soon
    // as the camera stops or disappears.
    bool WaitForFrame(const timeval &after, std::chrono::milliseconds timeout);

    int GetStreamingStatus();
    int SetProperty(int property, bool automatic, std::string value); // no effect, 0

    bool GetControlRange(const char *path, int controlId, int &minimum, int &maximum);
    bool SetControlValue(const char *path, int controlId, int value);
    // Width, height, width, height, ...
    bool EnumFrameSizes(const char *path, std::vector<int> &sizes, int pixelFormat);

    // True when the MJPEG frame carries its own Huffman table.
    bool is_huffman(unsigned char *frame);
    // Copies an MJPEG frame, adding the default Huffman table where it lacks one; the destination
    // holds length + 420 bytes. Returns the bytes written.
    int memcpy_picture(unsigned char *destination, unsigned char *source, int length);

private:
    int InitCamera();
    int InitV4l2();
    int SetPictureFormat();
    int MapBuffers();
    void EnterState(EStreamingState state);
    int EnableVideo();
    int DisableVideo(EStreamingState target);
    void CloseCamera(); // may be called in any state, any number of times
    static void *CamThread(void *input);
    static void CamCleanup(void *input);
    bool WaitForCamera();
    int uvcGrab();
    bool IsWholeFrame(const v4l2_buffer &buffer) const;
    bool HasWaitedLong(const v4l2_buffer &buffer);
    void Publish(const v4l2_buffer &buffer, const timeval &taken);

    std::thread grabThread;
    std::mutex frameMutex;
    std::condition_variable frameArrived;
    VIDEOINFO video_info;
    std::atomic<bool> stopRequested{true};
    size_t oldFrames = 0; // in a row; grab thread only
    int stopEvent = -1;   // wakes the grab thread for Stop
};
