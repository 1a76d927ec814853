#pragma once

#include "didu/testkit/firmware.h"

#include <map>
#include <memory>
#include <vector>

// The folders and files of a newer key's hidden area, and the room that they take. What a path
// doesn't lead to is refused by throwing.
class FileTree
{
public:
    static constexpr uint32_t kBlock = 4096;

    struct Entry
    {
        bool isFolder = false;
        bool deleted = false; // somebody may still have it open
        Bytes data;
        std::map<std::string, std::shared_ptr<Entry>> entries;
    };
    // Where a path leads: its folder and its last name, which need not be there. The root has no
    // name.
    struct Place
    {
        std::shared_ptr<Entry> folder;
        std::string name;

        std::shared_ptr<Entry> Find() const; // null when there is none
    };

    explicit FileTree(uint32_t sizeInKiB) : m_sizeInKiB(sizeInKiB) { Clear(); }

    void Clear();
    uint32_t SizeInKiB() const { return m_sizeInKiB; }
    uint64_t FreeBytes() const { return uint64_t(m_sizeInKiB) * 1024 - m_used; }

    Place Resolve(const std::string &path) const;
    std::shared_ptr<Entry> Find(const std::string &path) const;

    void Remove(const Place &place); // with all that is in it
    // False when there is no room. New bytes are zeros.
    bool Resize(Entry &file, size_t length);

private:
    const uint32_t m_sizeInKiB;
    std::shared_ptr<Entry> m_root;
    uint64_t m_used = 0; // bytes, in whole blocks
};

// Status words of the hidden area: 6Exx and 6Fxx carry the low byte of a result code.
namespace hafs_status
{

constexpr uint16_t kBadParameter = 0x6E01;
constexpr uint16_t kNotFound = 0x6F03;
constexpr uint16_t kExists = 0x6F04;
constexpr uint16_t kReadOnly = 0x6F05;
constexpr uint16_t kFull = 0x6F08;
constexpr uint16_t kIsRoot = 0x6F09;
constexpr uint16_t kNotEmpty = 0x6F0A;
constexpr uint16_t kNoMore = 0x6F0B;
constexpr uint16_t kBadPinLength = 0x6F15;
constexpr uint16_t kBadName = 0x6F18;
constexpr uint16_t kNotAllowed = 0x6F1B;
constexpr uint16_t kStaleHandle = 0x6F1C;
constexpr uint16_t kNotLoggedIn = 0x6982;
constexpr uint16_t kPinLocked = 0x6983;

} // namespace hafs_status
