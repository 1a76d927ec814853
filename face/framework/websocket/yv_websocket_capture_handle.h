#pragma once

#include "face/framework/websocket/yv_websocket_handle.h"

// A client of a service that drives one device for all of them.
class CYvCaptureConnInfo : public CYvWebSocketConnInfo
{
public:
    using CYvWebSocketConnInfo::CYvWebSocketConnInfo;

    bool m_bInited = false;     // it initialised the engine
    bool m_bCameraOpen = false; // it has the camera open
    int m_iCameraMode = 0;      // the service's
};
using YvCaptureConnInfoPtr = std::shared_ptr<CYvCaptureConnInfo>;

// The base of such a service's handler: knows who still needs the camera and the engine. All but
// the records, which any thread may read under their lock, belongs to the message thread.
class CYvWebSocketCaptureHandle : public CYvWebSocketHandle
{
protected:
    using CYvWebSocketHandle::procMessage;
    void procMessage(const action &a) override;
    virtual void procCaptureMsg(const action &a) = 0; // a request
    // A client has gone. Closing and releasing what was never opened has to be harmless.
    virtual void postDisConn(bool bIfCloseCamera, bool bIfUnit) = 0;

    // These store a client's state; the flags tell that nobody needs the camera, or the engine, any
    // more. For unknown clients both stay false.
    void changeStatus(connection_hdl hdl, bool bInitStatus, bool bCameraOpen, int iCameraMode);
    void changeStatus(connection_hdl hdl, bool bInitStatus, bool bCameraOpen, int iCameraMode,
                      bool &bIfCloseCamera, bool &bIfUnit);
    void deleteConn(connection_hdl hdl, bool &bIfCloseCamera, bool &bIfUnit);

private:
    // Under the lock of the records.
    bool SetState(const connection_hdl &hdl, bool bInitStatus, bool bCameraOpen, int iCameraMode);
    void FindNeeds(bool &bIfCloseCamera, bool &bIfUnit) const;
};
