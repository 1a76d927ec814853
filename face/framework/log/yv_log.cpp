#include "face/framework/log/yv_log.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <log4cpp/Category.hh>
#include <log4cpp/PatternLayout.hh>
#include <log4cpp/RollingFileAppender.hh>
#include <pthread.h>
#include <unistd.h>

namespace
{

constexpr int kDefaultFileSize = 5; // MiB
constexpr int kMostRolledFiles = 9999;
constexpr size_t kMessageSize = 2048;

tm Today()
{
    const time_t now = time(nullptr);
    tm today{};
    localtime_r(&now, &today);
    return today;
}

int DayOfYear(const tm &day)
{
    return day.tm_yday + 1;
}

std::string FileName(const char *path)
{
    const char *slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

} // namespace

void CYvLogImpl::YvInitLog(const std::string &strLogDir, int MaxFileSize, int MaxFileRolling,
                           int iDebugLevel, std::string strLogFilePrefix)
{
    if (iDebugLevel < 0 || m_bInited)
        return;
    if (!m_strLogFilePrefix.empty())
        log4cpp::Category::getInstance(m_strLogFilePrefix).removeAllAppenders();
    m_YvLogLevel = iDebugLevel;
    m_strLogDir = strLogDir;
    m_iMaxFileSize = MaxFileSize < 1 ? kDefaultFileSize : MaxFileSize;
    m_iMaxFileRolling = std::clamp(MaxFileRolling, 0, kMostRolledFiles);
    m_strLogFilePrefix = std::move(strLogFilePrefix);
    InitLog4cppLog();
    m_bInited = true;
}

void CYvLogImpl::InitLog4cppLog()
{
    const std::lock_guard<std::mutex> lock(m_logMutex);
    const std::string path =
        (std::filesystem::path(m_strLogDir) / m_strLogFilePrefix).string() + ".log";
    auto *layout = new log4cpp::PatternLayout;
    layout->setConversionPattern("%d: %p %c %x: %m%n");
    auto *appender =
        new log4cpp::RollingFileAppender("rolling-appender", path, size_t(m_iMaxFileSize) << 20,
                                         unsigned(m_iMaxFileRolling), true, 0644);
    appender->setLayout(layout);

    log4cpp::Category &category = log4cpp::Category::getInstance(m_strLogFilePrefix);
    category.removeAllAppenders();
    category.addAppender(appender); // owns it, as the appender owns its layout
    category.setPriority(log4cpp::Priority::INFO);
    m_iDayOfYear = DayOfYear(Today());
}

// Goes to the root category, which has a file only where the program gives it one.
void CYvLogImpl::WriteDayBanner()
{
    const tm today = Today();
    if (DayOfYear(today) == m_iDayOfYear)
        return;
    const std::lock_guard<std::mutex> lock(m_logMutex);
    if (DayOfYear(today) == m_iDayOfYear)
        return;
    m_iDayOfYear = DayOfYear(today);
    char banner[64];
    snprintf(banner, sizeof banner,
             "===============%d-%02d-%02d===============", today.tm_year + 1900, today.tm_mon + 1,
             today.tm_mday);
    log4cpp::Category::getRoot().log(log4cpp::Priority::INFO, std::string(banner));
}

void CYvLogImpl::YvWriteLog(EYvLogLevel, const char *szFile, int nLine, const char *szMsg, ...)
{
    if (!m_bInited || !szFile)
        return;
    char message[kMessageSize];
    va_list arguments;
    va_start(arguments, szMsg);
    const int length = vsnprintf(message, sizeof message, szMsg, arguments);
    va_end(arguments);
    if (length < 0)
        return;
    try {
        WriteDayBanner();
        const std::string line = "[" + std::to_string(getpid()) + ":" +
                                 std::to_string(pthread_self()) + "] " + message + "{" +
                                 FileName(szFile) + "(" + std::to_string(nLine) + ")}";
        log4cpp::Category::getInstance(m_strLogFilePrefix).log(log4cpp::Priority::INFO, line);
    } catch (const std::exception &) {
        // The log is the last place that could tell.
    }
}

std::ostream *CYvLogImpl::GetLogOStream()
{
    return &g_yvOStream;
}

void CYvLogImpl::YvUnInit()
{
    m_bInited = false;
}
