#include "face/services/duocapsvc/duo_capture_handle.h"

#include "face/duocap/duolive.h"
#include "face/framework/base64/base64_utl.h"
#include "face/framework/websocket/yv_websocket_main_ctrl.h"
#include "face/services/service_request.h"

#include <cstdlib>

const ServiceName g_serviceName = {"duocapsvc", "1.1.1032.102"};

void GetWebSocketProcHandle(CYvWebSocketHandle *&pHandle)
{
    // A camera that sends nothing must not hold up the end of the service. No other thread runs
    // yet.
    setenv("OPENCV_VIDEOIO_V4L_SELECT_TIMEOUT", "1", 0); // seconds
    pHandle = new CYvFaceDoubleCaptureHandle;
}

namespace
{

enum CameraError
{
    FCD_NO_CAMERA = -1, // not there, or somebody else uses it
    FCD_BUSY = -2,      // other cameras are open for other clients
};

// A client that is so far behind misses frames until it has read them.
constexpr size_t kMostUnreadFrames = 1 << 20; // bytes

} // namespace

struct CYvFaceDoubleCaptureHandle::Command
{
    std::string_view name;
    size_t arguments;
    std::string (CYvFaceDoubleCaptureHandle::*run)(connection_hdl hdl, const Fields &fields);
};

const CYvFaceDoubleCaptureHandle::Command CYvFaceDoubleCaptureHandle::kCommands[] = {
    {"fcd_init_capture_ws", 0, &CYvFaceDoubleCaptureHandle::CloseCamera}, // begins without one
    {"fcd_open_camera_ws", 2, &CYvFaceDoubleCaptureHandle::OpenCamera},
    {"fcd_close_camera_ws", 0, &CYvFaceDoubleCaptureHandle::CloseCamera},
    {"fcd_uninit_capture_ws", 0, &CYvFaceDoubleCaptureHandle::UninitCapture},
    {"fcd_list_camera_device_ws", 0, &CYvFaceDoubleCaptureHandle::ListDevices},
    {"fcd_input_camera_data_ws", 7, &CYvFaceDoubleCaptureHandle::RefuseLiveness},
    {"fcd_start_capture_picture_m_ws", 2, &CYvFaceDoubleCaptureHandle::RefuseLiveness},
    {"fcd_start_capture_picture_p_ws", 4, &CYvFaceDoubleCaptureHandle::RefuseLiveness},
    {"fcd_stop_capture_force_ws", 0, &CYvFaceDoubleCaptureHandle::RefuseLiveness},
};

void CYvFaceDoubleCaptureHandle::procCaptureMsg(const action &a)
{
    sendMsg(a.hdl, Answer(a.hdl, a.msg->get_payload()));
}

std::string CYvFaceDoubleCaptureHandle::Answer(connection_hdl hdl, std::string_view request)
{
    const Fields fields = SplitRequest(request);
    for (const Command &command : kCommands)
        if (command.name == fields[0] && command.arguments + 1 == fields.size())
            return (this->*command.run)(hdl, fields);
    return RefuseUnknown(request, FCD_BAD_ARGUMENT);
}

std::string CYvFaceDoubleCaptureHandle::OpenCamera(connection_hdl hdl, const Fields &fields)
{
    int camera1, camera2;
    if (!ToNumber(fields[1], camera1) || !ToNumber(fields[2], camera2))
        return MakeReply(fields[0], FCD_BAD_ARGUMENT);
    const int result = OpenFeeds(camera1, camera2);
    if (result == 0)
        changeStatus(hdl, true, true, 0);
    return MakeReply(fields[0], result);
}

std::string CYvFaceDoubleCaptureHandle::CloseCamera(connection_hdl hdl, const Fields &fields)
{
    bool closeCamera = false, release = false;
    changeStatus(hdl, true, false, 0, closeCamera, release);
    postDisConn(closeCamera, false);
    return MakeReply(fields[0], 0);
}

std::string CYvFaceDoubleCaptureHandle::UninitCapture(connection_hdl hdl, const Fields &fields)
{
    bool closeCamera = false, release = false;
    changeStatus(hdl, false, false, 0, closeCamera, release);
    postDisConn(closeCamera, release);
    return MakeReply(fields[0], 0);
}

std::string CYvFaceDoubleCaptureHandle::ListDevices(connection_hdl, const Fields &fields)
{
    std::string reply = MakeReply(fields[0], 0);
    for (const CameraName &camera : ListCameras())
        reply.append(kSeparator) += SendableStart(camera.name); // the kernel cuts long names
    return reply;
}

std::string CYvFaceDoubleCaptureHandle::RefuseLiveness(connection_hdl, const Fields &fields)
{
    return MakeReply(fields[0], FCD_NO_CAPTURE);
}

// There is nothing to release besides the cameras: no liveness engine.
void CYvFaceDoubleCaptureHandle::postDisConn(bool bIfCloseCamera, bool)
{
    if (bIfCloseCamera)
        for (std::unique_ptr<CameraFeed> &feed : m_feeds)
            feed.reset();
}

int CYvFaceDoubleCaptureHandle::OpenFeeds(int camera1, int camera2)
{
    const std::pair<int, int> wanted(camera1, camera2);
    if (m_feeds[0] || m_feeds[1])
        return wanted == m_cameras ? 0 : int(FCD_BUSY);
    const std::vector<CameraName> cameras = ListCameras();
    const int count = int(cameras.size());
    if (camera1 < -1 || camera2 < -1 || camera1 >= count || camera2 >= count || camera1 == camera2)
        return FCD_NO_CAMERA;
    for (const auto &[number, camera] : {std::pair(0, camera1), std::pair(1, camera2)}) {
        if (camera < 0)
            continue;
        m_feeds[number] = CameraFeed::Open(
            cameras[size_t(camera)].path,
            [this, number = number](const auto &jpeg) { SendFrame(number + 1, jpeg); },
            [this] { return isRunning(); });
        if (!m_feeds[number]) {
            postDisConn(true, false);
            return FCD_NO_CAMERA;
        }
    }
    m_cameras = wanted;
    return 0;
}

void CYvFaceDoubleCaptureHandle::SendFrame(int number, const std::vector<unsigned char> &jpeg)
{
    std::vector<connection_hdl> viewers;
    {
        const std::lock_guard<std::mutex> lock(m_connection_lock);
        for (const auto &record : m_connections)
            if (static_cast<const CYvCaptureConnInfo &>(*record).m_bCameraOpen)
                viewers.push_back(record->m_hdl);
    }
    std::string picture;
    CBase64Utl::Base64Encode(jpeg.data(), jpeg.size(), picture);
    const std::string frame = MakeReply("fcd_camera_data_ws", number, picture);
    for (const connection_hdl &viewer : viewers)
        if (unreadBytes(viewer) < kMostUnreadFrames)
            sendMsg(viewer, frame);
}
