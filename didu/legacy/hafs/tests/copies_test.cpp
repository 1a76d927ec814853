#include "didu/legacy/hafs/tests/older_area_test.h"

#include <cstdlib>
#include <sys/stat.h>
#include <thread>

namespace
{

namespace fs = std::filesystem;

class OlderCopies : public OlderAreaTest
{
protected:
    void Store(const std::string &path, const std::string &content)
    {
        fs::create_directories(fs::path(host / path).parent_path());
        std::ofstream(host / path, std::ios::binary) << content;
    }
    static bool AreAlike(const std::string &one, const std::string &other)
    {
        return system(("diff -r '" + one + "' '" + other + "'").c_str()) == 0;
    }
    std::string MakeOut() const
    {
        fs::create_directory(host / "out");
        return host / "out";
    }
    // Gives an entry a name that the library itself refuses.
    void Rename(const std::u16string &from, const std::u16string &to) const
    {
        Overwrite(PlaceOf(from),
                  std::string(reinterpret_cast<const char *>(to.data()), 2 * to.size()));
    }

    TemporaryFolder host;
};

} // namespace

TEST_F(OlderCopies, TreesComeBackAsTheyWent)
{
    Store("in/empty", "");
    Store("in/two clusters", Content(2 * kCluster));
    Store("in/a/\u6587/deep.bin", Content(100000));
    Store("in/a/b", "b");
    fs::create_directory(host / "in/hollow");
    const std::string out = MakeOut();
    HAFS_CreateDir(device, u"\\tree");
    HAFS_CreateDir(device, u"\\twin");
    EXPECT_EQ(HAFS_CopyHostDirToHA(device, (host / "in").c_str(), u"\\tree"), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CopyHADirToHA(device, u"\\tree", u"\\twin\\"), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CopyHADirToHost(device, u"\\twin", out.c_str()), HAFS_SUCCESS);
    EXPECT_TRUE(AreAlike(host / "in", out));
    HAFS_CreateDirEx(device, u"\\only\\a");
    EXPECT_EQ(HAFS_CopyHADirToHost(device, u"\\only", (host / "in").c_str()),
              HAFS_HOST_DIR_NOT_CREATED);
}

TEST_F(OlderCopies, NothingGoesIntoItself)
{
    HAFS_CreateDirEx(device, u"\\a\\b");
    HAFS_CreateDir(device, u"\\ab");
    Write(u"\\a\\file", "content");
    EXPECT_EQ(HAFS_CopyHADirToHA(device, u"\\a", u"\\a\\b"), HAFS_INVALID_PARAMETER);
    EXPECT_EQ(HAFS_CopyHADirToHA(device, u"\\", u"\\ab"), HAFS_INVALID_PARAMETER);
    EXPECT_EQ(HAFS_CopyHAFileToHA(device, u"\\a\\file", u"\\a\\file"), HAFS_FILE_EXISTS);
    EXPECT_EQ(Read(u"\\a\\file"), "content");
}

TEST_F(OlderCopies, NamesFromTheKeyStayInTheChosenFolder)
{
    Write(u"\\aaaaa", "x");
    Write(u"\\harmless", "y");
    DisconnectForGood();
    Rename(u"aaaaa", u"../xx");
    Connect();
    const std::string out = MakeOut();
    EXPECT_EQ(HAFS_CopyHADirToHost(device, u"\\", out.c_str()), HAFS_INVALID_NAME);
    EXPECT_EQ(host.Count(), 1u);
    EXPECT_EQ(ReadWhole(out + "/harmless"), "y");
}

TEST_F(OlderCopies, NamesTooLongForTheHostAreLeftOut)
{
    // Of 255 and 258 bytes there
    const std::u16string kept = u"\\in\\" + std::u16string(85, u'\u6587'),
                         folder = kept + u'\u6587',
                         file = u"\\in\\" + std::u16string(86, u'\u5B57');
    ASSERT_EQ(HAFS_CreateDirEx(device, folder.c_str()), HAFS_SUCCESS);
    ASSERT_EQ(Write((folder + u"\\below").c_str(), "x"), HAFS_SUCCESS);
    for (const std::u16string &name : {file, kept, std::u16string(u"\\in\\last")})
        ASSERT_EQ(Write(name.c_str(), "y"), HAFS_SUCCESS);
    const std::string out = MakeOut();
    EXPECT_EQ(HAFS_CopyHADirToHost(device, u"\\in", out.c_str()), HAFS_INVALID_NAME);
    EXPECT_EQ(std::distance(fs::directory_iterator(out), {}), 2);
    EXPECT_EQ(ReadWhole(out + "/last"), "y");
}

TEST_F(OlderCopies, TreesThatLeadBackEnd)
{
    HAFS_CreateDirEx(device, u"\\top\\sub"); // clusters 1 and 2
    HAFS_CreateDir(device, u"\\top\\loop");
    HAFS_CreateDir(device, u"\\away");
    ASSERT_EQ(Write(u"\\top\\file", std::string(100, '\0')), HAFS_SUCCESS); // or an empty folder
    for (const uint32_t cluster : {0u, 1u, 2u, 5u}) {
        DisconnectForGood();
        Lead(u"loop", cluster);
        Connect();
        for (const char16_t *from : {u"\\top", u"\\"}) {
            TemporaryFolder out;
            EXPECT_EQ(HAFS_CopyHADirToHost(device, from, out.Path().c_str()), HAFS_UNKNOWN_ERROR)
                << cluster;
        }
        EXPECT_EQ(HAFS_CopyHADirToHA(device, u"\\top", u"\\away"), HAFS_UNKNOWN_ERROR) << cluster;
        HAFS_DeleteDir(device, u"\\away", HAFS_DELETE_TREE);
        HAFS_CreateDir(device, u"\\away");
    }
    HAFS_Format(device, HAFS_FORMAT_QUICK); // leaves a sound area
}

TEST_F(OlderCopies, NamesOutOfReachAreRefused)
{
    const std::u16string folder = u"\\" + std::u16string(100, u'f');
    ASSERT_EQ(HAFS_CreateDir(device, u"\\from"), HAFS_SUCCESS); // cluster 1
    ASSERT_EQ(Write((u"\\from\\" + std::u16string(200, u'n')).c_str(), "x"), HAFS_SUCCESS);
    ASSERT_EQ(HAFS_CreateDirEx(device, (folder + u"\\hook").c_str()), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CopyHADirToHA(device, u"\\from", folder.c_str()), HAFS_NAME_TOO_LONG);
    EXPECT_THAT(List((folder + u"\\").c_str()), testing::ElementsAre(folder + u"\\hook"));
    DisconnectForGood();
    Lead(u"hook", 1);
    Connect();
    EXPECT_EQ(HAFS_CopyHADirToHost(device, folder.c_str(), MakeOut().c_str()), HAFS_NAME_TOO_LONG);
    HAFS_Format(device, HAFS_FORMAT_QUICK); // leaves a sound area
}

TEST_F(OlderCopies, AFailedCopyLeavesWhatOthersPutInItsPlace)
{
    Store("long", Content(40 * kCluster));
    key->Plan({KeyFault::Delay, 0xFF07, 20, 0, 1, 0});
    std::thread other([&] {
        // As soon as the copy has begun
        while (HAFS_DeleteFile(device, u"\\new") != HAFS_SUCCESS)
            std::this_thread::yield();
        EXPECT_EQ(Write(u"\\new", "theirs"), HAFS_SUCCESS);
    });
    EXPECT_EQ(HAFS_CopyHostFileToHA(device, (host / "long").c_str(), u"\\new"),
              HAFS_FILE_NOT_FOUND);
    other.join();
    key->ForgetFaults();
    EXPECT_EQ(Read(u"\\new"), "theirs");
}

TEST_F(OlderCopies, FailuresAreToldAndLeaveNothingHalfDone)
{
    ASSERT_EQ(Write(u"\\file", Content(3 * kCluster)), HAFS_SUCCESS);
    Store("older", "older");
    Store("in/.hidden/file", "x");
    mkfifo((host / "pipe").c_str(), 0600);
    const std::string older = host / "older", target = host / "target";
    EXPECT_EQ(HAFS_CopyHAFileToHost(device, u"\\file", older.c_str()), HAFS_HOST_FILE_EXISTS);
    EXPECT_EQ(ReadWhole(older), "older");
    EXPECT_EQ(HAFS_CopyHAFileToHost(device, u"\\none", target.c_str()), HAFS_FILE_NOT_FOUND);
    EXPECT_EQ(HAFS_CopyHAFileToHost(device, u"\\file", "/proc/none/file"),
              HAFS_HOST_FILE_NOT_CREATED);
    EXPECT_EQ(HAFS_CopyHostFileToHA(device, older.c_str(), u"\\file"), HAFS_FILE_EXISTS);
    for (const char *source : {"none", "pipe", "in"})
        EXPECT_EQ(HAFS_CopyHostFileToHA(device, (host / source).c_str(), u"\\new"),
                  HAFS_HOST_FILE_NOT_FOUND);
    EXPECT_EQ(HAFS_CopyHADirToHost(device, u"\\none", host.Path().c_str()), HAFS_FILE_NOT_FOUND);
    // A part that can't be copied isn't passed over in silence.
    HAFS_CreateDir(device, u"\\folder");
    EXPECT_EQ(HAFS_CopyHostDirToHA(device, (host / "in").c_str(), u"\\folder"),
              HAFS_INVALID_PARAMETER);

    key->Plan({KeyFault::Status, 0xFF08, 0x6F00, 7});
    EXPECT_NE(HAFS_CopyHAFileToHost(device, u"\\file", target.c_str()), HAFS_SUCCESS);
    key->ForgetFaults();
    EXPECT_FALSE(fs::exists(target));
    key->Plan({KeyFault::Status, 0xFF07, 0x6F00, 7});
    Store("long", Content(5 * kCluster));
    EXPECT_NE(HAFS_CopyHostFileToHA(device, (host / "long").c_str(), u"\\new"), HAFS_SUCCESS);
    key->ForgetFaults();
    EXPECT_THAT(List(u"\\n*"), testing::ElementsAre());
    EXPECT_TRUE(Read(u"\\file") == Content(3 * kCluster));
}
