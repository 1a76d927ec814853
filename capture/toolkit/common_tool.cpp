#include "capture/toolkit/common_tool.h"

#include <chrono>
#include <cstdio>
#include <ctime>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>

extern char **environ;

int CCommonTool::gettimeofday(struct timeval *time, struct timezone *zone)
{
    return ::gettimeofday(time, zone);
}

void CCommonTool::GetCurrentTimeEx(int &year, int &month, int &day, int &hour, int &minute,
                                   int &second, int &millisecond)
{
    timeval now;
    ::gettimeofday(&now, nullptr);
    tm local;
    localtime_r(&now.tv_sec, &local);
    year = local.tm_year + 1900;
    month = local.tm_mon + 1;
    day = local.tm_mday;
    hour = local.tm_hour;
    minute = local.tm_min;
    second = local.tm_sec;
    millisecond = static_cast<int>(now.tv_usec / 1000);
}

std::string CCommonTool::GenerateTempFilePathWithTimestamp(std::string folder,
                                                           std::string extension)
{
    int year, month, day, hour, minute, second, millisecond;
    GetCurrentTimeEx(year, month, day, hour, minute, second, millisecond);
    char name[96];
    snprintf(name, sizeof name, "/%4d%02d%02d%02d%02d%02d%03d_%d", year, month, day, hour, minute,
             second, millisecond, m_calls++);
    return folder + name + (extension.rfind('.', 0) == 0 ? "" : ".") + extension;
}

void CCommonTool::msleep(unsigned int milliseconds)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

void CCommonTool::PlaySoundEx(const char *path)
{
    char program[] = "play";
    char *arguments[] = {program, const_cast<char *>(path), nullptr};
    pid_t player;
    if (posix_spawnp(&player, program, nullptr, nullptr, arguments, environ) == 0)
        waitpid(player, nullptr, 0);
}
