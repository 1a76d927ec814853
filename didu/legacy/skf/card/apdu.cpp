#include "didu/legacy/skf/card/apdu.h"

#include "didu/legacy/skf/card/card_codes.h"

SecretBytes Apdu::WithLength(std::initializer_list<size_t> length) const
{
    SecretBytes command;
    command.reserve(m_bytes.size() + length.size());
    Append(command, ByteView(m_bytes).First(kHead));
    for (const size_t byte : length)
        command.push_back(static_cast<uint8_t>(byte));
    Append(command, ByteView(m_bytes).From(kHead));
    return command;
}

SecretBytes Apdu::WithShortLength() const
{
    if (DataLength() > 0xFF)
        throw CardError{kCardInvalidArgument};
    return WithLength({DataLength()});
}

SecretBytes Apdu::WithLongLength() const
{
    return WithLength({0, 0, DataLength() >> 8, DataLength()});
}

SecretBytes Apdu::Wanting(uint8_t length) const
{
    return WithLength({length});
}

SecretBytes Apdu::WantingLong(size_t length) const
{
    return WithLength({0, 0, length >> 8, length});
}
