#include "didu/transport/keylink.h"
#include "didu/transport/pal.h"

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <mutex>

namespace
{

std::mutex g_mutex;
FILE *g_file = nullptr; // guarded by g_mutex
std::atomic<bool> g_fileIsOpen{false};

int LevelOfEnvironment()
{
    static const int level = [] {
        const char *text = getenv("DIDU_LOG");
        return !text ? 0 : strcmp(text, "2") == 0 ? 2 : strcmp(text, "1") == 0 ? 1 : 0;
    }();
    return level;
}

// Names that come from keys and callers must not forge lines of their own.
void MakePlain(char *text)
{
    for (; *text; ++text)
        if (static_cast<unsigned char>(*text) < 0x20 || *text == 0x7F)
            *text = '?';
}

void WriteLine(const char *tag, const char *text)
{
    using namespace std::chrono;
    const auto now = system_clock::now();
    const time_t seconds = system_clock::to_time_t(now);
    const auto milliseconds = static_cast<int>(now.time_since_epoch() / 1ms % 1000);
    const tm local = LocalTime(seconds);
    char time[32] = "";
    strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &local);
    FILE *file = g_file ? g_file : stderr;
    fprintf(file, "%s.%03d %ld %s: %s\n", time, milliseconds, ProcessId(), tag, text);
    fflush(file);
}

void Close()
{
    if (!g_file)
        return;
    WriteLine("LOG", "=== Native debug log closed ===");
    fclose(g_file);
    g_file = nullptr;
    g_fileIsOpen = false;
}

} // namespace

int debug_log_level(void)
{
    return g_fileIsOpen ? 2 : LevelOfEnvironment();
}

void debug_log_msg(const char *tag, const char *format, ...)
{
    if (debug_log_level() == 0 || !format)
        return;
    char text[1024];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof text, format, values);
    va_end(values);
    MakePlain(text);
    const std::lock_guard<std::mutex> lock(g_mutex);
    WriteLine(tag ? tag : "", text);
}

int debug_log_open(const char *path)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    Close();
    if (!path)
        return 0;
    g_file = OpenLogFile(path);
    if (!g_file)
        return -1;
    g_fileIsOpen = true;
    WriteLine("LOG", "=== Native debug log opened ===");
    return 0;
}

void debug_log_close(void)
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    Close();
}
