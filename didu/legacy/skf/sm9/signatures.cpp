#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/sm9/sm9_commands.h"

#include <algorithm>

namespace
{

constexpr ULONG kDigest = 32;

} // namespace

ULONG SKF_SM9SignData(HCONTAINER hContainer, const BYTE *pucData, ULONG ulDataLen,
                      Struct_SM9SIGNATUREBLOB *pSignature)
{
    return Export(__func__, {{"hContainer", hContainer}, {"ulDataLen", ulDataLen}}, [&] {
        Require(hContainer && pucData && pSignature && ulDataLen == kDigest);
        const ContainerCall container(hContainer);
        Apdu command = Sm9Command(0x80BA0000, container.token);
        command.Byte(0x04).Short(container.Base() + static_cast<unsigned>(UserKeyFile::Signature));
        command.Byte(0).Element(0x0D, {pucData, ulDataLen});
        const SecretBytes signature = container.token.Ask(command.WithShortLength());
        Require(signature.size() == kSm9Signature, SAR_FAIL);
        std::copy(signature.begin(), signature.end(), reinterpret_cast<BYTE *>(pSignature));
    });
}

ULONG SKF_SM9Verify(HAPPLICATION hApplication, const SM9SIGNMASTPUBLICKEYBLOB *pSignMastPubKeyBlob,
                    const BYTE *pucUserID, ULONG ulUserIDLen, const BYTE *pucData, ULONG ulDataLen,
                    const Struct_SM9SIGNATUREBLOB *pSignature)
{
    return Export(
        __func__,
        {{"hApplication", hApplication}, {"ulUserIDLen", ulUserIDLen}, {"ulDataLen", ulDataLen}},
        [&] {
            Require(hApplication && pucUserID && pucData && pSignature &&
                    ulUserIDLen <= kLongestUserId && ulDataLen == kDigest);
            const ApplicationCall call(hApplication);
            Apdu command = Sm9Command(0x80BB0000, call.token);
            if (pSignMastPubKeyBlob)
                command.Element(kSigningMaster.elementTag, PointOf(*pSignMastPubKeyBlob));
            else
                command.Byte(0x04).Short(call.info.ulAppID + kSigningMaster.file);
            command.Element(0x26, {pucUserID, ulUserIDLen});
            command.Element(0x15, {pSignature, sizeof *pSignature});
            command.Element(0x0F, {pucData, ulDataLen});
            AskSm9(call.token, command, 0);
        });
}
