#pragma once

#include "face/framework/websocket/yv_websocket_capture_handle.h"
#include "face/services/duocapsvc/camera_feed.h"

#include <string_view>
#include <utility>

// Opens one or two cameras for its clients and sends them the frames. README.md in the folder above
// has the commands. There is no liveness check: see duolive.h.
class CYvFaceDoubleCaptureHandle : public CYvWebSocketCaptureHandle
{
protected:
    void procCaptureMsg(const action &a) override;
    void postDisConn(bool bIfCloseCamera, bool bIfUnit) override;

private:
    using Fields = std::vector<std::string_view>;
    struct Command;
    static const Command kCommands[];

    std::string Answer(connection_hdl hdl, std::string_view request);
    std::string OpenCamera(connection_hdl hdl, const Fields &fields);
    std::string CloseCamera(connection_hdl hdl, const Fields &fields);
    std::string UninitCapture(connection_hdl hdl, const Fields &fields);
    std::string ListDevices(connection_hdl hdl, const Fields &fields);
    std::string RefuseLiveness(connection_hdl hdl, const Fields &fields);

    int OpenFeeds(int camera1, int camera2);
    void SendFrame(int number, const std::vector<unsigned char> &jpeg);

    std::pair<int, int> m_cameras;          // that are open; places in the list, or -1
    std::unique_ptr<CameraFeed> m_feeds[2]; // they call this object until they go
};
