#include "didu/transport/key_names.h"

#include <algorithm>
#include <sstream>

namespace
{

constexpr size_t kLongestPart = 31;

struct Line
{
    std::string serial;
    std::string port;
    bool taken = false;
};

// Devices choose their serials: nothing in them may pass for the table's own signs.
std::string Plain(std::string text)
{
    text = text.substr(0, kLongestPart);
    std::replace_if(
        text.begin(), text.end(), [](unsigned char c) { return c <= ' ' || c > '~' || c == '@'; },
        '_');
    return text;
}

std::vector<Line> ReadLines(const std::string &table)
{
    std::vector<Line> lines;
    std::istringstream text(table);
    for (std::string line; std::getline(text, line);) {
        const size_t tab = std::min(line.find('\t'), line.size());
        lines.push_back(
            {Plain(line.substr(0, tab)), Plain(line.substr(std::min(tab + 1, line.size())))});
    }
    return lines;
}

template <typename Predicate>
size_t FindFree(std::vector<Line> &lines, Predicate isWanted)
{
    const auto found = std::find_if(lines.begin(), lines.end(), [&](const Line &line) {
        return !line.taken && isWanted(line);
    });
    if (found != lines.end())
        found->taken = true;
    return found - lines.begin();
}

KeyName NameOf(const std::vector<Line> &lines, size_t at)
{
    const Line &line = lines[at];
    const bool isFirst = std::none_of(lines.begin(), lines.begin() + at, [&](const Line &earlier) {
        return earlier.serial == line.serial;
    });
    const bool serialSuffices = !line.serial.empty() && isFirst;
    return {static_cast<int>(at) + 1, serialSuffices ? line.serial : line.serial + "@" + line.port};
}

} // namespace

std::vector<KeyName> NameKeys(const std::vector<UsbScsiDevice> &keys, const std::string &table,
                              std::string &addition)
{
    std::vector<Line> lines = ReadLines(table);
    const size_t known = lines.size();
    std::vector<size_t> places(keys.size(), SIZE_MAX);

    // Those that stay where they were come first: a twin must not take their line.
    for (const bool mayHaveMoved : {false, true})
        for (size_t i = 0; i < keys.size(); ++i) {
            const std::string serial = Plain(keys[i].serial), port = Plain(keys[i].port);
            if (places[i] < lines.size() || (mayHaveMoved && serial.empty()))
                continue;
            places[i] = FindFree(lines, [&](const Line &line) {
                return line.serial == serial && (mayHaveMoved || line.port == port);
            });
        }
    for (size_t i = 0; i < keys.size(); ++i) {
        if (places[i] < known)
            continue;
        places[i] = lines.size();
        lines.push_back({Plain(keys[i].serial), Plain(keys[i].port), true});
        addition += lines.back().serial + '\t' + lines.back().port + '\n';
    }

    std::vector<KeyName> names;
    for (const size_t place : places)
        names.push_back(NameOf(lines, place));
    return names;
}
