#include "common/file_descriptor.h"
#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/legacy/hafs/shared_table.h"

#include <algorithm>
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
    struct stat status;
    if (lstat(path.c_str(), &status) != 0) {
        const FileDescriptor file(
            open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        if (file.IsOpen())
            fchmod(file, 0666); // older programs of other users open it to write
        Require(lstat(path.c_str(), &status) == 0, HAFS_UNKNOWN_ERROR);
    }
    Require(S_ISREG(status.st_mode), HAFS_UNKNOWN_ERROR);
    return static_cast<key_t>((status.st_ino & 0xFFFF) | (status.st_dev & 0xFF) << 16 |
                              kProject << 24);
}

void *Attach(int segment)
{
    void *const memory = segment < 0 ? reinterpret_cast<void *>(-1) : shmat(segment, nullptr, 0);
    return memory == reinterpret_cast<void *>(-1) ? nullptr : memory;
}

// Its file was deleted, and a later one may lead there again. Whoever finds it then must see that
// nobody uses it. Anybody may have written that number: other memory isn't ours to touch.
void GiveUp(int segment, size_t size)
{
    shmid_ds status;
    if (shmctl(segment, IPC_STAT, &status) != 0 || status.shm_segsz != size ||
        static_cast<unsigned>(status.shm_perm.__key) >> 24 != kProject)
        return;
    if (void *const memory = Attach(segment)) {
        *static_cast<uint32_t *>(memory) = 0;
        shmdt(memory);
    }
    shmctl(segment, IPC_RMID, nullptr); // only its owner can do that
}

} // namespace

// The count stands in front of the table.
SharedTable::SharedTable(const std::string &serial, const std::string &, size_t length,
                         uint32_t &filled)
    : m_name("/tmp/" + SharedNameOf(serial))
{
    const size_t size = length + sizeof(uint32_t);
    int segment = -1;
    for (int i = 0; i < 3 && segment < 0; ++i) {
        segment = shmget(KeyOf(m_name), size, IPC_CREAT | 0666);
        // A smaller one is of an earlier format, or some other program's: another file, another
        // key.
        if (segment < 0 && errno == EINVAL)
            unlink(m_name.c_str());
    }
    void *const memory = Attach(segment);
    Require(memory != nullptr, HAFS_UNKNOWN_ERROR);
    m_entries = static_cast<uint32_t *>(memory) + 1;
    m_id = static_cast<uint32_t>(segment) + 1;
    m_isNew = filled != m_id;
    if (m_isNew && filled != 0)
        GiveUp(static_cast<int>(filled - 1), size);
    if (m_isNew)
        filled = 0;
}

SharedTable::~SharedTable()
{
    shmdt(m_entries - 1);
}

uint32_t SharedTable::UseCount() const
{
    return m_entries[-1];
}

void SharedTable::Count(int64_t change)
{
    m_entries[-1] = static_cast<uint32_t>(std::max<int64_t>(m_entries[-1] + change, 0));
}

void SharedTable::SDFsDeleteSHM()
{
    if (UseCount() > 0)
        return;
    shmctl(static_cast<int>(m_id - 1), IPC_RMID, nullptr);
    unlink(m_name.c_str());
}
