#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <opencv2/videoio.hpp>
#include <string>
#include <thread>
#include <vector>

// One open camera, read by a thread of its own until this goes.
class CameraFeed
{
public:
    // Called on that thread with each frame as a JPEG.
    using Receiver = std::function<void(const std::vector<unsigned char> &jpeg)>;

    // Null when the camera can't be opened, or sends no picture in five seconds. It waits for that
    // only as long as `goesOn`.
    static std::unique_ptr<CameraFeed> Open(const std::string &path, Receiver receiver,
                                            const std::function<bool()> &goesOn);
    ~CameraFeed();

private:
    CameraFeed(const std::string &path, cv::VideoCapture camera, Receiver receiver);
    void Read();

    const std::string m_path;
    cv::VideoCapture m_camera;
    const Receiver m_receiver;
    std::atomic<bool> m_stop{false};
    std::thread m_thread;
};

struct CameraName
{
    std::string name, path;
};
std::vector<CameraName> ListCameras(); // in the kernel's order
