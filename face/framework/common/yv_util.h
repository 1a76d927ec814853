#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>

// Small tools without state, for any thread. They report failure by their result: -1, an empty
// text, a null array, or an output left as it was. Texts are UTF-8 or GBK, as their names say.
class CYvUtil
{
public:
    // Zero-terminated texts; `n` is the size of the buffer. They cut what doesn't fit.
    static int strcpy_s(char *dest, size_t n, const char *src); // fills the rest with zeros
    static int strcat_s(char *dest, size_t n, const char *src);
    static const char *strcasestr(const char *haystack, const char *needle); // null for empty ones

    static int getCpuNum();
    static void SleepMs(int ms);

    static void localtime_s(struct tm *_Tm, const time_t *_Time);
    static std::string formatLocalTime(time_t lTime); // 2024-03-05 07:08:09
    static bool isSameDay(time_t oldTime, time_t newTime);

    // Only regular files: a pipe would hold up whoever reads it. The array has 16 bytes more than
    // the file and belongs to the caller.
    static void ReadFileData(const std::string &strPath, std::string &strFileData);
    static void ReadFileData(const std::string &strPath, unsigned char *&pFileData,
                             unsigned int &uFileSize);
    static void WriteFileData(const std::string &strPath, std::string &strFileData, bool bAppend);
    static void WriteFileData(const std::string &strPath, const char *szFileData, int iSize,
                              bool bAppend);

    // These drop what they can't convert.
    static void GbkToUtf8(const char *szGbk, std::string &strUtf8);
    static void GbkToUtf8(const std::string &strGbk, std::string &strUtf8);
    static std::string GbkToUtf8(const char *szGbk);
    static std::string GbkToUtf8(const std::string &strGbk);
    static std::string Utf8ToGbk(const std::string &strUtf8);
    static void Utf8ToGbk(const char *szUtf8, std::string &strGbk);
    static void Utf8ToGbk(const std::string &strUtf8, std::string &strGbk);
    static bool is_str_gbk(std::string &inStr); // whether it could be
    // Turns byte offsets in a GBK text into numbers of characters.
    static void cvtGBKByteToChar(std::string inString, int &startPos, int &endPos);

    // The region's name in GBK by the first four digits of its code, and in UTF-8 by the number of
    // an invoice.
    static void GetRegionByCode(const std::string &strCode, std::string &strRegion);
    static void GetRegionByInvoiceCode(const std::string &strInvoiceCode, std::string &strRegion);

    static std::string GetMacByIp(const std::string &strIp); // 01-23-45-67-89-AB

    static std::string FloatToString(float fValue);    // six decimals
    static std::string UsedTimeToString(double value); // three
    static std::string longlongtoString(long long lvalue);
    static std::string Bin2Hex(const unsigned char *pData, int iSize);
    // The most significant byte first.
    static int FourByteToInt(const unsigned char *bytes, int index);
    static void IntToFourByte(int value, unsigned char *bytes, int index);
    static int TwoByteToInt(const unsigned char *bytes, int index);
    static void IntToTwoByte(int value, unsigned char *bytes, int index);

    static void XmlEscapeEncode(std::string &str);
    // Appends head, escaped value and end.
    static void EncodeXmlFiled(std::string &strData, const char *szHead,
                               const std::string &strValue, const char *szEnd);
    static void EncodeXmlFiled(std::string &strData, const char *szHead, int iValue,
                               const char *szEnd);

    static std::string GetUUID();                    // random, with hyphens
    static std::string GetUUID(const char *pszBase); // always the same for a name, without hyphens
};

// A stopwatch.
class CYvTimer
{
public:
    CYvTimer() { restart(); }
    void restart() { m_iStartTime = getTickCount(); }
    double elapsed() const // seconds
    {
        return double(getTickCount() - m_iStartTime) / getTickFrequency();
    }

    static int64_t getTickCount();
    static double getTickFrequency() { return 1000000000.0; }

private:
    int64_t m_iStartTime;
};

// Appends to the string behind `stream`, as transfer libraries call it.
size_t curl_write_func(void *ptr, size_t size, size_t nmemb, void *stream);
