#include "didu/legacy/skf/card/token.h"

#include "didu/legacy/skf/trace/trace.h"

#include <cstring>

namespace
{

constexpr char kNameBegin[] = "DUDAZI ";
constexpr uint8_t kVendor[] = {0x20, 'Z', 'E', 'N', 'T', 'R', 'O', 0};
constexpr size_t kLongestList = 3328;

// By the beginning of the chip's name. The transport carries 2048 bytes at most.
struct Chip
{
    const char *name;
    ChipLimits limits;
};
constexpr Chip kChips[] = {
    {"HS08K", {ChipLimits::Plain, 1024, 960, 960}},
    {"BHZ-S03", {ChipLimits::VectorAlways, 2048, 2000, 960}},
    {"Core3310", {ChipLimits::Plain, 2048, 2000, 2000}},
    {"CIU98320", {ChipLimits::Plain, 2040, 2000, 2000}},
    {"", {}},
};
constexpr size_t kShortFrameData = 240;

void Require(unsigned long result)
{
    if (result != kCardDone)
        throw CardError{static_cast<uint32_t>(result)};
}

// The letter before the number tells how long the frames of a key are.
bool HasShortFrames(const std::string &name)
{
    return name.size() > 3 && name[name.size() - 3] == 'B';
}

// IN_DevFilter
bool IsOurs(const std::string &name)
{
    int device = -1;
    std::string text = name;
    if (name.compare(0, strlen(kNameBegin), kNameBegin) != 0 ||
        DIduSCConnectDev(text.data(), &device) != kCardDone)
        return false;
    uint8_t command[] = {0x80, 0xE2, 8, 0, 8}, answer[512];
    unsigned long length = sizeof answer, status = 0;
    const unsigned long result =
        DIduSCTransmit(device, command, sizeof command, kScNormal, answer, &length, &status);
    DIduSCDisconnectDev(device);
    return result == kCardDone && status == 0x9000 && length >= sizeof kVendor &&
           memcmp(answer, kVendor, sizeof kVendor) == 0;
}

uint32_t CodeOf(unsigned status, unsigned known)
{
    static constexpr struct
    {
        Token::Status meaning;
        unsigned status;
        CardCode code;
    } kMeanings[] = {
        {Token::NotLoggedIn, 0x6982, kCardNotLoggedIn},
        {Token::NoFile, 0x6A82, kCardNoFile},
        {Token::NoRoom, 0x6A84, kCardNoRoom},
        {Token::FileExists, 0x6A89, kCardFileExists},
        {Token::WrongData, 0x6A81, kCardWrongData},
    };
    for (const auto &entry : kMeanings)
        if (entry.status == status && (known & entry.meaning))
            return entry.code;
    return kCardOtherStatus + status;
}

} // namespace

std::vector<std::string> ZNCryptListDevs()
{
    std::vector<std::string> names;
    char list[kLongestList] = "";
    unsigned long length = sizeof list, number = 0;
    Require(DIduSCListDevs(list, &length, &number));
    if (length > sizeof list)
        throw CardError{kCardBufferTooSmall};
    for (const char *name = list; *name; name += strlen(name) + 1)
        if (IsOurs(name))
            names.emplace_back(name);
    return names;
}

Token::Token(const std::string &name)
{
    if (name.compare(0, strlen(kNameBegin), kNameBegin) != 0)
        throw CardError{kCardInvalidArgument};
    std::string text = name;
    Require(DIduSCConnectDev(text.data(), &m_device));
    try {
        m_limits = ReadLimits(name);
    } catch (...) {
        DIduSCDisconnectDev(m_device);
        throw;
    }
}

Token::~Token()
{
    DIduSCDisconnectDev(m_device);
}

ChipLimits Token::ReadLimits(const std::string &name) const
{
    const SecretBytes version = Ask(Apdu(0x80E20100).Wanting(2), 0);
    const SecretBytes answer = Ask(Apdu(0x80E20000).Wanting(8), 0);
    const std::string chipName(answer.begin(), answer.end());
    const Chip *chip = kChips;
    while (chipName.compare(0, strlen(chip->name), chip->name) != 0)
        ++chip;
    ChipLimits limits = chip->limits;
    limits.cardVersion = version.size() == 2 ? version[1] : 0;
    if (HasShortFrames(name))
        limits.data = limits.fileWrite = kShortFrameData;
    return limits;
}

Token::Answer Token::Transmit(const SecretBytes &command, ScTimeOutMode timeOut) const
{
    SecretBytes sent = command;
    Answer answer{SecretBytes(kScLongestAnswer), 0};
    unsigned long length = answer.data.size(), status = 0;
    const unsigned long result = DIduSCTransmit(m_device, sent.data(), sent.size(), timeOut,
                                                answer.data.data(), &length, &status);
    TraceExchange(command, result, status, {answer.data.data(), result == kCardDone ? length : 0});
    Require(result);
    answer.data.resize(length);
    answer.status = static_cast<unsigned>(status);
    return answer;
}

SecretBytes Token::Ask(const SecretBytes &command, unsigned known, ScTimeOutMode timeOut) const
{
    if (command.size() > m_limits.command)
        throw CardError{kCardInvalidArgument};
    Answer answer = Transmit(command, timeOut);
    if (answer.status != 0x9000)
        throw CardError{CodeOf(answer.status, known)};
    return std::move(answer.data);
}

Token::Transaction::Transaction(const Token &token) : m_device(token.m_device)
{
    Require(DIduSCBeginTransaction(m_device));
}

void Token::GetMountPaths(char *disc, char *normalArea, char *secureArea) const
{
    Require(DIduGetMountPath(m_device, disc, normalArea, secureArea));
}
