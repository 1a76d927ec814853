#pragma once

#include <unistd.h>
#include <utility>

// Closes what it holds.
class FileDescriptor
{
public:
    explicit FileDescriptor(int descriptor) : m_descriptor(descriptor) {}
    ~FileDescriptor()
    {
        if (m_descriptor >= 0)
            close(m_descriptor);
    }
    FileDescriptor(const FileDescriptor &) = delete;
    FileDescriptor &operator=(const FileDescriptor &) = delete;

    bool IsOpen() const { return m_descriptor >= 0; }
    operator int() const { return m_descriptor; }
    int Release() { return std::exchange(m_descriptor, -1); } // the caller's from now on

private:
    int m_descriptor;
};
