#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

// A folder of a test's own, gone with the test.
class TemporaryFolder
{
public:
    TemporaryFolder()
    {
        std::string pattern = (std::filesystem::temp_directory_path() / "v4test-XXXXXX").string();
        if (!mkdtemp(pattern.data()))
            throw std::runtime_error("no temporary folder");
        m_path = pattern;
    }
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }
    TemporaryFolder(const TemporaryFolder &) = delete;
    TemporaryFolder &operator=(const TemporaryFolder &) = delete;

    std::string Path() const { return m_path; }
    std::string operator/(const std::string &name) const { return m_path + "/" + name; }

    // Number of entries, hidden ones included.
    size_t Count() const
    {
        using Entries = std::filesystem::directory_iterator;
        return static_cast<size_t>(std::distance(Entries(m_path), Entries()));
    }

private:
    std::string m_path;
};

inline std::string ReadWhole(const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
