// Opening, starting, stopping and closing the camera behind a CUVCInput.

#include "capture/base/log.h"
#include "capture/camera/device/uvc_input.h"
#include "capture/camera/device/v4l2_util.h"

#include <cerrno>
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
        CloseCamera();
        return -1;
    }
    v4l2_format current = {};
    current.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_G_FMT, &current) == 0)
        LogDebug(
            QString::asprintf("%s sends %ux%u, %s", video_info.devicePath.c_str(),
                              current.fmt.pix.width, current.fmt.pix.height,
                              video_info.pixelFormat == V4L2_PIX_FMT_MJPEG ? "MJPEG" : "YUYV"));
    return 0;
}

int CUVCInput::InitV4l2()
{
    const char *path = video_info.devicePath.c_str();
    video_info.fd = V4l2Util::OpenNode(path, O_NONBLOCK);
    if (video_info.fd < 0) {
        LogError(QString("can't open the camera %1%2").arg(path, SystemReason()));
        return -1;
    }
    video_info.capability = {};
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_QUERYCAP, &video_info.capability) < 0) {
        LogError(QString("can't ask the camera %1%2").arg(path, SystemReason()));
        return -1;
    }
    if (!(video_info.capability.capabilities & V4L2_CAP_VIDEO_CAPTURE)) {
        LogError(QString("%1 captures no video").arg(path));
        return -1;
    }
    if (!(video_info.capability.capabilities & V4L2_CAP_STREAMING)) {
        LogError(QString("%1 can't stream").arg(path));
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
        LogError(QString("the camera refuses %1x%2%3")
                     .arg(QString::number(video_info.width), QString::number(video_info.height),
                          SystemReason()));
        return -1;
    }
    const bool otherFormat = answer.pixelformat != video_info.pixelFormat;
    const int width = static_cast<int>(answer.width), height = static_cast<int>(answer.height);
    if (width != video_info.width || height != video_info.height) {
        LogNote(QString::asprintf("the camera sends %dx%d in place of %dx%d", width, height,
                                  video_info.width, video_info.height));
        video_info.width = width;
        video_info.height = height;
        if (otherFormat)
            return -1;
    }
    if (otherFormat && !IsKnownFormat(answer.pixelformat)) {
        LogError("the camera sends an unknown format");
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
        LogError("the camera gives no buffers" + SystemReason());
        return -1;
    }
    for (unsigned i = 0; i < video_info.requestBuffers.count; ++i) {
        v4l2_buffer &buffer = video_info.buffer;
        buffer = {};
        buffer.index = i;
        buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        buffer.memory = V4L2_MEMORY_MMAP;
        if (V4l2Util::xioctl(video_info.fd, VIDIOC_QUERYBUF, &buffer) < 0) {
            LogError("can't ask for a buffer" + SystemReason());
            return -1;
        }
        void *start = mmap(nullptr, buffer.length, PROT_READ | PROT_WRITE, MAP_SHARED,
                           video_info.fd, buffer.m.offset);
        if (start == MAP_FAILED) {
            LogError("can't map a buffer" + SystemReason());
            return -1;
        }
        video_info.mappedBuffers.push_back({start, buffer.length});
        if (V4l2Util::xioctl(video_info.fd, VIDIOC_QBUF, &buffer) < 0) {
            LogError("can't queue a buffer" + SystemReason());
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
        LogError("the camera doesn't start" + SystemReason());
        return -1;
    }
    EnterState(STREAMING_ON);
    return 0;
}

int CUVCInput::DisableVideo(EStreamingState target)
{
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_STREAMOFF, &type) < 0) {
        LogWarning("the camera doesn't stop" + SystemReason());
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
        LogWarning("can't close the camera" + SystemReason());
    video_info.fd = -1;
    std::lock_guard lock(frameMutex);
    video_info.frame = ImageBuffer();
}
