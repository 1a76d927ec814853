#include "didu/hafs/hafs.h"
#include "didu/shared/byte_order.h"
#include "didu/testkit/simulated_keys.h"
#include "didu/transport/key_wire.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <unistd.h>
#include <vector>

// What the library costs on top of the bare SCSI commands: 64 MiB each way, and a small command.
namespace
{

constexpr uint32_t kLength = 64 << 20;

class OpenKey
{
public:
    OpenKey()
    {
        SimulatedKeyOptions options;
        options.newer.hiddenAreaInKiB = 80 * 1024;
        m_node = open(m_keys.PlugIn(options).Node().c_str(), O_RDWR);
        HAFS_ConnectDev("my key", &m_device);
        HAFS_VerifyPIN(m_device, u"12345678", nullptr);
        HAFS_OpenFile(m_device, u"large", HAFS_OPEN_CREATE, &m_file);
    }
    ~OpenKey()
    {
        HAFS_DisconnectDev(m_device);
        close(m_node);
    }

    int Device() const { return m_device; }
    HAFS_FILE File() const { return m_file; }

    bool Scsi(const uint8_t *block, int direction, uint8_t *data, uint32_t length) const
    {
        uint8_t sense[32];
        sg_io_hdr request = {};
        request.interface_id = 'S';
        request.dxfer_direction = direction;
        request.cmdp = const_cast<uint8_t *>(block);
        request.cmd_len = key_wire::kBlockLength;
        request.dxferp = data;
        request.dxfer_len = length;
        request.sbp = sense;
        request.mx_sb_len = sizeof sense;
        request.timeout = 5000;
        return ioctl(m_node, SG_IO, &request) == 0 && request.status == 0;
    }

private:
    SimulatedKeys m_keys;
    int m_node = -1;
    int m_device = -1;
    HAFS_FILE m_file = nullptr;
};

void MoveBare(benchmark::State &state, uint8_t operation, int direction)
{
    constexpr uint32_t kFirstFile = 1; // as the simulated key numbers it
    OpenKey key;
    std::vector<uint8_t> data(kLength, 'x');
    unsigned long done = 0;
    HAFS_WriteFile(key.File(), data.data(), kLength, &done);
    for (auto step : state)
        for (uint32_t at = 0; at < kLength; at += key_wire::kLargestTransfer) {
            uint8_t block[key_wire::kBlockLength] = {key_wire::kBulk, operation};
            write_be32(block + key_wire::kBulkHandleAt, kFirstFile);
            write_be32(block + key_wire::kBulkPositionAt, at);
            write_be32(block + key_wire::kBulkLengthAt, key_wire::kLargestTransfer);
            if (!key.Scsi(block, direction, data.data() + at, key_wire::kLargestTransfer))
                return state.SkipWithError("refused");
        }
    state.SetBytesProcessed(state.iterations() * kLength);
}

template <typename Move>
void MoveWithLibrary(benchmark::State &state, Move move)
{
    OpenKey key;
    std::vector<uint8_t> data(kLength, 'x');
    unsigned long done = 0;
    HAFS_WriteFile(key.File(), data.data(), kLength, &done);
    for (auto step : state) {
        HAFS_SetFilePosEx(key.File(), 0);
        if (move(key.File(), data.data(), kLength, &done) != HAFS_SUCCESS || done != kLength)
            return state.SkipWithError("failed");
    }
    state.SetBytesProcessed(state.iterations() * kLength);
}

void WriteBare(benchmark::State &state)
{
    MoveBare(state, key_wire::kBulkWrite, SG_DXFER_TO_DEV);
}
void WriteWithLibrary(benchmark::State &state)
{
    MoveWithLibrary(state, HAFS_WriteFile);
}
void ReadBare(benchmark::State &state)
{
    MoveBare(state, key_wire::kBulkRead, SG_DXFER_FROM_DEV);
}
void ReadWithLibrary(benchmark::State &state)
{
    MoveWithLibrary(state, HAFS_ReadFile);
}

void AskBare(benchmark::State &state)
{
    OpenKey key;
    uint8_t command[] = {0x80, 0x07, 0x13, 0x00, 4};
    uint8_t answer[key_wire::kLargestTransfer]; // as the library, which expects any answer
    uint8_t send[key_wire::kBlockLength] = {key_wire::kExchange, key_wire::kSend};
    uint8_t fetch[key_wire::kBlockLength] = {key_wire::kExchange, key_wire::kFetch};
    write_be32(send + key_wire::kExchangeLengthAt, sizeof command);
    write_be32(fetch + key_wire::kExchangeLengthAt, sizeof answer);
    for (auto step : state)
        if (!key.Scsi(send, SG_DXFER_TO_DEV, command, sizeof command) ||
            !key.Scsi(fetch, SG_DXFER_FROM_DEV, answer, sizeof answer))
            return state.SkipWithError("refused");
}
void AskWithLibrary(benchmark::State &state)
{
    OpenKey key;
    unsigned long size = 0;
    for (auto step : state)
        if (HAFS_GetFreeSize(key.Device(), &size) != HAFS_SUCCESS)
            return state.SkipWithError("failed");
}

BENCHMARK(WriteBare)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(WriteWithLibrary)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ReadBare)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ReadWithLibrary)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(AskBare)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(AskWithLibrary)->Unit(benchmark::kMicrosecond)->UseRealTime();

} // namespace
