#pragma once

#include <sys/file.h>

// Releases the lock of an open file. Closing alone isn't enough: a child that was forked in the
// meantime, by any thread, has the file open, too.
struct UnlockAtEnd
{
    explicit UnlockAtEnd(int descriptor) : file(descriptor) {}
    ~UnlockAtEnd() { flock(file, LOCK_UN); }
    UnlockAtEnd(const UnlockAtEnd &) = delete;
    UnlockAtEnd &operator=(const UnlockAtEnd &) = delete;

    const int file;
};
