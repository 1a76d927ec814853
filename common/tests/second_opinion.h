#pragma once

#include "common/safe_file.h"
#include "testkit/temporary_folder.h"

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

// What another program makes of the same input.
inline std::string AskProgram(const std::string &command, const std::string &input)
{
    TemporaryFolder folder;
    ReplaceFile(folder / "in", input.data(), input.size());
    const std::string line = command + " <" + (folder / "in") + " >" + (folder / "out");
    return system(line.c_str()) == 0 ? ReadWhole(folder / "out") : "failed: " + command;
}

inline std::string RandomBytes(size_t count, std::mt19937 &random)
{
    std::string bytes(count, 0);
    for (char &byte : bytes)
        byte = static_cast<char>(random());
    return bytes;
}

inline std::string ToHex(const std::string &bytes)
{
    std::string text;
    for (const char byte : bytes) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", static_cast<unsigned char>(byte));
        text += digits;
    }
    return text;
}

inline std::string FromHex(const std::string &text)
{
    std::string bytes;
    for (size_t i = 0; i < text.size(); i += 2)
        bytes += static_cast<char>(std::stoi(text.substr(i, 2), nullptr, 16));
    return bytes;
}
