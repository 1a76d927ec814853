#ifndef DIDU_HAFS_CODES_H
#define DIDU_HAFS_CODES_H

/* What the hidden-area libraries of both key generations tell their callers: result codes and the
 * record of a listing. */

#include <stdint.h>

/* X(name, value, text) */
#define HAFS_RESULTS(X)                                                                            \
    X(HAFS_SUCCESS, 0, "Success")                                                                  \
    X(HAFS_INVALID_PARAMETER, 0x0F000001, "Invalid parameter")                                     \
    X(HAFS_UNKNOWN_ERROR, 0x0F000002, "Unknown error")                                             \
    X(HAFS_OUT_OF_MEMORY, 0x0F000003, "Out of memory (host or device staging buffer)")             \
    X(HAFS_BUFFER_TOO_SMALL, 0x0F000004, "Output buffer too small")                                \
    X(HAFS_DEV_OP_ERROR, 0x0F000005, "Device operation failed")                                    \
    X(HAFS_DEV_NOT_READY, 0x0F000006, "Device not ready")                                          \
    X(HAFS_DEV_HEADER_ERROR, 0x0F000007, "Device header mismatch (not a recognized device)")       \
    X(HAFS_DEV_RUNTIME_ERROR, 0x0F000008, "Device runtime error (retransmit the failed command)")  \
    X(HAFS_DATA_ERROR, 0x0F000009, "Specified data is incorrect")                                  \
    X(HAFS_DATA_LENGTH_ERROR, 0x0F00000A, "Data length error")                                     \
    X(HAFS_NOT_SUPPORTED, 0x0F00000B, "Function not supported")                                    \
    X(HAFS_DEV_STATE_ERROR, 0x0F00000C, "Device state error")                                      \
    X(HAFS_WRITE_PROTECTED, 0x0F00000D, "Device is write protected")                               \
    X(HAFS_NO_DEVICE, 0x0F00000E, "Device does not exist")                                         \
    X(HAFS_ADDRESS_ERROR, 0x0F000100, "Address range not enough")                                  \
    X(HAFS_PIN_NOT_VERIFIED, 0x0F000101, "PIN not verified (call HAFS_VerifyPIN first)")           \
    X(HAFS_PIN_INCORRECT, 0x0F000102, "Incorrect PIN (retry count decremented)")                   \
    X(HAFS_FILE_NOT_FOUND, 0x0F000103, "File not found in hidden area")                            \
    X(HAFS_FILE_EXISTS, 0x0F000104, "File already exists in hidden area")                          \
    X(HAFS_FILE_READ_ONLY, 0x0F000105, "File in hidden area is read only")                         \
    X(HAFS_READ_FAILED, 0x0F000106, "Failed to read file in hidden area")                          \
    X(HAFS_WRITE_FAILED, 0x0F000107, "Failed to write file in hidden area")                        \
    X(HAFS_NO_SPACE, 0x0F000108, "No free space in hidden area")                                   \
    X(HAFS_ROOT_NOT_DELETABLE, 0x0F000109, "Cannot delete hidden area root directory")             \
    X(HAFS_DIR_NOT_EMPTY, 0x0F00010A, "Directory in hidden area is not empty")                     \
    X(HAFS_NO_MORE_ITEMS, 0x0F00010B, "No more items (enumeration finished)")                      \
    X(HAFS_HOST_FILE_NOT_FOUND, 0x0F00010C, "Failed to find file on host")                         \
    X(HAFS_HOST_FILE_TOO_LONG, 0x0F00010D, "Host file too long")                                   \
    X(HAFS_HOST_FILE_NOT_CREATED, 0x0F00010E, "Failed to create file on host")                     \
    X(HAFS_HOST_DIR_NOT_CREATED, 0x0F00010F, "Failed to create directory on host")                 \
    X(HAFS_HOST_READ_FAILED, 0x0F000110, "Failed to read file on host")                            \
    X(HAFS_HOST_WRITE_FAILED, 0x0F000111, "Failed to write file on host")                          \
    X(HAFS_NAME_TOO_LONG, 0x0F000112, "File name too long")                                        \
    X(HAFS_END_OF_FILE, 0x0F000113, "End of file (no more data)")                                  \
    X(HAFS_HOST_FILE_EXISTS, 0x0F000114, "File already exists on host")                            \
    X(HAFS_PIN_LENGTH_ERROR, 0x0F000115, "PIN length error (6-16 characters)")                     \
    X(HAFS_PIN_LOCKED, 0x0F000116, "PIN locked (retry count exhausted)")                           \
    X(HAFS_NO_HIDDEN_AREA, 0x0F000117, "Hidden area management partition not found")               \
    X(HAFS_INVALID_NAME, 0x0F000118, "Invalid name")                                               \
    X(HAFS_NOT_INITIALIZED, 0x0F000119, "Not initialized")                                         \
    X(HAFS_HANDLE_BUSY, 0x0F00011A, "Handle busy (another operation in flight)")                   \
    X(HAFS_NOT_PERMITTED, 0x0F00011B, "Operation not allowed by file permission flags")            \
    X(HAFS_INVALID_FILE_HANDLE, 0x0F00011C, "Invalid file handle (not owned by this session)")

#ifdef __cplusplus
#define HAFS_RESULT_CONSTANT(name, value, text) constexpr uint32_t name = value;
HAFS_RESULTS(HAFS_RESULT_CONSTANT)
#else
#define HAFS_RESULT_CONSTANT(name, value, text) name = value,
enum
{
    HAFS_RESULTS(HAFS_RESULT_CONSTANT)
};
#endif
#undef HAFS_RESULT_CONSTANT

/* One unit of a UTF-16 text; hidden-area paths and PINs end with a zero unit. */
#ifdef __cplusplus
typedef char16_t HAFS_CHAR;
#else
typedef uint16_t HAFS_CHAR;
#endif

#define HAFS_MAX_NAME 256 /* units, the closing zero included */
#define HAFS_ATTRIBUTE_DIRECTORY 0x40000u

typedef struct HAFS_FIND_DATA
{
    uint32_t ulFileAttributes;
    HAFS_CHAR szFullFileName[HAFS_MAX_NAME];
    uint32_t ulFileSize;
} HAFS_FIND_DATA;

#endif
