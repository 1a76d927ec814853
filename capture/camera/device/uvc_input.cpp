#include "capture/camera/device/uvc_input.h"

#include "capture/camera/camera_debug.h"
#include "capture/camera/camera_records.h"
#include "capture/camera/device/huffman_table.h"
#include "capture/camera/device/v4l2_util.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <system_error>
#include <unistd.h>

namespace
{

// With one buffer the driver has nowhere to put the next frame while this one is copied.
constexpr unsigned kBuffers = 4;
constexpr int kPollMilliseconds = 500;
// A smaller JPEG frame is damaged or empty.
constexpr int kPixelsPerByte = 50;

bool IsNewer(const timeval &a, const timeval &b)
{
    return timercmp(&a, &b, >);
}

bool IsKnownFormat(uint32_t pixelFormat)
{
    return pixelFormat == V4L2_PIX_FMT_MJPEG || pixelFormat == V4L2_PIX_FMT_YUYV;
}

} // namespace

CUVCInput::CUVCInput() : stopEvent(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

CUVCInput::~CUVCInput()
{
    Stop();
    if (stopEvent >= 0)
        close(stopEvent);
}

void CUVCInput::SetVideoDevice(const char *path)
{
    video_info.devicePath = path;
}

void CUVCInput::SetFormat(int width, int height, int videoType)
{
    video_info.width = width;
    video_info.height = height;
    if (videoType == VIDEO_TYPE_MJPG)
        video_info.pixelFormat = V4L2_PIX_FMT_MJPEG;
    else if (videoType == VIDEO_TYPE_YUYV)
        video_info.pixelFormat = V4L2_PIX_FMT_YUYV;
}

int CUVCInput::Init()
{
    const int state = video_info.streamingState;
    if (state == STREAMING_ON || state == STREAMING_PAUSED) {
        CAMERA_DEBUG("video_info.streamingState == STREAMING_ON || video_info.streamingState == "
                     "STREAMING_PAUSED.");
        return -2;
    }
    Stop(); // the thread of a camera that disappeared may still be leaving
    if (InitCamera() == 0)
        return 0;
    CAMERA_DEBUG("InitCamera failed.");
    return -1;
}

int CUVCInput::Run()
{
    if (video_info.streamingState == STREAMING_ON)
        return -2;
    if (EnableVideo() != 0) {
        CAMERA_DEBUG("Unable to start capture.");
        CloseCamera();
        return -1;
    }
    stopRequested = false;
    try {
        grabThread = std::thread(CamThread, this);
    } catch (const std::system_error &error) {
        CAMERA_DEBUG("%s", error.what());
        stopRequested = true;
        CloseCamera();
        return -1;
    }
    return 0;
}

int CUVCInput::Stop()
{
    stopRequested = true;
    if (grabThread.joinable()) {
        eventfd_write(stopEvent, 1);
        grabThread.join();
        eventfd_t ignored;
        eventfd_read(stopEvent, &ignored);
    }
    CloseCamera();
    return 0;
}

bool CUVCInput::GetFrameData(ImageBuffer &out)
{
    std::lock_guard lock(frameMutex);
    if (video_info.streamingState != STREAMING_ON)
        return false;
    out = video_info.frame;
    return true;
}

bool CUVCInput::GetFrameTime(timeval &taken)
{
    std::lock_guard lock(frameMutex);
    if (video_info.streamingState != STREAMING_ON)
        return false;
    taken = video_info.frame.timestamp;
    return true;
}

bool CUVCInput::WaitForFrame(const timeval &after, std::chrono::milliseconds timeout)
{
    const auto hasFrame = [&] {
        return video_info.frame.length > 0 && IsNewer(video_info.frame.timestamp, after);
    };
    std::unique_lock lock(frameMutex);
    frameArrived.wait_for(lock, timeout,
                          [&] { return video_info.streamingState != STREAMING_ON || hasFrame(); });
    return video_info.streamingState == STREAMING_ON && hasFrame();
}

int CUVCInput::GetStreamingStatus()
{
    return video_info.streamingState;
}

int CUVCInput::SetProperty(int, bool, std::string)
{
    return 0;
}

bool CUVCInput::GetControlRange(const char *path, int controlId, int &minimum, int &maximum)
{
    ControlRange range;
    if (!V4l2Util::GetControlRange(path, controlId, range))
        return false;
    minimum = range.minimum;
    maximum = range.maximum;
    return true;
}

bool CUVCInput::SetControlValue(const char *path, int controlId, int value)
{
    return V4l2Util::SetControlValue(path, controlId, value);
}

bool CUVCInput::EnumFrameSizes(const char *path, std::vector<int> &sizes, int pixelFormat)
{
    sizes.clear();
    std::vector<tagResolution> found;
    if (!V4l2Util::EnumFrameSizes(path, found, static_cast<uint32_t>(pixelFormat))) {
        CAMERA_DEBUG("OPEN VIDEO ERROR - %s.", strerror(errno));
        return false;
    }
    for (const tagResolution &size : found) {
        CAMERA_DEBUG("{ discrete: width = %d, height = %d }", size.m_iWidth, size.m_iHeight);
        sizes.insert(sizes.end(), {size.m_iWidth, size.m_iHeight});
    }
    return true;
}

bool CUVCInput::is_huffman(unsigned char *frame)
{
    return HasHuffmanTable(frame, SIZE_MAX);
}

int CUVCInput::memcpy_picture(unsigned char *destination, unsigned char *source, int length)
{
    const size_t size = length > 0 ? static_cast<size_t>(length) : 0;
    if (HasHuffmanTable(source, size)) {
        CAMERA_DEBUG("memcpy picture - is_huffman(buf).");
        memcpy(destination, source, size);
        return length;
    }
    CAMERA_DEBUG("memcpy picture - !is_huffman(buf).");
    for (size_t at = 0; at + 1 < size; ++at)
        if (source[at] == 0xFF && source[at + 1] == 0xC0) {
            memcpy(destination, source, at);
            memcpy(destination + at, kDefaultHuffmanSegment, kDefaultHuffmanSize);
            memcpy(destination + at + kDefaultHuffmanSize, source + at, size - at);
            return length + static_cast<int>(kDefaultHuffmanSize);
        }
    return 0;
}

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
    video_info.fd = open(path, O_RDWR | O_NONBLOCK | O_CLOEXEC);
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

void *CUVCInput::CamThread(void *input)
{
    auto *self = static_cast<CUVCInput *>(input);
    while (!self->stopRequested) {
        if (!self->WaitForCamera())
            continue;
        if (self->uvcGrab() < 0) {
            CAMERA_DEBUG("Error grabbing frames.");
            break;
        }
    }
    CAMERA_DEBUG("Leaving input thread, calling cleanup function now.");
    CamCleanup(input);
    return nullptr;
}

void CUVCInput::CamCleanup(void *input)
{
    CAMERA_DEBUG("cleaning up ressources allocated by input thread.");
    static_cast<CUVCInput *>(input)->CloseCamera();
}

// True when the camera has a frame, or something to complain about.
bool CUVCInput::WaitForCamera()
{
    const bool paused = video_info.streamingState == STREAMING_PAUSED;
    pollfd events[] = {{stopEvent, POLLIN, 0}, {paused ? -1 : video_info.fd, POLLIN, 0}};
    return poll(events, 2, kPollMilliseconds) > 0 && events[1].revents != 0;
}

int CUVCInput::uvcGrab()
{
    v4l2_buffer &buffer = video_info.buffer;
    buffer = {};
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    if (ioctl(video_info.fd, VIDIOC_DQBUF, &buffer) < 0) {
        if (errno == EAGAIN || errno == EINTR || errno == ETIMEDOUT)
            return 0;
        perror("Unable to dequeue buffer");
        return -1;
    }
    timeval taken;
    gettimeofday(&taken, nullptr);
    if (buffer.index >= video_info.mappedBuffers.size())
        return -1;
    if (IsWholeFrame(buffer))
        Publish(buffer, taken);
    else
        CAMERA_DEBUG("Ignoring empty buffer ....");
    if (V4l2Util::xioctl(video_info.fd, VIDIOC_QBUF, &buffer) < 0) {
        perror("Unable to requeue buffer");
        return -1;
    }
    return 0;
}

bool CUVCInput::IsWholeFrame(const v4l2_buffer &buffer) const
{
    if (buffer.flags & V4L2_BUF_FLAG_ERROR)
        return false;
    if (buffer.bytesused > video_info.mappedBuffers[buffer.index].length)
        return false;
    return video_info.pixelFormat != V4L2_PIX_FMT_MJPEG ||
           static_cast<int>(buffer.bytesused) >
               video_info.width * video_info.height / kPixelsPerByte;
}

void CUVCInput::Publish(const v4l2_buffer &buffer, const timeval &taken)
{
    {
        std::lock_guard lock(frameMutex);
        ImageBuffer &frame = video_info.frame;
        const void *start = video_info.mappedBuffers[buffer.index].start;
        frame.SaveData(static_cast<const unsigned char *>(start),
                       static_cast<int>(buffer.bytesused));
        frame.timestamp = taken;
        frame.format = video_info.pixelFormat == V4L2_PIX_FMT_MJPEG ? ImageBuffer::FORMAT_MJPEG
                                                                    : ImageBuffer::FORMAT_YUYV;
        frame.width = video_info.width;
        frame.height = video_info.height;
    }
    frameArrived.notify_all();
}
