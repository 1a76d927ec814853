#include "didu/legacy/skf/skf.h"
#include "didu/testkit/simulated_keys.h"

#include <benchmark/benchmark.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <vector>

// What the library adds to OpenSSL for what it computes on the host. Pairs stand together.

namespace
{

constexpr size_t kSize = 16 << 20;
using Bytes = std::vector<uint8_t>;

class ConnectedKey
{
public:
    ConnectedKey()
    {
        SimulatedKeyOptions options;
        options.older.emplace();
        keys.PlugIn(options);
        SKF_ConnectDev("769", &device);
    }
    ~ConnectedKey() { SKF_DisConnectDev(device); }

    SimulatedKeys keys;
    DEVHANDLE device = nullptr;
};

void CountBytes(benchmark::State &state)
{
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kSize));
}

void EncryptBare(benchmark::State &state)
{
    const Bytes key(16), text(kSize);
    Bytes cipher(kSize);
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    int length = 0;
    for (auto step : state) {
        EVP_EncryptInit_ex(context, EVP_sm4_cbc(), nullptr, key.data(), key.data());
        EVP_EncryptUpdate(context, cipher.data(), &length, text.data(), int(kSize));
    }
    EVP_CIPHER_CTX_free(context);
    CountBytes(state);
}
BENCHMARK(EncryptBare)->Unit(benchmark::kMillisecond)->UseRealTime();

void Encrypt(benchmark::State &state)
{
    const ConnectedKey connected;
    const Bytes key(16), text(kSize);
    Bytes cipher(kSize);
    BLOCKCIPHERPARAM start{};
    start.IVLen = 16;
    HANDLE with = nullptr;
    SKF_SetSymmKey(connected.device, key.data(), SGD_SM4_CBC, &with);
    for (auto step : state) {
        ULONG length = kSize;
        SKF_EncryptInit(with, start);
        if (SKF_Encrypt(with, text.data(), kSize, cipher.data(), &length) != SAR_OK)
            state.SkipWithError("refused");
    }
    CountBytes(state);
}
BENCHMARK(Encrypt)->Unit(benchmark::kMillisecond)->UseRealTime();

void DigestBare(benchmark::State &state)
{
    const Bytes text(kSize);
    uint8_t value[32];
    for (auto step : state)
        EVP_Digest(text.data(), kSize, value, nullptr, EVP_sm3(), nullptr);
    CountBytes(state);
}
BENCHMARK(DigestBare)->Unit(benchmark::kMillisecond)->UseRealTime();

void Digest(benchmark::State &state)
{
    const ConnectedKey connected;
    const Bytes text(kSize);
    uint8_t value[32];
    HANDLE hash = nullptr;
    for (auto step : state) {
        ULONG length = sizeof value;
        SKF_DigestInit(connected.device, SGD_SM3, nullptr, nullptr, 0, &hash);
        if (SKF_Digest(hash, text.data(), kSize, value, &length) != SAR_OK)
            state.SkipWithError("refused");
    }
    CountBytes(state);
}
BENCHMARK(Digest)->Unit(benchmark::kMillisecond)->UseRealTime();

const Bytes kDigest(32, 0x42);

// As openssl speed does it: the key is ready.
void VerifyBare(benchmark::State &state)
{
    EVP_PKEY *key = EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2");
    EVP_PKEY_CTX *context = EVP_PKEY_CTX_new(key, nullptr);
    Bytes signature(80);
    size_t length = signature.size();
    EVP_PKEY_sign_init(context);
    EVP_PKEY_sign(context, signature.data(), &length, kDigest.data(), kDigest.size());
    EVP_PKEY_verify_init(context);
    for (auto step : state)
        if (EVP_PKEY_verify(context, signature.data(), length, kDigest.data(), kDigest.size()) != 1)
            state.SkipWithError("refused");
    EVP_PKEY_CTX_free(context);
    EVP_PKEY_free(key);
}
BENCHMARK(VerifyBare)->Unit(benchmark::kMicrosecond)->UseRealTime();

void Verify(benchmark::State &state)
{
    const ConnectedKey connected;
    EVP_PKEY *made = EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2");
    ECCPUBLICKEYBLOB signer{256, {}, {}};
    ECCPRIVATEKEYBLOB key{256, {}};
    uint8_t point[65];
    EVP_PKEY_get_octet_string_param(made, OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, point, sizeof point,
                                    nullptr);
    std::copy_n(point + 1, 32, signer.XCoordinate + 32);
    std::copy_n(point + 33, 32, signer.YCoordinate + 32);
    BIGNUM *number = nullptr;
    EVP_PKEY_get_bn_param(made, OSSL_PKEY_PARAM_PRIV_KEY, &number);
    BN_bn2binpad(number, key.PrivateKey + 32, 32);
    BN_free(number);
    EVP_PKEY_free(made);
    ECCSIGNATUREBLOB signature{};
    SKF_ExtECCSign(connected.device, &key, kDigest.data(), 32, &signature);
    for (auto step : state)
        if (SKF_ExtECCVerify(connected.device, &signer, kDigest.data(), 32, &signature) != SAR_OK)
            state.SkipWithError("refused");
}
BENCHMARK(Verify)->Unit(benchmark::kMicrosecond)->UseRealTime();

} // namespace
