#include "didu/legacy/skf/signed/signing.h"

#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/digests.h"
#include "didu/legacy/skf/crypto/rsa.h"
#include "didu/legacy/skf/crypto/sm2.h"
#include "didu/legacy/skf/keys/container_keys.h"

SecretBytes IN_Sign(ContainerCall &container, ULONG algorithm, const SecretBytes &point,
                    const ByteView &message)
{
    const uint16_t key = PrivateKeyOf(container, true);
    if (point.empty())
        return ZNCryptRSASign(container.token, key, RsaPadding::Pkcs1,
                              DigestInfo(algorithm, DigestOf(algorithm, message)));
    Require(algorithm == SGD_SM3);
    return ToDerSignature(ZNCryptSM2Sign(container.token, key,
                                         tcm_get_message_hash(message, g_defaultIdentity, point)));
}

void GiveSigned(const SecretBytes &record, ULONG spareRoom, BYTE *buffer, ULONG *length)
{
    if (buffer && *length >= record.size()) {
        GiveBytes(record, buffer, length);
        return;
    }
    *length = static_cast<ULONG>(record.size()) + spareRoom;
    Require(!buffer, SAR_BUFFER_TOO_SMALL);
}
