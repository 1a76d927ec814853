#include "common/log_writer.h"

#include "common/file_pro.h"
#include "common/string_pro.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <cwchar>
#include <iterator>

// Guards the pending lines and the wish to stop; the condition tells the writer thread of both.
pthread_mutex_t g_hLogContentSection = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t s_contentChanged = PTHREAD_COND_INITIALIZER;

CLogWriter CLogWriter::s_logWriter;

namespace
{

constexpr int kWriteAndAppend = CFilePro::kWrite | CFilePro::kAppend;

class Lock
{
public:
    Lock() { pthread_mutex_lock(&g_hLogContentSection); }
    ~Lock() { pthread_mutex_unlock(&g_hLogContentSection); }
    Lock(const Lock &) = delete;
    Lock &operator=(const Lock &) = delete;
};

// With the lock held.
void WaitForMilliseconds(int milliseconds)
{
    timespec until;
    clock_gettime(CLOCK_REALTIME, &until);
    until.tv_nsec += milliseconds * 1000000L;
    until.tv_sec += until.tv_nsec / 1000000000L;
    until.tv_nsec %= 1000000000L;
    pthread_cond_timedwait(&s_contentChanged, &g_hLogContentSection, &until);
}

std::string FormatLine(const char *function, int line, const char *text)
{
    const std::string time = CStringPro::GetCurrentTimeString("yyyy-MM-dd hh:mm:ss:zzz");
    char buffer[1024] = {};
    const int length =
        snprintf(buffer, sizeof buffer, "%s - %s(%d): %s\r\n", time.c_str(), function, line, text);
    // A line that is too long loses its tail, not its end.
    if (length >= static_cast<int>(sizeof buffer))
        memcpy(buffer + sizeof buffer - 3, "\r\n", 2);
    return buffer;
}

} // namespace

CLogWriter::CLogWriter() = default;

CLogWriter::~CLogWriter()
{
    StopLog(true);
}

CLogWriter *CLogWriter::GetInstance()
{
    return &s_logWriter;
}

bool CLogWriter::IsLogStarted() const
{
    return m_startCount > 0;
}

void CLogWriter::EnablePrintLog(bool on)
{
    m_print = on;
}

bool CLogWriter::StartLog(const char *folder, bool useThread)
{
    if (m_startCount > 0) {
        ++m_startCount;
        return true;
    }
    if (m_path.empty())
        m_path = std::string(folder) + "/" + CStringPro::GetCurrentTimeString("yyyyMMddhhmmsszzz") +
                 ".log";
    // Without the thread the lines would pile up, so they are written at once.
    m_threadMode = useThread && RunWriteLogThread();
    m_startCount = 1;
    return true;
}

bool CLogWriter::StopLog(bool force)
{
    if (m_startCount > 0)
        --m_startCount;
    if (m_startCount > 0 && !force)
        return true;
    m_startCount = 0;
    if (m_threadRuns) {
        {
            const Lock lock;
            m_stop = true;
            pthread_cond_signal(&s_contentChanged);
        }
        pthread_join(m_thread, nullptr);
        m_threadRuns = false;
    }
    m_path.clear();
    return true;
}

void CLogWriter::WriteLogWithFuncNameA(const char *function, int line, const char *text)
{
    if (m_startCount <= 0 || m_path.empty())
        return;
    const std::string whole = FormatLine(function, line, text);
    if (m_print) {
        fputs(whole.c_str(), stdout);
        fflush(stdout);
    }
    WriteLine(whole);
}

void CLogWriter::WriteLine(const std::string &line)
{
    if (m_threadMode) {
        const Lock lock;
        m_pending.push_back(line);
        pthread_cond_signal(&s_contentChanged);
        return;
    }
    CFilePro file(m_path);
    if (file.open(kWriteAndAppend))
        file.write(line.data(), static_cast<unsigned int>(line.size()));
}

void CLogWriter::WriteLogWithFuncNameW(const char *function, int line, const wchar_t *text)
{
    std::string narrow;
    if (CStringPro::Convertwstring2string(text, narrow, CStringPro::kUtf8) ==
        CStringPro::kConverted)
        WriteLogWithFuncNameA(function, line, narrow.c_str());
}

void CLogWriter::WriteLogWithFuncNameExA(const char *function, int line, const char *format, ...)
{
    if (!IsLogStarted())
        return;
    char text[512] = {};
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    WriteLogWithFuncNameA(function, line, text);
}

void CLogWriter::WriteLogWithFuncNameExW(const char *function, int line, const wchar_t *format, ...)
{
    if (!IsLogStarted())
        return;
    wchar_t text[512] = {};
    va_list arguments;
    va_start(arguments, format);
    vswprintf(text, std::size(text), format, arguments); // a text that is too long is cut
    va_end(arguments);
    text[std::size(text) - 1] = 0;
    WriteLogWithFuncNameW(function, line, text);
}

bool CLogWriter::RunWriteLogThread()
{
    if (m_threadRuns)
        return true;
    if (m_path.empty())
        return false;
    m_stop = false;
    m_threadRuns = pthread_create(&m_thread, nullptr, WriteLogThread, this) == 0;
    return m_threadRuns;
}

void *CLogWriter::WriteLogThread(void *writer)
{
    auto *self = static_cast<CLogWriter *>(writer);
    for (;;) {
        const bool written = self->WritePendingLines();
        const Lock lock;
        // What was queued before the stop still reaches the file.
        if (self->m_stop && (self->m_pending.empty() || !written))
            return nullptr;
        if (!written)
            WaitForMilliseconds(10); // the file refused, so not at once again
        while (written && self->m_pending.empty() && !self->m_stop)
            pthread_cond_wait(&s_contentChanged, &g_hLogContentSection);
    }
}

// Opens the file also when nothing is pending, so that it exists from the start. Gives false, and
// leaves the lines waiting, when it can't be opened.
bool CLogWriter::WritePendingLines()
{
    CFilePro file(m_path);
    if (!file.open(kWriteAndAppend))
        return false;
    std::vector<std::string> lines;
    {
        const Lock lock;
        lines.swap(m_pending);
    }
    for (const std::string &line : lines)
        file.write(line.data(), static_cast<unsigned int>(line.size()));
    return true;
}
