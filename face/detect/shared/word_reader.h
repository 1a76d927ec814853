#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace detect
{

// Hands out the 32-bit words of a file one after another. Past the end, or when a list says that it
// is longer than the rest of the file, it hands out zeros and remembers that the file is no good.
class WordReader
{
public:
    explicit WordReader(const std::string &path); // a file that can't be read counts as empty

    bool Failed() const { return m_failed; }
    int Int();
    float Float();

    // How many entries follow: 0 unless the file holds as many, of as many words each.
    int Count(size_t wordsEach);

    // Reads a count and as many entries.
    template <typename Entry, typename ReadEntry>
    void List(std::vector<Entry> &entries, size_t wordsEach, ReadEntry readEntry)
    {
        const int count = Count(wordsEach);
        entries.reserve(count);
        for (int i = 0; i < count; i++)
            entries.push_back(readEntry());
    }

private:
    std::vector<int32_t> m_words;
    size_t m_next = 0;
    bool m_failed = false;
};

} // namespace detect
