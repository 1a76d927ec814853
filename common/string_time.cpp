// The time functions of CStringPro.
#include "common/string_pro.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace
{

std::string Digits(int number, int width)
{
    char text[16];
    snprintf(text, sizeof text, "%0*d", width, number);
    return text;
}

std::string FillPattern(std::string pattern, const tm &time, int milliseconds)
{
    const std::string year = Digits(time.tm_year, 4);
    // "yyyy" before "yy", which is a part of it.
    const std::pair<const char *, std::string> fields[] = {
        {"yyyy", year},
        {"yy", year.substr(year.size() - 2)},
        {"MM", Digits(time.tm_mon, 2)},
        {"dd", Digits(time.tm_mday, 2)},
        {"hh", Digits(time.tm_hour, 2)},
        {"mm", Digits(time.tm_min, 2)},
        {"ss", Digits(time.tm_sec, 2)},
        {"zzz", Digits(milliseconds, 3)},
    };
    for (const auto &[token, value] : fields)
        pattern = CStringPro::ReplaceFromString(pattern, token, value, 4);
    return pattern;
}

tm LocalTime(time_t time)
{
    tm local{};
    localtime_r(&time, &local);
    local.tm_year += 1900;
    local.tm_mon += 1;
    return local;
}

// Reads the number that stands where the pattern has the token.
bool ReadField(const std::string &text, const std::string &pattern, const char *token, int &field)
{
    const size_t at = pattern.find(token);
    if (at == std::string::npos)
        return false;
    field = static_cast<int>(strtol(text.substr(at, strlen(token)).c_str(), nullptr, 10));
    return true;
}

} // namespace

std::string CStringPro::ConvertTMToString(const tm &time, const std::string &pattern)
{
    return FillPattern(pattern, time, 0);
}

std::string CStringPro::ConvertTimetToString(time_t time, const std::string &pattern)
{
    return FillPattern(pattern, LocalTime(time), 0);
}

std::string CStringPro::ConvertTimevalToString(const timeval &time, const std::string &pattern)
{
    return FillPattern(pattern, LocalTime(time.tv_sec), static_cast<int>(time.tv_usec / 1000));
}

std::string CStringPro::ConvertSYSTEMTIMEToString(const tagSystemTime &time,
                                                  const std::string &pattern)
{
    tm fields{};
    fields.tm_year = time.year;
    fields.tm_mon = time.month;
    fields.tm_mday = time.day;
    fields.tm_hour = time.hour;
    fields.tm_min = time.minute;
    fields.tm_sec = time.second;
    return FillPattern(pattern, fields, time.milliseconds);
}

std::string CStringPro::GetCurrentTimeString(const std::string &pattern)
{
    timeval now;
    gettimeofday(&now, nullptr);
    return ConvertTimevalToString(now, pattern);
}

bool CStringPro::ConvertStringToTM(const std::string &text, const std::string &pattern, tm &time)
{
    if (text.size() != pattern.size())
        return false;
    time = {};
    if (!ReadField(text, pattern, "yyyy", time.tm_year)) {
        if (!ReadField(text, pattern, "yy", time.tm_year))
            return false;
        time.tm_year += 1900;
    }
    if (!ReadField(text, pattern, "MM", time.tm_mon) ||
        !ReadField(text, pattern, "dd", time.tm_mday))
        return false;
    ReadField(text, pattern, "hh", time.tm_hour);
    ReadField(text, pattern, "mm", time.tm_min);
    ReadField(text, pattern, "ss", time.tm_sec);
    return true;
}

bool CStringPro::ConvertStringToTimet(const std::string &text, const std::string &pattern,
                                      time_t &time)
{
    tm fields;
    if (!ConvertStringToTM(text, pattern, fields))
        return false;
    fields.tm_year -= 1900;
    fields.tm_mon -= 1;
    fields.tm_isdst = -1; // the date decides about summer time
    time = mktime(&fields);
    return true;
}

bool CStringPro::ConvertStringToTimeval(const std::string &text, const std::string &pattern,
                                        timeval &time)
{
    if (!ConvertStringToTimet(text, pattern, time.tv_sec))
        return false;
    int milliseconds = 0;
    ReadField(text, pattern, "zzz", milliseconds);
    time.tv_usec = milliseconds * 1000;
    return true;
}

bool CStringPro::ConvertStringToSYSTEMTIME(const std::string &text, const std::string &pattern,
                                           tagSystemTime &time)
{
    if (text.size() != pattern.size())
        return false;
    time = {};
    tm fields;
    if (!ConvertStringToTM(text, pattern, fields))
        return false;
    int milliseconds = 0;
    ReadField(text, pattern, "zzz", milliseconds);
    const auto field = [](int value) { return static_cast<uint16_t>(value); };
    time.year = field(fields.tm_year);
    time.month = field(fields.tm_mon);
    time.day = field(fields.tm_mday);
    time.hour = field(fields.tm_hour);
    time.minute = field(fields.tm_min);
    time.second = field(fields.tm_sec);
    time.milliseconds = field(milliseconds);
    return true;
}
