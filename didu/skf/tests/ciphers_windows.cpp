#include "didu/skf/skf.h"
#include "didu/transport/keylink.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>

// The host's part of the SKF library on Windows, by published examples: runs by itself, since no
// test framework is there for Windows.
namespace
{

void Check(bool isTrue, const char *what)
{
    if (isTrue)
        return;
    fprintf(stderr, "wrong: %s\n", what);
    exit(1);
}

bool StartsWith(const BYTE *bytes, std::initializer_list<BYTE> expected)
{
    return std::equal(expected.begin(), expected.end(), bytes);
}

void CheckDigest(DEVHANDLE device, ULONG algorithm, std::initializer_list<BYTE> expected)
{
    const BYTE message[] = {'a', 'b', 'c'};
    BYTE digest[32];
    ULONG length = sizeof digest;
    HANDLE hash = nullptr;
    Check(SKF_DigestInit(device, algorithm, nullptr, nullptr, 0, &hash) == 0, "start of a digest");
    Check(SKF_Digest(hash, message, sizeof message, digest, &length) == 0, "digest");
    Check(StartsWith(digest, expected), "digest of abc");
    Check(SKF_CloseHandle(hash) == 0 && SKF_CloseHandle(hash) != 0, "closed handle");
}

} // namespace

int main()
{
    // No key is there: nothing is sent to it.
    const DEVHANDLE device = handle_create(HANDLE_DEVICE, reinterpret_cast<msc_handle *>(1), 0);
    CheckDigest(device, SGD_SM3, {0x66, 0xC7, 0xF0, 0xF4, 0x62, 0xEE, 0xED, 0xD9});
    CheckDigest(device, SGD_SHA256, {0xBA, 0x78, 0x16, 0xBF, 0x8F, 0x01, 0xCF, 0xEA});

    const BYTE block[16] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF,
                            0xFE, 0xDC, 0xBA, 0x98, 0x76, 0x54, 0x32, 0x10};
    BYTE result[16];
    ULONG length = sizeof result;
    HANDLE key = nullptr;
    Check(SKF_SetSymmKey(device, block, SGD_SM4_ECB, &key) == 0, "session key");
    Check(SKF_Encrypt(key, block, sizeof block, result, &length) == 0, "encryption");
    Check(StartsWith(result, {0x68, 0x1E, 0xDF, 0x34, 0xD2, 0x06, 0x96, 0x5E}), "encrypted block");
    Check(SKF_Decrypt(key, result, length, result, &length) == 0 &&
              std::equal(std::begin(block), std::end(block), result),
          "decryption");

    ULONG size = 0;
    Check(SKF_EnumDev(1, nullptr, &size) == 0 && size == 1, "empty list of keys");
    puts("done");
    return 0;
}
