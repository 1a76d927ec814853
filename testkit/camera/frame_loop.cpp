#include "testkit/camera/frame_loop.h"

#include <linux/videodev2.h>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

namespace
{

constexpr int kFrames = 6;
constexpr double kNoise = 2.0; // standard deviation; the picture stays above 40 dB
constexpr int kJpegQuality = 88;

// Soft noise, larger than the picture, so that each frame can show another part of it.
cv::Mat MakeNoise(int width, int height)
{
    cv::Mat tile(768, 1024, CV_16SC3);
    cv::RNG random(4711);
    random.fill(tile, cv::RNG::NORMAL, 0, kNoise * 1.4);
    cv::blur(tile, tile, {2, 1}); // takes the standard deviation back to kNoise
    return cv::repeat(tile, height / tile.rows + 2, width / tile.cols + 2);
}

cv::Mat WithNoise(const cv::Mat &picture, const cv::Mat &noise, int index)
{
    cv::Mat noisy;
    cv::add(picture, noise({index * 167, index * 119, picture.cols, picture.rows}), noisy,
            cv::noArray(), CV_8UC3);
    return noisy;
}

std::vector<unsigned char> ToYuyv(const cv::Mat &picture)
{
    cv::Mat yuv;
    cv::cvtColor(picture, yuv, cv::COLOR_BGR2YUV_I420); // studio range, as cameras send it
    const int width = picture.cols, height = picture.rows;
    const unsigned char *luma = yuv.data;
    const unsigned char *u = luma + width * height;
    const unsigned char *v = u + width * height / 4;
    std::vector<unsigned char> frame(static_cast<size_t>(width) * height * 2);
    unsigned char *out = frame.data();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; x += 2) {
            const int chroma = (y / 2) * (width / 2) + x / 2;
            *out++ = luma[y * width + x];
            *out++ = u[chroma];
            *out++ = luma[y * width + x + 1];
            *out++ = v[chroma];
        }
    return frame;
}

// Drops the segments that define Huffman tables.
void RemoveHuffmanTables(std::vector<unsigned char> &jpeg)
{
    size_t at = 2;
    while (at + 4 <= jpeg.size() && jpeg[at] == 0xFF && jpeg[at + 1] != 0xDA) {
        const size_t length = 2 + jpeg[at + 2] * 256u + jpeg[at + 3];
        if (jpeg[at + 1] == 0xC4)
            jpeg.erase(jpeg.begin() + at, jpeg.begin() + at + length);
        else
            at += length;
    }
}

} // namespace

FrameLoop::FrameLoop() : m_worker([this] { Work(); }) {}

FrameLoop::~FrameLoop()
{
    {
        std::lock_guard lock(m_mutex);
        m_stop = true;
        ++m_version;
    }
    m_changed.notify_all();
    m_worker.join();
}

void FrameLoop::Change(bool keepFrames, const std::function<void(Request &)> &change)
{
    {
        std::lock_guard lock(m_mutex);
        change(m_request);
        ++m_version;
        if (!keepFrames)
            m_frames.clear();
    }
    m_changed.notify_all();
}

void FrameLoop::SetPainter(Painter painter)
{
    Change(true, [&](Request &request) { request.painter = std::move(painter); });
}

void FrameLoop::SetFormat(int width, int height, uint32_t pixelFormat)
{
    {
        std::lock_guard lock(m_mutex);
        if (m_request.width == width && m_request.height == height &&
            m_request.pixelFormat == pixelFormat)
            return;
    }
    Change(false, [&](Request &request) {
        request.width = width;
        request.height = height;
        request.pixelFormat = pixelFormat;
    });
}

void FrameLoop::OmitHuffmanTables(bool omit)
{
    Change(false, [&](Request &request) { request.omitHuffmanTables = omit; });
}

FrameLoop::Frame FrameLoop::Next()
{
    std::lock_guard lock(m_mutex);
    if (m_frames.empty())
        return nullptr;
    m_next = (m_next + 1) % m_frames.size();
    return m_frames[m_next];
}

void FrameLoop::Work()
{
    int done = 0;
    std::unique_lock lock(m_mutex);
    while (!m_stop) {
        if (done == m_version || !m_request.painter || m_request.width == 0) {
            m_changed.wait(lock);
            continue;
        }
        done = m_version;
        const Request request = m_request;
        lock.unlock();
        Encode(request, done);
        lock.lock();
    }
}

void FrameLoop::Encode(const Request &request, int version)
{
    const cv::Mat picture = request.painter(request.width, request.height);
    const cv::Mat noise = MakeNoise(request.width, request.height);
    for (int i = 0; i < kFrames; ++i) {
        const cv::Mat noisy = WithNoise(picture, noise, i);
        std::vector<unsigned char> bytes;
        if (request.pixelFormat == V4L2_PIX_FMT_MJPEG) {
            cv::imencode(".jpg", noisy, bytes, {cv::IMWRITE_JPEG_QUALITY, kJpegQuality});
            if (request.omitHuffmanTables)
                RemoveHuffmanTables(bytes);
        } else {
            bytes = ToYuyv(noisy);
        }
        std::lock_guard lock(m_mutex);
        if (version != m_version)
            return;
        if (i == 0)
            m_frames.clear();
        m_frames.push_back(std::make_shared<const std::vector<unsigned char>>(std::move(bytes)));
    }
}
