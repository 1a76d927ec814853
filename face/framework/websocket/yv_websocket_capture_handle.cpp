#include "face/framework/websocket/yv_websocket_capture_handle.h"

#include "face/framework/log/yv_log.h"

#include <algorithm>

namespace
{

const CYvCaptureConnInfo &AsClient(const std::shared_ptr<CYvWebSocketConnInfo> &record)
{
    return static_cast<const CYvCaptureConnInfo &>(*record); // only this class adds records
}

} // namespace

void CYvWebSocketCaptureHandle::procMessage(const action &a)
{
    if (a.type == ACTION_SUBSCRIBE) {
        const std::lock_guard<std::mutex> lock(m_connection_lock);
        m_connections.push_back(std::make_shared<CYvCaptureConnInfo>(a.hdl));
        YV_LOG("[ACTION_SUBSCRIBE]Current connection: %lu", m_connections.size());
    } else if (a.type == ACTION_UNSUBSCRIBE) {
        bool closeCamera = false, release = false;
        deleteConn(a.hdl, closeCamera, release);
        postDisConn(closeCamera, release);
        const std::lock_guard<std::mutex> lock(m_connection_lock);
        YV_LOG("[ACTION_UNSUBSCRIBE]Current connection: %lu", m_connections.size());
    } else if (a.type == ACTION_MESSAGE) {
        procCaptureMsg(a);
    } else {
        YV_LOG("[CYvWebSocketCaptureHandle::procMessage]Unknown action type...");
    }
}

void CYvWebSocketCaptureHandle::FindNeeds(bool &bIfCloseCamera, bool &bIfUnit) const
{
    bIfCloseCamera =
        std::none_of(m_connections.begin(), m_connections.end(),
                     [](const auto &record) { return AsClient(record).m_bCameraOpen; });
    bIfUnit = std::none_of(m_connections.begin(), m_connections.end(),
                           [](const auto &record) { return AsClient(record).m_bInited; });
}

bool CYvWebSocketCaptureHandle::SetState(const connection_hdl &hdl, bool bInitStatus,
                                         bool bCameraOpen, int iCameraMode)
{
    for (const auto &record : m_connections) {
        if (!IsSameConnection(record->m_hdl, hdl))
            continue;
        auto &client = static_cast<CYvCaptureConnInfo &>(*record);
        client.m_bInited = bInitStatus;
        client.m_bCameraOpen = bCameraOpen;
        client.m_iCameraMode = iCameraMode;
        return true;
    }
    return false;
}

void CYvWebSocketCaptureHandle::changeStatus(connection_hdl hdl, bool bInitStatus, bool bCameraOpen,
                                             int iCameraMode)
{
    std::unique_lock<std::mutex> lock(m_connection_lock);
    const bool isKnown = SetState(hdl, bInitStatus, bCameraOpen, iCameraMode);
    lock.unlock();
    YV_LOG("[CYvWebSocketCaptureHandle::changeStatus]result=%d, bInitStatus=%d, bCameraOpen=%d, "
           "iCameraMode=%d",
           isKnown, bInitStatus, bCameraOpen, iCameraMode);
}

void CYvWebSocketCaptureHandle::changeStatus(connection_hdl hdl, bool bInitStatus, bool bCameraOpen,
                                             int iCameraMode, bool &bIfCloseCamera, bool &bIfUnit)
{
    bIfCloseCamera = bIfUnit = false;
    std::unique_lock<std::mutex> lock(m_connection_lock);
    const bool isKnown = SetState(hdl, bInitStatus, bCameraOpen, iCameraMode);
    if (isKnown)
        FindNeeds(bIfCloseCamera, bIfUnit);
    lock.unlock();
    YV_LOG("[CYvWebSocketCaptureHandle::changeStatus]result=%d, bInitStatus=%d, bCameraOpen=%d, "
           "iCameraMode=%d, bIfCloseCamera=%d, bIfUnit=%d",
           isKnown, bInitStatus, bCameraOpen, iCameraMode, bIfCloseCamera, bIfUnit);
}

void CYvWebSocketCaptureHandle::deleteConn(connection_hdl hdl, bool &bIfCloseCamera, bool &bIfUnit)
{
    bIfCloseCamera = bIfUnit = false;
    std::unique_lock<std::mutex> lock(m_connection_lock);
    const size_t before = m_connections.size();
    m_connections.remove_if(
        [&](const auto &record) { return IsSameConnection(record->m_hdl, hdl); });
    const bool isKnown = m_connections.size() < before;
    if (isKnown)
        FindNeeds(bIfCloseCamera, bIfUnit);
    lock.unlock();
    YV_LOG("[CYvWebSocketCaptureHandle::deleteConn]result=%d, bIfCloseCamera=%d, bIfUnit=%d",
           isKnown, bIfCloseCamera, bIfUnit);
}
