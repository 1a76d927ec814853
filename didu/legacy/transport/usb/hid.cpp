#include "didu/legacy/transport/didu_sc.h"
#include "didu/legacy/transport/usb/usb_key.h"
#include "didu/shared/hafs_codes.h"
#include "didu/shared/secret_memory.h"

#include <algorithm>
#include <chrono>
#include <thread>

// Commands and answers in feature reports of HID keys.

namespace
{

constexpr size_t kHeader = 4, kMostInReport = 2044, kAnswerReport = 2048;
constexpr uint8_t kAnswerReportId = 0x32, kBusy = 0x60;
constexpr unsigned kTransferTimeoutMs = 60000;
constexpr int kPolls[] = {60001, 180001}; // by time-out mode

struct Report
{
    uint8_t id;
    size_t size;
};

// The smallest that takes the command.
Report ReportFor(size_t length)
{
    if (length <= 252) {
        const size_t id = (length + kHeader + 7) / 8;
        return {static_cast<uint8_t>(id), 8 * id};
    }
    if (length <= 508) {
        const size_t step = (length - 252 + 15) / 16;
        return {static_cast<uint8_t>(32 + step), 256 + 16 * step};
    }
    return length <= 1020 ? Report{0x31, 1024} : Report{0x32, 2048};
}

bool IsBusy(const std::vector<uint8_t> &report)
{
    return report[0] == kBusy ||
           (report[0] == kAnswerReportId && report[1] == 0 && report[2] == 0 && report[3] == 0);
}

} // namespace

bool UsbKey::PollReport(unsigned long timeOutMode, std::vector<uint8_t> &report, bool &isInTime)
{
    isInTime = false;
    for (int i = 0; i < kPolls[timeOutMode]; ++i) {
        report.assign(kAnswerReport, 0);
        report[0] = kAnswerReportId;
        const int result =
            libusb_control_transfer(m_device, 0xA1, 1, 0x0300 | kAnswerReportId, 0, report.data(),
                                    kAnswerReport, kTransferTimeoutMs);
        if (result < 0 && result != LIBUSB_ERROR_TIMEOUT)
            return false;
        if (result >= 0 && !IsBusy(report))
            return isInTime = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

unsigned long UsbKey::TransmitHID(const uint8_t *command, size_t length, unsigned long timeOutMode,
                                  std::vector<uint8_t> &frame, Answer &answer)
{
    if (length > kMostInReport)
        return HAFS_INVALID_PARAMETER;
    const Report kind = ReportFor(length);
    std::vector<uint8_t> report(kind.size);
    const WipeAtEnd wipe(report.data(), report.size());
    report[0] = kind.id;
    report[2] = static_cast<uint8_t>(length >> 8);
    report[3] = static_cast<uint8_t>(length);
    std::copy_n(command, length, report.begin() + kHeader);
    if (libusb_control_transfer(m_device, 0x21, 9, static_cast<uint16_t>(0x0300 | kind.id), 0,
                                report.data(), static_cast<uint16_t>(report.size()),
                                kTransferTimeoutMs) < 0)
        return HAFS_DEV_OP_ERROR;

    bool isInTime = false;
    if (!PollReport(timeOutMode, frame, isInTime))
        return HAFS_DEV_OP_ERROR;
    if (!isInTime)
        return kScHidTimeOut;
    const size_t padded = frame[2] * 256u + frame[3];
    return padded <= kMostInReport && Unpad(&frame[kHeader], padded, answer) ? HAFS_SUCCESS
                                                                             : HAFS_DEV_OP_ERROR;
}
