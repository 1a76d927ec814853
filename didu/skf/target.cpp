#include "didu/skf/target.h"

#include "didu/shared/byte_order.h"
#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/named_objects.h"
#include "didu/skf/skf_transact.h"
#include "didu/transport/key_turn.h"

#include <algorithm>
#include <cstring>
#include <optional>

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

// From now on this thread has the key, and its commands reach what the opening command would open
// under that name, whatever was opened since.
uint32_t Enter(std::optional<KeyTurn> &turn, msc_handle *transport, uint16_t openingCode,
               const std::string &name)
{
    if (name.empty())
        return SAR_OK;
    Command opening(openingCode);
    opening.Name(name);
    turn.emplace(transport, openingCode, opening.Payload(), opening.Length());
    return turn->Refusal();
}

} // namespace

uint32_t NumberIn(const uint8_t *answer, size_t length)
{
    return length >= 4 ? read_le32(answer) : 0;
}

Command::Command(uint16_t code, size_t payloadLength) : m_code(code)
{
    if (payloadLength <= sizeof m_small)
        return;
    Require(payloadLength <= kLongestPayload);
    Require(m_large.Ensure(payloadLength), SAR_MEMORYERR);
    m_data = m_large.Data();
    m_capacity = m_large.Size();
}

Command &Command::Bytes(const void *data, size_t length)
{
    Require(length <= m_capacity - m_length);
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

Target::Target(HANDLE handle)
    : m_transport(handle_get_transport(handle)), m_number(handle_get_fw_handle(handle))
{
    Require(m_transport != nullptr, SAR_INVALIDHANDLEERR); // closed just now
}

Target Target::Device(HANDLE handle)
{
    Require(handle_validate(handle, HANDLE_DEVICE), SAR_INVALIDHANDLEERR);
    return Target(handle);
}

Target Target::Application(HANDLE handle)
{
    const auto object = ObjectOf<ApplicationObject>(handle, HANDLE_APPLICATION);
    Require(object != nullptr, SAR_INVALIDHANDLEERR);
    Target target(handle);
    target.m_application = object->application;
    return target;
}

Target Target::Container(HANDLE handle)
{
    const auto object = ObjectOf<ContainerObject>(handle, HANDLE_CONTAINER);
    Require(object != nullptr, SAR_INVALIDHANDLEERR);
    Target target(handle);
    target.m_application = object->application;
    target.m_container = object->container;
    target.m_number = object->number;
    return target;
}

Target Target::Any(HANDLE handle)
{
    switch (handle_get_type(handle)) {
    case HANDLE_APPLICATION:
        return Application(handle);
    case HANDLE_CONTAINER:
        return Container(handle);
    default:
        return Target(handle);
    }
}

void Target::Send(const Command &command) const
{
    size_t none = 0;
    Send(command, nullptr, none);
}

void Target::Send(const Command &command, void *answer, size_t &length) const
{
    Check(TrySend(command, answer, length));
}

void Target::SendForAll(const Command &command, void *answer, size_t length) const
{
    size_t received = length;
    Send(command, answer, received);
    Require(received >= length, SAR_FAIL);
}

uint32_t Target::TrySend(const Command &command, void *answer, size_t &length) const
{
    std::optional<KeyTurn> application, container;
    uint32_t result =
        Enter(application, m_transport, skf_commands::kOpenApplication, m_application);
    if (result == SAR_OK)
        result = Enter(container, m_transport, skf_commands::kOpenContainer, m_container);
    if (result != SAR_OK) {
        length = 0;
        if (result == SAR_DEVICE_REMOVED)
            DropConnection(m_transport);
        return result;
    }
    const size_t room = length;
    result = skf_transact(m_transport, command.Code(), command.Payload(), command.Length(),
                          static_cast<uint8_t *>(answer), &length, TimeoutOf(command.Code()));
    length = std::min(length, room); // the key may have sent more than was copied
    return result;
}

uint32_t Target::Close(uint16_t code) const
{
    uint32_t number = m_number;
    if (m_container.empty() && !m_application.empty()) {
        // The key may have restarted since: it tells the application's number.
        uint8_t answer[8];
        size_t length = sizeof answer;
        TrySend(Command(skf_commands::kOpenApplication).Name(m_application), answer, length);
        number = NumberIn(answer, length);
    }
    size_t none = 0;
    return TrySend(Command(code).Number(number), nullptr, none);
}
