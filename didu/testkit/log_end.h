#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>

// The last megabyte of a log. One that all programs write into grows from run to run.
inline std::string ReadLogEnd(const std::string &path)
{
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const std::streamoff length = file.tellg();
    file.seekg(std::max<std::streamoff>(length - (1 << 20), 0));
    return {std::istreambuf_iterator<char>(file), {}};
}
