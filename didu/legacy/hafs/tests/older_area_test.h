#pragma once

#include "didu/legacy/hafs/hafs.h"
#include "didu/testkit/checker/hidden_area_check.h"
#include "didu/testkit/simulated_keys.h"
#include "testkit/machine/own_folders.h"
#include "testkit/temporary_folder.h"

#include <fstream>
#include <gmock/gmock.h>
#include <string>
#include <vector>

constexpr size_t kCluster = 65536;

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

inline uint32_t WriteTo(void *file, const std::string &content)
{
    unsigned long done = 0;
    std::string copy = content;
    const uint32_t result =
        HAFS_WriteFile(file, reinterpret_cast<uint8_t *>(copy.data()), copy.size(), &done);
    EXPECT_EQ(done, result == HAFS_SUCCESS ? content.size() : 0);
    return result;
}

inline std::string ReadFrom(void *file, size_t most = 1 << 26)
{
    unsigned long length = 0;
    HAFS_GetFileLength(file, &length);
    std::string content(std::min<size_t>(length + 1, most), '?');
    const uint32_t result =
        HAFS_ReadFile(file, reinterpret_cast<uint8_t *>(content.data()), content.size(), &length);
    return result == HAFS_SUCCESS       ? content.substr(0, length)
           : result == HAFS_END_OF_FILE ? ""
                                        : "unreadable: " + std::to_string(result);
}

// A key with a small hidden area, and this program's connection to it.
class OlderAreaTest : public testing::Test
{
protected:
    explicit OlderAreaTest(unsigned sectors = 1 << 18, const std::string &serial = "", int type = 1)
    {
        SimulatedKeyOptions options;
        options.older.emplace();
        options.older->flash = folder / "flash";
        options.older->sectors = sectors;
        options.older->customSerial = serial;
        options.older->type = type;
        key = &keys.PlugIn(options);
    }
    void SetUp() override
    {
        Connect();
        ASSERT_EQ(HAFS_Format(device, HAFS_FORMAT_QUICK), HAFS_SUCCESS);
    }
    void TearDown() override
    {
        while (HAFS_DisconnectDev(device) == HAFS_SUCCESS) {
        }
        ExpectSound();
    }

    void Connect()
    {
        char list[64];
        unsigned long length = sizeof list, number = 0;
        ASSERT_EQ(HAFS_ListDevs(list, &length, &number), HAFS_SUCCESS);
        ASSERT_EQ(number, 1u);
        ASSERT_EQ(HAFS_ConnectDev(list, &device), HAFS_SUCCESS);
        HAFS_VerifyPIN(device, u"12345678", nullptr);
    }
    void Reconnect()
    {
        HAFS_DisconnectDev(device);
        keys.Replug(*key);
        Connect();
    }

    // Afterwards the flash memory can be changed: no journal stands against that.
    void DisconnectForGood()
    {
        HAFS_DisconnectDev(device);
        Connect();
        HAFS_DisconnectDev(device);
    }

    uint32_t Write(const char16_t *path, const std::string &content,
                   unsigned long flags = HAFS_OPEN_CREATE)
    {
        void *file = nullptr;
        uint32_t result = HAFS_OpenFile(device, path, flags, &file);
        if (result == HAFS_SUCCESS && !content.empty())
            result = WriteTo(file, content);
        const uint32_t closed = HAFS_CloseFile(file);
        return result != HAFS_SUCCESS ? result : closed;
    }
    std::string Read(const char16_t *path)
    {
        void *file = nullptr;
        const uint32_t result = HAFS_OpenFile(device, path, HAFS_OPEN_READ_ONLY, &file);
        const std::string content =
            result == HAFS_SUCCESS ? ReadFrom(file) : "can't be opened: " + std::to_string(result);
        HAFS_CloseFile(file);
        return content;
    }
    std::vector<std::u16string> List(const char16_t *pattern)
    {
        std::vector<std::u16string> names;
        void *find = nullptr;
        HAFS_ENTRY entry;
        uint32_t result = HAFS_FindFirstFile(device, pattern, &find, &entry);
        for (; result == HAFS_SUCCESS; result = HAFS_FindNextFile(find, &entry))
            names.push_back(entry.szFullFileName);
        EXPECT_EQ(result, find ? HAFS_NO_MORE_ITEMS : HAFS_FILE_NOT_FOUND);
        HAFS_FindClose(find);
        return names;
    }
    // The flash memory, behind the library's back.
    std::string Part(size_t offset, size_t length) const
    {
        std::ifstream file(folder / "flash", std::ios::binary);
        file.seekg(static_cast<std::streamoff>(offset));
        std::string bytes(length, '\0');
        file.read(bytes.data(), static_cast<std::streamsize>(length));
        return bytes;
    }
    void Overwrite(size_t offset, const std::string &bytes) const
    {
        std::fstream file(folder / "flash", std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(static_cast<std::streamoff>(offset));
        file << bytes;
    }
    // Where the parts of a name begin; of up to 5 units, with the entry in the slot behind.
    size_t PlaceOf(const std::u16string &name) const
    {
        const std::string slots = Part(kData, 8 * kCluster);
        const size_t at =
            slots.find(std::string(reinterpret_cast<const char *>(name.data()), 2 * name.size()));
        EXPECT_NE(at, std::string::npos);
        return kData + at;
    }
    // Makes the entry lead to another cluster.
    void Lead(const std::u16string &name, uint32_t cluster) const
    {
        Overwrite(PlaceOf(name) - 1 + 32 + 17,
                  std::string(reinterpret_cast<const char *>(&cluster), sizeof cluster));
    }
    HiddenAreaReport ExpectSound() const
    {
        const HiddenAreaReport report = CheckHiddenArea(folder / "flash");
        EXPECT_THAT(report.damage, testing::ElementsAre());
        return report;
    }

    static constexpr size_t kTable = 4096, kData = 4096 * 3; // one table page, two copies

    // Logs, and the name of the shared cluster table
    const bool hasOwnFolders = UseOwnFolders({"/tmp"});
    TemporaryFolder folder;
    SimulatedKeys keys;
    SimulatedKey *key = nullptr;
    int device = -1;
};
