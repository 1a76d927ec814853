// Opening, starting, stopping and closing the camera behind a CUVCInput.

#include "capture/camera/camera_debug.h"
#include "capture/camera/device/uvc_input.h"
#include "capture/camera/device/v4l2_util.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace
{

// With one buffer the driver has nowhere to put the next frame while this one is copied.
constexpr unsigned kBuffers = 4;

bool IsKnownFormat(uint32_t pixelFormat)
{
    return pixelFormat == V4L2_PIX_FMT_MJPEG || pixelFormat == V4L2_PIX_FMT_YUYV;
}

} // namespace

int CUVCInput::InitCamera()
{
    if (InitV4l2() != 0) {
        CAMERA_DEBUG("Init v4L2 failed !! exit fatal.");
        CloseCamera();
        return -1;
    }
    v4l2_format current = {};
    current.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_G_FMT, &current) == 0)
        CAMERA_DEBUG("Current size: %dx%d.", current.fmt.pix.width, current.fmt.pix.height);
    CAMERA_DEBUG(video_info.pixelFormat == V4L2_PIX_FMT_MJPEG
                     ? "Current pixel format: V4L2_PIX_FMT_MJPEG."
                     : "Current pixel format: V4L2_PIX_FMT_YUYV.");
    return 0;
}

int CUVCInput::InitV4l2()
{
    const char *path = video_info.devicePath.c_str();
    video_info.fd = V4l2Util::OpenNode(path, O_NONBLOCK);
    if (video_info.fd < 0) {
        const int error = errno;
        perror("ERROR opening V4L interface.");
        CAMERA_DEBUG("%s, errno: %d", path, error);
        return -1;
    }
    video_info.capability = {};
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_QUERYCAP, &video_info.capability) < 0) {
        CAMERA_DEBUG("Error opening device %s: unable to query device.", path);
        return -1;
    }
    if (!(video_info.capability.capabilities & V4L2_CAP_VIDEO_CAPTURE)) {
        CAMERA_DEBUG("Error opening device %s: video capture not supported.", path);
        return -1;
    }
    if (!(video_info.capability.capabilities & V4L2_CAP_STREAMING)) {
        CAMERA_DEBUG("%s does not support streaming i/o.", path);
        return -1;
    }
    if (SetPictureFormat() != 0)
        return -1;

    v4l2_streamparm parameters = {};
    parameters.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    parameters.parm.capture.timeperframe = {1, static_cast<unsigned>(video_info.fps)};
    V4l2Util::xioctl(video_info.fd, VIDIOC_S_PARM, &parameters); // a wish, not a condition
    return MapBuffers();
}

int CUVCInput::SetPictureFormat()
{
    v4l2_frmsizeenum firstSize = {};
    firstSize.pixel_format = video_info.pixelFormat;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_ENUM_FRAMESIZES, &firstSize) < 0)
        video_info.pixelFormat = V4L2_PIX_FMT_YUYV;

    video_info.format = {};
    video_info.format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    v4l2_pix_format &answer = video_info.format.fmt.pix;
    answer.width = static_cast<unsigned>(video_info.width);
    answer.height = static_cast<unsigned>(video_info.height);
    answer.pixelformat = video_info.pixelFormat;
    answer.field = V4L2_FIELD_ANY;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_S_FMT, &video_info.format) < 0) {
        CAMERA_DEBUG("Unable to set format: %d res: %dx%d, errno: %d.",
                     static_cast<int>(video_info.pixelFormat), video_info.width, video_info.height,
                     errno);
        return -1;
    }
    const bool otherFormat = answer.pixelformat != video_info.pixelFormat;
    const int width = static_cast<int>(answer.width), height = static_cast<int>(answer.height);
    if (width != video_info.width || height != video_info.height) {
        CAMERA_DEBUG("The format asked unavailable, so the width %d height %d.", width, height);
        video_info.width = width;
        video_info.height = height;
        if (otherFormat)
            return -1;
    }
    if (otherFormat && !IsKnownFormat(answer.pixelformat)) {
        CAMERA_DEBUG("Should never arrive exit fatal!!");
        return -1;
    }
    video_info.pixelFormat = answer.pixelformat;
    return 0;
}

int CUVCInput::MapBuffers()
{
    video_info.requestBuffers = {};
    video_info.requestBuffers.count = kBuffers;
    video_info.requestBuffers.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    video_info.requestBuffers.memory = V4L2_MEMORY_MMAP;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_REQBUFS, &video_info.requestBuffers) < 0 ||
        video_info.requestBuffers.count == 0) {
        perror("Unable to allocate buffers");
        return -1;
    }
    for (unsigned i = 0; i < video_info.requestBuffers.count; ++i) {
        v4l2_buffer &buffer = video_info.buffer;
        buffer = {};
        buffer.index = i;
        buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        buffer.memory = V4L2_MEMORY_MMAP;
        if (V4l2Util::xioctl(video_info.fd, VIDIOC_QUERYBUF, &buffer) < 0) {
            perror("Unable to query buffer");
            return -1;
        }
        CAMERA_DEBUG("length: %u offset: %u.", buffer.length, buffer.m.offset);
        void *start = mmap(nullptr, buffer.length, PROT_READ | PROT_WRITE, MAP_SHARED,
                           video_info.fd, buffer.m.offset);
        if (start == MAP_FAILED) {
            perror("Unable to map buffer");
            return -1;
        }
        CAMERA_DEBUG("Buffer mapped at address %p.", start);
        video_info.mappedBuffers.push_back({start, buffer.length});
        if (V4l2Util::xioctl(video_info.fd, VIDIOC_QBUF, &buffer) < 0) {
            perror("Unable to queue buffer");
            return -1;
        }
    }
    return 0;
}

void CUVCInput::EnterState(EStreamingState state)
{
    {
        std::lock_guard lock(frameMutex);
        video_info.streamingState = state;
    }
    frameArrived.notify_all();
}

int CUVCInput::EnableVideo()
{
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_STREAMON, &type) < 0) {
        perror("Unable to start capture");
        return -1;
    }
    EnterState(STREAMING_ON);
    return 0;
}

int CUVCInput::DisableVideo(EStreamingState target)
{
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_STREAMOFF, &type) < 0) {
        CAMERA_DEBUG("Unable to stop capture.");
        EnterState(STREAMING_STOP_FAILED);
        return -1;
    }
    EnterState(target);
    return 0;
}

void CUVCInput::CloseCamera()
{
    if (video_info.streamingState == STREAMING_ON)
        DisableVideo(STREAMING_OFF);
    // A mapping keeps the camera busy even after its node is closed.
    for (const MappedBuffer &buffer : video_info.mappedBuffers)
        munmap(buffer.start, buffer.length);
    video_info.mappedBuffers.clear();
    if (video_info.fd >= 0 && close(video_info.fd) != 0)
        CAMERA_DEBUG("Unable to close camera, errno: %d.", errno);
    video_info.fd = -1;
    std::lock_guard lock(frameMutex);
    video_info.frame = ImageBuffer();
}
