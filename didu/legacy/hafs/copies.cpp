#include "common/safe_file.h"
#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/files.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/text.h"
#include "didu/shared/plain_name.h"
#include "didu/shared/utf_text.h"

#include <filesystem>
#include <fstream>
#include <functional>

namespace
{

namespace fs = std::filesystem;

constexpr uint64_t kLongestFile = UINT32_MAX;
constexpr size_t kLongestHostName = 3 * kLongestName + 1; // bytes in UTF-8

// A connected key that can be read now.
struct Area
{
    Connection key;
    size_t clusterLength; // what is moved at once

    explicit Area(int device) : key(ConnectionOf(device))
    {
        const Volume volume(key);
        clusterLength = volume.Layout().ClusterLength();
    }
};

std::u16string WithSeparator(std::u16string path)
{
    return !path.empty() && path.back() == u'\\' ? path : path + u'\\';
}

// ---- One file ----

using TakePiece = std::function<void(const uint8_t *data, uint32_t length)>;

void ReadPieces(const Area &area, const std::u16string &name, const TakePiece &take)
{
    HAFS_FILE_INFO source = OpenHiddenFile(area.key, name, HAFS_OPEN_READ_ONLY);
    Bytes piece(area.clusterLength);
    for (uint32_t left = source.dwFileLength; left > 0;) {
        const uint32_t wanted = std::min(left, static_cast<uint32_t>(piece.size()));
        Require(source.ReadFile(piece.data(), wanted) == wanted, HAFS_READ_FAILED);
        take(piece.data(), wanted);
        left -= wanted;
    }
}

void ReadPieces(const Area &area, const fs::path &path, const TakePiece &take)
{
    std::error_code error;
    Require(fs::is_regular_file(path, error), HAFS_HOST_FILE_NOT_FOUND); // a pipe would hold us up
    std::ifstream source(path, std::ios::binary);
    uint64_t left = fs::file_size(path, error);
    Require(source && !error, HAFS_HOST_FILE_NOT_FOUND);
    Require(left <= kLongestFile, HAFS_HOST_FILE_TOO_LONG);
    Bytes piece(area.clusterLength);
    while (left > 0) {
        const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(left, piece.size()));
        source.read(reinterpret_cast<char *>(piece.data()), wanted);
        Require(source.gcount() == wanted, HAFS_HOST_READ_FAILED);
        take(piece.data(), wanted);
        left -= wanted;
    }
}

// The file is new. When it can't be completed, nothing of it stays.
template <typename Source>
void CopyInto(const Area &area, const Source &from, const std::u16string &to)
{
    HAFS_FILE_INFO target;
    bool isMade = false;
    const auto make = [&] {
        target = OpenHiddenFile(area.key, to, HAFS_OPEN_CREATE);
        isMade = true;
    };
    try {
        ReadPieces(area, from, [&](const uint8_t *data, uint32_t length) {
            if (!isMade)
                make();
            target.WriteFile(data, length);
        });
        if (!isMade)
            make();
        target.IN_Flush_File_Len();
    } catch (const Failure &) {
        if (isMade)
            try {
                target.Delete();
            } catch (const Failure &) { // the first failure says more
            }
        throw;
    }
}

void CopyOut(const Area &area, const std::u16string &from, const fs::path &to)
{
    std::error_code error;
    const fs::file_status status = fs::symlink_status(to, error);
    Require(!fs::exists(status), HAFS_HOST_FILE_EXISTS);
    SafeFile target(to.u8string());
    Require(target.Write("", 0), HAFS_HOST_FILE_NOT_CREATED);
    ReadPieces(area, from, [&](const uint8_t *data, uint32_t length) {
        Require(target.Write(data, length), HAFS_HOST_WRITE_FAILED);
    });
    if (!target.Commit(SafeFile::Existing::Keep, SafeFile::Disk::DoNotWait))
        Fail(fs::exists(to, error) ? HAFS_HOST_FILE_EXISTS : HAFS_HOST_WRITE_FAILED);
}

// ---- Whole trees ----

void CopyTreeInto(const Area &area, const fs::path &from, const std::u16string &to)
{
    std::error_code error;
    fs::directory_iterator entries(from, error);
    Require(!error, HAFS_HOST_FILE_NOT_FOUND);
    for (; !error && entries != fs::directory_iterator(); entries.increment(error)) {
        const std::string hostName = entries->path().filename().u8string();
        char16_t name[HAFS_MAX_NAME];
        Require(hostName.size() < kLongestHostName, HAFS_NAME_TOO_LONG);
        Require(utf8_to_utf16(hostName.data(), hostName.size(), name, HAFS_MAX_NAME) > 0,
                HAFS_INVALID_PARAMETER);
        const std::u16string target = IN_CheckHAFileName((to + name).c_str());
        std::error_code ignored;
        if (fs::is_directory(entries->symlink_status(ignored))) {
            CreateHiddenDirectory(area.key, target);
            CopyTreeInto(area, entries->path(), target + u'\\');
        } else {
            CopyInto(area, entries->path(), target);
        }
    }
    Require(!error, HAFS_HOST_FILE_NOT_FOUND);
}

// Names from the key must not lead out of the folder: such entries are left out. True when there
// were any.
bool CopyTreeOut(const Area &area, const std::u16string &from, const fs::path &to)
{
    bool hasLeftOut = false;
    for (const DirectoryEntry &entry : ListHiddenDirectory(area.key, from)) {
        char name[kLongestHostName];
        if (utf16_to_utf8(entry.name.c_str(), name, sizeof name) <= 0 || !IsPlainName(name)) {
            hasLeftOut = true;
            continue;
        }
        const fs::path target = to / fs::u8path(name);
        if (!entry.IsDirectory()) {
            CopyOut(area, from + entry.name, target);
            continue;
        }
        std::error_code error;
        Require(fs::create_directory(target, error), HAFS_HOST_DIR_NOT_CREATED);
        fs::permissions(target, fs::perms::owner_all, error);
        hasLeftOut |= CopyTreeOut(area, from + entry.name + u'\\', target);
    }
    return hasLeftOut;
}

void CopyTree(const Area &area, const std::u16string &from, const std::u16string &to)
{
    // It would never end.
    Require(from == u"\\" || to.compare(0, from.size(), from) != 0, HAFS_INVALID_PARAMETER);
    for (const DirectoryEntry &entry : ListHiddenDirectory(area.key, from)) {
        const std::u16string source = from + entry.name, target = to + entry.name;
        if (entry.IsDirectory()) {
            CreateHiddenDirectory(area.key, target);
            CopyTree(area, source + u'\\', target + u'\\');
        } else {
            CopyInto(area, source, target);
        }
    }
}

// A part of a path that begins with a dot could lead anywhere.
void CheckHostFolder(const fs::path &path)
{
    const auto isHidden = [](const fs::path &part) { return part.native()[0] == '.'; };
    Require(path.empty() || std::none_of(std::next(path.begin()), path.end(), isHidden),
            HAFS_INVALID_PARAMETER);
}

// The checks that all copies share.
template <typename From, typename To, typename Work>
uint32_t Copy(const char *function, int device, const From *from, const To *to, Work work)
{
    return Export(function, [&] {
        Require(device != -1 && from && to, HAFS_INVALID_PARAMETER);
        work(Area(device));
    });
}

} // namespace

uint32_t HAFS_CopyHostFileToHA(int device, const char *hostPath, const HAFS_TEXT *path)
{
    return Copy("HAFS_CopyHostFileToHA", device, hostPath, path, [&](const Area &area) {
        CopyInto(area, PathOf(hostPath), IN_CheckHAFileName(UnitsOf(path).c_str()));
    });
}

uint32_t HAFS_CopyHAFileToHost(int device, const HAFS_TEXT *path, const char *hostPath)
{
    return Copy("HAFS_CopyHAFileToHost", device, path, hostPath, [&](const Area &area) {
        CopyOut(area, IN_CheckHAFileName(UnitsOf(path).c_str()), PathOf(hostPath));
    });
}

uint32_t HAFS_CopyHAFileToHA(int device, const HAFS_TEXT *from, const HAFS_TEXT *to)
{
    return Copy("HAFS_CopyHAFileToHA", device, from, to, [&](const Area &area) {
        CopyInto(area, IN_CheckHAFileName(UnitsOf(from).c_str()),
                 IN_CheckHAFileName(UnitsOf(to).c_str()));
    });
}

uint32_t HAFS_CopyHostDirToHA(int device, const char *hostPath, const HAFS_TEXT *path)
{
    return Copy("HAFS_CopyHostDirToHA", device, hostPath, path, [&](const Area &area) {
        const fs::path folder = PathOf(hostPath);
        CheckHostFolder(folder);
        CopyTreeInto(area, folder, WithSeparator(IN_CheckHAFileName(UnitsOf(path).c_str())));
    });
}

uint32_t HAFS_CopyHADirToHost(int device, const HAFS_TEXT *path, const char *hostPath)
{
    return Copy("HAFS_CopyHADirToHost", device, path, hostPath, [&](const Area &area) {
        const bool hasLeftOut = CopyTreeOut(
            area, WithSeparator(IN_CheckHAFileName(UnitsOf(path).c_str())), PathOf(hostPath));
        Require(!hasLeftOut, HAFS_INVALID_NAME);
    });
}

uint32_t HAFS_CopyHADirToHA(int device, const HAFS_TEXT *from, const HAFS_TEXT *to)
{
    return Copy("HAFS_CopyHADirToHA", device, from, to, [&](const Area &area) {
        CopyTree(area, WithSeparator(IN_CheckHAFileName(UnitsOf(from).c_str())),
                 WithSeparator(IN_CheckHAFileName(UnitsOf(to).c_str())));
    });
}
