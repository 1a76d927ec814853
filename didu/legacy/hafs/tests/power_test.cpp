#include "didu/legacy/hafs/tests/older_area_test.h"

#include <functional>
#include <map>

// What people fear most: the key is pulled out while something is written. Each change is tried
// with the power going at every single page that it writes.

namespace
{

using Files = std::map<std::u16string, std::string>;

struct Change
{
    const char *name;
    std::function<void(int device)> make;
    Files after; // files that are other ones then
};

void PrintTo(const Change &change, std::ostream *out)
{
    *out << change.name;
}

const std::string kNone = "none";

void Store(int device, const char16_t *path, const std::string &content, unsigned long flags,
           int position = 0)
{
    void *file = nullptr;
    HAFS_OpenFile(device, path, flags, &file);
    HAFS_SetFilePos(file, HAFS_FROM_START, position);
    unsigned long done = 0;
    std::string copy = content;
    HAFS_WriteFile(file, reinterpret_cast<uint8_t *>(copy.data()), copy.size(), &done);
    HAFS_CloseFile(file);
}

const std::string kOld = Content(2 * kCluster + 5000, 1), kNew = Content(2 * kCluster + 900, 2);

// Of each cluster either the old or the new content
bool IsMixOf(const std::string &content, const std::string &one, const std::string &other)
{
    if (content.size() != one.size())
        return false;
    for (size_t at = 0; at < content.size(); at += kCluster)
        if (content.compare(at, kCluster, one, at, kCluster) != 0 &&
            content.compare(at, kCluster, other, at, kCluster) != 0)
            return false;
    return true;
}

std::string Overwritten(size_t position, const std::string &with)
{
    std::string content = kOld;
    return content.replace(position, with.size(), with);
}

const Files kBefore = {{u"\\a", kOld}, {u"\\b", kOld}, {u"\\folder\\c", kOld}};
// These take five slots, which lie across the border of two flash pages.
const std::u16string kNewName = u"\\new" + std::u16string(57, u'n'),
                     kOtherName = u"\\renamed" + std::u16string(53, u'n');

const Change kChanges[] = {
    {"create",
     [](int device) { Store(device, kNewName.c_str(), kNew, HAFS_OPEN_CREATE); },
     {{kNewName, kNew}}},
    {"overwrite",
     [](int device) { Store(device, u"\\a", kNew, HAFS_OPEN_EXISTING, 1000); },
     {{u"\\a", Overwritten(1000, kNew)}}},
    {"append",
     [](int device) {
         Store(device, u"\\a", kNew, HAFS_OPEN_EXISTING, static_cast<int>(kOld.size()));
     },
     {{u"\\a", kOld + kNew}}},
    {"truncate",
     [](int device) {
         void *file = nullptr;
         HAFS_OpenFile(device, u"\\a", HAFS_OPEN_EXISTING, &file);
         HAFS_Truncate(file, 100);
         HAFS_CloseFile(file);
     },
     {{u"\\a", kOld.substr(0, 100)}}},
    {"rename",
     [](int device) { HAFS_RenameFile(device, u"\\a", kOtherName.c_str()); },
     {{u"\\a", kNone}, {kOtherName, kOld}}},
    {"delete", [](int device) { HAFS_DeleteFile(device, u"\\a"); }, {{u"\\a", kNone}}},
    {"delete_tree",
     [](int device) { HAFS_DeleteDir(device, u"\\folder", HAFS_DELETE_TREE); },
     {{u"\\folder\\c", kNone}}},
    {"create_folder", [](int device) { HAFS_CreateDir(device, u"\\folder\\another"); }, {}},
};

class PowerCut : public OlderAreaTest, public testing::WithParamInterface<Change>
{
protected:
    PowerCut() : OlderAreaTest(140000) {} // the smallest that has a whole table page

    // Up to four slots before the end of the root's first page
    void FillFirstPage()
    {
        char16_t last = u'a';
        for (const size_t units : {254, 254, 254, 254, 254, 254, 135}) {
            const std::u16string name = u"\\" + std::u16string(units - 1, u'f') + last++;
            ASSERT_EQ(HAFS_CreateDir(device, name.c_str()), HAFS_SUCCESS);
        }
    }

    std::string ContentOf(const std::u16string &name)
    {
        const std::string content = Read(name.c_str());
        return content == "can't be opened: " + std::to_string(HAFS_FILE_NOT_FOUND) ? kNone
                                                                                    : content;
    }

    // Every file as it was or as it should become; only a new one may still be empty.
    void ExpectOldOrNew(const Change &change, bool isDone)
    {
        Files all = kBefore;
        all.insert(change.after.begin(), change.after.end());
        for (const auto &file : all) {
            const std::string &name = std::string(file.first.begin(), file.first.end());
            const auto before = kBefore.find(file.first), after = change.after.find(file.first);
            const std::string old = before == kBefore.end() ? kNone : before->second;
            const std::string wanted = after == change.after.end() ? old : after->second;
            const std::string is = ContentOf(file.first);
            const bool isNewAndEmpty = old == kNone && is.empty();
            EXPECT_TRUE(is == wanted ||
                        (!isDone && (is == old || isNewAndEmpty || IsMixOf(is, old, wanted))))
                << name << " has " << is.size() << " bytes: " << is.substr(0, 40);
        }
        if (change.after.count(kOtherName)) {
            EXPECT_NE(ContentOf(u"\\a") == kNone, ContentOf(kOtherName) == kNone);
        }
    }
};

} // namespace

TEST_P(PowerCut, LeavesOldDataWhole)
{
    const Change &change = GetParam();
    HAFS_CreateDir(device, u"\\folder");
    for (const auto &[name, content] : kBefore)
        ASSERT_EQ(Write(name.c_str(), content), HAFS_SUCCESS);
    FillFirstPage();
    HAFS_DisconnectDev(device);
    const std::string flash = folder / "flash", before = folder / "before";
    // Unlike the copies of std::filesystem these leave holes where the flash is empty.
    ASSERT_EQ(std::system(("cp " + flash + " " + before).c_str()), 0);

    bool isDone = false;
    long pages = 0;
    for (; !isDone && !HasFailure(); ++pages) {
        ASSERT_EQ(std::system(("cp " + before + " " + flash).c_str()), 0);
        keys.Replug(*key);
        Connect();
        const long written = key->PagesWritten();
        key->CutPowerAfter(pages);
        change.make(device);
        isDone = key->PagesWritten() - written < pages;
        ExpectSound();
        Reconnect();
        ExpectOldOrNew(change, isDone);
        ExpectSound();
        EXPECT_EQ(Write(u"\\later", kNew), HAFS_SUCCESS);
        EXPECT_TRUE(Read(u"\\later") == kNew);
        ExpectOldOrNew(change, isDone);
        HAFS_DisconnectDev(device);
        ExpectSound();
    }
    RecordProperty("pages", static_cast<int>(pages));
    EXPECT_FALSE(HasFailure()) << "when the power went after " << pages - 1 << " pages";
}

INSTANTIATE_TEST_SUITE_P(Each, PowerCut, testing::ValuesIn(kChanges),
                         [](const auto &change) { return std::string(change.param.name); });
