#include "face/framework/base64/base64_utl.h"
#include "testkit/temporary_folder.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <memory>
#include <sstream>

namespace
{

struct Decoded
{
    bool ok;
    std::string data;
    std::string behind; // two bytes
};

Decoded Decode(const std::string &text, bool image = false)
{
    unsigned char *output = nullptr;
    uint32_t size = 0;
    if (!CBase64Utl::Base64Decode(text, output, size, image)) {
        EXPECT_EQ(nullptr, output);
        EXPECT_EQ(0u, size);
        return {false, "", ""};
    }
    const std::unique_ptr<unsigned char[]> owner(output);
    const char *data = reinterpret_cast<const char *>(output);
    return {true, {data, size}, {data + size, image ? 2u : 1u}};
}

std::string Encode(const std::string &data)
{
    std::string text = "old";
    EXPECT_TRUE(CBase64Utl::Base64Encode(reinterpret_cast<const unsigned char *>(data.data()),
                                         data.size(), text));
    return text;
}

std::string SomeBytes(size_t size)
{
    std::string data(size, '\0');
    unsigned state = 1;
    for (char &c : data)
        c = char((state = state * 1664525 + 1013904223) >> 24);
    return data;
}

} // namespace

TEST(Base64, AgreesWithAnotherCodecForEveryLength)
{
    TemporaryFolder folder;
    const std::string data = SomeBytes(1000);
    std::ofstream(folder / "data", std::ios::binary) << data;
    const std::string command =
        "cd " + folder.Path() +
        " && /usr/bin/python3 -c 'import base64; data = open(\"data\", \"rb\").read(); "
        "[print(base64.b64encode(data[:i]).decode()) for i in range(1001)]' > texts";
    ASSERT_EQ(0, system(command.c_str()));
    std::istringstream texts(ReadWhole(folder / "texts"));
    std::string text;
    for (size_t size = 0; size <= 1000; ++size) {
        std::getline(texts, text);
        ASSERT_EQ(text, Encode(data.substr(0, size)));
        if (size > 0) {
            ASSERT_EQ(data.substr(0, size), Decode(text).data);
        }
    }
}

TEST(Base64, TakesWhatClientsSendAndNothingElse)
{
    EXPECT_EQ(std::string("\0", 1), Decode("YWJj").behind);
    EXPECT_EQ("\xFF\xD9", Decode("YWJj", true).behind);
    const std::string data = SomeBytes(114);
    std::string lines = Encode(data), shortLines = lines;
    lines.insert(76, "\r\n");
    shortLines.insert(128, "\r\n").insert(64, "\r\n");

    const struct
    {
        std::string text;
        bool ok;
        std::string data;
    } kCases[] = {
        {"data:image/jpeg;base64,YWJj", true, "abc"},
        {"data:a,data:b,YQ==", true, "a"},
        {"====", true, ""},
        {"Y===", true, ""},
        {lines, true, data},
        {"data:," + lines, true, data},
        {shortLines, false, ""},
        {"data:YWJj", false, ""},
        {"", false, ""},
        {"data:,", false, ""},
        {"YWJjY", false, ""},
        {"YW j", false, ""},
        {"YW=j", false, ""},
        {"YWJ\xE9", false, ""},
    };
    for (const auto &c : kCases) {
        const Decoded decoded = Decode(c.text);
        EXPECT_EQ(c.ok, decoded.ok) << c.text;
        EXPECT_EQ(c.data, decoded.data) << c.text;
    }
}

TEST(Base64, SurvivesAMessageFullOfPrefixes)
{
    std::string text;
    while (text.size() < 32000000)
        text += "data:,";
    EXPECT_FALSE(Decode(text).ok);
    EXPECT_EQ("abc", Decode(text + "YWJj").data);
}
