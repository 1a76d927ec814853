#pragma once

#include <string>
#include <vector>

// One file: its path split into parts and, while open, a descriptor that the object owns. An
// object is used by one thread at a time; the static operations work on any path and thread.
//
// The path needs at least one "/": a bare file name leaves every part empty.
class CFilePro
{
public:
    // Results of the static operations that give an int.
    static constexpr int kOk = 0;
    static constexpr int kNoFolder = -2989;       // name empty, or the folder can't be opened
    static constexpr int kNoFile = -2991;         // file to load does not exist
    static constexpr int kNotTransferred = -2995; // not everything was read or written
    static constexpr int kNotOpened = -2996;
    static constexpr int kFolderNotMade = -2999;
    static constexpr int kPathTooLong = -3000; // more than 260 characters

    // Bits of open().
    static constexpr int kRead = 1;
    static constexpr int kWrite = 2; // also creates a missing file
    static constexpr int kAppend = 4;
    static constexpr int kTruncate = 8;

    // Bits of EnumFiles().
    static constexpr int kFiles = 1; // regular files and character devices
    static constexpr int kFolders = 2;
    static constexpr int kLinks = 4;

    explicit CFilePro(const std::string &path);
    ~CFilePro();
    CFilePro(const CFilePro &) = delete;
    CFilePro &operator=(const CFilePro &) = delete;

    void setFile(const std::string &path);
    void setFileName(const std::string &path);

    // For C:\data\scan.page.jpg:
    std::string filePath() const;         // C:/data/scan.page.jpg
    std::string absoluteFilePath() const; // the same: no path is made absolute
    std::string absolutePath() const;     // C:/data
    std::string fileName() const;         // scan.page.jpg
    std::string baseName() const;         // scan
    std::string completeBaseName() const; // scan.page
    std::string suffix() const;           // jpg
    std::string completeSuffix() const;   // page.jpg

    bool exists() const;
    int mkdir() const;
    long size() const;
    bool remove() const;
    bool rename(const std::string &newPath) const; // the object keeps its old path
    std::string mimeType() const;                  // "image/jpeg" or empty
    int GetFileType() const;   // 0 JPEG, 1 BMP, 2 PNG, ...; -2 unknown suffix, -1 no suffix
    long birthTime() const;    // status change, seconds since 1970; -1 when unreadable
    long lastModified() const; // seconds since 1970; -1 when unreadable

    bool open(int mode);
    long read(void *buffer, unsigned int size);
    unsigned int readLine(char *buffer, unsigned int length); // keeps the line feed
    long write(const void *data, unsigned int length);
    bool seek(long offset); // from the current position
    long pos() const;
    void close();

    static bool exists(const std::string &path);
    // Makes every folder that is followed by a separator: for "/a/b/c.txt" /a and /a/b.
    static int mkdir(const std::string &path);
    static long size(const std::string &path); // 0 when missing or unreadable
    static bool remove(const std::string &path);
    static bool rename(const std::string &oldPath, const std::string &newPath);
    static int LoadFile(const std::string &path, void *buffer, unsigned long capacity);
    // Makes the folders, then replaces the file whole or not at all.
    static int SaveFile(const void *data, int length, const std::string &path);
    // Appends to the list. The folder is given with its trailing "/".
    static int EnumFiles(const std::string &folder, std::vector<std::string> &list, int kinds,
                         bool recursive);
    // Folder of the library or program that holds this code, with a trailing "/".
    static std::string GetCurrentFolder();
    static std::string tempPath(); // "/tmp/"
    // Puts the value in front of a list like PATH unless it is in it. For start-up only: other
    // threads may be reading the environment.
    static void AddToEnv(const std::string &name, const std::string &value);
    static void AddToPath(const std::string &folder);

    // An address inside this module, for GetCurrentFolder.
    CFilePro *empty_dladdr();

private:
    std::string m_filePath;
    std::string m_absolutePath;
    std::string m_fileName;
    std::string m_baseName;
    std::string m_completeBaseName;
    std::string m_suffix;
    std::string m_completeSuffix;
    int m_descriptor = -1;
};
