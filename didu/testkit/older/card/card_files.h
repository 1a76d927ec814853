#pragma once

#include "didu/testkit/faults.h"
#include "didu/testkit/older/card_command.h"
#include "didu/testkit/older/card_login.h"

#include <map>
#include <optional>

// The files of an older key's chip. A file belongs to an application and has a number in it;
// folders have only a number. Whatever is selected or made becomes the current file.
class CardFiles
{
public:
    struct File
    {
        uint8_t type = 0;
        Bytes data;
        uint8_t readRight = 0, writeRight = 0, deleteRight = 0; // reading is using for private keys
    };

    static constexpr uint16_t kMasterFile = 0x3F00;
    static constexpr size_t kSpace = 256 * 1024;

    CardFiles(CardLogin &login, PowerSupply &power) : m_login(login), m_power(power) {}

    void PowerUp() { m_current = {}; }
    // For the file commands of the card system; none for other commands.
    std::optional<Bytes> Answer(const CardCommand &command);

    // For keys. Each refuses when there is no such file, or no right to it.
    File &Used(uint16_t application, uint16_t number);
    File &Written(uint16_t application, uint16_t number);
    const File &Find(uint16_t application, uint16_t number) const;
    void Store(File &file, Bytes data);

    void MakeFolder(uint16_t number) { m_folders[number] = {}; }
    bool HasFolder(uint16_t number) const { return m_folders.count(number) > 0; }
    void RemoveApplication(uint16_t application);
    void SetCreateRight(uint16_t application, uint8_t right)
    {
        m_createRights[application] = right;
    }
    size_t FreeSpace() const;

private:
    using Name = std::pair<uint16_t, uint16_t>; // application and number
    struct Folder
    {
        uint8_t createRight = 0, deleteRight = 0; // only told
    };

    Bytes Select(const CardCommand &command);
    void Create(const CardCommand &command);
    void Delete(const CardCommand &command);
    Bytes Read(const CardCommand &command);
    void Write(const CardCommand &command);
    File &Current();

    CardLogin &m_login;
    PowerSupply &m_power;
    std::map<uint16_t, Folder> m_folders;
    std::map<uint16_t, uint8_t> m_createRights;
    std::map<Name, File> m_files;
    Name m_current;
};
