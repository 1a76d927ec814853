#include "face/framework/base64/base64_utl.h"

#include <benchmark/benchmark.h>

namespace
{

void Encode(benchmark::State &state)
{
    const std::string data(30000000, 'x');
    std::string text;
    for (auto _ : state)
        CBase64Utl::Base64Encode(reinterpret_cast<const unsigned char *>(data.data()), data.size(),
                                 text);
}

void Decode(benchmark::State &state)
{
    const std::string text(30000000, 'x');
    for (auto _ : state) {
        unsigned char *output = nullptr;
        uint32_t size = 0;
        CBase64Utl::Base64Decode(text, output, size, false);
        delete[] output;
    }
}

BENCHMARK(Encode)->Unit(benchmark::kMillisecond);
BENCHMARK(Decode)->Unit(benchmark::kMillisecond);

} // namespace
