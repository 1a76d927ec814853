#include "com_HAFs_StashFs.h"

#include "didu/jni/handles.h"
#include "didu/jni/java_values.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/jni/java_objects.h"
#include "didu/legacy/jni/java_text.h"

#include <cstring>
#include <string>

#define NATIVE(type, name) JNIEXPORT type JNICALL Java_com_HAFs_StashFs_JNIHAFS##name

namespace
{

constexpr size_t kLongestList = 512, kLongestSerial = 34, kStatusWord = 2;

void SetError(JNIEnv *env, jobject self, uint32_t code)
{
    if (env->ExceptionCheck())
        return; // the program hears of that instead
    const jfieldID field = env->GetFieldID(env->GetObjectClass(self), "errno", "I");
    if (field)
        env->SetIntField(self, field, static_cast<jint>(code));
}

void *FileOf(JNIEnv *env, jobject file)
{
    return Handle(NumberFrom(env, file, "getHAHandle"));
}

void *FindOf(JNIEnv *env, jobject find)
{
    return Handle(NumberFrom(env, find, "getFindHandle"));
}

// The part of an array that a program speaks of. It can't be longer than the array.
bool IsWithin(JNIEnv *env, jbyteArray array, jint length)
{
    return array && length >= 0 && length <= env->GetArrayLength(array);
}

// Has `call` fill a part of Java's array, and answers how much it is.
template <typename Call>
jint Fill(JNIEnv *env, jobject self, jbyteArray array, jint length, Call call)
{
    SecretBuffer buffer;
    uint32_t result = HAFS_INVALID_PARAMETER;
    unsigned long done = 0;
    if (IsWithin(env, array, length)) {
        done = static_cast<unsigned long>(length);
        result = buffer.Ensure(static_cast<size_t>(length) + 1) ? call(buffer.Data(), &done)
                                                                : HAFS_OUT_OF_MEMORY;
    }
    if (result == HAFS_SUCCESS)
        CopyOut(env, array, buffer.Data(), done);
    SetError(env, self, result);
    return result == HAFS_SUCCESS ? static_cast<jint>(done) : 0;
}

template <typename Get, typename Target>
jlong GetNumber(JNIEnv *env, jobject self, Get get, Target target)
{
    unsigned long number = 0;
    const uint32_t result = get(target, &number);
    SetError(env, self, result);
    return result == HAFS_SUCCESS ? static_cast<jlong>(number) : 0;
}

jobject NewEntry(JNIEnv *env, const HAFS_ENTRY &entry)
{
    const jstring name = NewText(env, entry.szFullFileName);
    return name ? NewRecord(env, "com/HAFs/HAFS_FIND_DATA", "(ILjava/lang/String;J)V",
                            static_cast<jint>(entry.ulFileAttributes), name,
                            static_cast<jlong>(entry.ulFileSize))
                : nullptr;
}

} // namespace

// ---- Keys ----

NATIVE(jobjectArray, ListDevs)(JNIEnv *env, jobject self)
{
    char list[kLongestList] = "";
    unsigned long length = sizeof list, count = 0;
    const uint32_t result = HAFS_ListDevs(list, &length, &count);
    SetError(env, self, result);
    const auto found = static_cast<jsize>(result == HAFS_SUCCESS ? count : 0);
    const jobjectArray names =
        env->NewObjectArray(found, env->FindClass("java/lang/String"), nullptr);
    const char *name = list;
    for (jsize i = 0; names && i < found && !env->ExceptionCheck(); ++i, name += strlen(name) + 1)
        env->SetObjectArrayElement(names, i, env->NewStringUTF(name));
    return names;
}

NATIVE(jint, ConnectDev)(JNIEnv *env, jobject self, jstring id)
{
    int device = -1;
    SetError(env, self, HAFS_ConnectDev(JavaUtf8(env, id), &device));
    return device;
}

NATIVE(void, DisconnectDev)(JNIEnv *env, jobject self, jint device)
{
    SetError(env, self, HAFS_DisconnectDev(device));
}

NATIVE(jint, GetFirmwareVer)
(JNIEnv *env, jobject self, jint device, jbyteArray buffer, jint length)
{
    return Fill(env, self, buffer, length, [&](uint8_t *data, unsigned long *done) {
        return HAFS_GetFirmwareVer(device, data, done);
    });
}

NATIVE(jint, GetFlashID)(JNIEnv *env, jobject self, jint device, jbyteArray buffer, jint length)
{
    return Fill(env, self, buffer, length, [&](uint8_t *data, unsigned long *done) {
        return HAFS_GetFlashID(device, data, done);
    });
}

NATIVE(jstring, GetDevSN)(JNIEnv *env, jobject self, jint device)
{
    char serial[kLongestSerial] = "";
    const uint32_t result = HAFS_GetDevSN(device, serial, sizeof serial);
    SetError(env, self, result);
    // Whatever is on the key: a byte is a character.
    std::u16string text;
    for (const char *at = serial; result == HAFS_SUCCESS && *at; ++at)
        text += static_cast<unsigned char>(*at);
    return env->NewString(reinterpret_cast<const jchar *>(text.data()),
                          static_cast<jsize>(text.size()));
}

NATIVE(jint, TransmitEx)
(JNIEnv *env, jobject self, jint device, jbyteArray command, jint commandLength, jbyteArray answer,
 jint answerLength)
{
    const JavaBytes sent(env, command);
    const bool isWithin = IsWithin(env, command, commandLength);
    return Fill(env, self, answer, answerLength, [&](uint8_t *data, unsigned long *done) {
        unsigned long status = 0;
        if (!isWithin || *done < kStatusWord)
            return HAFS_INVALID_PARAMETER;
        *done -= kStatusWord;
        const uint32_t result = HAFS_Transmit(
            device, sent.Data(), static_cast<unsigned long>(commandLength), data, done, &status);
        if (result == HAFS_SUCCESS) {
            data[(*done)++] = static_cast<uint8_t>(status >> 8);
            data[(*done)++] = static_cast<uint8_t>(status);
        }
        return result;
    });
}

// ---- PIN ----

NATIVE(jint, VerifyPIN)(JNIEnv *env, jobject self, jint device, jstring pin)
{
    uint8_t tries = 0;
    SetError(env, self, HAFS_VerifyPIN(device, JavaText(env, pin), &tries));
    return tries;
}

NATIVE(jint, ChangePIN)(JNIEnv *env, jobject self, jint device, jstring oldPin, jstring newPin)
{
    uint8_t tries = 0;
    SetError(env, self,
             HAFS_ChangePIN(device, JavaText(env, oldPin), JavaText(env, newPin), &tries));
    return tries;
}

NATIVE(void, Logout)(JNIEnv *env, jobject self, jint device)
{
    SetError(env, self, HAFS_Logout(device));
}

// ---- The whole area ----

NATIVE(void, Format)(JNIEnv *env, jobject self, jint device, jint flag)
{
    SetError(env, self, HAFS_Format(device, static_cast<uint32_t>(flag)));
}

NATIVE(jlong, GetTotalSize)(JNIEnv *env, jobject self, jint device)
{
    return GetNumber(env, self, HAFS_GetTotalSize, device);
}

NATIVE(jlong, GetFreeSize)(JNIEnv *env, jobject self, jint device)
{
    return GetNumber(env, self, HAFS_GetFreeSize, device);
}

NATIVE(jlong, GetBlockSize)(JNIEnv *env, jobject self, jint device)
{
    return GetNumber(env, self, HAFS_GetBlockSize, device);
}

// ---- Files ----

NATIVE(jobject, OpenFile)(JNIEnv *env, jobject self, jint device, jstring name, jint flag)
{
    void *file = nullptr;
    const uint32_t result =
        HAFS_OpenFile(device, JavaText(env, name), static_cast<uint32_t>(flag), &file);
    SetError(env, self, result);
    if (result != HAFS_SUCCESS)
        return nullptr;
    const jobject handle = NewRecord(env, "com/HAFs/HAFS_FILE_HANDLE", "(J)V", Number(file));
    if (!handle)
        HAFS_CloseFile(file);
    return handle;
}

NATIVE(void, CloseFile)(JNIEnv *env, jobject self, jobject file)
{
    SetError(env, self, HAFS_CloseFile(FileOf(env, file)));
}

NATIVE(void, SetFilePos)(JNIEnv *env, jobject self, jobject file, jint mode, jint offset)
{
    SetError(env, self, HAFS_SetFilePos(FileOf(env, file), static_cast<uint32_t>(mode), offset));
}

NATIVE(void, Truncate)(JNIEnv *env, jobject self, jobject file, jlong length)
{
    const bool isLength = length >= 0 && length <= INT64_C(0xFFFFFFFF);
    SetError(env, self,
             isLength ? HAFS_Truncate(FileOf(env, file), static_cast<unsigned long>(length))
                      : HAFS_INVALID_PARAMETER);
}

NATIVE(jint, WriteFile)(JNIEnv *env, jobject self, jobject file, jbyteArray data, jint length)
{
    unsigned long done = 0;
    uint32_t result = HAFS_INVALID_PARAMETER;
    if (IsWithin(env, data, length)) {
        const JavaBytes bytes(env, data);
        result = bytes.Data() ? HAFS_WriteFile(FileOf(env, file), bytes.Data(),
                                               static_cast<unsigned long>(length), &done)
                              : HAFS_OUT_OF_MEMORY;
    }
    SetError(env, self, result);
    return static_cast<jint>(done);
}

NATIVE(jint, ReadFile)(JNIEnv *env, jobject self, jobject file, jbyteArray data, jint length)
{
    void *const handle = FileOf(env, file);
    return Fill(env, self, data, length, [&](uint8_t *buffer, unsigned long *done) {
        return HAFS_ReadFile(handle, buffer, *done, done);
    });
}

NATIVE(jlong, GetFileLength)(JNIEnv *env, jobject self, jobject file)
{
    return GetNumber(env, self, HAFS_GetFileLength, FileOf(env, file));
}

NATIVE(void, RenameFile)(JNIEnv *env, jobject self, jint device, jstring oldName, jstring newName)
{
    SetError(env, self, HAFS_RenameFile(device, JavaText(env, oldName), JavaText(env, newName)));
}

NATIVE(void, DeleteFile)(JNIEnv *env, jobject self, jint device, jstring name)
{
    SetError(env, self, HAFS_DeleteFile(device, JavaText(env, name)));
}

// ---- Directories and listings ----

NATIVE(void, CreateDir)(JNIEnv *env, jobject self, jint device, jstring name)
{
    SetError(env, self, HAFS_CreateDir(device, JavaText(env, name)));
}

NATIVE(void, DeleteDir)(JNIEnv *env, jobject self, jint device, jstring name, jint flag)
{
    SetError(env, self, HAFS_DeleteDir(device, JavaText(env, name), static_cast<uint32_t>(flag)));
}

NATIVE(jobject, FindFirstFile)(JNIEnv *env, jobject self, jint device, jstring pattern)
{
    void *find = nullptr;
    HAFS_ENTRY entry;
    const uint32_t result = HAFS_FindFirstFile(device, JavaText(env, pattern), &find, &entry);
    SetError(env, self, result);
    if (result != HAFS_SUCCESS)
        return nullptr;
    const jobject data = NewEntry(env, entry);
    const jobject handle =
        data ? NewRecord(env, "com/HAFs/HAFS_FIND_HANDLE", "(J)V", Number(find)) : nullptr;
    const jobject both =
        handle ? NewRecord(env, "com/HAFs/HAFS_FIND_CLASS",
                           "(Lcom/HAFs/HAFS_FIND_HANDLE;Lcom/HAFs/HAFS_FIND_DATA;)V", handle, data)
               : nullptr;
    if (!both)
        HAFS_FindClose(find);
    return both;
}

NATIVE(jobject, FindNextFile)(JNIEnv *env, jobject self, jobject find)
{
    HAFS_ENTRY entry;
    const uint32_t result = HAFS_FindNextFile(FindOf(env, find), &entry);
    SetError(env, self, result);
    return result == HAFS_SUCCESS ? NewEntry(env, entry) : nullptr;
}

NATIVE(void, FindClose)(JNIEnv *env, jobject self, jobject find)
{
    SetError(env, self, HAFS_FindClose(FindOf(env, find)));
}

// ---- Copies ----

NATIVE(void, CopyHostFileToHA)(JNIEnv *env, jobject self, jint device, jstring from, jstring to)
{
    SetError(env, self, HAFS_CopyHostFileToHA(device, JavaPath(env, from), JavaText(env, to)));
}

NATIVE(void, CopyHostDirToHA)(JNIEnv *env, jobject self, jint device, jstring from, jstring to)
{
    SetError(env, self, HAFS_CopyHostDirToHA(device, JavaPath(env, from), JavaText(env, to)));
}

NATIVE(void, CopyHAFileToHost)(JNIEnv *env, jobject self, jint device, jstring from, jstring to)
{
    SetError(env, self, HAFS_CopyHAFileToHost(device, JavaText(env, from), JavaPath(env, to)));
}

NATIVE(void, CopyHADirToHost)(JNIEnv *env, jobject self, jint device, jstring from, jstring to)
{
    SetError(env, self, HAFS_CopyHADirToHost(device, JavaText(env, from), JavaPath(env, to)));
}

NATIVE(void, CopyHAFileToHA)(JNIEnv *env, jobject self, jint device, jstring from, jstring to)
{
    SetError(env, self, HAFS_CopyHAFileToHA(device, JavaText(env, from), JavaText(env, to)));
}

NATIVE(void, CopyHADirToHA)(JNIEnv *env, jobject self, jint device, jstring from, jstring to)
{
    SetError(env, self, HAFS_CopyHADirToHA(device, JavaText(env, from), JavaText(env, to)));
}

// ---- What only one system has ----

#ifdef _WIN32

NATIVE(void, FormatEx)
(JNIEnv *env, jobject self, jint device, jint flag, jint algorithm, jbyteArray key, jint keyLength)
{
    uint32_t result = HAFS_INVALID_PARAMETER;
    if (IsWithin(env, key, keyLength)) {
        const JavaBytes bytes(env, key);
        result =
            HAFS_FormatEx(device, static_cast<uint32_t>(flag), static_cast<uint32_t>(algorithm),
                          bytes.Data(), static_cast<unsigned long>(keyLength));
    }
    SetError(env, self, result);
}

#else

NATIVE(void, SetPackageName)(JNIEnv *env, jobject self, jstring name)
{
    SetError(env, self, name ? HAFS_SetPackageName(JavaUtf8(env, name)) : HAFS_SUCCESS);
}

NATIVE(jstring, GetVersion)(JNIEnv *env, jobject self)
{
    char version[16] = "";
    unsigned long length = sizeof version;
    SetError(env, self, HAFS_GetVersion(version, &length));
    return env->NewStringUTF(version);
}

#endif
