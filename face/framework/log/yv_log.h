#pragma once

#include "face/framework/log/yv_log_stream.h"

#include <atomic>
#include <mutex>
#include <ostream>
#include <string>

enum EYvLogLevel
{
    EYvLogNone = 0,
    EYvLogWarn = 0,
    EYvLogInfo = 0,
    EYvLogDebug = 1,
    EYvLogFuncTrace = 2,
};

// The text log of a process: one rolling file, into which every line goes. Whoever has a debug
// message asks first whether m_YvLogLevel is above 0.
//
// A program and a library that both export this class share one log; that is why its data are
// inline variables, of which the linker keeps one. They are written by YvInitLog and YvUnInit,
// while no other thread writes lines; any thread may write lines.
class CYvLogImpl
{
public:
    // Sizes in MiB. A negative level leaves the log closed, and so does a second call the log that
    // is open.
    static void YvInitLog(const std::string &strLogDir, int MaxFileSize, int MaxFileRolling,
                          int iDebugLevel, std::string strLogFilePrefix);
    static void InitLog4cppLog();
    // The level has no effect. A message is cut to 2047 characters.
    static void YvWriteLog(EYvLogLevel iLevel, const char *szFile, int nLine, const char *szMsg,
                           ...) __attribute__((format(printf, 4, 5)));
    // For libraries that log into a stream: each flush makes a line.
    static std::ostream *GetLogOStream();
    static void YvUnInit();

    static inline int m_YvLogLevel = 0;
    static inline std::string m_strLogDir;
    static inline std::string m_strLogFilePrefix; // also names the log4cpp category
    static inline int m_iMaxFileSize = 5;
    static inline int m_iMaxFileRolling = 50;
    static inline std::atomic<int> m_iDayOfYear{0}; // of the last line or start
    static inline std::mutex m_logMutex;            // for the set-up and the change of the day
    static inline std::atomic<bool> m_bInited{false};

private:
    static void WriteDayBanner();
};

// A line from here: YV_LOG("%d left", count)
#define YV_LOG(...) CYvLogImpl::YvWriteLog(EYvLogNone, __FILE__, __LINE__, __VA_ARGS__)
