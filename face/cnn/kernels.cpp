#include "face/cnn/kernels.h"

#include <type_traits>

// The same loops for each kind of processor, in namespaces of their own: nothing that the linker
// could merge is compiled for more than the baseline.
namespace
{

namespace baseline
{
#if defined(__aarch64__)
constexpr int kVectorBytes = 16, kTileRows = 8;
#else
constexpr int kVectorBytes = 16, kTileRows = 4;
#endif
namespace single
{
using Element = float;
#include "face/cnn/kernel_loops.inc"
} // namespace single
namespace twofold
{
using Element = double;
#include "face/cnn/kernel_loops.inc"
} // namespace twofold
} // namespace baseline

#if defined(__x86_64__)
#pragma GCC push_options
#pragma GCC target("avx2,fma")
namespace avx2
{
constexpr int kVectorBytes = 32, kTileRows = 4;
namespace single
{
using Element = float;
#include "face/cnn/kernel_loops.inc"
} // namespace single
namespace twofold
{
using Element = double;
#include "face/cnn/kernel_loops.inc"
} // namespace twofold
} // namespace avx2
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx512f,fma")
namespace avx512
{
constexpr int kVectorBytes = 64, kTileRows = 8;
namespace single
{
using Element = float;
#include "face/cnn/kernel_loops.inc"
} // namespace single
namespace twofold
{
using Element = double;
#include "face/cnn/kernel_loops.inc"
} // namespace twofold
} // namespace avx512
#pragma GCC pop_options
#endif

template <typename Dtype>
const Kernels<Dtype> *Choose(const Kernels<float> &single, const Kernels<double> &twofold)
{
    if constexpr (std::is_same_v<Dtype, float>)
        return &single;
    else
        return &twofold;
}

template <typename Dtype>
std::vector<const Kernels<Dtype> *> Usable()
{
    std::vector<const Kernels<Dtype> *> kernels;
#if defined(__x86_64__)
    if (__builtin_cpu_supports("avx512f"))
        kernels.push_back(Choose<Dtype>(avx512::single::kKernels, avx512::twofold::kKernels));
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma"))
        kernels.push_back(Choose<Dtype>(avx2::single::kKernels, avx2::twofold::kKernels));
#endif
    kernels.push_back(Choose<Dtype>(baseline::single::kKernels, baseline::twofold::kKernels));
    return kernels;
}

} // namespace

template <typename Dtype>
const std::vector<const Kernels<Dtype> *> &AllKernels()
{
    static const std::vector<const Kernels<Dtype> *> kernels = Usable<Dtype>();
    return kernels;
}

template const std::vector<const Kernels<float> *> &AllKernels();
template const std::vector<const Kernels<double> *> &AllKernels();
