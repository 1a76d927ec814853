#pragma once

#include "didu/testkit/faults.h"
#include "didu/testkit/newer/file_tree.h"
#include "didu/testkit/newer/payload.h"

#include <map>
#include <memory>
#include <optional>

// The file store of a newer key: a tree of folders and files behind a PIN. Open files and listings
// end with the login, which a wrong PIN ends, too. New ones get the lowest numbers that are free.
class HiddenArea
{
public:
    HiddenArea(uint32_t sizeInKiB, PowerSupply &power);

    void LogOut(); // as a power-up does
    // Answers with the data; refuses by throwing. The code is one of 0x0700 to 0x0742.
    Bytes Execute(uint16_t code, Payload &payload);

    // The bulk channel. They move the file's position; the length answered may be short.
    std::optional<size_t> Read(uint32_t file, uint32_t position, uint8_t *data, size_t length);
    std::optional<size_t> Write(uint32_t file, uint32_t position, const uint8_t *data,
                                size_t length);

    // Puts a file into a folder under any name at all, as a key from a hostile hand could have it.
    bool Plant(const std::string &folder, const std::string &name, const Bytes &data);

private:
    using Entry = FileTree::Entry;
    struct OpenFile
    {
        std::shared_ptr<Entry> entry;
        bool readOnly = false;
        uint32_t position = 0;
    };
    struct Listing
    {
        std::vector<std::pair<std::string, std::shared_ptr<Entry>>> found;
        size_t next = 0;
    };
    Bytes VerifyPin(Payload &payload);
    Bytes ChangePin(Payload &payload);
    void CheckPin(const std::string &pin);
    void Format();

    Bytes OpenFileOrCreate(Payload &payload);
    Bytes ReadPiece(Payload &payload);
    Bytes WritePiece(Payload &payload);
    Bytes SetPosition(Payload &payload);
    void Truncate(Payload &payload);
    void DeleteFile(Payload &payload);
    void Rename(Payload &payload);
    void CreateFolder(Payload &payload);
    void DeleteFolder(Payload &payload);
    Bytes FindFirst(Payload &payload);
    Bytes FindNext(Payload &payload);
    Bytes NextEntry(Listing &listing);

    OpenFile &FileOf(uint32_t number);
    size_t Store(OpenFile &file, const uint8_t *data, size_t length);

    PowerSupply &m_power;
    FileTree m_tree;
    std::string m_pin;
    int m_tries;

    bool m_loggedIn = false;
    std::map<uint32_t, OpenFile> m_files;
    std::map<uint32_t, Listing> m_listings;
};
