#include "testkit/camera/video_node.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <time.h>
#include <unistd.h>

using Clock = std::chrono::steady_clock;

namespace
{

// Programs that wait for a frame are answered after this time at the latest ("not yet"): they wait
// inside the request, since polling a simulated node returns at once.
constexpr auto kLongestWait = std::chrono::milliseconds(50);

timeval Now()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return {now.tv_sec, now.tv_nsec / 1000};
}

} // namespace

VideoNode::VideoNode(const SimulatedCameraOptions &options, std::string busInfo, std::string file,
                     std::shared_ptr<FrameLoop> frames, std::shared_ptr<CameraFaults> faults)
    : m_options(options),
      m_busInfo(std::move(busInfo)),
      m_frames(std::move(frames)),
      m_faults(std::move(faults)),
      m_file(open(file.c_str(), O_RDWR | O_CLOEXEC))
{
    for (const SimulatedControl &control : m_options.controls)
        m_controlValues.push_back(control.defaultValue);
    const unsigned first = m_options.mjpgSizes.empty() ? V4L2_PIX_FMT_YUYV : V4L2_PIX_FMT_MJPEG;
    v4l2_format format = {};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.pixelformat = first;
    if (!Sizes(first).empty()) {
        format.fmt.pix.width = Sizes(first).front().width;
        format.fmt.pix.height = Sizes(first).front().height;
    }
    SetFormat(format, nullptr, false);
    m_sensor = std::thread([this] { Sense(); });
}

VideoNode::~VideoNode()
{
    {
        std::lock_guard lock(m_mutex);
        m_stop = true;
    }
    m_wake.notify_all();
    m_sensor.join();
    if (m_memory)
        munmap(m_memory, m_mapped);
    close(m_file);
}

void VideoNode::Unplug()
{
    std::lock_guard lock(m_mutex);
    m_gone = true;
    m_streaming = false;
    m_wake.notify_all();
}

int VideoNode::OpenCount() const
{
    std::lock_guard lock(m_mutex);
    return static_cast<int>(m_clients.size());
}

long VideoNode::FramesStreamed() const
{
    std::lock_guard lock(m_mutex);
    return m_streamed;
}

void VideoNode::Connected(const void *client)
{
    std::lock_guard lock(m_mutex);
    m_clients.push_back(client);
}

void VideoNode::Vanished(const void *client)
{
    std::lock_guard lock(m_mutex);
    m_clients.erase(std::remove(m_clients.begin(), m_clients.end(), client), m_clients.end());
    if (m_owner == client) {
        StopStreaming();
        m_buffers.clear();
        m_owner = nullptr;
    }
}

int VideoNode::Answer(unsigned long request, void *argument, const void *client)
{
    std::lock_guard lock(m_mutex);
    return m_gone ? ENODEV : AnswerRequest(request, argument, client);
}

bool VideoNode::Postpone(UMockdevIoctlClient *client, UMockdevIoctlData *argument)
{
    std::lock_guard lock(m_mutex);
    m_waiting.push_back({static_cast<UMockdevIoctlClient *>(g_object_ref(client)), argument,
                         g_main_context_ref_thread_default(), Clock::now() + kLongestWait});
    m_wake.notify_all(); // its frame may have come meanwhile
    return true;
}

int VideoNode::AnswerRequest(unsigned long request, void *argument, const void *client)
{
    switch (request) {
    case VIDIOC_QUERYCAP:
        *static_cast<v4l2_capability *>(argument) = DescribeCamera(m_options.name, m_busInfo);
        return 0;
    case VIDIOC_ENUM_FMT:
        return AnswerFormatList(*static_cast<v4l2_fmtdesc *>(argument));
    case VIDIOC_ENUM_FRAMESIZES:
        return AnswerFrameSize(*static_cast<v4l2_frmsizeenum *>(argument));
    case VIDIOC_ENUM_FRAMEINTERVALS:
        return AnswerFrameInterval(*static_cast<v4l2_frmivalenum *>(argument));
    case VIDIOC_G_FMT:
        static_cast<v4l2_format *>(argument)->fmt.pix = m_format;
        return 0;
    case VIDIOC_TRY_FMT:
        return SetFormat(*static_cast<v4l2_format *>(argument), client, true);
    case VIDIOC_S_FMT:
        return SetFormat(*static_cast<v4l2_format *>(argument), client, false);
    case VIDIOC_G_PARM:
        return SetInterval(*static_cast<v4l2_streamparm *>(argument), false);
    case VIDIOC_S_PARM:
        return SetInterval(*static_cast<v4l2_streamparm *>(argument), true);
    case VIDIOC_REQBUFS:
        return RequestBuffers(*static_cast<v4l2_requestbuffers *>(argument), client);
    case VIDIOC_QUERYBUF:
        return DescribeBuffer(*static_cast<v4l2_buffer *>(argument));
    case VIDIOC_QBUF:
        if (client != m_owner)
            return EINVAL;
        return QueueBuffer(*static_cast<v4l2_buffer *>(argument));
    case VIDIOC_DQBUF:
        if (client != m_owner)
            return EINVAL;
        return DequeueBuffer(*static_cast<v4l2_buffer *>(argument));
    case VIDIOC_STREAMON:
        return StartStreaming(client);
    case VIDIOC_STREAMOFF:
        if (client != m_owner)
            return EBUSY;
        return StopStreaming();
    case VIDIOC_QUERYCTRL:
        return AnswerControlRange(*static_cast<v4l2_queryctrl *>(argument));
    case VIDIOC_G_CTRL:
        return AccessControl(*static_cast<v4l2_control *>(argument), false);
    case VIDIOC_S_CTRL:
        return AccessControl(*static_cast<v4l2_control *>(argument), true);
    case VIDIOC_G_INPUT:
        *static_cast<int *>(argument) = 0;
        return 0;
    case VIDIOC_S_INPUT:
        return *static_cast<int *>(argument) == 0 ? 0 : EINVAL;
    }
    return ENOTTY;
}

int VideoNode::SetFormat(v4l2_format &format, const void *client, bool onlyTry)
{
    if (format.type != V4L2_BUF_TYPE_VIDEO_CAPTURE)
        return EINVAL;
    if (!onlyTry && client) {
        if (m_faults->refuseFormat)
            return EIO;
        if ((m_owner && m_owner != client) || m_streaming || !m_buffers.empty())
            return EBUSY;
        m_owner = client;
    }
    // The driver answers what the camera has: another format, or the nearest size.
    unsigned pixelFormat = m_faults->answeredFormat;
    if (pixelFormat == 0)
        pixelFormat = format.fmt.pix.pixelformat;
    if (Sizes(pixelFormat).empty())
        pixelFormat = m_options.mjpgSizes.empty() ? V4L2_PIX_FMT_YUYV : V4L2_PIX_FMT_MJPEG;
    const auto distance = [&](const SimulatedSize &size) {
        return std::abs(size.width - static_cast<int>(format.fmt.pix.width)) +
               std::abs(size.height - static_cast<int>(format.fmt.pix.height));
    };
    SimulatedSize nearest{640, 480};
    const std::vector<SimulatedSize> &sizes = Sizes(pixelFormat);
    if (!sizes.empty())
        nearest = *std::min_element(sizes.begin(), sizes.end(), [&](const auto &a, const auto &b) {
            return distance(a) < distance(b);
        });

    v4l2_pix_format answer = {};
    answer.width = nearest.width;
    answer.height = nearest.height;
    answer.pixelformat = pixelFormat;
    answer.field = V4L2_FIELD_NONE;
    answer.colorspace = V4L2_COLORSPACE_SRGB;
    answer.bytesperline = pixelFormat == V4L2_PIX_FMT_MJPEG ? 0 : nearest.width * 2;
    answer.sizeimage = nearest.width * nearest.height * 2;
    format.fmt.pix = answer;
    if (!onlyTry) {
        m_format = answer;
        m_frames->SetFormat(nearest.width, nearest.height, pixelFormat);
    }
    return 0;
}

int VideoNode::SetInterval(v4l2_streamparm &parameters, bool set) const
{
    if (parameters.type != V4L2_BUF_TYPE_VIDEO_CAPTURE)
        return EINVAL;
    if (set && m_streaming)
        return EBUSY;
    parameters.parm.capture = {};
    parameters.parm.capture.capability = V4L2_CAP_TIMEPERFRAME;
    parameters.parm.capture.timeperframe = {1, static_cast<unsigned>(m_options.framesPerSecond)};
    return 0;
}

size_t VideoNode::BufferLength() const
{
    static const size_t page = static_cast<size_t>(sysconf(_SC_PAGESIZE)); // buffers begin on one
    return (m_format.sizeimage + page - 1) / page * page;
}

int VideoNode::RequestBuffers(v4l2_requestbuffers &request, const void *client)
{
    if (request.type != V4L2_BUF_TYPE_VIDEO_CAPTURE || request.memory != V4L2_MEMORY_MMAP)
        return EINVAL;
    if ((m_owner && m_owner != client) || m_streaming)
        return EBUSY;
    request.count = std::min(request.count, 32u);
    m_owner = request.count > 0 ? client : nullptr;
    m_buffers.assign(request.count, Buffer());
    m_queued.clear();
    m_filled.clear();
    // The file only grows: a program may still have an older mapping.
    const size_t needed = request.count * BufferLength();
    if (needed > m_mapped) {
        if (m_memory)
            munmap(m_memory, m_mapped);
        m_memory = nullptr;
        m_mapped = 0;
        if (ftruncate(m_file, static_cast<off_t>(needed)) != 0)
            return ENOMEM;
        void *memory = mmap(nullptr, needed, PROT_READ | PROT_WRITE, MAP_SHARED, m_file, 0);
        if (memory == MAP_FAILED)
            return ENOMEM;
        m_memory = static_cast<unsigned char *>(memory);
        m_mapped = needed;
    }
    return 0;
}

int VideoNode::DescribeBuffer(v4l2_buffer &buffer) const
{
    if (buffer.index >= m_buffers.size())
        return EINVAL;
    const Buffer &state = m_buffers[buffer.index];
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    buffer.length = static_cast<unsigned>(BufferLength());
    buffer.m.offset = static_cast<unsigned>(buffer.index * BufferLength());
    buffer.bytesused = state.bytesUsed;
    buffer.field = V4L2_FIELD_NONE;
    buffer.flags = V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC | state.flags;
    if (state.state == Buffer::Queued)
        buffer.flags |= V4L2_BUF_FLAG_QUEUED;
    buffer.sequence = state.sequence;
    buffer.timestamp = state.taken;
    return 0;
}

int VideoNode::QueueBuffer(v4l2_buffer &buffer)
{
    if (buffer.index >= m_buffers.size() || m_buffers[buffer.index].state != Buffer::Idle)
        return EINVAL;
    m_buffers[buffer.index] = Buffer();
    m_buffers[buffer.index].state = Buffer::Queued;
    m_queued.push_back(static_cast<int>(buffer.index));
    return DescribeBuffer(buffer);
}

int VideoNode::DequeueBuffer(v4l2_buffer &buffer)
{
    if (!m_streaming)
        return EINVAL;
    if (m_filled.empty() || m_faults->hold)
        return EAGAIN;
    buffer.index = static_cast<unsigned>(m_filled.front());
    m_filled.pop_front();
    m_buffers[buffer.index].state = Buffer::Idle;
    return DescribeBuffer(buffer);
}

int VideoNode::StartStreaming(const void *client)
{
    if (m_owner != client || m_buffers.empty())
        return EINVAL;
    if (m_faults->refusedStarts > 0) {
        --m_faults->refusedStarts;
        return EBUSY;
    }
    m_streaming = true;
    m_sequence = 0;
    m_wake.notify_all();
    return 0;
}

int VideoNode::StopStreaming()
{
    m_streaming = false;
    m_queued.clear();
    m_filled.clear();
    for (Buffer &buffer : m_buffers)
        buffer = Buffer();
    m_wake.notify_all();
    return 0;
}

void VideoNode::Sense()
{
    const auto interval = std::chrono::microseconds(1000000 / m_options.framesPerSecond);
    auto next = Clock::now();
    std::unique_lock lock(m_mutex);
    while (!m_stop) {
        if (!m_streaming) {
            AnswerWaiting(true);
            m_wake.wait(lock);
            next = Clock::now() + interval;
            continue;
        }
        if (m_wake.wait_until(lock, next) == std::cv_status::timeout) {
            next += interval;
            Expose();
        }
        AnswerWaiting(false);
    }
    AnswerWaiting(true);
}

// One frame into the next free buffer; without one it is lost, as on the wire.
void VideoNode::Expose()
{
    if (m_faults->stall || m_queued.empty())
        return;
    const FrameLoop::Frame frame = m_frames->Next();
    if (!frame)
        return;
    const int index = m_queued.front();
    m_queued.pop_front();
    Buffer &buffer = m_buffers[index];
    buffer.bytesUsed = static_cast<unsigned>(std::min(frame->size(), BufferLength()));
    memcpy(m_memory + index * BufferLength(), frame->data(), buffer.bytesUsed);
    buffer.state = Buffer::Filled;
    buffer.sequence = m_sequence++;
    buffer.taken = Now();
    if (m_faults->damageFrames) {
        buffer.flags = V4L2_BUF_FLAG_ERROR;
        buffer.bytesUsed /= 2;
    }
    m_filled.push_back(index);
    ++m_streamed;
}

void VideoNode::AnswerWaiting(bool evenWithoutFrame)
{
    for (size_t i = 0; i < m_waiting.size();) {
        const Waiting waiting = m_waiting[i];
        v4l2_buffer buffer = {};
        int error = m_gone ? ENODEV : DequeueBuffer(buffer);
        if (error == EAGAIN && !evenWithoutFrame && Clock::now() < waiting.until) {
            ++i;
            continue;
        }
        if (error == 0)
            umockdev_ioctl_data_update(waiting.argument, 0, reinterpret_cast<guint8 *>(&buffer),
                                       sizeof buffer);
        m_waiting.erase(m_waiting.begin() + static_cast<long>(i));
        Complete(waiting, error);
    }
}

void VideoNode::Complete(const Waiting &waiting, int error)
{
    umockdev_ioctl_client_complete(waiting.client, error ? -1 : 0, error);
    // Releasing the last reference calls Vanished, and may end this very node: not from here.
    g_main_context_invoke(
        waiting.context,
        [](gpointer data) -> gboolean {
            const std::unique_ptr<Waiting> done(static_cast<Waiting *>(data));
            g_object_unref(done->argument);
            g_object_unref(done->client);
            return G_SOURCE_REMOVE;
        },
        new Waiting(waiting));
    g_main_context_unref(waiting.context);
}
