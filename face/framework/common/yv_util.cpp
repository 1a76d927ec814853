#include "face/framework/common/yv_util.h"

#include <algorithm>
#include <boost/uuid/name_generator_sha1.hpp>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/string_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <cctype>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>
#include <unistd.h>

namespace
{

constexpr size_t kNumberSize = 128;

template <typename... Arguments>
std::string Format(const char *format, Arguments... arguments)
{
    char text[kNumberSize];
    snprintf(text, sizeof text, format, arguments...);
    return text;
}

} // namespace

// ---- Texts

int CYvUtil::strcpy_s(char *dest, size_t n, const char *src)
{
    if (n == 0 || !src || !dest)
        return -1;
    const size_t length = strnlen(src, n - 1);
    memcpy(dest, src, length);
    memset(dest + length, 0, n - length);
    return 0;
}

int CYvUtil::strcat_s(char *dest, size_t n, const char *src)
{
    if (!dest || !src)
        return -1;
    const size_t used = strnlen(dest, n);
    if (used == n)
        return -1;
    const size_t length = strnlen(src, n - used - 1);
    memcpy(dest + used, src, length);
    dest[used + length] = '\0';
    return 0;
}

const char *CYvUtil::strcasestr(const char *haystack, const char *needle)
{
    const char *end = haystack + strlen(haystack), *needleEnd = needle + strlen(needle);
    if (needle == needleEnd)
        return nullptr;
    const char *found =
        std::search(haystack, end, needle, needleEnd,
                    [](unsigned char a, unsigned char b) { return toupper(a) == toupper(b); });
    return found == end ? nullptr : found;
}

void CYvUtil::XmlEscapeEncode(std::string &str)
{
    std::string escaped;
    escaped.reserve(str.size());
    for (const char c : str) {
        switch (c) {
        case '&':
            escaped += "&amp;";
            break;
        case '<':
            escaped += "&lt;";
            break;
        case '>':
            escaped += "&gt;";
            break;
        case '\'':
            escaped += "&apos;";
            break;
        case '"':
            escaped += "&quot;";
            break;
        default:
            escaped += c;
        }
    }
    str = std::move(escaped);
}

void CYvUtil::EncodeXmlFiled(std::string &strData, const char *szHead, const std::string &strValue,
                             const char *szEnd)
{
    std::string value = strValue;
    XmlEscapeEncode(value);
    strData += szHead + value + szEnd;
}

void CYvUtil::EncodeXmlFiled(std::string &strData, const char *szHead, int iValue,
                             const char *szEnd)
{
    strData += szHead + std::to_string(iValue) + szEnd;
}

// ---- Numbers

std::string CYvUtil::FloatToString(float fValue)
{
    return Format("%.6f", double(fValue));
}

std::string CYvUtil::UsedTimeToString(double value)
{
    return Format("%.3f", value);
}

std::string CYvUtil::longlongtoString(long long lvalue)
{
    return std::to_string(lvalue);
}

std::string CYvUtil::Bin2Hex(const unsigned char *pData, int iSize)
{
    static const char kDigits[] = "0123456789ABCDEF";
    std::string text;
    for (int i = 0; i < iSize; ++i) {
        text += kDigits[pData[i] >> 4];
        text += kDigits[pData[i] & 15];
    }
    return text;
}

int CYvUtil::FourByteToInt(const unsigned char *bytes, int index)
{
    return int(unsigned(TwoByteToInt(bytes, index)) << 16 |
               unsigned(TwoByteToInt(bytes, index + 2)));
}

void CYvUtil::IntToFourByte(int value, unsigned char *bytes, int index)
{
    IntToTwoByte(value >> 16, bytes, index);
    IntToTwoByte(value, bytes, index + 2);
}

int CYvUtil::TwoByteToInt(const unsigned char *bytes, int index)
{
    return bytes[index] << 8 | bytes[index + 1];
}

void CYvUtil::IntToTwoByte(int value, unsigned char *bytes, int index)
{
    bytes[index] = static_cast<unsigned char>(value >> 8);
    bytes[index + 1] = static_cast<unsigned char>(value);
}

// ---- Times

void CYvUtil::SleepMs(int ms)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

void CYvUtil::localtime_s(struct tm *_Tm, const time_t *_Time)
{
    localtime_r(_Time, _Tm);
}

std::string CYvUtil::formatLocalTime(time_t lTime)
{
    struct tm local
    {
    };
    localtime_s(&local, &lTime);
    return Format("%04d-%02d-%02d %02d:%02d:%02d", local.tm_year + 1900, local.tm_mon + 1,
                  local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
}

bool CYvUtil::isSameDay(time_t oldTime, time_t newTime)
{
    struct tm a
    {
    }, b{};
    localtime_s(&a, &oldTime);
    localtime_s(&b, &newTime);
    return a.tm_year == b.tm_year && a.tm_yday == b.tm_yday;
}

int64_t CYvTimer::getTickCount()
{
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return int64_t(now.tv_sec) * 1000000000 + now.tv_nsec;
}

// ---- Names

std::string CYvUtil::GetUUID()
{
    return to_string(boost::uuids::random_generator()());
}

std::string CYvUtil::GetUUID(const char *pszBase)
{
    const boost::uuids::uuid space =
        boost::uuids::string_generator()("{0123456789abcdef0123456789abcdef}");
    std::string text = to_string(boost::uuids::name_generator_sha1(space)(pszBase));
    text.erase(std::remove(text.begin(), text.end(), '-'), text.end());
    return text;
}

int CYvUtil::getCpuNum()
{
    return int(sysconf(_SC_NPROCESSORS_CONF));
}

size_t curl_write_func(void *ptr, size_t size, size_t nmemb, void *stream)
{
    if (stream)
        static_cast<std::string *>(stream)->append(static_cast<const char *>(ptr), size * nmemb);
    return size * nmemb;
}
