#include "didu/legacy/skf/card/key_commands.h"
#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/open_session.h"
#include "didu/legacy/skf/crypto/sm2_records.h"

namespace
{

constexpr ULONG kLongestText = 800;

} // namespace

// The session key never leaves the card readable.
ULONG SKF_ExchangeEnveloped(HCONTAINER hContainer, ECCPUBLICKEYBLOB PubKey,
                            const ECCCIPHERBLOB *pCipherBlobIn, ECCCIPHERBLOB *pCipherBlobOut)
{
    return Export(__func__, {{"hContainer", hContainer}}, [&] {
        Require(hContainer && pCipherBlobIn && pCipherBlobOut);
        Require(pCipherBlobIn->CipherLen <= kLongestText, SAR_INDATALENERR);
        const ContainerCall container(hContainer, SAR_CERTNOTFOUNTERR);
        const Token &token = container.token;
        const uint16_t file = container.record.exchange.ulPriFileID;
        Require(file != 0 && container.record.bConType == kSm2Keys, SAR_KEYNOTFOUNTERR);
        const OpenSession key(
            token, CardSession::Key,
            ZNCryptSM2ImportSymKey(token, kTokenSm4, file, CipherIn(*pCipherBlobIn)));
        SecretBytes cipher;
        const uint32_t result = CardResultOf([&] {
            cipher = ZNCryptSM2ExportSymKey(token, key.Number(), ByteView(PointIn(PubKey)).From(1));
        });
        Require(result == kCardDone, SAR_FAIL);
        FillCipher(*pCipherBlobOut, cipher);
    });
}
