#pragma once

#include "didu/hafs/hafs.h"
#include "didu/testkit/simulated_keys.h"
#include "testkit/temporary_folder.h"

#include <chrono>
#include <gtest/gtest.h>
#include <string>
#include <thread>

// A test with a key whose hidden area is open.
class HiddenAreaTest : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(HAFS_ConnectDev("my key", &device), HAFS_SUCCESS);
        ASSERT_EQ(HAFS_VerifyPIN(device, u"12345678", nullptr), HAFS_SUCCESS);
    }
    void TearDown() override
    {
        for (int i = 0; i < 4; ++i)
            HAFS_DisconnectDev(i);
        EXPECT_TRUE(IsOpen(0));
    }

    // The simulation hears of a closed descriptor a moment later.
    bool IsOpen(int times) const
    {
        for (int i = 0; i < 1000 && key.OpenCount() != times; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return key.OpenCount() == times;
    }

    unsigned long Write(const char16_t *path, const std::string &content)
    {
        HAFS_FILE file = nullptr;
        unsigned long result = HAFS_OpenFile(device, path, HAFS_OPEN_CREATE, &file);
        unsigned long done = 0;
        if (result == HAFS_SUCCESS && !content.empty())
            result = HAFS_WriteFile(file, content.data(), content.size(), &done);
        HAFS_CloseFile(file);
        return done == content.size() ? result : HAFS_WRITE_FAILED;
    }
    std::string Read(const char16_t *path)
    {
        HAFS_FILE file = nullptr;
        if (HAFS_OpenFile(device, path, HAFS_OPEN_READ_ONLY, &file) != HAFS_SUCCESS)
            return "can't be opened";
        unsigned long length = 0;
        HAFS_GetFileLength(file, &length);
        std::string content(length + 1, '?'); // asks for more than there is
        HAFS_ReadFile(file, content.data(), content.size(), &length);
        HAFS_CloseFile(file);
        return content.substr(0, length);
    }

    SimulatedKeys keys;
    SimulatedKey &key = keys.PlugIn();
    int device = -1;
};

// Bytes that differ wherever a piece could be lost, doubled or misplaced.
inline std::string Content(size_t length, unsigned seed = 1)
{
    std::string content(length, '\0');
    for (char &byte : content) {
        seed = seed * 1103515245 + 12345;
        byte = static_cast<char>(seed >> 16);
    }
    return content;
}
