#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/log.h"
#include "didu/legacy/transport/trace_file.h"

#include <ctime>
#include <mutex>
#include <unistd.h>

namespace
{

constexpr int kMostFiles = 20;

std::once_flag g_once;
TraceFile &g_file = *new TraceFile; // written once; serves until the very end

void AddLine(const std::string &text)
{
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    char stamp[128];
    snprintf(stamp, sizeof stamp, "%d-%d-%d %d:%d:%d, pid=%u tid=%u: ", local.tm_year + 1900,
             local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
             static_cast<unsigned>(getpid()), static_cast<unsigned>(ThreadId()));
    g_file.Add(stamp + text + "\n");
}

// The log belongs to the process, from the loading of the library on.
const struct HAFSGlobal
{
    HAFSGlobal() { HAFSFsInitLog("VADoRad"); }
} g_global;

} // namespace

void HAFSFsInitLog(const char *name)
{
    if (!name)
        return;
    std::call_once(g_once, [name] {
        for (int i = 0; i < kMostFiles; ++i)
            if (g_file.Open("/tmp/" + std::string(name) + std::to_string(i) + ".txt",
                            TraceFile::Before::Empty))
                return;
    });
}

void HAFSFsDebugPrintStr(const char *tip, const char *value)
{
    AddLine(std::string(tip) + ": " + (value ? value : "=NULL"));
}

void HAFSFsDebugPrintDWORD(const char *tip, unsigned long value)
{
    char text[64];
    snprintf(text, sizeof text, ": %ld, 0x%08xL", static_cast<long>(value),
             static_cast<unsigned>(value));
    AddLine(tip + std::string(text));
}

void HAFSFsDebugPrintHex(const char *tip, const unsigned char *data, unsigned long length)
{
    AddLine(std::string(tip) + ": " + HexOf(data, length));
}

void HAFSFsDebugPrintOneStr(const char *tip)
{
    AddLine(tip);
}

void HAFSFsDebugPrintNullLine()
{
    g_file.Add("\n");
}

void LogResult(const char *function, uint32_t code)
{
    HAFSFsDebugPrintDWORD(function, code);
}
