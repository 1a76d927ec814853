#include "didu/testkit/machine/scsi_node.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <scsi/sg.h>

namespace
{

constexpr int kDriverVersion = 30536;
constexpr unsigned kLargestDataPhase = 1 << 20;

struct Release
{
    void operator()(void *object) const { g_object_unref(object); }
};
using Memory = std::unique_ptr<UMockdevIoctlData, Release>;

Memory Resolve(UMockdevIoctlData *from, size_t offset, size_t length)
{
    return Memory(umockdev_ioctl_data_resolve(from, offset, length, nullptr));
}

} // namespace

class ScsiNode::Exchange
{
public:
    explicit Exchange(UMockdevIoctlClient *client)
        : m_client(static_cast<UMockdevIoctlClient *>(g_object_ref(client)))
    {
    }

    // 0 or an error number.
    int ReadMemory()
    {
        m_header = Resolve(umockdev_ioctl_client_get_arg(m_client.get()), 0, sizeof(sg_io_hdr));
        if (!m_header)
            return EFAULT;
        const sg_io_hdr &header = Header();
        if (header.interface_id != 'S')
            return ENOSYS;
        if (header.cmd_len < 6 || header.iovec_count != 0 || header.dxfer_len > kLargestDataPhase)
            return EINVAL;
        const Memory block = Resolve(m_header.get(), offsetof(sg_io_hdr, cmdp), header.cmd_len);
        if (!block)
            return EFAULT;
        std::copy_n(block->data, std::min<size_t>(header.cmd_len, m_block.size()), m_block.begin());
        if (header.dxfer_len == 0 || header.dxfer_direction == SG_DXFER_NONE)
            return 0;
        m_data = Resolve(m_header.get(), offsetof(sg_io_hdr, dxferp), header.dxfer_len);
        return m_data ? 0 : EFAULT;
    }

    sg_io_hdr &Header() const { return *reinterpret_cast<sg_io_hdr *>(m_header->data); }

    ScsiCommand Command() const
    {
        ScsiCommand command;
        command.block = m_block.data();
        command.blockLength = Header().cmd_len;
        command.toDevice = Header().dxfer_direction == SG_DXFER_TO_DEV;
        if (m_data) {
            command.data = m_data->data;
            command.length = Header().dxfer_len;
        }
        return command;
    }

    void Complete(int error)
    {
        umockdev_ioctl_client_complete(m_client.get(), error ? -1 : 0, error);
    }

private:
    std::unique_ptr<UMockdevIoctlClient, Release> m_client;
    Memory m_header, m_data;
    std::array<uint8_t, ScsiCommand::kBlock> m_block = {};
};

ScsiNode::~ScsiNode() = default;

void ScsiNode::Handle(UMockdevIoctlClient *client)
{
    auto exchange = std::make_shared<Exchange>(client);
    if (IsGone())
        return exchange->Complete(ENODEV);
    switch (umockdev_ioctl_client_get_request(client)) {
    case SG_IO:
        break;
    case SG_GET_VERSION_NUM: {
        const Memory number = Resolve(umockdev_ioctl_client_get_arg(client), 0, sizeof(int));
        if (number)
            *reinterpret_cast<int *>(number->data) = kDriverVersion;
        return exchange->Complete(number ? 0 : EFAULT);
    }
    default:
        return exchange->Complete(ENOTTY);
    }
    if (const int error = exchange->ReadMemory())
        return exchange->Complete(error);
    m_waiting.push_back(std::move(exchange));
    if (m_waiting.size() == 1)
        ExecuteWaiting();
}

void ScsiNode::ExecuteWaiting()
{
    while (!m_waiting.empty()) {
        const auto now = Clock::now();
        if (now < m_busyUntil)
            return CallIn(m_busyUntil - now, [](ScsiNode &node) { node.ExecuteWaiting(); });
        Execute(m_waiting.front());
        m_waiting.pop_front();
    }
}

void ScsiNode::Execute(std::shared_ptr<Exchange> exchange)
{
    if (IsGone())
        return exchange->Complete(ENODEV);
    const ScsiAnswer answer = m_device->Execute(exchange->Command());
    if (answer.duration.count() == 0)
        return Finish(*exchange, answer);

    m_busyUntil = Clock::now() + answer.duration;
    const std::chrono::milliseconds patience(exchange->Header().timeout);
    if (answer.duration <= patience) {
        CallIn(answer.duration, [=](ScsiNode &node) { node.Finish(*exchange, answer); });
    } else {
        ScsiAnswer givenUp;
        givenUp.hostStatus = ScsiAnswer::kTimeOut;
        CallIn(patience, [=](ScsiNode &node) { node.Finish(*exchange, givenUp); });
    }
}

void ScsiNode::Finish(Exchange &exchange, const ScsiAnswer &answer)
{
    sg_io_hdr &header = exchange.Header();
    header.status = answer.status;
    header.masked_status = (answer.status >> 1) & 0x1F;
    header.host_status = IsGone() ? ScsiAnswer::kNoConnection : answer.hostStatus;
    header.driver_status = 0;
    header.sb_len_wr = 0;
    header.resid =
        static_cast<int>(header.dxfer_len - std::min<size_t>(answer.moved, header.dxfer_len));
    header.duration = static_cast<unsigned>(answer.duration.count());
    header.info = header.status || header.host_status ? SG_INFO_CHECK : SG_INFO_OK;
    exchange.Complete(0);
}

void ScsiNode::CallIn(Clock::duration time, std::function<void(ScsiNode &)> function)
{
    using Call = std::pair<std::shared_ptr<ScsiNode>, std::function<void(ScsiNode &)>>;
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(time);
    GSource *timer = g_timeout_source_new(static_cast<guint>(milliseconds.count()) + 1);
    g_source_set_callback(
        timer,
        [](gpointer data) -> gboolean {
            const auto &call = *static_cast<Call *>(data);
            call.second(*call.first);
            return G_SOURCE_REMOVE;
        },
        new Call(shared_from_this(), std::move(function)),
        [](gpointer data) { delete static_cast<Call *>(data); });
    GMainContext *context = g_main_context_ref_thread_default();
    g_source_attach(timer, context);
    g_main_context_unref(context);
    g_source_unref(timer);
}
