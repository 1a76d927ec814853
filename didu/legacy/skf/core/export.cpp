/*
 * Does the work common to the exported functions at their borders: tracing arguments and failures,
 * checking texts that come in and packing lists of names that go out.
 */
#include "didu/legacy/skf/core/export.h"

#include <cstring>

void TraceStart(const char *function, std::initializer_list<Traced> arguments)
{
    const TraceTogether together;
    SKF_Log_Start(function);
    for (const Traced &argument : arguments)
        if (argument.text)
            SKF_Log_String_Value(argument.name, argument.text);
        else
            SKF_Log_Long(argument.name, argument.number);
}

void TraceFailure(const Failure &failure)
{
    const char *name = strrchr(failure.source, '/');
    SKF_Log_Err_Ret(failure.code, name ? name + 1 : failure.source, failure.line);
}

void GiveNames(const std::vector<std::string> &names, LPSTR buffer, ULONG *length)
{
    std::string list;
    // The names "a" and "bc" make six bytes: a, 0, b, c, 0, 0. No names make a single zero.
    for (const std::string &name : names)
        list.append(name).push_back('\0');
    list.push_back('\0');
    GiveBytes({list.data(), list.size()}, buffer, length);
}

std::string TakeText(const char *text, size_t shortest, size_t longest, ULONG code)
{
    Require(text != nullptr);
    // Looks at one character more than allowed, which is enough to notice a text that is too long
    // without reading on to its end.
    const size_t length = strnlen(text, longest + 1);
    Require(length >= shortest && length <= longest, code);
    return {text, length};
}
