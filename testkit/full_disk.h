#pragma once

#include <csignal>

#include <sys/resource.h>

// While it lives, no file of this process can grow beyond that many bytes: writing fails as it does
// on a full disk.
class FullDisk
{
public:
    explicit FullDisk(rlim_t room = 100)
    {
        m_signal = std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &m_old);
        const rlimit limit{room, m_old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_old);
        std::signal(SIGXFSZ, m_signal);
    }
    FullDisk(const FullDisk &) = delete;
    FullDisk &operator=(const FullDisk &) = delete;

private:
    rlimit m_old{};
    void (*m_signal)(int);
};
