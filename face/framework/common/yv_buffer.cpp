#include "face/framework/common/yv_buffer.h"

#include <cstring>

namespace
{

constexpr int kSpare = 64;

}

CYvBuffer::CYvBuffer(int capacity)
    : m_data(new char[size_t(capacity)]), m_capacity(capacity), m_ownship(true)
{
}

void CYvBuffer::Release()
{
    if (m_ownship)
        delete[] m_data;
    m_data = nullptr;
    m_size = m_capacity = 0;
    m_ownship = false;
}

bool CYvBuffer::shallowCopy(char *data, int size)
{
    Release();
    m_data = data;
    m_size = size;
    return true;
}

bool CYvBuffer::deepCopy(const char *data, int size)
{
    if (!m_ownship || m_capacity <= size) {
        char *copy = new char[size_t(size) + kSpare];
        memcpy(copy, data, size_t(size)); // the old bytes may be the source
        Release();
        m_data = copy;
        m_capacity = size + kSpare;
        m_ownship = true;
    } else {
        memmove(m_data, data, size_t(size));
    }
    m_size = size;
    m_data[size] = '\0';
    return true;
}
