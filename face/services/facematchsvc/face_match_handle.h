#pragma once

#include "face/framework/websocket/yv_websocket_handle.h"

#include <string_view>

// Finds and compares faces for its clients. README.md in the folder above has the
// commands.
class CYvFaceRecStandAloneHandle : public CYvWebSocketHandle
{
protected:
    int messageThreads() const override { return 4; } // a large picture may take seconds
    using CYvWebSocketHandle::procMessage;
    void procMessage(const action &a) override;
    bool outlivesClient(const std::string &request) const override; // settings are for all

private:
    std::string Answer(connection_hdl hdl, std::string_view request);
    // The engine lives as long as a client has initialised it.
    int SetInitialised(connection_hdl hdl, bool isInitialised);
    void ReleaseUnused(); // under the lock of the records
};
