#include "didu/shared/shared_windows.h"

#include "common/windows_text.h"
#include "didu/shared/shared_file.h"

#include <sddl.h>

namespace
{

constexpr DWORD kLongestWaitMs = 5000;
constexpr DWORD kLongestText = 65536;

std::wstring SharedFolder()
{
    wchar_t folder[MAX_PATH] = L"";
    const DWORD length = GetEnvironmentVariableW(L"ProgramData", folder, MAX_PATH);
    return length > 0 && length < MAX_PATH ? std::wstring(folder) + L"\\didu\\" : L"";
}

std::string ReadText(HANDLE file)
{
    std::string text(kLongestText, '\0');
    DWORD length = 0;
    if (!ReadFile(file, text.data(), kLongestText, &length, nullptr))
        length = 0;
    text.resize(length);
    return text;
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
    const std::string more = addition(ReadText(file.Get()));
    DWORD written = 0;
    const bool done =
        more.empty() ||
        (WriteFile(file.Get(), more.data(), static_cast<DWORD>(more.size()), &written, nullptr) &&
         written == more.size());
    ReleaseMutex(mutex.Get());
    return done;
}
