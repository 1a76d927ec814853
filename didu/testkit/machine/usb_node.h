#pragma once

#include "didu/testkit/firmware.h"
#include "didu/testkit/machine/key_node.h"

#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <optional>

// What a USB device does with transfers. All calls come on umockdev's thread.
class UsbFunction
{
public:
    // The data of a transfer to the host; it takes so long. An error number instead, below 0:
    // -EPIPE stalls the endpoint, -EAGAIN has the host wait.
    struct Answer
    {
        int error = 0;
        Bytes data;
        std::chrono::milliseconds duration{0};
    };

    virtual ~UsbFunction() = default;
    virtual int TakeBulk(const Bytes &data) = 0;
    virtual Answer GiveBulk(size_t length) = 0;
    // The 8 bytes of the setup packet tell what it is about, and the direction.
    virtual Answer Control(const Bytes &setup, const Bytes &data) = 0;
    virtual void Reset() = 0; // nobody holds the interface any more
};

// The node of a USB device in /dev/bus/usb, as libusb speaks to it. As in the kernel, one program
// at a time holds the interface.
class UsbNode : public KeyNode
{
public:
    explicit UsbNode(std::shared_ptr<UsbFunction> function) : m_function(std::move(function)) {}
    ~UsbNode() override;

    void Vanished(const void *client) override;
    void Handle(UMockdevIoctlClient *client) override;

private:
    using Clock = std::chrono::steady_clock;
    struct Release
    {
        void operator()(void *object) const { g_object_unref(object); }
    };
    using Memory = std::unique_ptr<UMockdevIoctlData, Release>;

    // A transfer that a program has begun.
    struct Transfer
    {
        Memory request, buffer;
        Clock::time_point readyAt;
    };

    // Each answers 0 or an error number.
    int Submit(UMockdevIoctlClient *client);
    int Reap(UMockdevIoctlClient *client);
    int Discard(UMockdevIoctlClient *client);
    int Claim(const void *client);
    void LetGo();
    void Execute(Transfer &transfer);

    const std::shared_ptr<UsbFunction> m_function;
    // Only touched on umockdev's thread
    const void *m_holder = nullptr;
    std::map<const void *, std::deque<Transfer>> m_transfers;
};
