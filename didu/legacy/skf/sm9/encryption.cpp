#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/crypto/session_keys.h"
#include "didu/legacy/skf/sm9/sm9_commands.h"

#include <algorithm>

namespace
{

constexpr ULONG kSm9Encryption = 0x00040800;
constexpr size_t kCipherOverhead = kSm9Point + 32;

// Commands have one form for the application's own master key, and one for a given key.
Apdu CommandFor(uint32_t part, const SM9ENCMASTPUBLICKEYBLOB *master)
{
    return Apdu((master ? 0x80BE0000 : 0x80B80000) | part << 8);
}

Apdu CommandWith(const ContainerCall &container, uint32_t part)
{
    Apdu command = Sm9Command(0x80B90000 | part << 8, container.token);
    command.Byte(0x04).Short(container.Base() + static_cast<unsigned>(UserKeyFile::Encryption));
    return command;
}

} // namespace

ULONG SKF_SM9KeyEncapsulate(HAPPLICATION hApplication, ULONG ulAlgId,
                            const SM9ENCMASTPUBLICKEYBLOB *pEncPubKeyBlob, const BYTE *pucUserID,
                            ULONG ulUserIDLen, SM9KEYPACKAGEBLOB *pKeyPackageBlob,
                            HANDLE *phSessionKey)
{
    return Export(
        __func__,
        {{"hApplication", hApplication}, {"ulAlgId", ulAlgId}, {"ulUserIDLen", ulUserIDLen}}, [&] {
            Require(hApplication && pucUserID && pKeyPackageBlob && phSessionKey &&
                    ulUserIDLen <= kLongestUserId);
            const ApplicationCall call(hApplication);
            const CipherChoice choice = IN_GetAlgIDAndMode(ulAlgId);
            const size_t length = Sm9KeyLength(choice);
            Apdu command = CommandFor(1, pEncPubKeyBlob);
            AppendKeyLength(command, length);
            command.Byte(0x54).Short(call.info.ulAppID);
            command.Element(0x26, {pucUserID, ulUserIDLen});
            AppendMaster(command, call.token, pEncPubKeyBlob);
            const SecretBytes answer = AskSm9(call.token, command, length + kSm9Point);
            *phSessionKey = Sym_ImportKey(call, choice, ByteView(answer).First(length));
            std::copy_n(&answer[length], kSm9Point, reinterpret_cast<BYTE *>(pKeyPackageBlob));
        });
}

ULONG SKF_SM9KeyDecapsulate(HCONTAINER hContainer, ULONG ulAlgId,
                            const SM9KEYPACKAGEBLOB *pKeyPackageBlob, HANDLE *phSessionKey)
{
    return Export(__func__, {{"hContainer", hContainer}, {"ulAlgId", ulAlgId}}, [&] {
        Require(hContainer && pKeyPackageBlob && phSessionKey);
        const CipherChoice choice = IN_GetAlgIDAndMode(ulAlgId);
        const size_t length = Sm9KeyLength(choice);
        const ContainerCall container(hContainer);
        const Token &token = container.token;
        const SecretBytes id = ReadUserId(token, container.Base(), UserKeyFile::Encryption);
        Apdu command = CommandWith(container, 1);
        AppendKeyLength(command, length);
        command.Element(0x26, id);
        command.Element(0x0A, {pKeyPackageBlob, sizeof *pKeyPackageBlob});
        const SecretBytes answer = AskSm9(token, command, length);
        *phSessionKey = Sym_ImportKey(container, choice, ByteView(answer).First(length));
    });
}

ULONG SKF_SM9Encrypt(HAPPLICATION hApplication, const SM9ENCMASTPUBLICKEYBLOB *pEncPubKeyBlob,
                     const BYTE *pucUserID, ULONG ulUserIDLen, const BYTE *pucPlainText,
                     ULONG ulPlainTextLen, SM9CIPHERBLOB *pCipherText)
{
    return Export(__func__,
                  {{"hApplication", hApplication},
                   {"ulUserIDLen", ulUserIDLen},
                   {"ulPlainTextLen", ulPlainTextLen}},
                  [&] {
                      Require(hApplication && pucUserID && pucPlainText && pCipherText &&
                              ulUserIDLen <= kLongestUserId && ulPlainTextLen <= kLongestSm9Text);
                      const ApplicationCall call(hApplication);
                      Apdu command = CommandFor(0, pEncPubKeyBlob);
                      command.Byte(0x54).Short(call.info.ulAppID);
                      AppendMaster(command, call.token, pEncPubKeyBlob);
                      command.Element(0x26, {pucUserID, ulUserIDLen});
                      command.Element(0x0A, {pucPlainText, ulPlainTextLen});
                      const SecretBytes answer = AskSm9(call.token, command, kCipherOverhead);
                      // The record has room for as much as went in.
                      Require(answer.size() == kCipherOverhead + ulPlainTextLen, SAR_FAIL);
                      pCipherText->ulAsymAlgId = kSm9Encryption;
                      std::copy_n(answer.data(), kCipherOverhead, pCipherText->cbXCoordinate);
                      pCipherText->ulC2Len = ulPlainTextLen;
                      std::copy(answer.begin() + kCipherOverhead, answer.end(), pCipherText->cbC2);
                  });
}

// The card has deciphered it already when the length is asked for: that counts as too little room.
ULONG SKF_SM9Decrypt(HCONTAINER hContainer, const SM9CIPHERBLOB *pCipherText, BYTE *pucPlainText,
                     ULONG *pulPlainTextLen)
{
    return Export(__func__, {{"hContainer", hContainer}}, [&] {
        Require(hContainer && pCipherText && pulPlainTextLen &&
                pCipherText->ulC2Len <= kLongestSm9Text);
        const ContainerCall container(hContainer);
        const Token &token = container.token;
        const SecretBytes id = ReadUserId(token, container.Base(), UserKeyFile::Encryption);
        Apdu command = CommandWith(container, 0);
        command.Element(0x26, id);
        command.Element(0x0A, CipherBytes(*pCipherText));
        GiveBytes(AskSm9(token, command, 0), pucPlainText, pulPlainTextLen);
        Require(pucPlainText != nullptr, SAR_BUFFER_TOO_SMALL);
    });
}
