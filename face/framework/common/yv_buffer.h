#pragma once

// Bytes that the buffer owns, or somebody else's, who then keeps them alive.
class CYvBuffer
{
public:
    CYvBuffer() = default;
    explicit CYvBuffer(int capacity);
    CYvBuffer(char *data, int size) { shallowCopy(data, size); }
    ~CYvBuffer() { Release(); }
    CYvBuffer(const CYvBuffer &) = delete;
    CYvBuffer &operator=(const CYvBuffer &) = delete;

    bool shallowCopy(char *data, int size); // borrows
    // Owns the copy, which a zero follows: text can be read as such.
    bool deepCopy(const char *data, int size);

    char *data() const { return m_data; }
    int size() const { return m_size; }

private:
    void Release();

    char *m_data = nullptr;
    int m_size = 0;
    int m_capacity = 0; // 0 for borrowed bytes
    bool m_ownship = false;
};
