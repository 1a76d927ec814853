#include "didu/testkit/crypto/random_source.h"

#include <openssl/rand.h>
#include <stdexcept>

void RandomSource::Queue(const Bytes &bytes)
{
    std::lock_guard lock(m_mutex);
    m_queued.insert(m_queued.end(), bytes.begin(), bytes.end());
}

Bytes RandomSource::Take(size_t length)
{
    Bytes bytes(length);
    if (length > 0 && RAND_bytes(bytes.data(), static_cast<int>(length)) != 1)
        throw std::runtime_error("no random numbers");
    std::lock_guard lock(m_mutex);
    for (size_t i = 0; i < length && !m_queued.empty(); ++i) {
        bytes[i] = m_queued.front();
        m_queued.pop_front();
    }
    return bytes;
}
