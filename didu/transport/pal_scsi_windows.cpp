#include "common/windows_text.h"
#include "didu/shared/windows_handle.h"
#include "didu/transport/keylink.h"
#include "didu/transport/pal.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <ntddscsi.h>
#include <vector>

namespace
{

constexpr size_t kPage = 4096; // no controller wants memory that is aligned to more

class PassThrough : public ScsiDevice
{
public:
    explicit PassThrough(WindowsHandle device) : m_device(std::move(device)) {}

    Result Execute(const uint8_t *block, size_t blockLength, Direction direction, uint8_t *data,
                   uint32_t &length, uint32_t timeoutMs) override
    {
        struct
        {
            SCSI_PASS_THROUGH_DIRECT request;
            UCHAR sense[32];
        } io = {};
        uint8_t *aligned = Aligned(length);
        if (direction == Direction::ToDevice)
            memcpy(aligned, data, length);

        SCSI_PASS_THROUGH_DIRECT &request = io.request;
        request.Length = sizeof request;
        request.CdbLength = static_cast<UCHAR>(std::min(blockLength, sizeof request.Cdb));
        memcpy(request.Cdb, block, request.CdbLength);
        request.DataIn =
            direction == Direction::ToDevice ? SCSI_IOCTL_DATA_OUT : SCSI_IOCTL_DATA_IN;
        request.DataBuffer = aligned;
        request.DataTransferLength = length;
        request.SenseInfoLength = sizeof io.sense;
        request.SenseInfoOffset = offsetof(decltype(io), sense);
        request.TimeOutValue = std::max<ULONG>((timeoutMs + 999) / 1000, 1);

        DWORD returned = 0;
        if (!DeviceIoControl(m_device.Get(), IOCTL_SCSI_PASS_THROUGH_DIRECT, &io, sizeof io, &io,
                             sizeof io, &returned, nullptr))
            return ResultOf(GetLastError());
        length = std::min<uint32_t>(request.DataTransferLength, length);
        if (direction == Direction::FromDevice)
            memcpy(data, aligned, length);
        return request.ScsiStatus == 0 ? Result::Done : Result::Refused;
    }

private:
    static Result ResultOf(DWORD error)
    {
        debug_log_msg("SCSI", "error %lu", error);
        switch (error) {
        case ERROR_DEVICE_NOT_CONNECTED:
        case ERROR_DEV_NOT_EXIST:
        case ERROR_DEVICE_REMOVED:
        case ERROR_FILE_NOT_FOUND:
            return Result::Gone;
        case ERROR_SEM_TIMEOUT:
        case ERROR_TIMEOUT:
            return Result::TimedOut;
        case ERROR_IO_DEVICE:
        case ERROR_GEN_FAILURE:
        case ERROR_OPERATION_ABORTED:
            return Result::Broken;
        default:
            return Result::Failed;
        }
    }

    uint8_t *Aligned(size_t length)
    {
        if (m_memory.size() < length + kPage)
            m_memory.resize(length + kPage);
        const auto start = reinterpret_cast<uintptr_t>(m_memory.data());
        return m_memory.data() + (kPage - start % kPage) % kPage;
    }

    const WindowsHandle m_device;
    std::vector<uint8_t> m_memory; // one command at a time
};

} // namespace

std::unique_ptr<ScsiDevice> ScsiDevice::Open(const char *path)
{
    if (!path)
        return nullptr;
    WindowsHandle device(CreateFileW(Wide(path).c_str(), GENERIC_READ | GENERIC_WRITE,
                                     FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0,
                                     nullptr));
    return device.IsOpen() ? std::make_unique<PassThrough>(std::move(device)) : nullptr;
}
