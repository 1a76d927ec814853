#include "face/framework/websocket/tests/running_handler.h"

#include <benchmark/benchmark.h>
#include <thread>

const ServiceName g_serviceName = {"bench", "1.0"};
void GetWebSocketProcHandle(CYvWebSocketHandle *&) {}

namespace
{

class Echo : public CYvWebSocketHandle
{
    void procMessage(const action &a) override
    {
        if (a.type == ACTION_MESSAGE)
            sendMsg(a.hdl, a.msg->get_payload());
    }
};

// 50 clients that each wait for every answer, or send all 200 messages first.
void FiftyClients(benchmark::State &state)
{
    constexpr int kClients = 50, kMessages = 200;
    const bool waits = state.range(0) != 0;
    Running<Echo> server;
    std::vector<std::unique_ptr<RawClient>> clients;
    for (int i = 0; i < kClients; ++i)
        clients.push_back(std::make_unique<RawClient>(server.port));
    for (auto _ : state) {
        std::vector<std::thread> threads;
        for (const auto &client : clients)
            threads.emplace_back([&] {
                for (int i = 0; i < kMessages; ++i) {
                    client->Send("fr_detection_ws&&a short request");
                    if (waits)
                        client->Receive();
                }
                for (int i = 0; !waits && i < kMessages; ++i)
                    client->Receive();
            });
        for (std::thread &thread : threads)
            thread.join();
    }
    state.SetItemsProcessed(state.iterations() * kClients * kMessages);
}

BENCHMARK(FiftyClients)
    ->ArgName("each_waits")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

} // namespace
