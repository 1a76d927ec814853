#include "didu/skf/host_sym.h"

#include "didu/shared/secret_memory.h"
#include "didu/shared/skf_failure.h"

#include <cstring>

namespace
{

bool Overlap(const uint8_t *data, size_t length, const uint8_t *output, size_t outputLength)
{
    const auto from = reinterpret_cast<uintptr_t>(data), to = reinterpret_cast<uintptr_t>(output);
    return from < to + outputLength && to < from + length;
}

// Tells the caller how much room he needs, true when he has it.
bool HasRoom(size_t length, ULONG *room)
{
    const bool suffices = *room >= length;
    *room = static_cast<ULONG>(length);
    return suffices;
}

} // namespace

int sm4_mode(ULONG algorithm)
{
    switch (algorithm) {
    case SGD_SM4_ECB:
    case SM4_MODE_ECB:
        return SM4_MODE_ECB;
    case SGD_SM4_CBC:
    case SM4_MODE_CBC:
        return SM4_MODE_CBC;
    case SGD_SM4_MAC:
    case SM4_MODE_MAC:
        return SM4_MODE_MAC;
    default:
        return 0;
    }
}

std::unique_ptr<Sm4Cipher> sm4_cipher_for_alg(ULONG algorithm, int encrypts, const uint8_t *key)
{
    const int mode = sm4_mode(algorithm);
    Require(mode == SM4_MODE_ECB || mode == SM4_MODE_CBC, SAR_NOTSUPPORTYETERR);
    std::unique_ptr<Sm4Cipher> cipher = Sm4Cipher::Make(
        mode == SM4_MODE_ECB ? Sm4Cipher::Mode::Ecb : Sm4Cipher::Mode::Cbc, encrypts != 0, key);
    Require(cipher != nullptr, SAR_FAIL);
    return cipher;
}

host_sym::host_sym(ULONG algorithm, const uint8_t *keyBytes) : algorithm(algorithm)
{
    memcpy(key, keyBytes, sizeof key);
}

host_sym::~host_sym()
{
    WipeMemory(key, sizeof key);
    WipeMemory(iv, sizeof iv);
}

void host_sym_begin(host_sym &sym, int encrypts)
{
    sym.kept = 0;
    sym.encrypts = encrypts;
    sym.context.reset();
    std::unique_ptr<Sm4Cipher> cipher = sm4_cipher_for_alg(sym.algorithm, encrypts, sym.key);
    Require(cipher->Begin(sym.iv), SAR_FAIL);
    sym.context = std::move(cipher);
}

void host_sym_oneshot(host_sym &sym, int encrypts, const uint8_t *data, size_t length,
                      uint8_t *output, ULONG *outputLength)
{
    Require(length % kSm4Block == 0, SAR_INDATALENERR);
    Require(HasRoom(length, outputLength), SAR_BUFFER_TOO_SMALL);
    if (length == 0)
        return;
    *outputLength = 0;
    std::unique_ptr<Sm4Cipher> &cipher = sym.oneshot[encrypts];
    if (!cipher)
        cipher = sm4_cipher_for_alg(sym.algorithm, encrypts, sym.key);
    Require(cipher->Begin(sym.iv) && cipher->Update(data, length, output), SAR_FAIL);
    *outputLength = static_cast<ULONG>(length);
}

void host_sym_update(host_sym &sym, int encrypts, const uint8_t *data, size_t length,
                     uint8_t *output, ULONG *outputLength)
{
    const bool goesOn = sym.context && sym.encrypts == encrypts;
    const size_t kept = goesOn ? sym.kept : 0;
    Require(encrypts || length % kSm4Block == 0, SAR_INDATALENERR);
    const size_t whole = (kept + length) / kSm4Block * kSm4Block;
    const bool hasRoom = HasRoom(whole, outputLength);
    if (!output)
        return;
    Require(hasRoom, SAR_BUFFER_TOO_SMALL);

    *outputLength = 0;
    if (!goesOn)
        host_sym_begin(sym, encrypts);
    // With bytes kept from before the output runs ahead of the input: in place it needs a copy.
    SecretBuffer copy;
    if (kept > 0 && Overlap(data, length, output, whole)) {
        Require(copy.Ensure(length), SAR_MEMORYERR);
        memcpy(copy.Data(), data, length);
        data = copy.Data();
    }
    Require(sym.context->Update(data, length, output), SAR_FAIL);
    sym.kept = (kept + length) % kSm4Block;
    *outputLength = static_cast<ULONG>(whole);
}

void host_sym_finish(host_sym &sym, uint8_t *output, ULONG *outputLength)
{
    const bool goesOn = sym.context && sym.encrypts;
    const size_t kept = goesOn ? sym.kept : 0;
    if (sym.padding == 0) {
        *outputLength = 0;
        sym.context.reset();
        return Require(kept == 0, SAR_INDATALENERR);
    }
    const bool hasRoom = HasRoom(kSm4Block, outputLength);
    if (!output)
        return;
    Require(hasRoom, SAR_BUFFER_TOO_SMALL);

    *outputLength = 0;
    if (!goesOn)
        host_sym_begin(sym, 1);
    uint8_t padding[kSm4Block];
    const size_t missing = kSm4Block - kept;
    memset(padding, static_cast<int>(missing), missing);
    const bool done = sym.context->Update(padding, missing, output);
    sym.context.reset();
    Require(done, SAR_FAIL);
    *outputLength = kSm4Block;
}
