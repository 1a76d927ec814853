#include "didu/shared/secret_memory.h"

#include <new>

#ifdef _WIN32
#include <windows.h>
#else
#include <cstring>
#endif

void WipeMemory(void *memory, size_t size)
{
    if (size == 0)
        return;
#ifdef _WIN32
    SecureZeroMemory(memory, size);
#else
    explicit_bzero(memory, size);
#endif
}

bool SecretBuffer::Ensure(size_t size)
{
    if (m_size >= size)
        return true;
    std::unique_ptr<uint8_t[]> larger(new (std::nothrow) uint8_t[size]);
    if (!larger)
        return false;
    WipeMemory(m_bytes.get(), m_size);
    m_bytes = std::move(larger);
    m_size = size;
    return true;
}
