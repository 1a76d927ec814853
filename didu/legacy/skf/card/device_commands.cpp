#include "didu/legacy/skf/card/device_commands.h"

#include "didu/legacy/skf/card/key_commands.h"
#include "didu/shared/byte_order.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t kLabel = 32;
constexpr size_t kLongestChallenge = 2000;
constexpr char kSdkVersion[] = "2.0.2.0";

uint32_t AskNumber(const Token &token, uint32_t head)
{
    const SecretBytes answer = token.Ask(Apdu(head).Wanting(4), 0);
    if (answer.size() != 4)
        throw CardError{kCardWrongAnswer};
    return read_be32(answer.data());
}

} // namespace

uint32_t ZNCryptGetSCTotalSize(const Token &token)
{
    return AskNumber(token, 0x80E20300);
}

uint32_t ZNCryptGetSCFreeSize(const Token &token)
{
    return AskNumber(token, 0x80E20400);
}

unsigned ZNCryptGetCOSVersion(const Token &token)
{
    const SecretBytes answer = token.Ask(Apdu(0x80E20100).Wanting(2), 0);
    if (answer.size() != 2)
        throw CardError{kCardWrongAnswer};
    return answer[0] * 256u + answer[1];
}

SecretBytes ZNCryptGetSerial(const Token &token)
{
    return token.Ask(Apdu(0x80E20700).Wanting(8), 0);
}

SecretBytes ZNCryptGetProductSerial(const Token &token)
{
    SecretBytes answer = token.Ask(Apdu(0x80E20800).Wanting(0), 0);
    if (answer.empty() || answer[0] > answer.size() - 1)
        throw CardError{kCardWrongAnswer};
    return {answer.begin() + 1, answer.begin() + 1 + answer[0]};
}

PartitionSizes IN_GetPartitionSize(const Token &token)
{
    const Token::Answer answer = token.Transmit(Apdu(0x80E20D00).Wanting(0));
    if (answer.status != 0x9000 || answer.data.size() != 16)
        return {};
    return {read_be32(&answer.data[8]), read_be32(&answer.data[12])};
}

std::string ZNCryptGetLabel(const Token &token)
{
    const SecretBytes answer = token.Ask(Apdu(0x80E20A00).Wanting(kLabel), 0);
    const auto *text = reinterpret_cast<const char *>(answer.data());
    return {text, strnlen(text, std::min(answer.size(), kLabel))};
}

void ZNCryptSetLabel(const Token &token, const std::string &label)
{
    if (label.size() > kLabel)
        throw CardError{kCardInvalidArgument};
    uint8_t field[kLabel] = {};
    std::copy(label.begin(), label.end(), field);
    token.Ask(Apdu(0x80E80300).Bytes(field).WithShortLength(), 0);
}

void HWActiveCard(const Token &token)
{
    token.Ask(Apdu(0x80440000).Wanting(0), 0);
}

std::string ZNCryptSDKVersion()
{
    return kSdkVersion;
}

void ZENTRO2_0_2_0(char *version)
{
    memcpy(version, kSdkVersion, sizeof kSdkVersion);
}

void ZNCryptGenRandom(const Token &token, uint8_t *random, size_t length)
{
    const size_t longest =
        token.Limits().type == ChipLimits::VectorAlways ? kLongestChallenge : token.Limits().data;
    if (!random || length == 0)
        throw CardError{kCardInvalidArgument};
    while (length > 0) {
        const size_t piece = std::min(length, longest);
        const SecretBytes answer = token.Ask(Apdu(0x00840000).WantingLong(piece), 0);
        if (answer.size() != piece)
            throw CardError{kCardWrongAnswer};
        random = std::copy(answer.begin(), answer.end(), random);
        length -= piece;
    }
}

void ZNCryptKeyExternAuth(const Token &token, const ByteView &proof)
{
    token.Ask(Apdu(0x00820001).Bytes(proof).WithShortLength());
}

void ZNCryptWriteDefExternKey(const Token &token, const ByteView &key)
{
    if (key.size != 16)
        throw CardError{kCardInvalidArgument};
    // Anybody may use it, its owner change it.
    ZNCryptWritePlainKey(token, {1, kTokenSm4, 1, 0x00, 0x57, 0x57, 8, key});
}

uint8_t ZNCryptGetCurRight(const Token &token)
{
    const SecretBytes answer = token.Ask(Apdu(0x80E20500).Wanting(2), 0);
    if (answer.size() != 2)
        throw CardError{kCardWrongAnswer};
    return answer[1];
}

void ZNCryptCloseSession(const Token &token, CardSession kind, uint8_t session)
{
    token.CloseSession(kind, session);
}
