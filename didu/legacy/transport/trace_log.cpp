#include "didu/legacy/transport/trace_log.h"

#include "didu/legacy/transport/trace_file.h"

#include <atomic>
#include <ctime>
#include <mutex>
#include <unistd.h>

namespace
{

std::once_flag g_once;
TraceFile &g_file = *new TraceFile; // written once; serves until the very end
std::atomic<bool> g_isOn{false};

void AddLine(const std::string &text)
{
    if (!g_isOn)
        return;
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    char stamp[96];
    const size_t length = strftime(stamp, sizeof stamp, "%Y-%m-%d %H:%M:%S", &local);
    snprintf(stamp + length, sizeof stamp - length, " pid=%d,tid=%ld", getpid(), ThreadId());
    g_file.Add(stamp + text + "\n");
}

} // namespace

void DIdu_InitLog(const char *name)
{
    std::call_once(g_once, [name] {
        g_file.Open("/tmp/" + std::string(name) + ".txt", TraceFile::Before::Keep);
        g_isOn = true;
    });
}

void DIdu_DebugPrintStr(const char *tip, const char *value)
{
    AddLine(std::string(" ") + tip + ": " + (value ? value : "=NULL"));
}

void DIdu_DebugPrintDWORD(const char *tip, unsigned long value)
{
    char text[64];
    snprintf(text, sizeof text, ": %ld, 0x%08xL", static_cast<long>(value),
             static_cast<unsigned>(value));
    AddLine(std::string(" ") + tip + text);
}

void DIdu_DebugPrintHex(const char *tip, const unsigned char *data, unsigned long length)
{
    AddLine(std::string(" ") + tip + ": " + HexOf(data, length));
}

void DIdu_DebugPrintOneStr(const char *tip)
{
    AddLine(std::string(" ") + tip);
}

void DIdu_DebugPrintNullLine()
{
    if (g_isOn)
        g_file.Add("\n");
}
