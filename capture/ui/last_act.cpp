#include "capture/ui/last_act.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>
#include <utility>

namespace
{

[[noreturn]] void EndAtOnce()
{
    fflush(nullptr);
    _exit(EXIT_FAILURE);
}

struct Curtain
{
    ~Curtain()
    {
        if (!act)
            return;
        static const std::function<void()> again = act;
        std::atexit(EndAtOnce);
        std::atexit([] { again(); });
        std::exchange(act, nullptr)();
        EndAtOnce(); // what the other threads work with would be destroyed under their hands
    }

    std::function<void()> act;
};

// An exit destroys the variables of its thread before anything else.
thread_local Curtain g_curtain;

} // namespace

LastAct::LastAct(std::function<void()> act)
{
    g_curtain.act = std::move(act);
}

LastAct::~LastAct()
{
    g_curtain.act = nullptr;
}
