#pragma once

#include <atomic>
#include <cstdint>
#include <pthread.h>
#include <string>
#include <vector>

// The trace log of libraries: one file per start, lines of time, function, source line and text.
// Starts and stops are counted, so that nested users don't disturb each other; they are made while
// no other thread writes. Any thread may write lines.
class CLogWriter
{
public:
    CLogWriter();
    ~CLogWriter();
    CLogWriter(const CLogWriter &) = delete;
    CLogWriter &operator=(const CLogWriter &) = delete;

    static CLogWriter *GetInstance();

    // The folder must exist. With useThread lines are queued for a background thread. Both are
    // ignored while logging is on already.
    bool StartLog(const char *folder, bool useThread);
    bool StopLog(bool force); // force ends all starts at once
    bool IsLogStarted() const;
    void EnablePrintLog(bool on); // also print every line

    void WriteLogWithFuncNameA(const char *function, int line, const char *text);
    void WriteLogWithFuncNameW(const char *function, int line, const wchar_t *text);
    // These keep at most 511 characters of the formatted text.
    void WriteLogWithFuncNameExA(const char *function, int line, const char *format, ...)
        __attribute__((format(printf, 4, 5)));
    void WriteLogWithFuncNameExW(const char *function, int line, const wchar_t *format, ...);

    // Starts the background thread unless it runs; false when that fails or logging is off.
    bool RunWriteLogThread();
    static void *WriteLogThread(void *writer);

    static CLogWriter s_logWriter;

private:
    void WriteLine(const std::string &line);
    bool WritePendingLines();

    std::atomic<int32_t> m_startCount{0};
    std::string m_path; // empty while stopped
    std::atomic<bool> m_print{false};
    pthread_t m_thread{};
    std::atomic<bool> m_threadRuns{false};
    std::atomic<bool> m_threadMode{false}; // lines go to the pending ones

    // Guarded by g_hLogContentSection.
    bool m_stop = false;
    std::vector<std::string> m_pending; // oldest first
};
