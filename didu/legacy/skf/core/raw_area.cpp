#include "didu/legacy/skf/core/raw_area.h"

#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/shared/byte_order.h"

#include <algorithm>

namespace
{

constexpr size_t kPage = 4096; // is erased as a whole before it is written
constexpr size_t kPiece = 2000;
constexpr ULONG kEnd = 1 << 24; // positions have three bytes

enum Instruction : uint32_t
{
    kWrite = 0x30130000,
    kRead = 0x30150000,
    kErase = 0x30170000,
    kCapacity = 0x30190000
};

// The position goes on behind the head.
SecretBytes Command(Instruction instruction, size_t position, size_t length,
                    const ByteView &data = {})
{
    SecretBytes command =
        Apdu(instruction | static_cast<uint32_t>(position >> 8)).Bytes(data).WithLongLength();
    command[4] = static_cast<uint8_t>(position);
    command[6] = static_cast<uint8_t>(length >> 8);
    command[7] = static_cast<uint8_t>(length);
    return command;
}

SecretBytes Ask(const Token &token, const SecretBytes &command)
{
    Token::Answer answer = token.Transmit(command);
    Require(answer.status == 0x9000, SAR_FAIL);
    return std::move(answer.data);
}

SecretBytes IN_ReadData(const Token &token, size_t position, size_t length)
{
    SecretBytes data;
    while (data.size() < length) {
        const size_t piece = std::min(length - data.size(), kPiece);
        const SecretBytes answer = Ask(token, Command(kRead, position + data.size(), piece));
        Require(answer.size() <= piece, SAR_DEVICE_REMOVED);
        Append(data, answer);
        if (answer.size() < piece)
            break;
    }
    return data;
}

void WritePage(const Token &token, size_t page, const SecretBytes &content)
{
    Ask(token, Command(kErase, page, 0));
    for (size_t at = 0; at < kPage; at += kPiece) {
        const ByteView piece = ByteView(content).From(at).First(std::min(kPage - at, kPiece));
        Ask(token, Command(kWrite, page + at, piece.size, piece));
    }
}

void RequirePlace(ULONG position, ULONG length)
{
    Require(position <= kEnd && length <= kEnd - position);
}

} // namespace

ULONG SKF_GetCapacity(DEVHANDLE hDev, ULONG *pulCapacity, ULONG *pulPageSize)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        Require(pulCapacity && pulPageSize);
        const DeviceCall call(hDev);
        const SecretBytes answer = Ask(call.token, Apdu(kCapacity).Wanting(0));
        Require(answer.size() == 4, SAR_FAIL);
        *pulCapacity = read_be32(answer.data());
        *pulPageSize = kPage;
    });
}

ULONG SKF_ReadData(DEVHANDLE hDev, ULONG ulPos, ULONG ulDataLen, BYTE *pbReadData,
                   ULONG *pulReadDataLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulPos", ulPos}, {"ulDataLen", ulDataLen}}, [&] {
        Require(pbReadData && pulReadDataLen);
        RequirePlace(ulPos, ulDataLen);
        const DeviceCall call(hDev);
        const SecretBytes data = IN_ReadData(call.token, ulPos, ulDataLen);
        std::copy(data.begin(), data.end(), pbReadData);
        *pulReadDataLen = static_cast<ULONG>(data.size());
    });
}

ULONG SKF_WriteData(DEVHANDLE hDev, ULONG ulPos, const BYTE *pbWriteData, ULONG ulWriteDataLen)
{
    return Export(
        __func__, {{"hDev", hDev}, {"ulPos", ulPos}, {"ulWriteDataLen", ulWriteDataLen}}, [&] {
            Require(pbWriteData != nullptr);
            RequirePlace(ulPos, ulWriteDataLen);
            const DeviceCall call(hDev);
            for (size_t done = 0; done < ulWriteDataLen;) {
                const size_t offset = (ulPos + done) % kPage, page = ulPos + done - offset;
                const size_t length = std::min(kPage - offset, ulWriteDataLen - done);
                SecretBytes content(kPage);
                if (length < kPage)
                    content = IN_ReadData(call.token, page, kPage);
                Require(content.size() == kPage, SAR_UNKNOWNERR);
                std::copy_n(pbWriteData + done, length,
                            content.begin() + static_cast<long>(offset));
                WritePage(call.token, page, content);
                done += length;
            }
        });
}
