// What the thread sanitizer can't see in libraries that were built without it. Programs with this
// file complain of our own races only.

#ifdef __SANITIZE_THREAD__

#include <QReadWriteLock>
#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>

// Their own ways of handing work from thread to thread
extern "C" const char *__tsan_default_suppressions()
{
    return "race:QWaitCondition\nrace:libglib\nrace:libumockdev\nrace:libopencv\n"
           "deadlock:libgdal\n";
}

namespace
{

// Qt's own operation behind the one of the same name below.
void CallQt(const char *symbol, QReadWriteLock *lock)
{
    using Operation = void (*)(QReadWriteLock *);
    reinterpret_cast<Operation>(dlsym(RTLD_NEXT, symbol))(lock);
}

} // namespace

// Qt's read-write locks, announced: else everything that they guard would look unguarded.
void QReadWriteLock::lockForRead()
{
    CallQt("_ZN14QReadWriteLock11lockForReadEv", this);
    __tsan_acquire(this);
}

void QReadWriteLock::lockForWrite()
{
    CallQt("_ZN14QReadWriteLock12lockForWriteEv", this);
    __tsan_acquire(this);
}

void QReadWriteLock::unlock()
{
    __tsan_release(this);
    CallQt("_ZN14QReadWriteLock6unlockEv", this);
}

#endif
