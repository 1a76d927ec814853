#include "didu/skf/skf.h"
#include "didu/testkit/simulated_keys.h"
#include "didu/testkit/tests/scsi_client.h"
#include "didu/transport/keylink.h"

#include <benchmark/benchmark.h>
#include <openssl/evp.h>
#include <vector>

// What the libraries add to the bare system calls, and to the bare cipher. Pairs stand together.

namespace
{

class ConnectedKey
{
public:
    ConnectedKey() { SKF_ConnectDev("DIDU_001", &device); }
    ~ConnectedKey() { SKF_DisConnectDev(device); }

    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn();
    DEVHANDLE device = nullptr;
};

void SmallCallBare(benchmark::State &state)
{
    ConnectedKey connected;
    ScsiClient client(connected.key.Node());
    const Bytes command = {0x80, 0, 0x10, 0, 4, 16, 0, 0, 0, 16};
    for (auto step : state) {
        client.Send({0xFF, 2, 0, 0, 0, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, command);
        client.Receive({0xFF, 3, 0, 0, 0, 64, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 64);
    }
}
BENCHMARK(SmallCallBare)->Unit(benchmark::kMicrosecond)->UseRealTime();

void SmallCall(benchmark::State &state)
{
    ConnectedKey connected;
    BYTE random[16];
    for (auto step : state)
        SKF_GenRandom(connected.device, random, sizeof random);
}
BENCHMARK(SmallCall)->Unit(benchmark::kMicrosecond)->UseRealTime();

constexpr size_t kPiece = 65536;

// The key answers a probe of its bulk channel with zeros: the same way, without its file system.
void BulkReadBare(benchmark::State &state)
{
    ConnectedKey connected;
    ScsiClient client(connected.key.Node());
    for (auto step : state)
        client.Receive({0xFD, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0}, kPiece);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kPiece));
}
BENCHMARK(BulkReadBare)->Unit(benchmark::kMicrosecond)->UseRealTime();

void BulkRead(benchmark::State &state)
{
    ConnectedKey connected;
    msc_handle *transport = msc_open(connected.key.Node().c_str());
    std::vector<uint8_t> data(kPiece);
    uint32_t transferred = 0;
    for (auto step : state)
        msc_bulk_read(transport, 0, 0, data.data(), kPiece, &transferred, 10000);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * transferred));
    msc_close(transport);
}
BENCHMARK(BulkRead)->Unit(benchmark::kMicrosecond)->UseRealTime();

void EncryptBare(benchmark::State &state)
{
    std::vector<BYTE> data(static_cast<size_t>(state.range(0)));
    const BYTE key[16] = {}, iv[16] = {};
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex2(context, EVP_sm4_cbc(), key, iv, nullptr);
    int length = 0;
    for (auto step : state)
        EVP_EncryptUpdate(context, data.data(), &length, data.data(),
                          static_cast<int>(data.size()));
    EVP_CIPHER_CTX_free(context);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
}
BENCHMARK(EncryptBare)->Arg(1024)->Arg(16384);

void Encrypt(benchmark::State &state)
{
    ConnectedKey connected;
    std::vector<BYTE> data(static_cast<size_t>(state.range(0)));
    const BYTE bytes[16] = {};
    HANDLE key = nullptr;
    SKF_SetSymmKey(connected.device, bytes, SGD_SM4_CBC, &key);
    auto length = static_cast<ULONG>(data.size());
    for (auto step : state)
        SKF_Encrypt(key, data.data(), length, data.data(), &length);
    SKF_CloseHandle(key);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
}
BENCHMARK(Encrypt)->Arg(1024)->Arg(16384);

} // namespace
