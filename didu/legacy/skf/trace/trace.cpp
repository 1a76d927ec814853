#include "didu/legacy/skf/trace/trace.h"

#include "didu/legacy/skf/sets/library_set.h"
#include "didu/legacy/transport/trace_file.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <memory>
#include <mutex>
#include <new>
#include <string_view>
#include <unistd.h>

namespace
{

constexpr off_t kLongest = 104857600;
constexpr size_t kBytesInLine = 16, kCharactersInLine = 128, kHead = 4;

std::once_flag g_once;
TraceFile &g_file = *new TraceFile; // written once; serves until the very end
std::atomic<bool> g_isOn{false};
thread_local std::string *t_together = nullptr;

// Without memory a line is missing in the trace, and the call goes on.
void Write(std::string_view text)
{
    try {
        if (t_together)
            t_together->append(text);
        else
            g_file.Add(std::string(text));
    } catch (const std::bad_alloc &) {
    }
}

__attribute__((format(printf, 1, 2))) void PrintLog(const char *format, ...)
{
    if (!g_isOn)
        return;
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    char line[500 + 1];
    size_t length = static_cast<size_t>(
        snprintf(line, sizeof line - 1, "%.2d/%.2d %.2d:%.2d:%.2d pid=%d,tid=%d, ", local.tm_mday,
                 local.tm_mon + 1, local.tm_hour, local.tm_min, local.tm_sec, getpid(),
                 static_cast<int>(ThreadId())));
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line + length, sizeof line - 1 - length, format, arguments);
    va_end(arguments);
    length = strlen(line);
    line[length++] = '\n';
    Write({line, length});
}

std::string Dump(const ByteView &data)
{
    std::string text;
    for (size_t at = 0; at < data.size; ++at) {
        const char *const digits = "0123456789abcdef";
        text.append({digits[data.data[at] >> 4], digits[data.data[at] & 15]});
        if (at % kBytesInLine == kBytesInLine - 1)
            text += '\n';
    }
    return text + "\n";
}

// Files are selected, made and deleted, and the device tells of itself: nothing there is secret.
bool IsHarmless(const ByteView &command)
{
    constexpr uint8_t kHarmless[][2] = {{0x80, 0xE2}, {0x00, 0xA4}, {0x00, 0x0E}, {0x80, 0xE0}};
    return std::any_of(std::begin(kHarmless), std::end(kHarmless), [&](const uint8_t(&head)[2]) {
        return command.size >= 2 && command.First(2) == ByteView(head);
    });
}

} // namespace

void SKF_Log_SetInitLogData()
{
    if (!g_librarySet.hasTrace)
        return;
    std::call_once(g_once, [] {
        g_file.Open("/tmp/skflog.txt", TraceFile::Before::Keep, kLongest);
        g_isOn = true;
    });
}

void SKF_Log_Start(const char *name)
{
    PrintLog("+ %s : start(hard)", name);
}

void SKF_Log_End(const char *name, ULONG result)
{
    PrintLog("- %s : end RV(0x%lX)", name, static_cast<unsigned long>(result));
}

void SKF_Log_Err(const char *text, const char *source, int line)
{
    PrintLog("Error (%s %ld): %s", source, static_cast<long>(line), text);
}

void SKF_Log_Err_Detail(const char *text, ULONG code, const char *codeText)
{
    PrintLog("Error (%s, %ld, %s) 0x%x, %s", "trace.cpp", static_cast<long>(__LINE__), text,
             static_cast<unsigned>(code), codeText);
}

void SKF_Log_Err_Ret(ULONG code, const char *source, int line)
{
    PrintLog("Error (%s %ld): 0x%08x", source, static_cast<long>(line),
             static_cast<unsigned>(code));
}

void SKF_Log_Long(const char *name, unsigned long value)
{
    PrintLog("...........%s: %lx", name, value);
}

void SKF_Log_String(const char *text)
{
    PrintLog("%s", text);
}

void SKF_Log_String_Value(const char *name, const char *value)
{
    PrintLog("...........%s: %s", name, value ? value : "");
}

void SKF_Log_Hex_Detail(const char *label, const ByteView &data)
{
    if (!g_isOn)
        return;
    PrintLog("%s", label);
    Write(Dump(data));
}

void SKF_Log_Asci_Detail(const char *label, const ByteView &data)
{
    if (!g_isOn)
        return;
    PrintLog("%s", label);
    std::string text;
    for (size_t at = 0; at < data.size; at += kCharactersInLine) {
        const ByteView line = data.From(at).First(std::min(data.size - at, kCharactersInLine));
        text.append(line.begin(), line.end());
        if (line.size == kCharactersInLine)
            text += '\n';
    }
    Write(text + "\n");
}

void TraceExchange(const ByteView &command, unsigned long result, unsigned long status,
                   const ByteView &answer)
{
    if (!g_isOn)
        return;
    if (IsHarmless(command)) {
        SKF_Log_Hex_Detail("CMD", command);
        SKF_Log_Hex_Detail("RES", answer);
    } else {
        SKF_Log_Hex_Detail("CMD", command.First(std::min(command.size, kHead)));
        SKF_Log_Long("CMD length", command.size);
        SKF_Log_Long("RES length", answer.size);
    }
    SKF_Log_Long("ulRet", result);
    SKF_Log_Long("ulCosState", status);
}

TraceTogether::TraceTogether()
{
    t_together = g_isOn ? new (std::nothrow) std::string : nullptr;
}

TraceTogether::~TraceTogether()
{
    const std::unique_ptr<std::string> all(t_together);
    t_together = nullptr;
    if (all)
        Write(*all);
}
