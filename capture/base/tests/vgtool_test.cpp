#include "capture/base/vgtool.h"
#include "testkit/temporary_folder.h"

#include <gtest/gtest.h>

namespace
{

class VGToolTest : public testing::Test
{
protected:
    QString Path(const std::string &name) const { return QString::fromStdString(m_folder / name); }
    QByteArray CheckCode(const QByteArray &content, const QString &salt, int length = 1024)
    {
        QByteArray code;
        EXPECT_TRUE(VGTool::WriteFile(Path("brand"), content));
        EXPECT_EQ(VGTool::GenerateCheckCode(Path("brand"), code, salt, length), 0);
        return code;
    }
    TemporaryFolder m_folder;
};

} // namespace

TEST_F(VGToolTest, EnciphersFiles)
{
    const QString plain = Path("plain"), secret = Path("secret");
    ASSERT_TRUE(VGTool::WriteFile(plain, "{\"a\":1}"));
    QByteArray data;
    ASSERT_EQ(VGTool::EncodeFileToData(plain, data, QByteArray()), 0);
    ASSERT_TRUE(VGTool::WriteFile(secret, data));
    ASSERT_EQ(VGTool::DecodeFileToData(secret, data, "YXbrovalTessimQand"), 0);
    EXPECT_EQ(data, "{\"a\":1}");

    EXPECT_EQ(VGTool::DecodeFileToData(Path("missing"), data, QByteArray()), 3);
    EXPECT_EQ(VGTool::DecodeFileToData(secret, data, QByteArray(34, 'k')), 4);
    EXPECT_EQ(VGTool::EncodeDataToFile(Path("empty"), QByteArray(), QByteArray()), 7);
    EXPECT_EQ(VGTool::EncodeDataToFile(Path("no/folder"), "x", QByteArray()), 2);
    EXPECT_EQ(data, "{\"a\":1}");
    EXPECT_EQ(m_folder.Count(), 2u);
}

TEST_F(VGToolTest, CheckCodesDependOnEverything)
{
    const QByteArray code = CheckCode("content", "salt");
    ASSERT_EQ(code.size(), 1024);
    EXPECT_TRUE(code.startsWith('*') && code.endsWith('*'));
    EXPECT_EQ(CheckCode("content", "salt"), code);
    EXPECT_NE(CheckCode("contenu", "salt"), code);
    EXPECT_NE(CheckCode("content", "sale"), code);
    EXPECT_EQ(CheckCode("content", "salt", 1), "*");
    EXPECT_NE(CheckCode("content", "salt", 9), CheckCode("contenu", "salt", 9));
    QByteArray unchanged = "old";
    EXPECT_EQ(VGTool::GenerateCheckCode(Path("missing"), unchanged, "", 9), -1);
    EXPECT_EQ(unchanged, "old");
}

TEST_F(VGToolTest, FindsAndPatchesBytes)
{
    const QString path = Path("program");
    ASSERT_TRUE(VGTool::WriteFile(path, "**ab"));
    EXPECT_EQ(VGTool::SearchCheckCode(path, "*ab"), 1);
    EXPECT_EQ(VGTool::SearchCheckCode(path, "abc"), -3);
    EXPECT_EQ(VGTool::SearchCheckCode(path, "longer"), -2);
    EXPECT_EQ(VGTool::SearchCheckCode(path, ""), -1);
    EXPECT_EQ(VGTool::WriteFileAddress(path, "XYZ", 4), -2);
    EXPECT_EQ(VGTool::WriteFileAddress(path, "XYZ", 2), 0);
    EXPECT_EQ(ReadWhole(m_folder / "program"), "**XYZ");
    EXPECT_EQ(VGTool::WriteFileAddress(Path("missing"), "XYZ", 0), -1);
    EXPECT_EQ(m_folder.Count(), 1u);
    int position = 0;
    EXPECT_FALSE(VGTool::SearchBinary("abcabc", 4, position, "ab"));
    EXPECT_TRUE(VGTool::SearchBinary("abcabc", 1, position, "ab"));
    EXPECT_EQ(position, 3);
}

TEST_F(VGToolTest, ReadsClassIdentifiers)
{
    const std::string id = "0123ABCD-4567-89ab-CDEF-0123456789AB";
    unsigned char record[24], other[24];
    char text[37];
    ASSERT_EQ(VGTool::ClsidBinarySize(), 24);
    ASSERT_TRUE(VGTool::ClsidStringToBinary(id.c_str(), record));
    ASSERT_TRUE(VGTool::ClsidToString(record, text));
    EXPECT_STREQ(text, "0123ABCD-4567-89AB-CDEF-0123456789AB");
    ASSERT_TRUE(VGTool::ClsidStringToBinary("0123abcd456789abcdef0123456789ab", other));
    EXPECT_EQ(memcmp(record, other, sizeof record), 0);
    for (const char *wrong : {"G123ABCD-4567-89ab-CDEF-0123456789AB", "0123ABCD", "",
                              "0123ABCD+4567-89ab-CDEF-0123456789AB"})
        EXPECT_FALSE(VGTool::ClsidStringToBinary(wrong, record)) << wrong;
}
