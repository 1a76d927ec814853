#include "didu/testkit/simulated_keys.h"
#include "didu/testkit/tests/scsi_client.h"

#include <benchmark/benchmark.h>

namespace
{

// One command with its answer: two SCSI commands, as programs send them.
void SmallCommand(benchmark::State &state)
{
    SimulatedKeys keys;
    ScsiClient client(keys.PlugIn().Node());
    const Bytes command = {0x80, 0, 2, 0, 8};
    for (auto step : state) {
        client.Send({0xFF, 2, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, command);
        client.Receive({0xFF, 3, 0, 0, 0, 64, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 64);
    }
}
BENCHMARK(SmallCommand)->Unit(benchmark::kMicrosecond)->UseRealTime();

} // namespace
