#pragma once

#include <exception>
#include <string>

// An error with its code and the place in the source that found it.
class YvException : public std::exception
{
public:
    YvException() = default;
    YvException(int code, const std::string &_err, const char *_file, int _line)
        : m_iCode(code), m_strErr(_err), m_strFile(_file), m_iLine(_line)
    {
        m_strMsg = "YvException: (" + std::to_string(code) + ") " + _err + " [" + m_strFile + ":" +
                   std::to_string(_line) + "]";
    }
    const char *what() const noexcept override { return m_strMsg.c_str(); }

    std::string m_strMsg;
    int m_iCode = -1;
    std::string m_strErr;
    std::string m_strFile;
    int m_iLine = 0;
};
