#pragma once

#include <cstdint>

// Status words of newer keys: 65xx carries the low byte of an SKF result code.
namespace skf_status
{

constexpr uint16_t kFailed = 0x6501;
constexpr uint16_t kBadHandle = 0x6505;
constexpr uint16_t kBadParameter = 0x6506;
constexpr uint16_t kBadNameLength = 0x6509;
constexpr uint16_t kBadDataLength = 0x6510;
constexpr uint16_t kBadData = 0x6511;
constexpr uint16_t kBadSignature = 0x651A;
constexpr uint16_t kNoKey = 0x651B;
constexpr uint16_t kNoCertificate = 0x651C;
constexpr uint16_t kPinLocked = 0x6525;
constexpr uint16_t kBadPinLength = 0x6527;
constexpr uint16_t kBadPinType = 0x652A;
constexpr uint16_t kApplicationExists = 0x652C;
constexpr uint16_t kNotLoggedIn = 0x652D;
constexpr uint16_t kNoApplication = 0x652E;
constexpr uint16_t kFileExists = 0x652F;
constexpr uint16_t kFull = 0x6530;
constexpr uint16_t kNoFile = 0x6531;
constexpr uint16_t kTooManyContainers = 0x6532;
constexpr uint16_t kWrongPin = 0x63C0; // and the tries that are left, 15 at most

} // namespace skf_status
