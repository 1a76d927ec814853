#include "face/detect/shared/word_reader.h"

#include <cstring>
#include <filesystem>
#include <fstream>

namespace detect
{

WordReader::WordReader(const std::string &path)
{
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error))
        return;
    const uintmax_t size = std::filesystem::file_size(path, error);
    std::ifstream file(path, std::ios::binary);
    if (error || !file)
        return;
    m_words.resize(size / sizeof(int32_t));
    const auto bytes = static_cast<std::streamsize>(m_words.size() * sizeof(int32_t));
    if (!file.read(reinterpret_cast<char *>(m_words.data()), bytes))
        m_words.clear();
}

int WordReader::Int()
{
    if (m_next == m_words.size()) {
        m_failed = true;
        return 0;
    }
    return m_words[m_next++];
}

float WordReader::Float()
{
    const int32_t bits = Int();
    float value;
    std::memcpy(&value, &bits, sizeof value);
    return value;
}

int WordReader::Count(size_t wordsEach)
{
    const int count = Int();
    if (count >= 0 && static_cast<size_t>(count) <= (m_words.size() - m_next) / wordsEach)
        return count;
    m_failed = true;
    return 0;
}

} // namespace detect
