#pragma once

#include <ostream>
#include <streambuf>
#include <string>

// Collects what a thread writes until it flushes, and makes a line of the log from it. Each thread
// has a text of its own: the writers hold different locks.
class CYvLogStrStreamBuf : public std::streambuf
{
public:
    size_t pcount() const { return Text().size(); }       // waits for this thread's flush
    void freeze(bool isFrozen) { IsFrozen() = isFrozen; } // for this thread, until its flush

protected:
    int sync() override;
    int_type overflow(int_type character) override;
    std::streamsize xsputn(const char *text, std::streamsize size) override;

private:
    static std::string &Text();
    static bool &IsFrozen(); // takes no more text
};

class CYvLogOSteam : public std::ostream
{
public:
    CYvLogOSteam() : std::ostream(nullptr) { std::ostream::rdbuf(&m_strBuf); }
    virtual CYvLogStrStreamBuf *rdbuf() { return &m_strBuf; }
    void freeze(bool isFrozen) { m_strBuf.freeze(isFrozen); }
    size_t pcount() const { return m_strBuf.pcount(); }

private:
    CYvLogStrStreamBuf m_strBuf;
};

inline CYvLogOSteam g_yvOStream; // the stream of the log
