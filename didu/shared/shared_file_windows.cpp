#include "didu/shared/shared_windows.h"

#include "common/windows_text.h"
#include "didu/shared/shared_file.h"

#include <sddl.h>

namespace
{

constexpr DWORD kLongestWaitMs = 5000;

std::wstring SharedFolder()
{
    wchar_t folder[MAX_PATH] = L"";
    const DWORD length = GetEnvironmentVariableW(L"ProgramData", folder, MAX_PATH);
    return length > 0 && length < MAX_PATH ? std::wstring(folder) + L"\\didu\\" : L"";
}

bool ReadText(HANDLE file, std::string &text)
{
    LARGE_INTEGER size;
    if (!GetFileSizeEx(file, &size) || size.QuadPart > kLongestSharedText)
        return false;
    text.resize(static_cast<size_t>(size.QuadPart));
    const auto wanted = static_cast<DWORD>(text.size());
    DWORD length = 0;
    return ReadFile(file, text.data(), wanted, &length, nullptr) && length == wanted;
}

// The file stands at its end, where more is written.
bool Add(HANDLE file, const std::string &more)
{
    const auto wanted = static_cast<DWORD>(more.size());
    DWORD length = 0;
    return more.empty() ||
           (WriteFile(file, more.data(), wanted, &length, nullptr) && length == wanted);
}

} // namespace

ForEverybody::ForEverybody()
{
    ConvertStringSecurityDescriptorToSecurityDescriptorW(L"D:(A;;GA;;;WD)S:(ML;;NW;;;LW)",
                                                         SDDL_REVISION_1, &m_descriptor, nullptr);
    m_attributes.lpSecurityDescriptor = m_descriptor;
}

WindowsHandle OpenSharedMutex(const std::string &name, bool &isNew)
{
    ForEverybody everybody;
    HANDLE mutex = CreateMutexW(everybody.Get(), FALSE, Wide("Global\\" + name).c_str());
    isNew = GetLastError() != ERROR_ALREADY_EXISTS;
    return WindowsHandle(mutex);
}

WindowsHandle OpenSharedData(const std::string &name)
{
    ForEverybody everybody;
    const std::wstring folder = SharedFolder();
    if (folder.empty())
        return WindowsHandle();
    CreateDirectoryW(folder.c_str(), everybody.Get());
    return WindowsHandle(CreateFileW((folder + Wide(name)).c_str(), GENERIC_READ | GENERIC_WRITE,
                                     FILE_SHARE_READ | FILE_SHARE_WRITE, everybody.Get(),
                                     OPEN_ALWAYS, FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
}

bool UpdateSharedText(const std::string &name,
                      const std::function<std::string(const std::string &text)> &addition)
{
    bool isNew = false;
    const WindowsHandle mutex = OpenSharedMutex(name, isNew);
    const WindowsHandle file = OpenSharedData(name);
    if (!mutex.IsOpen() || !file.IsOpen())
        return false;
    const DWORD locked = WaitForSingleObject(mutex.Get(), kLongestWaitMs);
    if (locked != WAIT_OBJECT_0 && locked != WAIT_ABANDONED)
        return false;
    std::string text;
    const bool done = ReadText(file.Get(), text) && Add(file.Get(), addition(text));
    ReleaseMutex(mutex.Get());
    return done;
}
