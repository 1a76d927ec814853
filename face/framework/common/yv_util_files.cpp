// Files and network interfaces of CYvUtil.
#include "common/file_descriptor.h"
#include "common/safe_file.h"
#include "face/framework/common/yv_util.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <new>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr size_t kSpare = 16;

// The size of a regular file; 0 for anything else.
size_t SizeOf(const FileDescriptor &file)
{
    struct stat status;
    return file.IsOpen() && fstat(file, &status) == 0 && S_ISREG(status.st_mode)
               ? size_t(status.st_size)
               : 0;
}

// As many bytes as there are; negative after an error.
ssize_t ReadAll(const FileDescriptor &file, void *data, size_t size)
{
    size_t done = 0;
    while (done < size) {
        const ssize_t part = read(file, static_cast<char *>(data) + done, size - done);
        if (part < 0 && errno == EINTR)
            continue;
        if (part < 0)
            return -1;
        if (part == 0)
            break;
        done += size_t(part);
    }
    return ssize_t(done);
}

// Without waiting for whoever is at the other end, should it be a pipe.
FileDescriptor OpenToRead(const std::string &path)
{
    return FileDescriptor(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
}

// A device, a pipe or a folder.
bool IsNoPlainFile(const std::string &path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode);
}

// A plain file is replaced whole, or a full disk would cost the old one.
void WriteWhole(const std::string &path, const char *data, size_t size, bool append)
{
    if (!append && !IsNoPlainFile(path)) {
        ReplaceFile(path, data, size, SafeFile::Disk::DoNotWait);
        return;
    }
    const FileDescriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666));
    if (file.IsOpen())
        WriteAll(file, data, size);
}

std::string AddressText(const sockaddr *address)
{
    char text[INET6_ADDRSTRLEN] = "";
    if (address->sa_family == AF_INET)
        inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in *>(address)->sin_addr, text,
                  sizeof text);
    else if (address->sa_family == AF_INET6)
        inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6 *>(address)->sin6_addr, text,
                  sizeof text);
    return text;
}

std::string InterfaceWithAddress(const std::string &address)
{
    ifaddrs *all = nullptr;
    if (getifaddrs(&all) != 0)
        return "";
    std::string name;
    for (const ifaddrs *entry = all; entry && name.empty(); entry = entry->ifa_next)
        if (entry->ifa_addr && AddressText(entry->ifa_addr) == address)
            name = entry->ifa_name;
    freeifaddrs(all);
    return name;
}

} // namespace

void CYvUtil::ReadFileData(const std::string &strPath, std::string &strFileData)
{
    strFileData.clear();
    const FileDescriptor file = OpenToRead(strPath);
    try {
        std::string content(SizeOf(file), '\0');
        const ssize_t size = ReadAll(file, content.data(), content.size());
        content.resize(size_t(std::max<ssize_t>(0, size)));
        strFileData = std::move(content);
    } catch (const std::exception &) { // larger than the memory
    }
}

void CYvUtil::ReadFileData(const std::string &strPath, unsigned char *&pFileData,
                           unsigned int &uFileSize)
{
    pFileData = nullptr;
    const FileDescriptor file = OpenToRead(strPath);
    const size_t size = SizeOf(file);
    if (size == 0 || size > UINT_MAX)
        return;
    pFileData = new (std::nothrow) unsigned char[size + kSpare];
    if (pFileData && ReadAll(file, pFileData, size) == ssize_t(size)) {
        uFileSize = unsigned(size);
        return;
    }
    delete[] pFileData;
    pFileData = nullptr;
}

void CYvUtil::WriteFileData(const std::string &strPath, std::string &strFileData, bool bAppend)
{
    WriteWhole(strPath, strFileData.data(), strFileData.size(), bAppend);
}

void CYvUtil::WriteFileData(const std::string &strPath, const char *szFileData, int iSize,
                            bool bAppend)
{
    if (iSize >= 0)
        WriteWhole(strPath, szFileData, size_t(iSize), bAppend);
}

std::string CYvUtil::GetMacByIp(const std::string &strIp)
{
    const std::string name = InterfaceWithAddress(strIp);
    const FileDescriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (name.empty() || !socket.IsOpen())
        return "";
    ifreq request{};
    strcpy_s(request.ifr_name, sizeof request.ifr_name, name.c_str());
    if (ioctl(socket, SIOCGIFFLAGS, &request) != 0 || request.ifr_flags & IFF_LOOPBACK ||
        ioctl(socket, SIOCGIFHWADDR, &request) != 0)
        return "";
    const auto *mac = reinterpret_cast<const unsigned char *>(request.ifr_hwaddr.sa_data);
    char text[18];
    snprintf(text, sizeof text, "%.2X-%.2X-%.2X-%.2X-%.2X-%.2X", mac[0], mac[1], mac[2], mac[3],
             mac[4], mac[5]);
    return text;
}
