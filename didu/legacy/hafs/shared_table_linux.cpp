#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/legacy/hafs/shared_table.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr unsigned kProject = 0x5F;

// What ftok answers for the file, which is made when it is missing; never through a link that
// somebody else planted.
key_t KeyOf(const std::string &path)
{
    int file = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0 && errno == ENOENT) {
        file = open(path.c_str(), O_RDONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0666);
        if (file >= 0)
            fchmod(file, 0666); // older programs open it to write
    }
    struct stat status;
    const bool isThere = file >= 0 && fstat(file, &status) == 0 && S_ISREG(status.st_mode);
    if (file >= 0)
        close(file);
    Require(isThere, HAFS_UNKNOWN_ERROR);
    return static_cast<key_t>((status.st_ino & 0xFFFF) | (status.st_dev & 0xFF) << 16 |
                              kProject << 24);
}

} // namespace

SharedTable::SharedTable(const std::string &serial, size_t length)
    : m_keyFile("/tmp/" + SharedNameOf(serial))
{
    const size_t size = length + sizeof(uint32_t);
    for (int i = 0; i < 3 && m_segment < 0; ++i) {
        const key_t key = KeyOf(m_keyFile);
        m_segment = shmget(key, size, IPC_CREAT | IPC_EXCL | 0666);
        m_isNew = m_segment >= 0;
        if (!m_isNew)
            m_segment = shmget(key, size, 0666);
        // A smaller one is of an earlier format, or some other program's: another file, another
        // key.
        if (m_segment < 0 && errno == EINVAL)
            unlink(m_keyFile.c_str());
    }
    void *const memory =
        m_segment < 0 ? reinterpret_cast<void *>(-1) : shmat(m_segment, nullptr, 0);
    Require(memory != reinterpret_cast<void *>(-1), HAFS_UNKNOWN_ERROR);
    m_useCount = static_cast<uint32_t *>(memory);
}

SharedTable::~SharedTable()
{
    shmdt(m_useCount);
}

void SharedTable::Remove()
{
    shmctl(m_segment, IPC_RMID, nullptr);
    unlink(m_keyFile.c_str());
}
