#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <sys/time.h>
#include <vector>

// A calendar time with milliseconds. Field order and sizes are those of the record that other
// systems exchange under this name.
struct tagSystemTime
{
    uint16_t year = 0;  // full: 2024
    uint16_t month = 0; // 1 to 12
    uint16_t dayOfWeek = 0;
    uint16_t day = 0;
    uint16_t hour = 0;
    uint16_t minute = 0;
    uint16_t second = 0;
    uint16_t milliseconds = 0;
};

// Text helpers: character sets, editing, numbers, tests, splitting and times. No state; any thread
// may call them. Narrow and wide forms behave alike.
//
// A `tm` handed in or out holds the full year and the month 1 to 12, unlike the C library's.
// Time patterns know yyyy, yy, MM, dd, hh, mm, ss and zzz; all else is copied.
class CStringPro
{
public:
    // Character sets.
    static constexpr unsigned int kGbk = 0;
    static constexpr unsigned int kUtf8 = 65001;
    static constexpr unsigned int kWide = 99999;

    // Results of the conversions.
    static constexpr int kConverted = 0;
    static constexpr int kConversionFailed = -25998; // invalid input, or the output does not fit
    static constexpr int kUnknownCharacterSet = -25999;
    static constexpr int kConversionException = -12;

    // Buffer forms: lengths and capacities in bytes, or in characters on the wide side. The output
    // is expected to be zero-filled, and holds what was converted so far after a failure.
    static int ConvertACP(const char *input, size_t length, char *output, const size_t &capacity,
                          unsigned int from, unsigned int to);
    static int ConvertWChar2Char(const wchar_t *input, size_t length, char *output,
                                 const size_t &capacity, unsigned int to);
    static int ConvertChar2WChar(const char *input, size_t length, wchar_t *output,
                                 const size_t &capacity, unsigned int from);
    // Text forms. ConvertACP leaves the output alone on failure, the others empty it.
    static int ConvertACP(const std::string &input, unsigned int from, std::string &output,
                          unsigned int to);
    static int Convertwstring2string(const std::wstring &input, std::string &output,
                                     unsigned int to);
    static int Convertstring2wstring(const std::string &input, std::wstring &output,
                                     unsigned int from);

    // mode: 0 leading ones, 1 trailing ones, 2 the first `count`, 3 the last `count`, 4 all.
    static std::string ReplaceFromString(const std::string &source, const std::string &pattern,
                                         const std::string &replacement, int mode, int count = 0);
    static std::wstring ReplaceFromString(const std::wstring &source, const std::wstring &pattern,
                                          const std::wstring &replacement, int mode, int count = 0);
    static std::string RemoveFromString(const std::string &source, const std::string &pattern,
                                        int mode, int count = 0);
    static std::wstring RemoveFromString(const std::wstring &source, const std::wstring &pattern,
                                         int mode, int count = 0);
    // Removes runs of blanks, then tabs, then CRs, then LFs, each at both ends.
    static std::string TrimString(const std::string &source);
    static std::wstring TrimString(const std::wstring &source);
    static std::string ToUpper(const std::string &source);
    static std::wstring ToUpper(const std::wstring &source);
    static std::string ToLower(const std::string &source);
    static std::wstring ToLower(const std::wstring &source);

    static std::string NumberA(int number);
    static std::string NumberA(double number);
    static std::wstring NumberW(int number);
    static std::wstring NumberW(double number);

    static bool IsNumber(const std::string &text); // only digits; true for an empty text
    static bool IsNumber(const std::wstring &text);
    static bool Contains(const std::string &text, const std::string &part, bool ignoreCase);
    static bool Contains(const char *text, const char *part, bool ignoreCase);
    static bool Contains(const std::wstring &text, const std::wstring &part, bool ignoreCase);
    static bool Contains(const wchar_t *text, const wchar_t *part, bool ignoreCase);
    static bool IsBeginWith(const std::string &text, const std::string &prefix, bool ignoreCase);
    static bool IsBeginWith(const char *text, const char *prefix, bool ignoreCase);
    static bool IsBeginWith(const std::wstring &text, const std::wstring &prefix, bool ignoreCase);
    static bool IsBeginWith(const wchar_t *text, const wchar_t *prefix, bool ignoreCase);
    static bool IsEndWith(const std::string &text, const std::string &suffix, bool ignoreCase);
    static bool IsEndWith(const char *text, const char *suffix, bool ignoreCase);
    static bool IsEndWith(const std::wstring &text, const std::wstring &suffix, bool ignoreCase);
    static bool IsEndWith(const wchar_t *text, const wchar_t *suffix, bool ignoreCase);
    static bool CompareNoCase(const std::string &a, const std::string &b); // true when equal
    static bool CompareNoCase(const std::wstring &a, const std::wstring &b);

    // Gives the number of pieces. An empty text gives 0 and leaves the list as it was; otherwise
    // the list is emptied first.
    static int SplitString(const std::string &text, const std::string &separator,
                           std::vector<std::string> &pieces, bool keepEmpty);
    static int SplitString(const char *text, const char *separator,
                           std::vector<std::string> &pieces, bool keepEmpty);
    static int SplitString(const std::wstring &text, const std::wstring &separator,
                           std::vector<std::wstring> &pieces, bool keepEmpty);
    static int SplitString(const wchar_t *text, const wchar_t *separator,
                           std::vector<std::wstring> &pieces, bool keepEmpty);

    static std::string ConvertTMToString(const tm &time, const std::string &pattern);
    static std::string ConvertTimetToString(time_t time, const std::string &pattern); // local time
    static std::string ConvertTimevalToString(const timeval &time, const std::string &pattern);
    static std::string ConvertSYSTEMTIMEToString(const tagSystemTime &time,
                                                 const std::string &pattern);
    static std::string GetCurrentTimeString(const std::string &pattern);
    // Text and pattern must have the same length, and the pattern a year, a month and a day.
    static bool ConvertStringToTM(const std::string &text, const std::string &pattern, tm &time);
    static bool ConvertStringToTimet(const std::string &text, const std::string &pattern,
                                     time_t &time);
    static bool ConvertStringToTimeval(const std::string &text, const std::string &pattern,
                                       timeval &time);
    static bool ConvertStringToSYSTEMTIME(const std::string &text, const std::string &pattern,
                                          tagSystemTime &time);
};
