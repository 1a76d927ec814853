#include "common/file_descriptor.h"
#include "face/framework/common/yv_util.h"
#include "testkit/temporary_folder.h"

#include <arpa/inet.h>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <memory>
#include <sys/stat.h>

using std::string_literals::operator""s;

TEST(YvUtil, BoundsTexts)
{
    char text[8];
    const auto reset = [&] { memset(text, '#', sizeof text); };
    reset();
    EXPECT_EQ(0, CYvUtil::strcpy_s(text, 4, "abcdef"));
    EXPECT_EQ("abc\0####"s, std::string(text, 8));
    EXPECT_EQ(0, CYvUtil::strcpy_s(text, 7, "x"));
    EXPECT_EQ("x\0\0\0\0\0\0#"s, std::string(text, 8));
    EXPECT_EQ(-1, CYvUtil::strcpy_s(text, 0, "y"));
    EXPECT_EQ(-1, CYvUtil::strcpy_s(text, 7, nullptr));
    reset();
    EXPECT_EQ(-1, CYvUtil::strcat_s(text, 7, "y")); // no end within the buffer
    EXPECT_EQ("########", std::string(text, 8));
    CYvUtil::strcpy_s(text, 5, "ab");
    EXPECT_EQ(0, CYvUtil::strcat_s(text, 5, "cdef"));
    EXPECT_EQ("abcd\0###"s, std::string(text, 8));
    EXPECT_EQ(0, CYvUtil::strcat_s(text, 5, "e"));
    EXPECT_STREQ("abcd", text);

    const char *haystack = "xxabcxx";
    EXPECT_EQ(haystack + 2, CYvUtil::strcasestr(haystack, "ABC"));
    EXPECT_EQ(nullptr, CYvUtil::strcasestr(haystack, "cxxx"));
    EXPECT_EQ(nullptr, CYvUtil::strcasestr(haystack, ""));
    EXPECT_EQ(nullptr, CYvUtil::strcasestr("", "a"));

    std::string xml = "a<b&'c\"&lt;>";
    CYvUtil::XmlEscapeEncode(xml);
    EXPECT_EQ("a&lt;b&amp;&apos;c&quot;&amp;lt;&gt;", xml);
    CYvUtil::EncodeXmlFiled(xml = "x", "<a>", "<", "</a>");
    CYvUtil::EncodeXmlFiled(xml, "<b>", -5, "</b>");
    EXPECT_EQ("x<a>&lt;</a><b>-5</b>", xml);
}

TEST(YvUtil, WritesAndReadsNumbers)
{
    unsigned char bytes[5] = {};
    for (const int value : {0x12345678, -2, int(0x80000000)}) {
        CYvUtil::IntToFourByte(value, bytes, 1);
        const uint32_t expected = htonl(uint32_t(value));
        EXPECT_EQ(0, memcmp(&expected, bytes + 1, 4));
        EXPECT_EQ(value, CYvUtil::FourByteToInt(bytes, 1));
    }
    CYvUtil::IntToTwoByte(0xFFFE, bytes, 0);
    EXPECT_EQ(0xFFFE, CYvUtil::TwoByteToInt(bytes, 0));
    EXPECT_EQ("FFFE", CYvUtil::Bin2Hex(bytes, 2));
    EXPECT_EQ("", CYvUtil::Bin2Hex(bytes, -1));
    EXPECT_EQ("-9223372036854775808", CYvUtil::longlongtoString(INT64_MIN));
    std::string received;
    EXPECT_EQ(4u, curl_write_func(bytes, 2, 2, &received));
    EXPECT_EQ(4u, received.size());
    EXPECT_EQ("0.500000", CYvUtil::FloatToString(0.5F));
    EXPECT_EQ("1.235", CYvUtil::UsedTimeToString(1.23456));
    EXPECT_EQ(127u, CYvUtil::UsedTimeToString(1e300).size());
}

TEST(YvUtil, KnowsLocalDays)
{
    tm local{};
    local.tm_year = 124;
    local.tm_mon = 2;
    local.tm_mday = 5;
    local.tm_hour = 7;
    local.tm_min = 8;
    local.tm_sec = 9;
    local.tm_isdst = -1;
    const time_t time = mktime(&local);
    EXPECT_EQ("2024-03-05 07:08:09", CYvUtil::formatLocalTime(time));
    const time_t midnight = time + (24 * 60 - 7 * 60 - 8) * 60 - 9;
    EXPECT_TRUE(CYvUtil::isSameDay(time, midnight - 1));
    EXPECT_FALSE(CYvUtil::isSameDay(midnight - 1, midnight));
}

TEST(YvUtil, ConvertsChineseTexts)
{
    EXPECT_EQ("\xC4\xDA\xC3\xC9\xB9\xC5", CYvUtil::Utf8ToGbk("内蒙古"s));
    EXPECT_EQ("内蒙古", CYvUtil::GbkToUtf8("\xC4\xDA\xC3\xC9\xB9\xC5"));
    EXPECT_EQ("ab", CYvUtil::Utf8ToGbk("a\xFF\xF0\x9F\x98\x80"
                                       "b"s)); // no such text, no such sign

    for (const auto &[text, is] : {std::pair("\xB0\xA1", true),
                                   {"abc", true},
                                   {"", true},
                                   {"\xB0", false},
                                   {"\x80"
                                    "A",
                                    false},
                                   {"\xB0\xFF", false}}) {
        std::string copy = text;
        EXPECT_EQ(is, CYvUtil::is_str_gbk(copy)) << text;
    }
    int start = 1, end = 3;
    CYvUtil::cvtGBKByteToChar("a\xB0\xA1"
                              "b",
                              start, end);
    EXPECT_EQ(1, start);
    EXPECT_EQ(2, end);
    start = -1, end = 9;
    CYvUtil::cvtGBKByteToChar("a\xB0\xA1\xB0", start, end);
    EXPECT_EQ(3, start);
    EXPECT_EQ(3, end);

    std::string region = "old";
    CYvUtil::GetRegionByCode("9900", region);
    EXPECT_EQ("old", region);
    for (const auto &[code, name] : {std::pair("1500123456", "内蒙古"),
                                     {"x15001234567", "内蒙古"},
                                     {"15001234567", ""},
                                     {"9900123456", ""}}) {
        CYvUtil::GetRegionByInvoiceCode(code, region);
        EXPECT_EQ(name, region) << code;
    }
}

TEST(YvUtil, ReadsRegularFilesOnly)
{
    TemporaryFolder folder;
    const std::string path = folder / "file", pipe = folder / "pipe";
    std::string content = "a\0b"s, read = "old";
    CYvUtil::WriteFileData(path, content, false);
    CYvUtil::WriteFileData(path, "cd", 2, true);
    CYvUtil::ReadFileData(path, read);
    EXPECT_EQ("a\0bcd"s, read);
    unsigned char *data = nullptr;
    unsigned size = 0;
    CYvUtil::ReadFileData(path, data, size);
    const std::unique_ptr<unsigned char[]> owner(data);
    EXPECT_EQ("a\0bcd"s, std::string(reinterpret_cast<char *>(data), size));

    ASSERT_EQ(0, mkfifo(pipe.c_str(), 0600));
    std::ofstream(folder / "empty");
    for (const std::string &other :
         {pipe, folder / "empty", folder / "none", folder.Path(), "/dev/zero"s}) {
        CYvUtil::ReadFileData(other, read);
        EXPECT_EQ("", read) << other;
        CYvUtil::ReadFileData(other, data, size);
        EXPECT_EQ(nullptr, data) << other;
        EXPECT_EQ(5u, size);
    }
}

TEST(YvUtil, WritesIntoPipes)
{
    TemporaryFolder folder;
    const std::string pipe = folder / "pipe";
    ASSERT_EQ(0, mkfifo(pipe.c_str(), 0600));
    const FileDescriptor reader(open(pipe.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    CYvUtil::WriteFileData(pipe, "ab", 2, false);
    char read[8] = "";
    EXPECT_EQ(2, ::read(reader, read, sizeof read));
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));
}

TEST(YvUtil, NamesThingsUniquely)
{
    const std::string name = CYvUtil::GetUUID("duck");
    FILE *tool =
        popen("uuidgen --sha1 -n 01234567-89ab-cdef-0123-456789abcdef -N duck | tr -d '-'", "r");
    char expected[33] = "";
    ASSERT_EQ(1, fscanf(tool, "%32s", expected));
    pclose(tool);
    EXPECT_EQ(expected, name);
    const std::string id = CYvUtil::GetUUID();
    EXPECT_THAT(id, testing::MatchesRegex(
                        "[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    EXPECT_NE(id, CYvUtil::GetUUID());
    EXPECT_EQ("", CYvUtil::GetMacByIp("127.0.0.1"));
    EXPECT_EQ("", CYvUtil::GetMacByIp("no address"));
}
