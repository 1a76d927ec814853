#pragma once

#include <string>
#include <sys/types.h>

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
    // False when there can't be such a file; Add then does nothing. A file that has grown too long
    // begins anew.
    bool Open(const std::string &path, Before before, off_t longest = 0x40000000);
    void Add(const std::string &line) const; // with its line end

private:
    std::string m_path;
    off_t m_longest = 0;
};

// "01AB"
std::string HexOf(const unsigned char *data, size_t length);

long ThreadId();
