#include "didu/legacy/skf/core/raw_area.h"

#include "didu/legacy/skf/core/certificate_check.h"
#include "didu/legacy/skf/tests/older_skf_test.h"

namespace
{

class RawAreaTest : public OlderSkfTest
{
protected:
    std::string Read(ULONG from, ULONG length)
    {
        std::string content(length, '?');
        EXPECT_EQ(SKF_ReadData(device, from, length, Data(content), &length), SAR_OK);
        content.resize(length);
        return content;
    }
    ULONG Write(ULONG at, const std::string &content)
    {
        return SKF_WriteData(device, at, Data(content), static_cast<ULONG>(content.size()));
    }
};

TEST_F(RawAreaTest, WritingKeepsWhatLiesAround)
{
    ULONG capacity = 0, page = 0;
    ASSERT_EQ(SKF_GetCapacity(device, &capacity, &page), SAR_OK);
    ASSERT_EQ(page, 4096u);
    std::string expected = Content(capacity);
    ASSERT_EQ(Write(0, expected), SAR_OK);
    const std::pair<size_t, size_t> pieces[] = {{0, 1},       {4095, 2}, {5000, 100}, {4096, 4096},
                                                {8000, 9000}, {0, 4097}, {65535, 1},  {300, 0}};
    unsigned seed = 7;
    for (const auto &[at, length] : pieces) {
        const std::string content = Content(length, ++seed);
        expected.replace(at, length, content);
        EXPECT_EQ(Write(static_cast<ULONG>(at), content), SAR_OK);
        EXPECT_TRUE(Read(0, capacity) == expected) << at << " " << length;
    }
    EXPECT_EQ(Read(4090, 2005), expected.substr(4090, 2005));
    EXPECT_EQ(Write(capacity, "beyond"), SAR_FAIL);
    EXPECT_EQ(Write(0xFFFFFFFF, "beyond"), SAR_INVALIDPARAMERR);
}

TEST_F(OlderSkfTest, ContainersAreSearchedForCertificates)
{
    const HAPPLICATION application = MakeOpenApplication(device);
    EXPECT_FALSE(IN_CheckCert(application));
    const HCONTAINER container = MakeContainer(application, "one");
    EXPECT_TRUE(IN_CheckCert(application));
    EXPECT_EQ(ImportCertificate(container, Content(100)), SAR_OK);
    EXPECT_TRUE(IN_CheckCert(application));
    EXPECT_FALSE(IN_CheckCert(nullptr));
}

} // namespace
