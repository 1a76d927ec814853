#include "didu/legacy/hafs/tests/older_area_test.h"

#include <functional>

namespace
{

class OlderFiles : public OlderAreaTest
{
};

} // namespace

TEST_F(OlderFiles, KeepWhatWasWritten)
{
    for (const size_t length :
         {size_t{0}, size_t{1}, kCluster - 1, kCluster, kCluster + 1, 5 * kCluster}) {
        const std::string content = Content(length);
        ASSERT_EQ(Write(u"\\file", content), HAFS_SUCCESS);
        EXPECT_EQ(Write(u"\\file", content), HAFS_FILE_EXISTS);
        Reconnect();
        EXPECT_TRUE(Read(u"\\file") == content) << length;
        EXPECT_THAT(ExpectSound().lost, testing::ElementsAre());
        EXPECT_EQ(HAFS_DeleteFile(device, u"\\file"), HAFS_SUCCESS);
    }
    EXPECT_THAT(ExpectSound().usedClusters, 1);
}

TEST_F(OlderFiles, GapsAreZerosWhateverWasDeletedThere)
{
    ASSERT_EQ(Write(u"\\secret", Content(5 * kCluster)), HAFS_SUCCESS);
    ASSERT_EQ(HAFS_DeleteFile(device, u"\\secret"), HAFS_SUCCESS);
    void *file = nullptr;
    ASSERT_EQ(HAFS_OpenFile(device, u"\\file", HAFS_OPEN_CREATE, &file), HAFS_SUCCESS);
    WriteTo(file, "begin");
    HAFS_SetFilePosEx(file, 3 * kCluster + 10);
    WriteTo(file, "end");
    HAFS_CloseFile(file);
    const std::string expected = "begin" + std::string(3 * kCluster + 5, '\0') + "end";
    EXPECT_TRUE(Read(u"\\file") == expected);

    // Also where a truncation has left something
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &file);
    EXPECT_EQ(HAFS_Truncate(file, 2), HAFS_SUCCESS);
    HAFS_SetFilePos(file, HAFS_FROM_END, 0);
    HAFS_SetFilePos(file, HAFS_FROM_HERE, 10);
    WriteTo(file, "x");
    HAFS_CloseFile(file);
    EXPECT_EQ(Read(u"\\file"), "be" + std::string(10, '\0') + "x");
    EXPECT_THAT(ExpectSound().lost, testing::ElementsAre());
}

TEST_F(OlderFiles, OverwritingKeepsTheRest)
{
    std::string content = Content(3 * kCluster + 100);
    ASSERT_EQ(Write(u"\\file", content), HAFS_SUCCESS);
    void *file = nullptr;
    ASSERT_EQ(HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &file), HAFS_SUCCESS);
    const struct
    {
        size_t position, length;
    } pieces[] = {{0, 1},
                  {kCluster - 3, 6},
                  {kCluster, kCluster},
                  {100, 2 * kCluster},
                  {3 * kCluster + 90, 30},
                  {3 * kCluster + 120, kCluster}};
    unsigned seed = 5;
    for (const auto &piece : pieces) {
        const std::string fresh = Content(piece.length, ++seed);
        content.resize(std::max(content.size(), piece.position + piece.length));
        content.replace(piece.position, piece.length, fresh);
        HAFS_SetFilePos(file, HAFS_FROM_START, static_cast<int>(piece.position));
        ASSERT_EQ(WriteTo(file, fresh), HAFS_SUCCESS);
        HAFS_SetFilePos(file, HAFS_FROM_START, 0);
        ASSERT_TRUE(ReadFrom(file) == content) << piece.position;
    }
    EXPECT_EQ(HAFS_CloseFile(file), HAFS_SUCCESS);
    EXPECT_TRUE(Read(u"\\file") == content);
}

TEST_F(OlderFiles, PositionsAndFlags)
{
    ASSERT_EQ(Write(u"\\file", "0123456789"), HAFS_SUCCESS);
    void *file = nullptr;
    for (const unsigned long flags : {2ul, 0x800001ul})
        EXPECT_EQ(HAFS_OpenFile(device, u"\\file", flags, &file), HAFS_INVALID_PARAMETER);
    ASSERT_EQ(HAFS_OpenFile(device, u"\\file", HAFS_OPEN_READ_ONLY, &file), HAFS_SUCCESS);
    const struct
    {
        unsigned long mode;
        int offset;
        uint32_t result;
        const char *rest; // of the file, from there on
    } moves[] = {{1, 4, HAFS_SUCCESS, "456789"},     {2, -8, HAFS_SUCCESS, "23456789"},
                 {3, -1, HAFS_SUCCESS, "9"},         {1, -1, HAFS_INVALID_PARAMETER, ""},
                 {3, 1, HAFS_INVALID_PARAMETER, ""}, {3, -11, HAFS_END_OF_FILE, ""},
                 {2, -11, HAFS_END_OF_FILE, ""},     {4, 0, HAFS_INVALID_PARAMETER, ""},
                 {1, 10, HAFS_SUCCESS, ""},          {1, 1000, HAFS_SUCCESS, ""}};
    for (const auto &move : moves) {
        EXPECT_EQ(HAFS_SetFilePos(file, move.mode, move.offset), move.result) << move.offset;
        EXPECT_EQ(ReadFrom(file), move.rest) << move.offset;
    }
    uint8_t byte = 0;
    unsigned long done = 0;
    EXPECT_EQ(HAFS_WriteFile(file, &byte, 1, &done), HAFS_FILE_READ_ONLY);
    EXPECT_EQ(HAFS_CloseFile(file), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(file), HAFS_INVALID_PARAMETER);
    EXPECT_EQ(HAFS_ReadFile(file, &byte, 1, &done), HAFS_INVALID_PARAMETER);
}

TEST_F(OlderFiles, AReaderThatClosesLastTakesNothingAway)
{
    ASSERT_EQ(Write(u"\\file", "begin"), HAFS_SUCCESS);
    void *reader = nullptr, *writer = nullptr, *other = nullptr;
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &reader);
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &writer);
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &other);
    const std::string more = Content(2 * kCluster);
    HAFS_SetFilePos(writer, HAFS_FROM_END, 0);
    ASSERT_EQ(WriteTo(writer, more), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(writer), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_SetFilePos(reader, HAFS_FROM_START, 5), HAFS_SUCCESS);
    EXPECT_TRUE(ReadFrom(reader) == more);
    HAFS_SetFilePos(other, HAFS_FROM_END, 0);
    ASSERT_EQ(WriteTo(other, "end"), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(other), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(reader), HAFS_SUCCESS);
    EXPECT_TRUE(Read(u"\\file") == "begin" + more + "end");
}

TEST_F(OlderFiles, WritersLeaveWhatOthersHaveAppended)
{
    // Where the second one writes: in the middle, at the end that it knows, behind that, and in the
    // next cluster.
    for (const size_t position : {size_t{3}, size_t{10}, size_t{25}, kCluster, kCluster + 100}) {
        ASSERT_EQ(Write(u"\\file", "0123456789"), HAFS_SUCCESS);
        void *appending = nullptr, *other = nullptr;
        HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &appending);
        HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &other);
        std::string expected = "0123456789" + Content(3 * kCluster);
        HAFS_SetFilePos(appending, HAFS_FROM_END, 0);
        ASSERT_EQ(WriteTo(appending, expected.substr(10)), HAFS_SUCCESS);

        HAFS_SetFilePos(other, HAFS_FROM_START, static_cast<int>(position));
        ASSERT_EQ(WriteTo(other, "other"), HAFS_SUCCESS);
        expected.replace(position, 5, "other");
        for (size_t gap = 10; gap < position; ++gap)
            expected[gap] = 0;
        HAFS_CloseFile(other);
        EXPECT_EQ(HAFS_CloseFile(appending), HAFS_SUCCESS);
        EXPECT_TRUE(Read(u"\\file") == expected) << position;
        HAFS_DeleteFile(device, u"\\file");
    }
}

TEST_F(OlderFiles, AFileThatIsGoneTakesNothingWithIt)
{
    // Each time the new file comes to the very place of the old one.
    const std::function<uint32_t()> ways[] = {
        [&] { return HAFS_DeleteFile(device, u"\\folder\\file"); },
        [&] { return HAFS_DeleteDir(device, u"\\folder", HAFS_DELETE_TREE); },
        [&] { return HAFS_Format(device, HAFS_FORMAT_QUICK); },
    };
    for (const auto &remove : ways) {
        HAFS_CreateDir(device, u"\\folder");
        ASSERT_EQ(Write(u"\\folder\\file", "old"), HAFS_SUCCESS);
        void *grown = nullptr, *idle = nullptr;
        HAFS_OpenFile(device, u"\\folder\\file", HAFS_OPEN_EXISTING, &grown);
        HAFS_OpenFile(device, u"\\folder\\file", HAFS_OPEN_EXISTING, &idle);
        WriteTo(grown, Content(3 * kCluster));
        ASSERT_EQ(remove(), HAFS_SUCCESS);
        HAFS_CreateDir(device, u"\\folder");
        ASSERT_EQ(Write(u"\\folder\\file", "new"), HAFS_SUCCESS);
        ASSERT_EQ(Write(u"\\other", Content(3 * kCluster, 2)), HAFS_SUCCESS);
        for (void *file : {grown, idle}) {
            uint8_t byte = 1;
            unsigned long done = 0;
            EXPECT_EQ(HAFS_WriteFile(file, &byte, 1, &done), HAFS_FILE_NOT_FOUND);
            EXPECT_EQ(HAFS_ReadFile(file, &byte, 1, &done), HAFS_FILE_NOT_FOUND);
            EXPECT_EQ(HAFS_Truncate(file, 0), HAFS_FILE_NOT_FOUND);
        }
        EXPECT_EQ(HAFS_CloseFile(grown), HAFS_FILE_NOT_FOUND);
        EXPECT_EQ(HAFS_CloseFile(idle), HAFS_SUCCESS);
        EXPECT_EQ(Read(u"\\folder\\file"), "new");
        EXPECT_TRUE(Read(u"\\other") == Content(3 * kCluster, 2));
        HAFS_DeleteFile(device, u"\\other");
        HAFS_DeleteDir(device, u"\\folder", HAFS_DELETE_TREE);
    }
}

TEST_F(OlderFiles, AreClosedAfterTheNextLoginWhenSomebodyHasLoggedOut)
{
    void *files[2] = {};
    for (const int i : {0, 1}) {
        ASSERT_EQ(HAFS_OpenFile(device, i ? u"\\gone" : u"\\file", HAFS_OPEN_CREATE, &files[i]),
                  HAFS_SUCCESS);
        ASSERT_EQ(WriteTo(files[i], Content(2 * kCluster)), HAFS_SUCCESS);
    }
    HAFS_Logout(device);
    for (void *file : files)
        EXPECT_EQ(HAFS_CloseFile(file), HAFS_PIN_NOT_VERIFIED);
    ASSERT_EQ(HAFS_VerifyPIN(device, u"12345678", nullptr), HAFS_SUCCESS);
    ASSERT_EQ(HAFS_DeleteFile(device, u"\\gone"), HAFS_SUCCESS);
    ASSERT_EQ(Write(u"\\gone", "theirs"), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(files[0]), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(files[1]), HAFS_FILE_NOT_FOUND);
    for (void *file : files)
        EXPECT_EQ(HAFS_CloseFile(file), HAFS_INVALID_PARAMETER);
    EXPECT_TRUE(Read(u"\\file") == Content(2 * kCluster));
    EXPECT_EQ(Read(u"\\gone"), "theirs");
}

TEST_F(OlderFiles, WhatWasCutOffStaysAway)
{
    ASSERT_EQ(Write(u"\\file", "0123456789"), HAFS_SUCCESS);
    void *grown = nullptr, *cutting = nullptr;
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &grown);
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &cutting);
    HAFS_SetFilePos(grown, HAFS_FROM_END, 0);
    ASSERT_EQ(WriteTo(grown, Content(1000)), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_Truncate(cutting, 4), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(grown), HAFS_SUCCESS);
    EXPECT_EQ(Read(u"\\file"), "0123");

    // Another file's end is no reason to forget what was appended.
    HAFS_OpenFile(device, u"\\file", HAFS_OPEN_EXISTING, &grown);
    HAFS_SetFilePos(grown, HAFS_FROM_END, 0);
    ASSERT_EQ(WriteTo(grown, "45"), HAFS_SUCCESS);
    ASSERT_EQ(Write(u"\\other", "other"), HAFS_SUCCESS);
    ASSERT_EQ(HAFS_DeleteFile(device, u"\\other"), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(grown), HAFS_SUCCESS);
    EXPECT_EQ(HAFS_CloseFile(cutting), HAFS_SUCCESS);
    EXPECT_EQ(Read(u"\\file"), "012345");
}

TEST_F(OlderFiles, RoomBelowIsFoundWhenTheEndIsReached)
{
    unsigned long free = 0;
    ASSERT_EQ(HAFS_GetFreeSize(device, &free), HAFS_SUCCESS);
    const size_t clusters = free / 64;
    ASSERT_EQ(Write(u"\\first", Content(100 * kCluster - 1)), HAFS_SUCCESS);
    ASSERT_EQ(Write(u"\\last", std::string((clusters - 100) * kCluster - 1, 'x')), HAFS_SUCCESS);
    HAFS_GetFreeSize(device, &free);
    EXPECT_EQ(free, 0u);
    EXPECT_EQ(Write(u"\\more", "x"), HAFS_NO_SPACE);
    ASSERT_EQ(HAFS_DeleteFile(device, u"\\first"), HAFS_SUCCESS);

    void *file = nullptr;
    HAFS_OpenFile(device, u"\\last", HAFS_OPEN_EXISTING, &file);
    HAFS_SetFilePos(file, HAFS_FROM_END, 0);
    EXPECT_EQ(WriteTo(file, Content(101 * kCluster)), HAFS_NO_SPACE);
    EXPECT_EQ(WriteTo(file, Content(99 * kCluster)), HAFS_SUCCESS);
    HAFS_SetFilePos(file, HAFS_FROM_END, -static_cast<int>(99 * kCluster));
    EXPECT_TRUE(ReadFrom(file, 99 * kCluster) == Content(99 * kCluster));
    EXPECT_EQ(HAFS_CloseFile(file), HAFS_SUCCESS);
}

TEST_F(OlderFiles, AppendingSendsLittleMoreThanTheData)
{
    void *file = nullptr;
    ASSERT_EQ(HAFS_OpenFile(device, u"\\file", HAFS_OPEN_CREATE, &file), HAFS_SUCCESS);
    const long before = key->PagesWritten();
    const std::string piece = Content(kCluster);
    for (int i = 0; i < 256; ++i)
        ASSERT_EQ(WriteTo(file, piece), HAFS_SUCCESS);
    ASSERT_EQ(HAFS_CloseFile(file), HAFS_SUCCESS);
    const double sent = static_cast<double>(key->PagesWritten() - before) * 4096;
    EXPECT_LE(sent, 1.3 * 256 * kCluster);
    RecordProperty("bytes_for_each", std::to_string(sent / (256 * kCluster)));
}
