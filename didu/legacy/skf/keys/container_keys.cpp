#include "didu/legacy/skf/keys/container_keys.h"

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/rsa.h"
#include "didu/legacy/skf/crypto/sm2_records.h"

#include <algorithm>

namespace
{

template <typename Record>
SecretBytes BytesOf(const Record &record)
{
    return ByteView(&record, sizeof record).Copy();
}

} // namespace

uint16_t PrivateKeyOf(ContainerCall &container, bool isSignature)
{
    const uint16_t file = container.record.Files(isSignature).ulPriFileID;
    Require(file != 0, SAR_FILE_NOT_EXIST);
    return file;
}

SecretBytes NewSessionKey(const Token &token, const CipherChoice &choice)
{
    constexpr size_t kShortest = 16;
    SecretBytes key(std::max(choice.KeyLength(), kShortest));
    ZNCryptGenRandom(token, key.data(), key.size());
    return key;
}

SecretBytes PublicKeyOf(ContainerCall &container, bool isSignature)
{
    const uint16_t file = container.record.Files(isSignature).ulPubFileID;
    Require(file != 0, SAR_KEYNOTFOUNTERR);
    switch (container.record.bConType) {
    case kSm2Keys: {
        ECCPUBLICKEYBLOB key{};
        FillPoint(key, ZNCryptReadSM2PubKey(container.token, file));
        return BytesOf(key);
    }
    case kRsa1024Keys:
    case kRsa2048Keys: {
        const RsaPublicKey read = ZNCryptReadRSAPubKey(container.token, file);
        RSAPUBLICKEYBLOB key{};
        FillPublicKey(key, read.modulus, read.exponent);
        return BytesOf(key);
    }
    default:
        Fail(SAR_KEYNOTFOUNTERR);
    }
}

ULONG SKF_ExportPublicKey(HCONTAINER hContainer, BOOL bSignFlag, BYTE *pbBlob, ULONG *pulBlobLen)
{
    return Export(__func__, {{"hContainer", hContainer}, {"bSignFlag", bSignFlag}}, [&] {
        Require(hContainer && pulBlobLen);
        ContainerCall container(hContainer, SAR_KEYNOTFOUNTERR);
        GiveBytes(PublicKeyOf(container, bSignFlag == 1), pbBlob, pulBlobLen);
    });
}
