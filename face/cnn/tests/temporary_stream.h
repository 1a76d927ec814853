#pragma once

#include <cstdio>
#include <string>

// A stream over bytes in memory's place: a file without a name.
class TemporaryStream
{
public:
    explicit TemporaryStream(const std::string &content = {}) : m_file(std::tmpfile())
    {
        std::fwrite(content.data(), 1, content.size(), m_file);
        std::rewind(m_file);
    }
    ~TemporaryStream() { std::fclose(m_file); }
    TemporaryStream(const TemporaryStream &) = delete;
    TemporaryStream &operator=(const TemporaryStream &) = delete;

    operator std::FILE *() const { return m_file; }

    std::string Content() const
    {
        const long place = std::ftell(m_file);
        std::fseek(m_file, 0, SEEK_END);
        std::string content(std::ftell(m_file), '\0');
        std::rewind(m_file);
        const size_t read = std::fread(content.data(), 1, content.size(), m_file);
        std::fseek(m_file, place, SEEK_SET);
        return content.substr(0, read);
    }

private:
    std::FILE *m_file;
};
