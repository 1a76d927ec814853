#include "didu/legacy/skf/card/digest_commands.h"

#include "didu/legacy/skf/card/device_commands.h"

#include <algorithm>

namespace
{

constexpr uint32_t kBegin = 0x0100, kGoOn = 0x0200, kEndAndClose = 0x8300, kValue = 0x0400;

uint32_t CodeOf(TokenDigest algorithm)
{
    switch (algorithm) {
    case kTokenSha1:
        return 33;
    case kTokenSha256:
        return 35;
    case kTokenSm3:
        return 32;
    case kTokenOtherSha256:
        return 39;
    case kTokenSha512:
        return 40;
    }
    throw CardError{kCardInvalidArgument};
}

SecretBytes Command(uint32_t step, const ByteView &data)
{
    return Apdu(0x80610000 | step).Bytes(data).WithLongLength();
}

SecretBytes Ask(const Token &token, uint32_t step, const ByteView &data)
{
    return token.Ask(Command(step, data), 0);
}

// A session that isn't finished takes one of few places.
template <typename Work>
auto OrClose(const Token &token, uint8_t session, Work work)
{
    try {
        return work();
    } catch (...) {
        ZNCryptCloseSession(token, CardSession::Digest, session);
        throw;
    }
}

} // namespace

SecretBytes ZNCryptDigest(const Token &token, TokenDigest algorithm, const ByteView &data)
{
    const size_t longest = token.Limits().data;
    if (data.size <= longest)
        return Ask(token, CodeOf(algorithm), data);
    const uint8_t session = ZNCryptDigestInit(token, algorithm, data.First(longest));
    return OrClose(token, session,
                   [&] { return ZNCryptDigestFinal(token, session, data.From(longest)); });
}

uint8_t ZNCryptDigestInit(const Token &token, TokenDigest algorithm, const ByteView &data)
{
    const ByteView first = data.First(std::min(data.size, token.Limits().data));
    const uint8_t session = token.AskForSession(
        CardSession::Digest, Command(kBegin | CodeOf(algorithm), first), Token::NoRoom)[0];
    OrClose(token, session, [&] { ZNCryptDigestUpdate(token, session, data.From(first.size)); });
    return session;
}

void ZNCryptDigestUpdate(const Token &token, uint8_t session, const ByteView &data)
{
    for (ByteView left = data; left.size > 0;) {
        const ByteView piece = left.First(std::min(left.size, token.Limits().data));
        Ask(token, kGoOn | session, piece);
        left = left.From(piece.size);
    }
}

SecretBytes ZNCryptDigestFinal(const Token &token, uint8_t session, const ByteView &data)
{
    const size_t longest = token.Limits().data;
    const size_t before = data.size > 0 ? (data.size - 1) / longest * longest : 0;
    ZNCryptDigestUpdate(token, session, data.First(before));
    SecretBytes digest = Ask(token, kEndAndClose | session, data.From(before));
    token.Sessions().Remove(CardSession::Digest, session);
    return digest;
}

SecretBytes HWDigestGetValue(const Token &token, uint8_t session)
{
    return token.Ask(Apdu(0x80610000 | kValue | session).WantingLong(0), 0);
}
