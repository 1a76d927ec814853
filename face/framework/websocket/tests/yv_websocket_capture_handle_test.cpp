#include "face/framework/websocket/yv_websocket_capture_handle.h"

#include <gtest/gtest.h>

namespace
{

// Clients are any shared objects here: only their identity counts.
class Handler : public CYvWebSocketCaptureHandle
{
public:
    void procCaptureMsg(const action &) override { ++requests; }
    void postDisConn(bool bIfCloseCamera, bool bIfUnit) override
    {
        left += std::to_string(bIfCloseCamera) + std::to_string(bIfUnit) + " ";
    }
    std::shared_ptr<int> Connect()
    {
        const auto client = std::make_shared<int>();
        procMessage(action(ACTION_SUBSCRIBE, client));
        return client;
    }
    std::string Change(const std::shared_ptr<int> &client, bool inited, bool open)
    {
        bool closeCamera = true, release = true;
        changeStatus(client, inited, open, 0, closeCamera, release);
        return std::to_string(closeCamera) + std::to_string(release);
    }
    using CYvWebSocketCaptureHandle::changeStatus;
    using CYvWebSocketCaptureHandle::m_connections;
    using CYvWebSocketCaptureHandle::procMessage;

    int requests = 0;
    std::string left; // the flags at each goodbye
};

} // namespace

TEST(CaptureHandler, ClosesTheCameraWithItsLastUser)
{
    Handler handler;
    const auto one = handler.Connect(), two = handler.Connect();
    for (const auto &client : {one, two})
        handler.changeStatus(client, true, true, 2);
    EXPECT_EQ("00", handler.Change(one, true, false));
    EXPECT_EQ("10", handler.Change(two, true, false));
    EXPECT_EQ("10", handler.Change(one, false, false));
    EXPECT_EQ("11", handler.Change(two, false, false));
    EXPECT_EQ("00", handler.Change(std::make_shared<int>(), false, false)); // nobody's
    handler.procMessage(action(ACTION_MESSAGE, one));
    EXPECT_EQ(1, handler.requests);
}

// Handles outlive their connections: of two clients that are gone, the right one has to be found.
TEST(CaptureHandler, ForgetsTheClientThatLeft)
{
    Handler handler;
    auto user = handler.Connect(), visitor = handler.Connect(), other = handler.Connect();
    const connection_hdl userHandle = user, visitorHandle = visitor;
    handler.changeStatus(user, true, true, 0);
    user.reset();
    visitor.reset();
    handler.procMessage(action(ACTION_UNSUBSCRIBE, visitorHandle));
    EXPECT_EQ("00 ", handler.left);
    handler.procMessage(action(ACTION_UNSUBSCRIBE, userHandle));
    EXPECT_EQ("00 11 ", handler.left);
    handler.procMessage(action(ACTION_UNSUBSCRIBE, userHandle));
    EXPECT_EQ("00 11 00 ", handler.left);
    handler.procMessage(action(ACTION_UNSUBSCRIBE, other));
    EXPECT_EQ("00 11 00 11 ", handler.left);
    EXPECT_TRUE(handler.m_connections.empty());
}
