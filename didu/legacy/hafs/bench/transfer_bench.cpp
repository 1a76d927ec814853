#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/transport/didu_sc.h"
#include "didu/testkit/simulated_keys.h"

#include <benchmark/benchmark.h>
#include <vector>

// What the file system costs on top of the bare sector commands: 64 MiB each way, in pieces of one
// cluster and of a few bytes.
namespace
{

constexpr unsigned long kLength = 64 << 20, kCluster = 65536;
constexpr unsigned long kDataSector = 120; // where a large area has its clusters

class OpenArea
{
public:
    OpenArea()
    {
        SimulatedKeyOptions options;
        options.older.emplace();
        m_keys.PlugIn(options);
        char list[64];
        unsigned long length = sizeof list, number = 0;
        HAFS_ListDevs(list, &length, &number);
        HAFS_ConnectDev(list, &device);
        HAFS_VerifyPIN(device, u"12345678", nullptr);
        HAFS_Format(device, HAFS_FORMAT_QUICK);
        HAFS_OpenFile(device, u"\\large", HAFS_OPEN_CREATE, &file);
    }
    ~OpenArea() { HAFS_DisconnectDev(device); }
    OpenArea(const OpenArea &) = delete;
    OpenArea &operator=(const OpenArea &) = delete;

    int device = -1;
    void *file = nullptr;

private:
    SimulatedKeys m_keys;
};

template <typename Move>
void Repeat(benchmark::State &state, Move move, unsigned long length = kLength,
            unsigned long piece = kCluster)
{
    std::vector<uint8_t> data(piece, 'x');
    for (auto step : state)
        for (unsigned long at = 0; at < length; at += piece)
            if (move(at, data.data()) != 0)
                return state.SkipWithError("the key refused");
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(length));
}

void WriteSectors(benchmark::State &state)
{
    OpenArea area;
    Repeat(state, [&](unsigned long at, uint8_t *data) {
        return DIduHAWriteData(area.device, kDataSector + at / 512, data, kCluster);
    });
}
BENCHMARK(WriteSectors)->Unit(benchmark::kMillisecond)->UseRealTime();

void WriteFile(benchmark::State &state)
{
    OpenArea area;
    unsigned long done = 0;
    Repeat(state, [&](unsigned long at, uint8_t *data) {
        if (at == 0) {
            HAFS_SetFilePos(area.file, HAFS_FROM_START, 0);
            HAFS_Truncate(area.file, 0);
        }
        return HAFS_WriteFile(area.file, data, kCluster, &done);
    });
}
BENCHMARK(WriteFile)->Unit(benchmark::kMillisecond)->UseRealTime();

void ReadSectors(benchmark::State &state)
{
    OpenArea area;
    unsigned long done = 0;
    Repeat(state, [&](unsigned long at, uint8_t *data) {
        return DIduHAReadData(area.device, kDataSector + at / 512, kCluster, data, &done);
    });
}
BENCHMARK(ReadSectors)->Unit(benchmark::kMillisecond)->UseRealTime();

void ReadFile(benchmark::State &state, unsigned long length, unsigned long piece)
{
    OpenArea area;
    unsigned long done = 0;
    std::vector<uint8_t> content(length, 'x');
    HAFS_WriteFile(area.file, content.data(), length, &done);
    Repeat(
        state,
        [&](unsigned long at, uint8_t *data) {
            if (at == 0)
                HAFS_SetFilePos(area.file, HAFS_FROM_START, 0);
            return HAFS_ReadFile(area.file, data, piece, &done);
        },
        length, piece);
}
BENCHMARK_CAPTURE(ReadFile, in_clusters, kLength, kCluster)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ReadFile, in_small_pieces, kLength / 64, 1024)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
