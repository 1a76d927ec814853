#pragma once

#include <string>

// A log in the folder for everybody's temporary files. Only its owner can read it, and a link or a
// file of somebody else in its place is left alone.
class TraceFile
{
public:
    enum class Before
    {
        Keep,
        Empty
    };
    // False when there can't be such a file; Add then does nothing.
    bool Open(const std::string &path, Before before);
    void Add(const std::string &line) const; // with its line end

private:
    std::string m_path;
};

// "01AB"
std::string HexOf(const unsigned char *data, size_t length);

long ThreadId();
