#pragma once

#include <string>
#include <windows.h>

// Windows wants UTF-16 where everybody else speaks UTF-8. Malformed text becomes empty.

inline std::wstring Wide(const std::string &text)
{
    const auto bytes = static_cast<int>(text.size());
    const int length =
        MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, text.data(), bytes, nullptr, 0);
    std::wstring wide(static_cast<size_t>(length), L'\0');
    MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, text.data(), bytes, wide.data(), length);
    return wide;
}

inline std::string Narrow(const std::wstring &text)
{
    const auto units = static_cast<int>(text.size());
    const int length = WideCharToMultiByte(CP_UTF8, WC_ERR_INVALID_CHARS, text.data(), units,
                                           nullptr, 0, nullptr, nullptr);
    std::string narrow(static_cast<size_t>(length), '\0');
    WideCharToMultiByte(CP_UTF8, WC_ERR_INVALID_CHARS, text.data(), units, narrow.data(), length,
                        nullptr, nullptr);
    return narrow;
}
