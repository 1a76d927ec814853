#pragma once

#include "testkit/camera/frame_loop.h"
#include "testkit/camera/simulated_camera.h"
#include "testkit/machine/request_handler.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <linux/videodev2.h>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// The faults that a simulated camera can have. They outlive its unplugging.
struct CameraFaults
{
    std::atomic<int> refusedStarts{0};
    std::atomic<bool> refuseFormat{false};
    std::atomic<unsigned> answeredFormat{0}; // instead of any that is asked for; 0: none
    std::atomic<bool> damageFrames{false};
    std::atomic<bool> stall{false};
    std::atomic<bool> hold{false};
};

// A plugged-in camera's picture node: answers V4L2 requests as the kernel's driver for USB cameras
// does, and fills the mapped buffers at the camera's frame rate. As there, the first program that
// sets a format or asks for buffers keeps others from it until it closes the node.
//
// Requests come on umockdev's thread, frames from a thread of the node's own.
class VideoNode : public RecordNode
{
public:
    VideoNode(const SimulatedCameraOptions &options, std::string busInfo, std::string file,
              std::shared_ptr<FrameLoop> frames, std::shared_ptr<CameraFaults> faults);
    ~VideoNode() override;
    VideoNode(const VideoNode &) = delete;
    VideoNode &operator=(const VideoNode &) = delete;

    void Unplug(); // every request fails from now on
    int OpenCount() const;
    long FramesStreamed() const;

    void Connected(const void *client) override;
    void Vanished(const void *client) override;
    int Answer(unsigned long request, void *argument, const void *client) override;
    bool Postpone(UMockdevIoctlClient *client, UMockdevIoctlData *argument) override;

private:
    struct Buffer
    {
        enum
        {
            Idle,
            Queued,
            Filled
        } state = Idle;
        unsigned bytesUsed = 0;
        unsigned sequence = 0;
        unsigned flags = 0;
        timeval taken = {};
    };

    // Each answers 0 or an error number.
    int AnswerRequest(unsigned long request, void *argument, const void *client);
    int AnswerFormatList(v4l2_fmtdesc &description) const;
    int AnswerFrameSize(v4l2_frmsizeenum &size) const;
    int AnswerFrameInterval(v4l2_frmivalenum &interval) const;
    int SetFormat(v4l2_format &format, const void *client, bool onlyTry);
    int SetInterval(v4l2_streamparm &parameters, bool set) const;
    int RequestBuffers(v4l2_requestbuffers &request, const void *client);
    int DescribeBuffer(v4l2_buffer &buffer) const;
    int QueueBuffer(v4l2_buffer &buffer);
    int DequeueBuffer(v4l2_buffer &buffer);
    int StartStreaming(const void *client);
    int StopStreaming();
    int AnswerControlRange(v4l2_queryctrl &query) const;
    int AccessControl(v4l2_control &control, bool set);

    // A program that waits for its frame.
    struct Waiting
    {
        UMockdevIoctlClient *client;
        UMockdevIoctlData *argument;
        GMainContext *context; // where both are released
        std::chrono::steady_clock::time_point until;
    };
    static void Complete(const Waiting &waiting, int error);

    void Sense(); // the sensor's thread
    void Expose();
    void AnswerWaiting(bool evenWithoutFrame);
    const std::vector<SimulatedSize> &Sizes(unsigned pixelFormat) const;
    size_t BufferLength() const;

    const SimulatedCameraOptions m_options;
    const std::string m_busInfo;
    const std::shared_ptr<FrameLoop> m_frames;
    const std::shared_ptr<CameraFaults> m_faults;
    int m_file = -1; // what programs map
    unsigned char *m_memory = nullptr;
    size_t m_mapped = 0;

    mutable std::mutex m_mutex;
    std::condition_variable m_wake;
    std::vector<const void *> m_clients;
    const void *m_owner = nullptr; // the program that may stream
    v4l2_pix_format m_format = {};
    std::vector<int> m_controlValues;
    std::vector<Buffer> m_buffers;
    std::deque<int> m_queued, m_filled;
    std::vector<Waiting> m_waiting;
    unsigned m_sequence = 0;
    long m_streamed = 0;
    bool m_streaming = false;
    bool m_gone = false;
    bool m_stop = false;
    std::thread m_sensor;
};

v4l2_capability DescribeCamera(const std::string &name, const std::string &busInfo);

// The node beside it that real cameras have for the metadata of their frames.
class MetadataNode : public RecordNode
{
public:
    MetadataNode(std::string name, std::string busInfo);
    int Answer(unsigned long request, void *argument, const void *client) override;
    bool Postpone(UMockdevIoctlClient *, UMockdevIoctlData *) override { return false; }

private:
    const std::string m_name, m_busInfo;
};
