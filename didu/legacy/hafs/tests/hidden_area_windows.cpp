#include "didu/legacy/hafs/hafs.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <process.h>
#include <string>
#include <thread>
#include <vector>
#include <windows.h>

// The hidden area as a program on Windows uses it, alone and beside others, and dying over it. Runs
// by itself, since no test framework is there for Windows.

namespace
{

void Check(bool isTrue, const char *what, uint32_t code = 0)
{
    if (isTrue)
        return;
    fprintf(stderr, "wrong: %s, 0x%08X\n", what, code);
    fflush(stderr);
    _exit(1);
}

void Succeed(uint32_t code, const char *what)
{
    Check(code == HAFS_SUCCESS, what, code);
}

std::vector<uint8_t> Content(size_t length, unsigned seed)
{
    std::vector<uint8_t> content(length);
    for (uint8_t &byte : content)
        byte = static_cast<uint8_t>((seed = seed * 1103515245 + 12345) >> 16);
    return content;
}

int Connect()
{
    char list[64];
    unsigned long length = sizeof list, number = 0;
    int device = -1;
    Succeed(HAFS_ListDevs(list, &length, &number), "list");
    Check(number == 1 && strcmp(list, "769") == 0, "number of the key");
    Succeed(HAFS_ConnectDev(list, &device), "connect");
    return device;
}

void Write(int device, const char *name, std::vector<uint8_t> content)
{
    void *file = nullptr;
    unsigned long done = 0;
    Succeed(HAFS_OpenFile(device, name, HAFS_OPEN_CREATE, &file), "create");
    Succeed(HAFS_WriteFile(file, content.data(), content.size(), &done), "write");
    Succeed(HAFS_CloseFile(file), "close");
}

std::vector<uint8_t> Read(int device, const char *name)
{
    void *file = nullptr;
    unsigned long length = 0;
    Succeed(HAFS_OpenFile(device, name, HAFS_OPEN_READ_ONLY, &file), "open");
    Succeed(HAFS_GetFileLength(file, &length), "length");
    std::vector<uint8_t> content(length);
    Succeed(HAFS_ReadFile(file, content.data(), length, &length), "read");
    HAFS_CloseFile(file);
    return content;
}

void Work(int device, const std::string &name, unsigned rounds)
{
    for (unsigned i = 0; i < rounds; ++i) {
        const std::vector<uint8_t> content = Content(30000 + 20000 * i, i);
        Write(device, name.c_str(), content);
        Check(Read(device, name.c_str()) == content, "content");
        Succeed(HAFS_DeleteFile(device, name.c_str()), "delete");
    }
}

intptr_t Start(const char *program, const char *task)
{
    const std::string quoted = '"' + std::string(program) + '"';
    return _spawnl(_P_NOWAIT, program, quoted.c_str(), task, nullptr);
}

int ResultOf(intptr_t process)
{
    int result = -1;
    _cwait(&result, process, 0);
    return result;
}

void TryEverything(const char *program)
{
    const int device = Connect();
    uint8_t tries = 0;
    Check(HAFS_VerifyPIN(device, "wrong", &tries) == HAFS_PIN_INCORRECT && tries == 4, "wrong PIN");
    HAFS_VerifyPIN(device, "12345678", &tries);
    Succeed(HAFS_Format(device, HAFS_FORMAT_QUICK), "format");
    Succeed(HAFS_CreateDirEx(device, "\\folder\\inner"), "create folders");
    const std::vector<uint8_t> content = Content(200000, 1);
    Write(device, "\\folder\\file", content);
    Check(Read(device, "\\folder\\file") == content, "content");

    void *find = nullptr;
    HAFS_ENTRY entry;
    Succeed(HAFS_FindFirstFile(device, "\\folder\\f*", &find, &entry), "find");
    Check(strcmp(entry.szFullFileName, "\\folder\\file") == 0 && entry.ulFileSize == 200000,
          "entry");
    Check(HAFS_FindNextFile(find, &entry) == HAFS_NO_MORE_ITEMS, "end of the listing");
    HAFS_FindClose(find);
    void *file = nullptr;
    Check(HAFS_OpenFile(device, "\\fi?le", HAFS_OPEN_CREATE, &file) == HAFS_INVALID_PARAMETER, "?");
    Check(HAFS_OpenFile(device, ("\\" + std::string(300, 'x')).c_str(), 0, &file) ==
              HAFS_NAME_TOO_LONG,
          "long name");

    Succeed(HAFS_CopyHAFileToHost(device, "\\folder\\file", "copy.bin"), "copy out");
    Check(HAFS_CopyHAFileToHost(device, "\\folder\\file", "copy.bin") == HAFS_HOST_FILE_EXISTS,
          "copy over a file");
    Succeed(HAFS_CopyHostFileToHA(device, "copy.bin", "\\copy"), "copy in");
    remove("copy.bin");
    const wchar_t foreign[] = L"k\u00F6pie.bin";
    char inCodePage[64];
    WideCharToMultiByte(CP_ACP, 0, foreign, -1, inCodePage, sizeof inCodePage, nullptr, nullptr);
    Succeed(HAFS_CopyHAFileToHost(device, "\\copy", inCodePage), "copy to a foreign name");
    Check(DeleteFileW(foreign), "foreign name");
    Check(Read(device, "\\copy") == content, "copied content");

    // Others work beside this one, and one dies over it.
    const intptr_t first = Start(program, "first"), second = Start(program, "second"),
                   dying = Start(program, "dying");
    Work(device, "\\own", 10);
    Check(ResultOf(first) == 0 && ResultOf(second) == 0, "other programs");
    ResultOf(dying);
    Work(device, "\\own", 3);
    Check(Read(device, "\\folder\\file") == content, "content in the end");
    Succeed(HAFS_DisconnectDev(device), "disconnect");
}

} // namespace

int main(int argc, char **argv)
{
    if (argc == 1) {
        TryEverything(argv[0]);
        puts("done");
        return 0;
    }
    const std::string task = argv[1];
    const int device = Connect();
    Succeed(HAFS_VerifyPIN(device, "12345678", nullptr), "PIN");
    if (task == "dying")
        std::thread([] {
            Sleep(150);
            TerminateProcess(GetCurrentProcess(), 3);
        }).detach();
    Work(device, "\\" + task, task == "dying" ? 1000 : 10);
    Succeed(HAFS_DisconnectDev(device), "disconnect");
    return 0;
}
