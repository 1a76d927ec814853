#include "didu/skf/target.h"

#include "didu/shared/byte_order.h"
#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf_transact.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t kLongestPayload = 65535;
constexpr uint32_t kUsualTimeoutMs = 1000;
constexpr uint32_t kKeyWorkTimeoutMs = 30000; // making key pairs takes long

uint32_t TimeoutOf(uint16_t code)
{
    return code >= skf_commands::kGenerateKeyPair && code <= skf_commands::kImportSessionKey
               ? kKeyWorkTimeoutMs
               : kUsualTimeoutMs;
}

// While it lives, this thread has the key, and its commands reach the application of that name
// although another one may have been opened since.
class ApplicationScope
{
public:
    ApplicationScope(msc_handle *transport, const std::string &name) : m_transport(transport)
    {
        if (name.empty())
            return;
        m_length = std::min(name.size(), sizeof m_payload - 1) + 1;
        m_payload[0] = static_cast<uint8_t>(m_length - 1);
        memcpy(m_payload + 1, name.data(), m_length - 1);
        m_result = arb_enter(transport, skf_commands::kOpenApplication, m_payload, m_length, -1);
    }
    ~ApplicationScope()
    {
        // Nothing was sent: the arbiter has nothing to remember.
        if (m_length > 0 && m_result == SAR_OK)
            arb_exit(m_transport, skf_commands::kOpenApplication, m_payload, m_length, SAR_FAIL);
    }
    ApplicationScope(const ApplicationScope &) = delete;
    ApplicationScope &operator=(const ApplicationScope &) = delete;

    uint32_t Result() const { return m_result; }

private:
    msc_handle *const m_transport;
    uint8_t m_payload[kLongestName + 1];
    size_t m_length = 0;
    uint32_t m_result = SAR_OK;
};

} // namespace

uint32_t NumberIn(const uint8_t *answer, size_t length)
{
    return length >= 4 ? read_le32(answer) : 0;
}

Command::Command(uint16_t code, size_t payloadLength) : m_code(code)
{
    if (payloadLength <= sizeof m_small)
        return;
    if (payloadLength > kLongestPayload)
        m_result = SAR_INVALIDPARAMERR;
    else if (!m_large.Ensure(payloadLength))
        m_result = SAR_MEMORYERR;
    m_data = m_large.Data();
    m_capacity = m_large.Size();
}

Command &Command::Bytes(const void *data, size_t length)
{
    if (m_result == SAR_OK && length > m_capacity - m_length)
        m_result = SAR_INVALIDPARAMERR;
    if (m_result != SAR_OK)
        return *this;
    if (length > 0)
        memcpy(m_data + m_length, data, length);
    m_length += length;
    return *this;
}

Command &Command::Byte(uint32_t value)
{
    const auto byte = static_cast<uint8_t>(value);
    return Bytes(&byte, 1);
}

Command &Command::Number(uint32_t value)
{
    uint8_t bytes[4];
    write_le32(bytes, value);
    return Bytes(bytes, sizeof bytes);
}

Command &Command::Name(std::string_view name)
{
    return Byte(static_cast<uint32_t>(name.size())).Bytes(name.data(), name.size());
}

Command &Command::LongText(std::string_view text)
{
    return Number(static_cast<uint32_t>(text.size())).Bytes(text.data(), text.size());
}

Target Target::Device(HANDLE handle)
{
    Target target;
    if (handle_validate(handle, HANDLE_DEVICE))
        target.m_transport = handle_get_transport(handle);
    return target;
}

template <typename Object>
Target Target::Within(HANDLE handle, int type)
{
    Target target;
    const std::shared_ptr<Object> object = ObjectOf<Object>(handle, type);
    if (!object)
        return target;
    target.m_application = object->application;
    target.m_number = handle_get_fw_handle(handle);
    target.m_transport = handle_get_transport(handle);
    return target;
}

Target Target::Application(HANDLE handle)
{
    return Within<ApplicationObject>(handle, HANDLE_APPLICATION);
}

Target Target::Container(HANDLE handle)
{
    return Within<ContainerObject>(handle, HANDLE_CONTAINER);
}

Target Target::Any(HANDLE handle)
{
    switch (handle_get_type(handle)) {
    case HANDLE_APPLICATION:
        return Application(handle);
    case HANDLE_CONTAINER:
        return Container(handle);
    default:
        Target target;
        target.m_number = handle_get_fw_handle(handle);
        target.m_transport = handle_get_transport(handle);
        return target;
    }
}

uint32_t Target::Send(const Command &command) const
{
    size_t none = 0;
    return Send(command, nullptr, none);
}

uint32_t Target::Send(const Command &command, void *answer, size_t &length) const
{
    if (command.Result() != SAR_OK) {
        length = 0;
        return command.Result();
    }
    const ApplicationScope scope(m_transport, m_application);
    if (scope.Result() != SAR_OK) {
        length = 0;
        if (scope.Result() == SAR_DEVICE_REMOVED)
            DropConnection(m_transport);
        return scope.Result();
    }
    const size_t room = length;
    const uint32_t result =
        skf_transact(m_transport, command.Code(), command.Payload(), command.Length(),
                     static_cast<uint8_t *>(answer), &length, TimeoutOf(command.Code()));
    length = std::min(length, room); // the key may have sent more than was copied
    return result;
}

uint32_t Target::SendForAll(const Command &command, void *answer, size_t length) const
{
    size_t received = length;
    const uint32_t result = Send(command, answer, received);
    return result == SAR_OK && received < length ? uint32_t{SAR_FAIL} : result;
}
