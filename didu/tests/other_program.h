#pragma once

#include <cstdlib>
#include <functional>
#include <string>
#include <sys/types.h>

// Programs that run beside a test, on the same simulated machine but with libraries of their own.
//
//     const ProgramForTests kThief("thief", [](const std::string &argument) { ... return 0; });
//     EXPECT_EQ(OtherProgram("thief").Result(), 0);
struct ProgramForTests
{
    ProgramForTests(const char *name, std::function<int(const std::string &argument)> run);
};

class OtherProgram
{
public:
    explicit OtherProgram(const std::string &name, const std::string &argument = "");
    ~OtherProgram(); // kills it when nobody waited for it
    OtherProgram(const OtherProgram &) = delete;
    OtherProgram &operator=(const OtherProgram &) = delete;

    int Result(); // waits for its end; -1 when it crashed
    void Kill();
    pid_t Id() const { return m_process; }

private:
    pid_t m_process = -1;
};

// A number that whoever runs a trial may choose.
inline unsigned FromEnvironment(const char *variable, unsigned usual)
{
    const char *text = getenv(variable);
    return text ? static_cast<unsigned>(atol(text)) : usual;
}
