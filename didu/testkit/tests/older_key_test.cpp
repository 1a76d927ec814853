#include "didu/testkit/simulated_keys.h"
#include "didu/testkit/tests/older_client.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <libusb-1.0/libusb.h>

namespace
{

SimulatedKeyOptions Older(OlderKeyOptions options = {})
{
    SimulatedKeyOptions all;
    all.older = options;
    return all;
}

} // namespace

TEST(OlderKey, FramesCommandsAndAnswers)
{
    SimulatedKeys keys;
    ScsiClient scsi(keys.PlugIn(Older()).Node());
    const Bytes inquiry = scsi.Receive({0x12, 0, 0, 0, 36, 0}, 36).data;
    EXPECT_EQ(std::string(inquiry.begin() + 8, inquiry.begin() + 20), "DUDAZI  MSCA");
    EXPECT_EQ(inquiry[35], '0');

    const Bytes send = OlderClient::Block({0xFF, 2}), fetch = OlderClient::Block({0xFF, 3});
    EXPECT_FALSE(scsi.Send(send, FromHex("80E2050002")).Good()); // without padding
    EXPECT_TRUE(scsi.Send(send, FromHex("80E2050002030303")).Good());
    EXPECT_EQ(ToHex(scsi.Receive(fetch, 4096).data).substr(0, 24), "000000080000900004040404");

    OlderKeyOptions small;
    small.shortFrames = true;
    small.type = 3;
    ScsiClient other(keys.PlugIn(Older(small)).Node());
    EXPECT_EQ(other.Receive({0x12, 0, 0, 0, 36, 0}, 36).data[35], '2');
    EXPECT_TRUE(other.Send(send, FromHex("80E2050002")).Good());
    EXPECT_EQ(ToHex(other.Receive(fetch, 4096).data).substr(0, 10), "0400009000");
}

TEST(OlderKey, GuardsItsFlashMemoryWithThePin)
{
    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn(Older());
    OlderClient client(key.Node());
    const Bytes write = FromHex("FF102A000000020002"), read = FromHex("FF1028000000020002");
    const Bytes data(8192, 0x5A);
    EXPECT_EQ(client.Ask("80E20C0106"), "0010000010009000");
    EXPECT_FALSE(client.scsi.Send(write, data).Good());
    EXPECT_EQ(client.Verify("12345679"), "63C9");
    EXPECT_EQ(client.Verify("12345678"), "9000");
    EXPECT_EQ(client.Ask("80E2050002"), "00019000");
    EXPECT_TRUE(client.scsi.Send(write, data).Good());
    EXPECT_EQ(client.scsi.Receive(read, 8192).data, data);

    // A wrong PIN ends the login.
    EXPECT_EQ(client.Verify("12345679"), "63C9");
    EXPECT_FALSE(client.scsi.Receive(read, 8192).Good());
    EXPECT_EQ(client.Verify("12345678"), "9000");

    // The power goes after the first of two pages.
    key.CutPowerAfter(1);
    EXPECT_FALSE(client.scsi.Send(write, Bytes(8192, 1)).Good());
    keys.Replug(key);
    OlderClient again(key.Node());
    EXPECT_FALSE(again.scsi.Receive(read, 8192).Good());
    EXPECT_EQ(again.Verify("12345678"), "9000");
    Bytes half(4096, 1);
    half.resize(8192, 0x5A);
    EXPECT_EQ(again.scsi.Receive(read, 8192).data, half);
}

namespace
{

// The first configuration's only interface, held for one test.
class UsbClient
{
public:
    UsbClient()
    {
        libusb_init(&m_context);
        m_device = libusb_open_device_with_vid_pid(m_context, 0x3A59, 0x4458);
        for (int product = 0x4459; !m_device && product <= 0x445A; ++product)
            m_device =
                libusb_open_device_with_vid_pid(m_context, 0x3A59, static_cast<uint16_t>(product));
        EXPECT_NE(m_device, nullptr);
        EXPECT_EQ(libusb_claim_interface(m_device, 0), 0);
    }
    ~UsbClient()
    {
        libusb_release_interface(m_device, 0);
        libusb_close(m_device);
        libusb_exit(m_context);
    }

    int Write(Bytes data)
    {
        int moved = 0;
        const int length = static_cast<int>(data.size());
        const int error = libusb_bulk_transfer(m_device, 2, data.data(), length, &moved, 2000);
        return error ? error : moved;
    }
    std::string Read(size_t length)
    {
        Bytes data(length);
        int moved = 0;
        libusb_bulk_transfer(m_device, 0x81, data.data(), static_cast<int>(length), &moved, 2000);
        data.resize(static_cast<size_t>(moved));
        return ToHex(data);
    }
    int Report(uint8_t type, uint8_t request, uint16_t value, Bytes &data)
    {
        return libusb_control_transfer(m_device, type, request, value, 0, data.data(),
                                       static_cast<uint16_t>(data.size()), 2000);
    }

private:
    libusb_context *m_context = nullptr;
    libusb_device_handle *m_device = nullptr;
};

} // namespace

TEST(OlderKey, IsReportedByLibusbWhenItComesAndGoes)
{
    SimulatedKeys keys;
    libusb_context *context = nullptr;
    libusb_init(&context);
    std::vector<int> events;
    libusb_hotplug_register_callback(
        context, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT, 0, 0x3A59,
        0x4458, LIBUSB_HOTPLUG_MATCH_ANY,
        [](libusb_context *, libusb_device *, libusb_hotplug_event event, void *list) {
            static_cast<std::vector<int> *>(list)->push_back(event);
            return 0;
        },
        &events, nullptr);
    const auto waitFor = [&](size_t count) {
        for (int i = 0; i < 100 && events.size() < count; ++i) {
            timeval patience = {0, 20000};
            libusb_handle_events_timeout_completed(context, &patience, nullptr);
        }
    };
    SimulatedKey &key = keys.PlugIn(Older());
    waitFor(1);
    keys.Unplug(key);
    waitFor(2);
    libusb_exit(context);
    EXPECT_EQ(events, (std::vector<int>{LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED,
                                        LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT}));
}

TEST(OlderKey, AnswersOverUsb)
{
    SimulatedKeys keys;
    OlderKeyOptions options;
    options.connection = OlderKeyOptions::UsbBulkOnly;
    SimulatedKey &bulk = keys.PlugIn(Older(options));
    {
        UsbClient usb;
        const std::string padding(28, '0');
        usb.Write(FromHex("5553424310201D6308000000"
                          "000002"
                          "FF02" +
                          padding));
        EXPECT_EQ(usb.Write(FromHex("80E2050002030303")), 8);
        EXPECT_EQ(usb.Read(13), "5553425310201D630000000000");
        usb.Write(FromHex("5553424310201D6300100000"
                          "800002"
                          "FF03" +
                          padding));
        EXPECT_EQ(usb.Read(4160).substr(0, 24), "000000080000900004040404");
        EXPECT_EQ(usb.Read(13), "5553425310201D630000000000");
    }
    keys.Unplug(bulk);

    options.connection = OlderKeyOptions::UsbHid;
    SimulatedKey &hid = keys.PlugIn(Older(options));
    {
        UsbClient usb;
        Bytes report = FromHex("02000005"
                               "80E2050002"
                               "00000000000000");
        EXPECT_EQ(usb.Report(0x21, 9, 0x0302, report), 16);
        Bytes answer(2048);
        usb.Report(0xA1, 1, 0x0332, answer);
        EXPECT_EQ(ToHex(answer).substr(0, 24), "320000080000900004040404");
    }
    keys.Unplug(hid);

    options.connection = OlderKeyOptions::UsbCcid;
    keys.PlugIn(Older(options));
    UsbClient usb;
    EXPECT_EQ(usb.Write(FromHex("6F050000000009000000"
                                "80E2050002")),
              15);
    EXPECT_EQ(usb.Read(2048), "80040000000009000000"
                              "00009000");
}
