#include "didu/legacy/jni/skf/provider.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <windows.h>

#undef CreateFile // texts of two kinds have functions of two names there
#undef DeleteFile

namespace
{

constexpr char kProviderName[] = "ZNSKFInterface.dll";
constexpr long kMissingFunction = 0x1D;

HMODULE LoadProvider()
{
    if (const HMODULE found = LoadLibraryA(kProviderName))
        return found;
    WriteBridgeLog("C:\\Windows\\System32 Not Exist ZNSKFInterface.dll", -1);
    char path[260] = "";
    const DWORD length = GetModuleFileNameA(nullptr, path, sizeof path);
    char *const name = length < sizeof path ? strrchr(path, '\\') : nullptr;
    if (!name) {
        WriteBridgeLog("GetModuleFileName Err", -1);
        return nullptr;
    }
    const std::string beside = std::string(path, name + 1) + kProviderName;
    const HMODULE found = LoadLibraryA(beside.c_str());
    WriteBridgeLog(found ? beside.c_str() : "LoadLibrary Err", found ? 0 : -1);
    return found;
}

// Loaded with this library, and unloaded when the program ends.
class LoadedProvider
{
public:
    LoadedProvider() : m_module(LoadProvider())
    {
#define SKF_PROVIDER_FIND(name) Find(m_functions.SKF_##name, "SKF_" #name);
        SKF_PROVIDER_FUNCTIONS(SKF_PROVIDER_FIND)
#undef SKF_PROVIDER_FIND
    }
    ~LoadedProvider()
    {
        Unload();
    }

    const SkfProvider *Functions() const
    {
        return m_module ? &m_functions : nullptr;
    }

private:
    template <typename Function>
    void Find(Function &function, const char *name)
    {
        if (!m_module)
            return;
        function =
            reinterpret_cast<Function>(reinterpret_cast<void *>(GetProcAddress(m_module, name)));
        if (function)
            return;
        WriteBridgeLog(name, kMissingFunction);
        Unload();
    }
    void Unload()
    {
        if (m_module)
            FreeLibrary(m_module);
        m_module = nullptr;
    }

    HMODULE m_module;
    SkfProvider m_functions;
};
const LoadedProvider g_provider;

} // namespace

const SkfProvider *FindProvider()
{
    return g_provider.Functions();
}

void WriteBridgeLog(const char *text, long code)
{
    FILE *const file = fopen("D:\\log_msg_dll.txt", "ab");
    if (!file)
        return;
    SYSTEMTIME now;
    GetLocalTime(&now);
    fprintf(file, "%d%d%d %d:%d:%d %s:%x\r\n", now.wYear, now.wMonth, now.wDay, now.wHour,
            now.wMinute, now.wSecond, text, static_cast<unsigned>(code));
    fclose(file);
}
