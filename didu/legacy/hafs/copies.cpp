#include "common/safe_file.h"
#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/files.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/text.h"
#include "didu/shared/tree_copy.h"

#include <filesystem>
#include <fstream>
#include <functional>

namespace
{

namespace fs = std::filesystem;

constexpr uint64_t kLongestFile = UINT32_MAX;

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

// A copy there would never end.
void CheckIsApart(const std::u16string &from, const std::u16string &to)
{
    const std::u16string folder = WithSeparator(from);
    Require(folder == u"\\" || WithSeparator(to).compare(0, folder.size(), folder) != 0,
            HAFS_INVALID_PARAMETER);
}

// What TreeCopy needs. Folders that exist are refused, as files are.
struct TreeArea
{
    const Area area;
    using Take = std::function<void(const TreeEntry &entry)>;

    uint32_t List(const fs::path &folder, const Take &take) const
    {
        std::error_code error, ignored;
        fs::directory_iterator entries(folder, error);
        for (; !error && entries != fs::directory_iterator(); entries.increment(error))
            take(TreeEntry::OnHost(entries->path().filename().u8string(),
                                   fs::is_directory(entries->symlink_status(ignored))));
        return error ? HAFS_HOST_FILE_NOT_FOUND : HAFS_SUCCESS;
    }
    uint32_t List(const std::u16string &folder, const Take &take) const
    {
        ListHiddenDirectory(area.key, folder, [&](const DirectoryEntry &found) {
            take(TreeEntry::OnKey(found.name, found.IsDirectory()));
        });
        return HAFS_SUCCESS;
    }

    // What the host can't name is left out on the way there. How long names may be, its disk
    // decides.
    fs::path Below(const fs::path &folder, const TreeEntry &entry) const
    {
        Require(!entry.hostName.empty(), HAFS_INVALID_NAME);
        fs::path path = folder / fs::u8path(entry.hostName);
        std::error_code error;
        Require(fs::status_known(fs::symlink_status(path, error)) ||
                    error != std::errc::filename_too_long,
                HAFS_INVALID_NAME);
        return path;
    }
    std::u16string Below(const std::u16string &folder, const TreeEntry &entry) const
    {
        Require(!entry.name.empty(), HAFS_INVALID_PARAMETER);
        const std::u16string path = WithSeparator(folder) + entry.name;
        Require(path.size() <= kLongestName, HAFS_NAME_TOO_LONG);
        return path;
    }
    bool IsPassedOver(uint32_t result) const { return result == HAFS_INVALID_NAME; }

    void MakeFolder(const fs::path &, const std::u16string &to) const
    {
        CreateHiddenDirectory(area.key, IN_CheckHAFileName(to.c_str()));
    }
    void MakeFolder(const std::u16string &, const fs::path &to) const
    {
        std::error_code error;
        Require(fs::create_directory(to, error), HAFS_HOST_DIR_NOT_CREATED);
        fs::permissions(to, fs::perms::owner_all, error);
    }
    void MakeFolder(const std::u16string &from, const std::u16string &to) const
    {
        CheckIsApart(from, to);
        CreateHiddenDirectory(area.key, to);
    }

    void CopyFile(const fs::path &from, const std::u16string &to) const
    {
        CopyInto(area, from, IN_CheckHAFileName(to.c_str()));
    }
    void CopyFile(const std::u16string &from, const fs::path &to) const { CopyOut(area, from, to); }
    void CopyFile(const std::u16string &from, const std::u16string &to) const
    {
        CopyInto(area, from, to);
    }
};

template <typename To>
void CopyTreeFromKey(const Area &area, const std::u16string &from, const To &to)
{
    CheckHiddenTree(area.key, from);
    TreeCopy<TreeArea>({area}).Run(from, to);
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
        TreeCopy<TreeArea>({area}).Run(folder, IN_CheckHAFileName(UnitsOf(path).c_str()));
    });
}

uint32_t HAFS_CopyHADirToHost(int device, const HAFS_TEXT *path, const char *hostPath)
{
    return Copy("HAFS_CopyHADirToHost", device, path, hostPath, [&](const Area &area) {
        CopyTreeFromKey(area, IN_CheckHAFileName(UnitsOf(path).c_str()), PathOf(hostPath));
    });
}

uint32_t HAFS_CopyHADirToHA(int device, const HAFS_TEXT *from, const HAFS_TEXT *to)
{
    return Copy("HAFS_CopyHADirToHA", device, from, to, [&](const Area &area) {
        const std::u16string source = IN_CheckHAFileName(UnitsOf(from).c_str()),
                             target = IN_CheckHAFileName(UnitsOf(to).c_str());
        CheckIsApart(source, target);
        CopyTreeFromKey(area, source, target);
    });
}
