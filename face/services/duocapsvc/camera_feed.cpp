#include "face/services/duocapsvc/camera_feed.h"

#include "common/common_device.h"
#include "face/framework/log/yv_log.h"

#include <chrono>
#include <opencv2/imgcodecs.hpp>

namespace
{

constexpr auto kPauseAfterFailure = std::chrono::milliseconds(500);
constexpr int kTriesForFirstFrame = 5; // of a second each: some cameras take a while

bool Begin(cv::VideoCapture &camera, const std::string &path, const std::function<bool()> &goesOn)
{
    camera.open(path, cv::CAP_V4L2);
    for (int i = 0; i < kTriesForFirstFrame && camera.isOpened() && goesOn(); ++i)
        if (camera.grab())
            return true;
    return false;
}

} // namespace

std::vector<CameraName> ListCameras()
{
    CCommonDevice machine;
    machine.EnumDevices();
    std::vector<tagDeviceInfo> devices;
    machine.GetDevices(devices);
    std::vector<CameraName> cameras;
    for (const tagDeviceInfo &device : devices)
        if (device.m_strDeviceClass == "v4l" && device.m_strVersion == "index0")
            cameras.push_back({device.m_strDeviceName, device.m_strPath});
    return cameras;
}

std::unique_ptr<CameraFeed> CameraFeed::Open(const std::string &path, Receiver receiver,
                                             const std::function<bool()> &goesOn)
{
    cv::VideoCapture camera;
    if (!Begin(camera, path, goesOn))
        return nullptr;
    return std::unique_ptr<CameraFeed>(
        new CameraFeed(path, std::move(camera), std::move(receiver)));
}

CameraFeed::CameraFeed(const std::string &path, cv::VideoCapture camera, Receiver receiver)
    : m_path(path),
      m_camera(std::move(camera)),
      m_receiver(std::move(receiver)),
      m_thread([this] { Read(); })
{
}

CameraFeed::~CameraFeed()
{
    m_stop = true;
    m_thread.join();
}

void CameraFeed::Read()
{
    cv::Mat picture;
    std::vector<unsigned char> jpeg;
    while (!m_stop) {
        try {
            if (m_camera.read(picture) && cv::imencode(".jpg", picture, jpeg)) {
                m_receiver(jpeg);
                continue;
            }
        } catch (const std::exception &error) {
            YV_LOG("[CameraFeed::Read]Catch std exception: %s", error.what());
        }
        // Unplugged, perhaps: it may come back.
        std::this_thread::sleep_for(kPauseAfterFailure);
        Begin(m_camera, m_path, [this] { return !m_stop; });
    }
}
