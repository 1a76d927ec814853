#include "didu/legacy/transport/didu_sc.h"
#include "didu/legacy/transport/usb/usb_key.h"
#include "didu/shared/byte_order.h"
#include "didu/shared/hafs_codes.h"
#include "didu/shared/secret_memory.h"

#include <algorithm>
#include <cstring>

// The bulk-only transport of USB mass storage: a command wrapper, the data, a status wrapper.

namespace
{

constexpr uint8_t kSignatureAndTag[] = {'U', 'S', 'B', 'C', 0x10, 0x20, 0x1D, 0x63};
constexpr size_t kCommandWrapper = 31, kStatusWrapper = 13, kStatusPlace = 12;
constexpr size_t kUsbPacket = 64;

std::vector<uint8_t> WrapperOf(const std::vector<uint8_t> &block, bool toHost, size_t length)
{
    std::vector<uint8_t> wrapper(kCommandWrapper);
    std::copy(std::begin(kSignatureAndTag), std::end(kSignatureAndTag), wrapper.begin());
    write_le32(&wrapper[8], static_cast<uint32_t>(length));
    wrapper[12] = toHost ? 0x80 : 0;
    wrapper[14] = static_cast<uint8_t>(block.size());
    std::copy(block.begin(), block.end(), wrapper.begin() + 15);
    return wrapper;
}

} // namespace

bool UsbKey::ExchangeBulk(const BulkCommand &command, std::vector<uint8_t> &data)
{
    const bool reads = command.toHost;
    std::vector<uint8_t> wrapper = WrapperOf(command.block, reads, data.size());
    if (Move(m_endpointOut, wrapper.data(), wrapper.size(),
             reads ? "libusb_bulk_transfer<read cbw>" : "libusb_bulk_transfer<write cbw>",
             command.wrapperTimeoutMs) != static_cast<int>(wrapper.size()))
        return false;

    if (reads) {
        // Room for whole packets, however much the key sends.
        const size_t room = (data.size() + 14 + kUsbPacket - 1) / kUsbPacket * kUsbPacket;
        std::vector<uint8_t> packets(room);
        const int moved =
            Move(m_endpointIn, packets.data(), packets.size(), "libusb_bulk_transfer<read>");
        if (moved < 0)
            return false;
        data.resize(std::min(data.size(), static_cast<size_t>(moved)));
        std::copy_n(packets.begin(), data.size(), data.begin());
        WipeMemory(packets.data(), packets.size());
    } else if (Move(m_endpointOut, data.data(), data.size(), "libusb_bulk_transfer<write>") !=
               static_cast<int>(data.size())) {
        return false;
    }

    uint8_t status[kStatusWrapper] = {};
    return Move(m_endpointIn, status, sizeof status,
                reads ? "libusb_bulk_transfer<read csw>" : "libusb_bulk_transfer<write csw>") ==
               static_cast<int>(sizeof status) &&
           status[kStatusPlace] == 0;
}

unsigned long UsbKey::TransmitMSC(const uint8_t *command, size_t length,
                                  std::vector<uint8_t> &frame, Answer &answer)
{
    std::vector<uint8_t> padded = PadCommand(command, length);
    const bool isSent = ExchangeBulk({{0xFF, 2}, false, 1000}, padded);
    WipeMemory(padded.data(), padded.size());
    frame.assign(kScLongestAnswer, 0);
    if (!isSent || !ExchangeBulk({{0xFF, 3}, true, 60000}, frame))
        return HAFS_DEV_OP_ERROR;
    const size_t received = frame.size();
    frame.resize(kScLongestAnswer);
    return ParseLongFrame(frame, received, m_deviceType, answer) ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
}
