#pragma once

#include <QString>
#include <cerrno>

// The application's log: one file for each day, a line for each event. A line tells when, where in
// the program, what, and why:
//
//     20261225075355#50: InitV4l2: Error: can't open /dev/video0: Device or resource busy
//
// Any thread may write. Never log passwords, keys or what stands in documents.

// Opens today's file, and lets what the toolkit complains of end there too. Called once, before any
// other thread exists. False when there is no folder for it; the application then runs without a
// log.
bool v4InitLog();

enum class LogLevel
{
    Debug, // for whoever looks into a problem: to the terminal alone
    Note,
    Warning, // something is odd, and the work goes on
    Error    // something that was asked for is not done
};

// The calling function and its line are filled in by the call itself. What repeats itself, such as
// a camera that is tried every two seconds, is written every ten minutes, with a count. Before
// there is a log, lines go to the terminal.
void Log(LogLevel level, const QString &message, const char *function = __builtin_FUNCTION(),
         int line = __builtin_LINE());

inline void LogDebug(const QString &message, const char *function = __builtin_FUNCTION(),
                     int line = __builtin_LINE())
{
    Log(LogLevel::Debug, message, function, line);
}
inline void LogNote(const QString &message, const char *function = __builtin_FUNCTION(),
                    int line = __builtin_LINE())
{
    Log(LogLevel::Note, message, function, line);
}
inline void LogWarning(const QString &message, const char *function = __builtin_FUNCTION(),
                       int line = __builtin_LINE())
{
    Log(LogLevel::Warning, message, function, line);
}
inline void LogError(const QString &message, const char *function = __builtin_FUNCTION(),
                     int line = __builtin_LINE())
{
    Log(LogLevel::Error, message, function, line);
}

// ": " and why the last call of the system failed.
QString SystemReason(int error = errno);

// Appends one line as it is; it has reached the file when this returns.
void v4Log(const QString &message, const QString &function, int line);
