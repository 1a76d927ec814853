#pragma once

#include <utility>
#include <windows.h>

// Owns a handle of the system.
class WindowsHandle
{
public:
    explicit WindowsHandle(HANDLE handle = nullptr) : m_handle(handle) {}
    ~WindowsHandle()
    {
        if (IsOpen())
            CloseHandle(m_handle);
    }
    WindowsHandle(WindowsHandle &&other) noexcept : m_handle(std::exchange(other.m_handle, nullptr))
    {
    }
    WindowsHandle &operator=(WindowsHandle &&other) noexcept
    {
        std::swap(m_handle, other.m_handle);
        return *this;
    }

    bool IsOpen() const { return m_handle && m_handle != INVALID_HANDLE_VALUE; }
    HANDLE Get() const { return m_handle; }

private:
    HANDLE m_handle;
};
