/*
 * Fills each request from the kernel, then writes queued bytes over its front in the order they
 * were queued.
 */
#include "didu/testkit/crypto/random_source.h"

#include <stdexcept>
#include <sys/random.h>

void RandomSource::Queue(const Bytes &bytes)
{
    std::lock_guard lock(m_mutex);
    m_queued.insert(m_queued.end(), bytes.begin(), bytes.end());
}

Bytes RandomSource::Take(size_t length)
{
    Bytes bytes(length);
    for (size_t done = 0; done < length;) {
        // getrandom may deliver less than asked, so the loop goes on behind what came.
        const ssize_t got = getrandom(&bytes[done], length - done, 0);
        if (got < 0)
            throw std::runtime_error("no random numbers");
        done += static_cast<size_t>(got);
    }
    std::lock_guard lock(m_mutex);
    // With five bytes queued, a request for eight gets those five and three from the kernel.
    for (size_t i = 0; i < length && !m_queued.empty(); ++i) {
        bytes[i] = m_queued.front();
        m_queued.pop_front();
    }
    return bytes;
}
