#include "capture/camera/discovery/camera_log.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <mutex>

void LOGOut(const char *format, ...)
{
    static std::mutex mutex;
    static FILE *file = nullptr;
    const std::lock_guard lock(mutex);
    if (!file)
        file = fopen("vplog_lumidesk.txt", "we");
    if (!file)
        return;
    char message[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const long long milliseconds =
        std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
    fprintf(file, "Time: %lld ms - %s\n", milliseconds, message);
    fflush(file);
}
