#include "face/framework/log/yv_log.h"
#include "face/framework/websocket/tests/running_handler.h"
#include "testkit/temporary_folder.h"

#include <chrono>
#include <fstream>
#include <functional>
#include <future>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <thread>

using namespace std::chrono_literals;

const ServiceName g_serviceName = {"test", "1.0"};
void GetWebSocketProcHandle(CYvWebSocketHandle *&) {}

namespace
{

// Answers as a test says, and writes down what happened.
class Recorder : public CYvWebSocketHandle
{
public:
    using CYvWebSocketHandle::sendMsg;

    void procMessage(const action &a) override
    {
        if (a.type == ACTION_MESSAGE) {
            const std::string text = a.msg->get_payload();
            if (text == "throw")
                throw std::runtime_error("a bad request");
            Note(text.substr(0, 20));
            onRequest(a.hdl, text);
        } else {
            last = a.hdl;
            Note(a.type == ACTION_SUBSCRIBE ? "+" : "-");
        }
    }
    void onOpen(connection_hdl hdl) override
    {
        CYvWebSocketHandle::onOpen(hdl);
        if (throwsOnOpen.exchange(false))
            throw std::runtime_error("on the I/O thread");
    }
    void Note(const std::string &event)
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_events.push_back(event);
        m_noted.notify_all();
    }
    std::vector<std::string> WaitFor(size_t count)
    {
        std::unique_lock<std::mutex> lock(m_mutex);
        m_noted.wait_for(lock, 60s, [&] { return m_events.size() >= count; });
        return m_events;
    }

    std::function<void(connection_hdl, const std::string &)> onRequest =
        [this](connection_hdl hdl, const std::string &text) { sendMsg(hdl, text); };
    std::atomic<bool> throwsOnOpen{false};
    connection_hdl last;

private:
    std::mutex m_mutex;
    std::condition_variable m_noted;
    std::vector<std::string> m_events;
};

size_t ResidentMiB()
{
    std::ifstream file("/proc/self/statm");
    size_t all = 0, resident = 0;
    file >> all >> resident;
    return resident * size_t(getpagesize()) >> 20;
}

class TwoAtOnce : public Recorder
{
    int messageThreads() const override { return 2; }
};

class Server : public testing::Test
{
protected:
    Running<Recorder> server;
};

} // namespace

TEST_F(Server, TellsTheServiceWhatAClientDoesInOrder)
{
    {
        RawClient client(server.port);
        client.Send("one");
        client.Send("two", RawClient::kBinary);
        client.Send("");
        EXPECT_EQ("one", client.Receive().payload);
        const RawClient::Frame reply = client.Receive();
        EXPECT_EQ("two", reply.payload);
        EXPECT_EQ(RawClient::kText, reply.opcode);
        client.Send("ping", RawClient::kPing); // nothing came back for the empty message
        EXPECT_EQ(RawClient::kPong, client.Receive().opcode);
    }
    EXPECT_THAT(server->WaitFor(5), testing::ElementsAre("+", "one", "two", "", "-"));
}

TEST_F(Server, AnswersManyClientsEachInOrder)
{
    std::vector<std::future<int>> clients;
    for (int i = 0; i < 50; ++i)
        clients.push_back(std::async(std::launch::async, [&, i] {
            RawClient client(server.port);
            int right = 0;
            const auto text = [i](int n) { return std::to_string(i) + "&&" + std::to_string(n); };
            for (int n = 0; n < 200; ++n)
                client.Send(text(n));
            for (int n = 0; n < 200; ++n)
                right += client.Receive().payload == text(n);
            return right;
        }));
    for (auto &client : clients)
        EXPECT_EQ(200, client.get());
}

TEST_F(Server, GoesOnAfterExceptions)
{
    RawClient client(server.port);
    client.Send("throw");
    client.Send("next");
    EXPECT_EQ("next", client.Receive().payload);
    server->throwsOnOpen = true;
    const auto unlucky = std::async(std::launch::async, [&] { RawClient lost(server.port); });
    server->WaitFor(3);
    client.Send("still there");
    EXPECT_EQ("still there", client.Receive().payload);
    EXPECT_TRUE(RawClient(server.port).IsOpen());
}

// One asks and never reads; the pictures that wait for it must not pile up, nor its pongs.
TEST_F(Server, DropsClientsThatDoNotRead)
{
    RawClient other(server.port), deaf(server.port), pinging(server.port);
    RawClient old(server.port, RawClient::kOldKeys);
    const std::string picture(4000000, 'x');
    const size_t before = ResidentMiB();
    server->onRequest = [&](connection_hdl hdl, const std::string &text) {
        server->sendMsg(hdl, text == "picture" ? picture : text);
    };
    for (int i = 0; i < 100; ++i) {
        deaf.Send("picture");
        old.SendRaw({"\0picture\xFF", 9});
        other.Send("other");
        EXPECT_EQ("other", other.Receive().payload);
    }
    const std::string pings = [] {
        std::string ping("\x89\x80\0\0\0\0", 6), text;
        for (int i = 0; i < 10000; ++i)
            text += ping;
        return text;
    }();
    for (int i = 0; i < 500 && pinging.SendRaw(pings, 500); ++i)
        ;
    const auto isDropped = [](RawClient &client) {
        RawClient::Frame frame;
        do
            frame = client.Receive();
        while (frame.opcode != -1);
        return true;
    };
    EXPECT_TRUE(isDropped(deaf));
    EXPECT_TRUE(isDropped(pinging));
    EXPECT_LT(ResidentMiB(), before + 400);
    other.Send("other");
    EXPECT_EQ("other", other.Receive().payload);
}

// One sends faster than it is served: it has to wait, and loses nothing.
TEST_F(Server, SlowsDownClientsThatSendTooMuch)
{
    RawClient greedy(server.port), other(server.port);
    std::promise<void> isReleased;
    const std::shared_future<void> released = isReleased.get_future().share();
    server->onRequest = [&](connection_hdl hdl, const std::string &text) {
        released.wait();
        if (text.size() < 100)
            server->sendMsg(hdl, text);
    };
    constexpr int kCount = 150;
    const auto sending = std::async(std::launch::async, [&] {
        int sent = 0;
        for (int i = 0; i < kCount; ++i)
            sent += greedy.Send("#" + std::to_string(i) + std::string(1000000, ' '));
        greedy.Send("end");
        return sent;
    });
    EXPECT_EQ(std::future_status::timeout, sending.wait_for(1s)); // 64 MB of the 150 are in
    other.Send("other");
    isReleased.set_value();
    EXPECT_EQ("other", other.Receive().payload);
    EXPECT_EQ("end", greedy.Receive().payload);

    std::vector<std::string> events = server->WaitFor(kCount + 4);
    events.erase(std::remove_if(events.begin(), events.end(),
                                [](const std::string &event) { return event[0] != '#'; }),
                 events.end());
    ASSERT_EQ(size_t(kCount), events.size());
    for (int i = 0; i < kCount; ++i)
        EXPECT_EQ(0u, events[size_t(i)].find("#" + std::to_string(i) + " "));
}

TEST_F(Server, KeepsServingWhenDescriptorsRunOut)
{
    rlimit old{};
    getrlimit(RLIMIT_NOFILE, &old);
    const rlimit few{200, old.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    {
        RawClient first(server.port);
        std::vector<std::unique_ptr<RawClient>> clients;
        size_t open = 0;
        for (int i = 0; i < 85; ++i) { // each costs this process two
            clients.push_back(std::make_unique<RawClient>(server.port));
            open += clients.back()->IsOpen();
        }
        EXPECT_LT(open, 70u);
        EXPECT_GT(open, 50u);
        first.Send("first");
        EXPECT_EQ("first", first.Receive().payload);
    }
    EXPECT_TRUE(RawClient(server.port).IsOpen());
    setrlimit(RLIMIT_NOFILE, &old);
}

TEST(ServerThreads, ASlowRequestHoldsUpOnlyItsOwnClient)
{
    Running<TwoAtOnce> server;
    RawClient slow(server.port), other(server.port);
    std::promise<void> isReleased;
    const std::shared_future<void> released = isReleased.get_future().share();
    server->onRequest = [&](connection_hdl hdl, const std::string &text) {
        if (text == "slow")
            released.wait_for(20s);
        server->sendMsg(hdl, text);
    };
    const auto start = std::chrono::steady_clock::now();
    slow.Send("slow");
    slow.Send("next");
    for (int i = 0; i < 10; ++i) {
        other.Send("quick");
        EXPECT_EQ("quick", other.Receive().payload);
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
    isReleased.set_value();
    EXPECT_EQ("slow", slow.Receive().payload);
    EXPECT_EQ("next", slow.Receive().payload);
}

TEST(ServerLog, HoldsNoPayload)
{
    TemporaryFolder folder;
    CYvLogImpl::YvInitLog(folder.Path(), 5, 1, 1, "service");
    {
        Running<Recorder> server;
        {
            RawClient client(server.port);
            client.Send("fr_secret_ws&&the picture of a face");
            client.Receive();
            client.Send("no command but a long text, which might be a picture too");
            client.Receive();
        }
        server->WaitFor(4);
        server->sendMsg(server->last, "fr_reply_ws&&the feature of a face");
    }
    CYvLogImpl::YvUnInit();
    CYvLogImpl::m_YvLogLevel = 0;
    const std::string log = ReadWhole(folder / "service.log");
    EXPECT_THAT(log, testing::HasSubstr("onMessage, msg[fr_secret_ws, 35 bytes]"));
    EXPECT_THAT(log, testing::HasSubstr("msg[no command but a long text, whic, 56 bytes]"));
    EXPECT_THAT(log, testing::HasSubstr("Send response failed, data[fr_reply_ws, 34 bytes], err["));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("of a face")));
}

TEST(ServerStart, RefusesAddressesItCannotServe)
{
    Running<Recorder> first;
    auto &settings = *CYvWebSocketServerCfg::getInstance();
    const struct
    {
        const char *address;
        int port;
    } kCases[] = {{"127.0.0.1", first.port},
                  {"localhost", FreePort()},
                  {"", FreePort()},
                  {"127.0.0.1", 70000},
                  {"127.0.0.1", -1}};
    for (const auto &c : kCases) {
        settings.m_strServerAddr = c.address;
        settings.m_iWebServerPort = c.port;
        EXPECT_FALSE(Recorder().init()) << c.address << " " << c.port;
    }
    settings.m_strServerAddr = "::1";
    settings.m_iWebServerPort = FreePort();
    EXPECT_TRUE(Recorder().init());
}
