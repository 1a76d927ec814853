#pragma once

#include "didu/legacy/transport/device_list.h"
#include "didu/legacy/transport/frames.h"

#include <libusb.h>
#include <memory>

// An opened USB key, closed with the object. Whoever exchanges something has claimed its interface.
class UsbKey
{
public:
    UsbKey(std::shared_ptr<libusb_context> context, libusb_device_handle *device,
           const std::string &path, ScProtocol protocol);
    ~UsbKey();
    UsbKey(const UsbKey &) = delete;
    UsbKey &operator=(const UsbKey &) = delete;

    const std::string &Path() const { return m_path; }
    ScProtocol Protocol() const { return m_protocol; }

    bool FindEndpoints(libusb_device *device);
    // Reads the type of a bulk-only key, and switches the card of a CCID key on.
    void SetUp();

    unsigned long Claim(); // waits while another program has it
    void Release();

    unsigned long Transmit(const uint8_t *command, size_t length, unsigned long timeOutMode,
                           std::vector<uint8_t> &frame, Answer &answer);

private:
    // Each exchange answers a result code.
    unsigned long TransmitMSC(const uint8_t *command, size_t length, std::vector<uint8_t> &frame,
                              Answer &answer);
    unsigned long TransmitHID(const uint8_t *command, size_t length, unsigned long timeOutMode,
                              std::vector<uint8_t> &frame, Answer &answer);
    unsigned long TransmitCCID(const uint8_t *command, size_t length, std::vector<uint8_t> &frame,
                               Answer &answer);

    // One SCSI command in the wrappers of USB mass storage. Data come back shorter than asked for.
    struct BulkCommand
    {
        std::vector<uint8_t> block;
        bool toHost;
        unsigned wrapperTimeoutMs;
    };
    bool ExchangeBulk(const BulkCommand &command, std::vector<uint8_t> &data);
    // Stalls are cleared and the transfer is tried again. -1, or the bytes that were moved.
    int Move(unsigned char endpoint, uint8_t *data, size_t length, const char *step,
             unsigned timeoutMs = 60000);
    enum ShortMessage : uint8_t // of CCID keys, to the card within
    {
        PowerOn = 0x62,
        PowerOff = 0x63, // nobody sends it: unplugging does that
        GetParameters = 0x6C
    };
    void SendShortMessage(ShortMessage type);
    bool PollReport(unsigned long timeOutMode, std::vector<uint8_t> &report, bool &isInTime);

    const std::shared_ptr<libusb_context> m_context; // goes after the device
    libusb_device_handle *const m_device;
    const std::string m_path;
    const ScProtocol m_protocol;
    uint64_t m_deviceType = 1;
    int m_interface = 0;
    unsigned char m_endpointIn = 0, m_endpointOut = 0;
};
