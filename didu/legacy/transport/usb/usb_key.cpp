#include "didu/legacy/transport/usb/usb_key.h"

#include "didu/legacy/transport/scsi.h"
#include "didu/legacy/transport/trace_log.h"
#include "didu/shared/hafs_codes.h"

#include <chrono>
#include <thread>

namespace
{
constexpr int kTries = 3; // of a transfer that stalls
constexpr std::chrono::milliseconds kBetweenLooks{2};
} // namespace

UsbKey::UsbKey(std::shared_ptr<libusb_context> context, libusb_device_handle *device,
               const std::string &path, ScProtocol protocol)
    : m_context(std::move(context)), m_device(device), m_path(path), m_protocol(protocol)
{
    libusb_set_auto_detach_kernel_driver(device, 1);
}

UsbKey::~UsbKey()
{
    libusb_close(m_device);
}

bool UsbKey::FindEndpoints(libusb_device *device)
{
    libusb_config_descriptor *configuration = nullptr;
    if (libusb_get_config_descriptor(device, 0, &configuration) != 0)
        return false;
    for (int i = 0; i < configuration->bNumInterfaces; ++i) {
        const libusb_interface &interface = configuration->interface[i];
        for (int j = 0; j < interface.num_altsetting; ++j) {
            const libusb_interface_descriptor &setting = interface.altsetting[j];
            m_interface = interface.altsetting[0].bInterfaceNumber;
            for (int k = 0; k < setting.bNumEndpoints; ++k) {
                const libusb_endpoint_descriptor &endpoint = setting.endpoint[k];
                unsigned char &found =
                    endpoint.bEndpointAddress & LIBUSB_ENDPOINT_IN ? m_endpointIn : m_endpointOut;
                if (endpoint.bmAttributes % 4 != LIBUSB_TRANSFER_TYPE_CONTROL && found == 0)
                    found = endpoint.bEndpointAddress;
            }
        }
    }
    libusb_free_config_descriptor(configuration);
    if (m_protocol == kUsbHid)
        m_interface = 0;
    return true;
}

void UsbKey::SetUp()
{
    if (m_protocol == kUsbHid || Claim() != HAFS_SUCCESS)
        return;
    if (m_protocol == kUsbCcid) {
        SendShortMessage(PowerOn);
        SendShortMessage(GetParameters);
    } else {
        const BulkCommand inquiry{
            {kInquiryBlock, kInquiryBlock + sizeof kInquiryBlock}, true, 1000};
        std::vector<uint8_t> answer(kInquiryLength);
        if (ExchangeBulk(inquiry, answer) && answer.size() == kInquiryLength)
            m_deviceType = DeviceTypeOf(answer.data());
    }
    Release();
}

unsigned long UsbKey::Claim()
{
    int error;
    while ((error = libusb_claim_interface(m_device, m_interface)) == LIBUSB_ERROR_BUSY)
        std::this_thread::sleep_for(kBetweenLooks);
    if (error != 0)
        DIdu_DebugPrintStr("libusb_claim_interface", libusb_error_name(error));
    return error == 0 ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
}

void UsbKey::Release()
{
    libusb_release_interface(m_device, m_interface);
}

int UsbKey::Move(unsigned char endpoint, uint8_t *data, size_t length, const char *step,
                 unsigned timeoutMs)
{
    int error = 0;
    for (int i = 0; i < kTries; ++i) {
        int moved = 0;
        error = libusb_bulk_transfer(m_device, endpoint, data, static_cast<int>(length), &moved,
                                     timeoutMs);
        if (error == 0)
            return moved;
        if (error != LIBUSB_ERROR_PIPE)
            break;
        libusb_clear_halt(m_device, endpoint);
    }
    DIdu_DebugPrintStr(step, libusb_error_name(error));
    return -1;
}

unsigned long UsbKey::Transmit(const uint8_t *command, size_t length, unsigned long timeOutMode,
                               std::vector<uint8_t> &frame, Answer &answer)
{
    switch (m_protocol) {
    case kUsbHid:
        return TransmitHID(command, length, timeOutMode, frame, answer);
    case kUsbCcid:
        return TransmitCCID(command, length, frame, answer);
    default:
        return TransmitMSC(command, length, frame, answer);
    }
}
