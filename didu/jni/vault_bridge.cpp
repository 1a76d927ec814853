#include "com_didu_NativeHafs.h"

#include "didu/hafs/hafs.h"
#include "didu/jni/handles.h"
#include "didu/jni/log_natives.h"

#include <cstring>

#ifdef _WIN32
#include <windows.h>
#else
#include <dlfcn.h>
#endif

#define NATIVE(type, name) JNIEXPORT type JNICALL Java_com_didu_NativeHafs_##name

namespace
{

constexpr char kBridge[] = "hafs_jni_desktop";
constexpr size_t kLongestAnswer = 65535;
constexpr auto kNoRoom = static_cast<jint>(HAFS_INVALID_PARAMETER);
constexpr jint kNotSupported = 0x0A000003; // of GM/T 0016, as programs know it from the SKF library

jint Result(unsigned long code)
{
    return static_cast<jint>(code);
}

// Calls that answer one number.
template <typename Target, typename Value>
jint GetNumber(JNIEnv *env, unsigned long (*get)(Target, Value *), Target target, jintArray out)
{
    if (!HaveRoom(env, out))
        return kNoRoom;
    Value value = 0;
    const unsigned long result = get(target, &value);
    if (result == HAFS_SUCCESS)
        SetFirst(env, out, value);
    return Result(result);
}

// Calls that answer some bytes, which Java may want a part of.
template <typename Call>
jint GetBytes(JNIEnv *env, jbyteArray out, Call call)
{
    unsigned char buffer[64];
    unsigned long length = sizeof buffer;
    const unsigned long result = call(buffer, &length);
    if (result == HAFS_SUCCESS)
        CopyOut(env, out, buffer, length);
    return Result(result);
}

jbyteArray ReadFile(JNIEnv *env, jlong file, jint size)
{
    if (size < 0)
        return nullptr;
    return Collect<unsigned long>(env, size, [&](uint8_t *buffer, unsigned long *length) {
        const unsigned long wanted = *length;
        *length = 0;
        return HAFS_ReadFile(Handle(file), buffer, wanted, length);
    });
}

// A function that only some libraries have; null without it.
template <typename Function>
Function Optional(const char *name)
{
#ifdef _WIN32
    const HMODULE library = GetModuleHandleA("VaultFs.dll");
    void *function = library ? reinterpret_cast<void *>(GetProcAddress(library, name)) : nullptr;
#else
    void *program = dlopen(nullptr, RTLD_LAZY);
    void *function = program ? dlsym(program, name) : nullptr;
#endif
    return reinterpret_cast<Function>(function);
}

} // namespace

// ---- The library ----

NATIVE(jstring, getJniVersion)(JNIEnv *env, jclass)
{
    return env->NewStringUTF(BuildStamp(kBridge).c_str());
}

NATIVE(void, setLogFile)(JNIEnv *env, jclass, jstring path)
{
    OpenLog(env, path, kBridge);
}

NATIVE(void, closeLogFile)(JNIEnv *, jclass)
{
    CloseLog();
}

NATIVE(jint, hafsGetVersion)(JNIEnv *env, jclass, jbyteArray out)
{
    return GetBytes(env, out, [](unsigned char *buffer, unsigned long *length) {
        return HAFS_GetVersion(reinterpret_cast<char *>(buffer), length);
    });
}

NATIVE(jint, hafsSetEnv)(JNIEnv *, jclass, jobject)
{
    return 0;
}

NATIVE(jint, hafsSetPackageName)(JNIEnv *, jclass, jstring)
{
    return 0;
}

// ---- Keys ----

NATIVE(jint, hafsListDevs)(JNIEnv *env, jclass, jbyteArray names, jintArray size, jintArray count)
{
    if (!HaveRoom(env, size, count))
        return kNoRoom;
    unsigned long found = 0;
    const jint result = FillNames<unsigned long>(
        env, names, size, HAFS_OUT_OF_MEMORY,
        [&](char *buffer, unsigned long *length) { return HAFS_ListDevs(buffer, length, &found); });
    SetFirst(env, count, found);
    return result;
}

NATIVE(jint, hafsConnectDev)(JNIEnv *env, jclass, jstring name)
{
    int device = -1;
    return HAFS_ConnectDev(jstring_to_cstr(env, name), &device) == HAFS_SUCCESS ? device : -1;
}

NATIVE(jint, hafsConnectDevWithFd)(JNIEnv *, jclass, jint, jstring)
{
    return -1;
}

NATIVE(jint, hafsDisconnectDev)(JNIEnv *, jclass, jint device)
{
    return Result(HAFS_DisconnectDev(device));
}

NATIVE(jint, hafsGetFirmwareVer)(JNIEnv *env, jclass, jint device, jbyteArray out)
{
    return GetBytes(env, out, [&](unsigned char *buffer, unsigned long *length) {
        return HAFS_GetFirmwareVer(device, buffer, length);
    });
}

NATIVE(jint, hafsGetFlashID)(JNIEnv *env, jclass, jint device, jbyteArray out)
{
    return GetBytes(env, out, [&](unsigned char *buffer, unsigned long *length) {
        return HAFS_GetFlashID(device, buffer, length);
    });
}

NATIVE(jint, hafsGetDevSN)(JNIEnv *env, jclass, jint device, jbyteArray out)
{
    return GetBytes(env, out, [&](unsigned char *buffer, unsigned long *length) {
        char *text = reinterpret_cast<char *>(buffer);
        const unsigned long result = HAFS_GetDevSN(device, text, *length);
        *length = result == HAFS_SUCCESS ? strlen(text) : 0;
        return result;
    });
}

NATIVE(jbyteArray, hafsTransmit)
(JNIEnv *env, jclass, jint device, jbyteArray command, jlongArray statusWord)
{
    if (!HaveRoom(env, statusWord))
        return nullptr;
    const JavaBytes sent(env, command);
    return Collect<unsigned long>(env, kLongestAnswer, [&](uint8_t *buffer, unsigned long *length) {
        unsigned long status = 0;
        const unsigned long result =
            HAFS_Transmit(device, sent.Data(), sent.Length(), buffer, length, &status);
        SetFirst(env, statusWord, uint64_t(status));
        return result;
    });
}

NATIVE(jbyteArray, hafsTransmitEx)(JNIEnv *env, jclass, jint device, jbyteArray command)
{
    const JavaBytes sent(env, command);
    return Collect<unsigned long>(env, kLongestAnswer, [&](uint8_t *buffer, unsigned long *length) {
        return HAFS_TransmitEx(device, sent.Data(), sent.Length(), buffer, length);
    });
}

// ---- PIN ----

NATIVE(jint, hafsVerifyPIN)(JNIEnv *env, jclass, jint device, jstring pin, jintArray triesLeft)
{
    return TryPin<unsigned char>(env, triesLeft, kNoRoom, [&](unsigned char *tries) {
        return HAFS_VerifyPIN(device, jstring_to_utf16(env, pin), tries);
    });
}

NATIVE(jint, hafsChangePIN)
(JNIEnv *env, jclass, jint device, jstring oldPin, jstring newPin, jintArray triesLeft)
{
    return TryPin<unsigned char>(env, triesLeft, kNoRoom, [&](unsigned char *tries) {
        return HAFS_ChangePIN(device, jstring_to_utf16(env, oldPin), jstring_to_utf16(env, newPin),
                              tries);
    });
}

NATIVE(jint, hafsLogout)(JNIEnv *, jclass, jint device)
{
    return Result(HAFS_Logout(device));
}

// ---- The whole area ----

NATIVE(jint, hafsFormat)(JNIEnv *, jclass, jint device, jint flag)
{
    return Result(HAFS_Format(device, static_cast<uint32_t>(flag)));
}

NATIVE(jint, hafsFormatEx)
(JNIEnv *env, jclass, jint device, jint flag, jint algorithm, jbyteArray key)
{
    const JavaBytes bytes(env, key);
    return Result(HAFS_FormatEx(device, static_cast<uint32_t>(flag),
                                static_cast<uint32_t>(algorithm), bytes.Data(), bytes.Length()));
}

NATIVE(jint, hafsGetTotalSize)(JNIEnv *env, jclass, jint device, jintArray kibibytes)
{
    return GetNumber(env, HAFS_GetTotalSize, int(device), kibibytes);
}

NATIVE(jint, hafsGetFreeSize)(JNIEnv *env, jclass, jint device, jintArray kibibytes)
{
    return GetNumber(env, HAFS_GetFreeSize, int(device), kibibytes);
}

NATIVE(jint, hafsGetBlockSize)(JNIEnv *env, jclass, jint device, jintArray bytes)
{
    return GetNumber(env, HAFS_GetBlockSize, int(device), bytes);
}

// ---- Files ----

NATIVE(jlong, hafsOpenFile)(JNIEnv *env, jclass, jint device, jstring path, jint flags)
{
    HAFS_FILE file = nullptr;
    HAFS_OpenFile(device, jstring_to_utf16(env, path), static_cast<uint32_t>(flags), &file);
    return Number(file);
}

NATIVE(jint, hafsCloseFile)(JNIEnv *, jclass, jlong file)
{
    return Result(HAFS_CloseFile(Handle(file)));
}

NATIVE(jbyteArray, hafsReadFile)(JNIEnv *env, jclass, jlong file, jint size)
{
    return ReadFile(env, file, size);
}

NATIVE(jbyteArray, hafsReadFileEx)(JNIEnv *env, jclass, jlong file, jint size)
{
    return ReadFile(env, file, size);
}

NATIVE(jint, hafsWriteFile)(JNIEnv *env, jclass, jlong file, jbyteArray data, jintArray written)
{
    if (!HaveRoom(env, written))
        return kNoRoom;
    const JavaBytes bytes(env, data);
    unsigned long done = 0;
    const unsigned long result = HAFS_WriteFile(Handle(file), bytes.Data(), bytes.Length(), &done);
    SetFirst(env, written, done);
    return Result(result);
}

NATIVE(jint, hafsSetFilePos)(JNIEnv *, jclass, jlong file, jint mode, jint offset)
{
    return Result(HAFS_SetFilePos(Handle(file), static_cast<uint32_t>(mode), offset));
}

NATIVE(jint, hafsSetFilePosEx)(JNIEnv *, jclass, jlong file, jint position)
{
    return Result(HAFS_SetFilePosEx(Handle(file), static_cast<uint32_t>(position)));
}

NATIVE(jint, hafsTruncate)(JNIEnv *, jclass, jlong file, jint length)
{
    return Result(HAFS_Truncate(Handle(file), static_cast<uint32_t>(length)));
}

NATIVE(jint, hafsGetFileLength)(JNIEnv *env, jclass, jlong file, jintArray length)
{
    return GetNumber(env, HAFS_GetFileLength, Handle(file), length);
}

NATIVE(jint, hafsDeleteFile)(JNIEnv *env, jclass, jint device, jstring path)
{
    return Result(HAFS_DeleteFile(device, jstring_to_utf16(env, path)));
}

NATIVE(jint, hafsRenameFile)(JNIEnv *env, jclass, jint device, jstring oldPath, jstring newPath)
{
    return Result(
        HAFS_RenameFile(device, jstring_to_utf16(env, oldPath), jstring_to_utf16(env, newPath)));
}

// ---- Directories and listings ----

NATIVE(jint, hafsCreateDir)(JNIEnv *env, jclass, jint device, jstring path)
{
    return Result(HAFS_CreateDir(device, jstring_to_utf16(env, path)));
}

NATIVE(jint, hafsCreateDirEx)(JNIEnv *env, jclass, jint device, jstring path)
{
    return Result(HAFS_CreateDirEx(device, jstring_to_utf16(env, path)));
}

NATIVE(jint, hafsDeleteDir)(JNIEnv *env, jclass, jint device, jstring path, jint flag)
{
    return Result(HAFS_DeleteDir(device, jstring_to_utf16(env, path), static_cast<uint32_t>(flag)));
}

NATIVE(jlong, hafsFindFirstFile)
(JNIEnv *env, jclass, jint device, jstring pattern, jbyteArray findData)
{
    HAFS_FIND find = nullptr;
    HAFS_FIND_DATA entry;
    if (HAFS_FindFirstFile(device, jstring_to_utf16(env, pattern), &find, &entry) == HAFS_SUCCESS)
        CopyOut(env, findData, &entry, sizeof entry);
    return Number(find);
}

NATIVE(jint, hafsFindNextFile)(JNIEnv *env, jclass, jlong find, jbyteArray findData)
{
    HAFS_FIND_DATA entry;
    const unsigned long result = HAFS_FindNextFile(Handle(find), &entry);
    if (result == HAFS_SUCCESS)
        CopyOut(env, findData, &entry, sizeof entry);
    return Result(result);
}

NATIVE(jint, hafsFindClose)(JNIEnv *, jclass, jlong find)
{
    return Result(HAFS_FindClose(Handle(find)));
}

// ---- Copies ----

NATIVE(jint, hafsCopyHostFileToHA)(JNIEnv *env, jclass, jint device, jstring hostPath, jstring path)
{
    return Result(
        HAFS_CopyHostFileToHA(device, jstring_to_cstr(env, hostPath), jstring_to_utf16(env, path)));
}

NATIVE(jint, hafsCopyHAFileToHost)(JNIEnv *env, jclass, jint device, jstring path, jstring hostPath)
{
    return Result(
        HAFS_CopyHAFileToHost(device, jstring_to_utf16(env, path), jstring_to_cstr(env, hostPath)));
}

NATIVE(jint, hafsCopyHAFileToHA)(JNIEnv *env, jclass, jint device, jstring from, jstring to)
{
    return Result(
        HAFS_CopyHAFileToHA(device, jstring_to_utf16(env, from), jstring_to_utf16(env, to)));
}

NATIVE(jint, hafsCopyHostDirToHA)(JNIEnv *env, jclass, jint device, jstring hostPath, jstring path)
{
    return Result(
        HAFS_CopyHostDirToHA(device, jstring_to_cstr(env, hostPath), jstring_to_utf16(env, path)));
}

NATIVE(jint, hafsCopyHADirToHost)(JNIEnv *env, jclass, jint device, jstring path, jstring hostPath)
{
    return Result(
        HAFS_CopyHADirToHost(device, jstring_to_utf16(env, path), jstring_to_cstr(env, hostPath)));
}

NATIVE(jint, hafsCopyHADirToHA)(JNIEnv *env, jclass, jint device, jstring from, jstring to)
{
    return Result(
        HAFS_CopyHADirToHA(device, jstring_to_utf16(env, from), jstring_to_utf16(env, to)));
}

// ---- What not every library has ----

NATIVE(jint, hafsUnblockPIN)
(JNIEnv *env, jclass, jint device, jstring adminPin, jstring newUserPin, jintArray triesLeft)
{
    using Function = unsigned long (*)(int, const HAFS_CHAR *, const HAFS_CHAR *, unsigned char *);
    const auto unblock = Optional<Function>("HAFS_UnblockPIN");
    if (!unblock)
        return kNotSupported;
    return TryPin<unsigned char>(env, triesLeft, kNoRoom, [&](unsigned char *tries) {
        return unblock(device, jstring_to_utf16(env, adminPin), jstring_to_utf16(env, newUserPin),
                       tries);
    });
}

NATIVE(jint, hafsGetAuth)(JNIEnv *env, jclass, jint device, jintArray out)
{
    const auto getAuth = Optional<unsigned long (*)(int, unsigned char *)>("HAFS_GetAuth");
    return getAuth ? GetNumber(env, getAuth, int(device), out) : kNotSupported;
}

NATIVE(jint, hafsGetPINInfo)
(JNIEnv *env, jclass, jint device, jintArray mostTries, jintArray triesLeft, jintArray isDefault)
{
    using Function = unsigned long (*)(int, unsigned long *, unsigned long *, int *);
    const auto getInfo = Optional<Function>("HAFS_GetPINInfo");
    if (!getInfo)
        return kNotSupported;
    if (!HaveRoom(env, mostTries, triesLeft, isDefault))
        return kNoRoom;
    unsigned long most = 0;
    unsigned long left = 0;
    int standard = 0;
    const unsigned long result = getInfo(device, &most, &left, &standard);
    if (result == HAFS_SUCCESS) {
        SetFirst(env, mostTries, most);
        SetFirst(env, triesLeft, left);
        SetFirst(env, isDefault, static_cast<unsigned long>(standard));
    }
    return Result(result);
}

NATIVE(jint, hafsDestroyKey)(JNIEnv *, jclass, jint device)
{
    const auto destroy = Optional<unsigned long (*)(int)>("HAFS_DestroyKey");
    return destroy ? Result(destroy(device)) : kNotSupported;
}
