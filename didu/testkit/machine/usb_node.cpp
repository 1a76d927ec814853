#include "didu/testkit/machine/usb_node.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <linux/usbdevice_fs.h>
#include <sys/ioctl.h>

namespace
{

constexpr size_t kSetupLength = 8;
constexpr uint8_t kToHost = 0x80;
constexpr auto kNotYet = std::chrono::steady_clock::time_point::max(); // asked again at each look

} // namespace

UsbNode::~UsbNode() = default;

void UsbNode::LetGo()
{
    m_holder = nullptr;
    m_function->Reset();
}

void UsbNode::Vanished(const void *client)
{
    KeyNode::Vanished(client);
    m_transfers.erase(client);
    if (m_holder == client)
        LetGo();
}

void UsbNode::Handle(UMockdevIoctlClient *client)
{
    int error = ENOTTY;
    const unsigned long request = umockdev_ioctl_client_get_request(client);
    if (IsGone() && request != USBDEVFS_REAPURBNDELAY && request != USBDEVFS_REAPURB) {
        umockdev_ioctl_client_complete(client, -1, ENODEV);
        return;
    }
    switch (request) {
    case USBDEVFS_GET_CAPABILITIES: {
        const Memory flags(umockdev_ioctl_data_resolve(umockdev_ioctl_client_get_arg(client), 0,
                                                       sizeof(uint32_t), nullptr));
        if (flags)
            memset(flags->data, 0, sizeof(uint32_t));
        error = flags ? 0 : EFAULT;
        umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
        return;
    }
    case USBDEVFS_CLAIMINTERFACE:
    case USBDEVFS_DISCONNECT_CLAIM:
        error = Claim(client);
        break;
    case USBDEVFS_RELEASEINTERFACE:
        error = m_holder == client ? 0 : EINVAL;
        if (error == 0)
            LetGo();
        break;
    case USBDEVFS_GETDRIVER:
    case USBDEVFS_IOCTL: // no driver to send away
        error = ENODATA;
        break;
    case USBDEVFS_SETINTERFACE:
    case USBDEVFS_SETCONFIGURATION:
    case USBDEVFS_CLEAR_HALT:
    case USBDEVFS_RESET:
        error = 0;
        break;
    case USBDEVFS_SUBMITURB:
        error = Submit(client);
        break;
    case USBDEVFS_DISCARDURB:
        error = Discard(client);
        break;
    case USBDEVFS_REAPURB:
    case USBDEVFS_REAPURBNDELAY:
        error = Reap(client);
        if (error == 0)
            return;
        break;
    }
    umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
}

int UsbNode::Claim(const void *client)
{
    if (m_holder && m_holder != client)
        return EBUSY;
    m_holder = client;
    return 0;
}

int UsbNode::Submit(UMockdevIoctlClient *client)
{
    Transfer transfer;
    transfer.request.reset(umockdev_ioctl_data_resolve(umockdev_ioctl_client_get_arg(client), 0,
                                                       sizeof(usbdevfs_urb), nullptr));
    if (!transfer.request)
        return EFAULT;
    const auto *urb = reinterpret_cast<const usbdevfs_urb *>(transfer.request->data);
    if (urb->type != USBDEVFS_URB_TYPE_CONTROL && m_holder != client)
        return EBUSY;
    if (urb->buffer_length > 0) {
        transfer.buffer.reset(
            umockdev_ioctl_data_resolve(transfer.request.get(), offsetof(usbdevfs_urb, buffer),
                                        static_cast<size_t>(urb->buffer_length), nullptr));
        if (!transfer.buffer)
            return EFAULT;
    }
    Execute(transfer);
    m_transfers[client].push_back(std::move(transfer));
    return 0;
}

void UsbNode::Execute(Transfer &transfer)
{
    auto *urb = reinterpret_cast<usbdevfs_urb *>(transfer.request->data);
    uint8_t *buffer = transfer.buffer ? transfer.buffer->data : nullptr;
    const size_t length = static_cast<size_t>(std::max(urb->buffer_length, 0));
    transfer.readyAt = Clock::now();
    urb->actual_length = 0;

    const bool control = urb->type == USBDEVFS_URB_TYPE_CONTROL;
    if (control && length < kSetupLength) {
        urb->status = -EINVAL;
        return;
    }
    const size_t header = control ? kSetupLength : 0;
    const bool toHost = (control ? buffer[0] : urb->endpoint) & kToHost;
    const Bytes sent = toHost ? Bytes() : Bytes(buffer + header, buffer + length);
    UsbFunction::Answer answer;
    if (control)
        answer = m_function->Control({buffer, buffer + header}, sent);
    else if (toHost)
        answer = m_function->GiveBulk(length);
    else
        answer.error = m_function->TakeBulk(sent);
    if (answer.error == -EAGAIN) {
        transfer.readyAt = kNotYet;
        return;
    }

    urb->status = answer.error;
    transfer.readyAt += answer.duration;
    if (answer.error)
        return;
    const size_t moved = toHost ? std::min(answer.data.size(), length - header) : sent.size();
    std::copy_n(answer.data.begin(), toHost ? moved : 0, buffer + header);
    urb->actual_length = static_cast<int>(moved);
}

int UsbNode::Reap(UMockdevIoctlClient *client)
{
    std::deque<Transfer> &transfers = m_transfers[client];
    for (auto transfer = transfers.begin(); transfer != transfers.end(); ++transfer) {
        if (IsGone()) {
            reinterpret_cast<usbdevfs_urb *>(transfer->request->data)->status = -ESHUTDOWN;
        } else {
            if (transfer->readyAt == kNotYet)
                Execute(*transfer);
            if (transfer->readyAt > Clock::now())
                continue;
        }
        const Memory address(umockdev_ioctl_data_resolve(umockdev_ioctl_client_get_arg(client), 0,
                                                         sizeof(void *), nullptr));
        if (!address)
            return EFAULT;
        umockdev_ioctl_data_set_ptr(address.get(), 0, transfer->request.get());
        umockdev_ioctl_client_complete(client, 0, 0);
        transfers.erase(transfer);
        return 0;
    }
    return IsGone() ? ENODEV : EAGAIN;
}

int UsbNode::Discard(UMockdevIoctlClient *client)
{
    gulong address = 0;
    memcpy(&address, umockdev_ioctl_client_get_arg(client)->data, sizeof address);
    for (Transfer &transfer : m_transfers[client]) {
        if (transfer.request->client_addr != address)
            continue;
        reinterpret_cast<usbdevfs_urb *>(transfer.request->data)->status = -ENOENT;
        transfer.readyAt = Clock::now();
        return 0;
    }
    return EINVAL;
}
