#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <opencv2/core.hpp>
#include <thread>
#include <vector>

// The frames that a camera streams: a short loop of the current picture under changing sensor
// noise, encoded beforehand by a thread of its own, so that streaming costs no more than copying.
class FrameLoop
{
public:
    using Frame = std::shared_ptr<const std::vector<unsigned char>>;
    // Draws the picture in the given size; called on the loop's own thread.
    using Painter = std::function<cv::Mat(int width, int height)>;

    FrameLoop();
    ~FrameLoop();
    FrameLoop(const FrameLoop &) = delete;
    FrameLoop &operator=(const FrameLoop &) = delete;

    void SetPainter(Painter painter);
    void SetFormat(int width, int height, uint32_t pixelFormat);
    void OmitHuffmanTables(bool omit);

    // The next frame; null while the first one of a new format isn't ready. After a change of the
    // picture the old one goes on until the new one is ready.
    Frame Next();

private:
    struct Request
    {
        Painter painter;
        int width = 0;
        int height = 0;
        uint32_t pixelFormat = 0;
        bool omitHuffmanTables = false;
    };

    void Change(bool keepFrames, const std::function<void(Request &)> &change);
    void Work();
    void Encode(const Request &request, int version);

    std::mutex m_mutex;
    std::condition_variable m_changed;
    Request m_request;
    int m_version = 0;
    bool m_stop = false;
    std::vector<Frame> m_frames;
    size_t m_next = 0;
    std::thread m_worker;
};
