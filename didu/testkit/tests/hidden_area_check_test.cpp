#include "didu/testkit/checker/hidden_area_check.h"
#include "didu/testkit/crypto/ciphers.h"
#include "testkit/temporary_folder.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>

namespace
{

// A small hidden area: pages and clusters of 4 KiB, 1024 clusters, a journal of 16 pages.
constexpr uint32_t kSector = 512, kPage = 4096;
constexpr uint32_t kTable = 8, kData = kTable + 16, kDataSectors = 8192;
constexpr uint32_t kJournal = kData + kDataSectors;

class Image
{
public:
    // \a (5000 bytes, clusters 1 and 2) and \b, a folder in cluster 3 with \b\c (cluster 4).
    Image() : m_bytes((kJournal + 128) * size_t(kSector))
    {
        const uint32_t fields[][3] = {
            {0, 4, 1},  {4, 4, kJournal},  {8, 1, 8},   {9, 2, kSector},
            {11, 1, 8}, {12, 1, 2},        {13, 1, 8},  {14, 4, kDataSectors},
            {18, 4, 8}, {30, 4, kJournal}, {34, 4, 128}};
        for (const auto &[at, length, value] : fields)
            Put(at, value, length);
        Digest("SM3", 0, 38, 38);
        const uint32_t last = 0xFFFFFFFF;
        for (const auto &[cluster, next] :
             {std::pair{0u, last}, {1u, 2u}, {2u, last}, {3u, last}, {4u, last}})
            Link(cluster, next);
        AddEntry(Cluster(0), u"a", 0, 1, 5000);
        AddEntry(Cluster(0) + 64, u"b", 0x40000, 3, 0);
        AddDot(Cluster(3), ".", 3);
        AddDot(Cluster(3) + 32, "..", 0);
        AddEntry(Cluster(3) + 64, u"c", 0, 4, 10);
    }

    static size_t Cluster(uint32_t cluster) { return (kData + cluster * 8) * size_t(kSector); }
    uint8_t &At(size_t at) { return m_bytes[at]; }
    void Put(size_t at, uint32_t value, size_t length = 4)
    {
        for (size_t i = 0; i < length; ++i)
            m_bytes[at + i] = static_cast<uint8_t>(value >> (8 * i));
    }
    void Link(uint32_t cluster, uint32_t next) { Put(kTable * kSector + 4 * cluster, next); }
    void Digest(const char *name, size_t from, size_t length, size_t to)
    {
        const Bytes digest = ciphers::Digest(name, {&m_bytes[from], &m_bytes[from] + length});
        std::copy(digest.begin(), digest.end(), &m_bytes[to]);
    }
    void AddEntry(size_t at, const std::u16string &name, uint32_t attributes, uint32_t first,
                  uint32_t length)
    {
        m_bytes[at] = 0x41;
        m_bytes[at + 11] = 0x0F;
        Put(at + 1, name[0], 2);
        m_bytes[at + 32] = 0x22;
        Put(at + 32 + 13, attributes);
        Put(at + 32 + 17, first);
        Put(at + 32 + 24, length);
    }
    void AddDot(size_t at, const std::string &name, uint32_t cluster)
    {
        std::copy(name.begin(), name.end(), &m_bytes[at]);
        Put(at + 13, 0x40000);
        Put(at + 17, cluster);
    }
    // Commits a page that puts a copy of the first table page, with one change, into its place.
    void Journal(uint32_t cluster, uint32_t next)
    {
        const size_t page = kJournal * size_t(kSector), copy = page + kPage, entry = page + 64;
        std::copy_n(&m_bytes[kTable * kSector], kPage, &m_bytes[copy]);
        Put(copy + 4 * cluster, next);
        Put(page + 32, 1);
        Put(entry + 8, kJournal + 8);
        Put(entry + 12, kTable);
        Put(entry + 16, kPage);
        Put(entry + 20, 0x5A5A5A5A);
        Digest("SHA1", copy, kPage, entry + 32);
        Digest("SHA1", page + 32, kPage - 32, page);
    }

    HiddenAreaReport Check() const
    {
        const TemporaryFolder folder;
        std::ofstream(folder / "flash", std::ios::binary)
            .write(reinterpret_cast<const char *>(m_bytes.data()),
                   static_cast<std::streamsize>(m_bytes.size()));
        return CheckHiddenArea(folder / "flash");
    }

private:
    Bytes m_bytes;
};

} // namespace

TEST(HiddenAreaCheck, FindsASoundAreaSound)
{
    const HiddenAreaReport report = Image().Check();
    EXPECT_EQ(report.damage, std::vector<std::string>());
    EXPECT_EQ(report.lost, std::vector<std::string>());
    EXPECT_EQ(report.files, 2);
    EXPECT_EQ(report.folders, 1);
}

TEST(HiddenAreaCheck, FindsDamage)
{
    const struct
    {
        const char *complaint;
        std::function<void(Image &)> change;
    } cases[] = {
        {"digest is wrong", [](Image &image) { image.At(14) ^= 1; }},
        {"both have cluster 2", [](Image &image) { image.Link(4, 2); }},
        {"both have cluster 1", [](Image &image) { image.Link(2, 1); }}, // a ring
        {"which is free", [](Image &image) { image.Link(2, 0); }},
        {"which there isn't", [](Image &image) { image.Link(2, 5000); }},
        {"only 1 clusters", [](Image &image) { image.Link(1, 0xFFFFFFFF); }},
        {"wrong slot for its parent", [](Image &image) { image.At(Image::Cluster(3) + 49) = 7; }},
        {"without a whole name", [](Image &image) { image.At(Image::Cluster(0)) = 0x7C; }},
        {"without the entry", [](Image &image) { image.At(Image::Cluster(0) + 32) = 0x7C; }},
        {"two entries named a", [](Image &image) { image.At(Image::Cluster(0) + 65) = 'a'; }},
        {"both have cluster 1", [](Image &image) { image.Journal(2, 1); }},
    };
    for (const auto &[complaint, change] : cases) {
        Image image;
        change(image);
        const HiddenAreaReport report = image.Check();
        ASSERT_FALSE(report.damage.empty()) << complaint;
        EXPECT_NE(report.damage[0].find(complaint), std::string::npos) << report.damage[0];
    }
}

TEST(HiddenAreaCheck, CountsLostClustersApart)
{
    Image image;
    image.Link(10, 11);
    image.Link(11, 0xFFFFFFFF);
    const HiddenAreaReport report = image.Check();
    EXPECT_TRUE(report.damage.empty());
    ASSERT_EQ(report.lost.size(), 1u);
    EXPECT_NE(report.lost[0].find("2 clusters belong to nothing; their chains begin at 10."),
              std::string::npos);
}
