#ifndef DIDU_SAR_CODES_H
#define DIDU_SAR_CODES_H

/* The result codes of GM/T 0016, which the SKF libraries of both key generations return. */

/* X(name, value, text) */
#define SAR_RESULTS(X)                                                                             \
    X(SAR_OK, 0x00000000, "Success")                                                               \
    X(SAR_FAIL, 0x0A000001, "Generic failure (see device log / retry once)")                       \
    X(SAR_UNKNOWNERR, 0x0A000002, "Unknown error")                                                 \
    X(SAR_NOTSUPPORTYETERR, 0x0A000003, "Operation not supported by this device/build")            \
    X(SAR_FILEERR, 0x0A000004, "File operation error")                                             \
    X(SAR_INVALIDHANDLEERR, 0x0A000005, "Invalid handle (stale after unplug or DisConnect)")       \
    X(SAR_INVALIDPARAMERR, 0x0A000006, "Invalid parameter")                                        \
    X(SAR_READFILEERR, 0x0A000007, "Failed to read file")                                          \
    X(SAR_WRITEFILEERR, 0x0A000008, "Failed to write file")                                        \
    X(SAR_NAMELENERR, 0x0A000009, "Name length out of range")                                      \
    X(SAR_KEYUSAGEERR, 0x0A00000A, "Key usage not allowed for this operation")                     \
    X(SAR_MODULUSLENERR, 0x0A00000B, "Modulus length error")                                       \
    X(SAR_NOTINITIALIZEERR, 0x0A00000C, "Not initialized")                                         \
    X(SAR_OBJERR, 0x0A00000D, "Object error")                                                      \
    X(SAR_MEMORYERR, 0x0A00000E, "Out of memory")                                                  \
    X(SAR_TIMEOUTERR, 0x0A00000F, "Operation timed out")                                           \
    X(SAR_INDATALENERR, 0x0A000010, "Input data length error")                                     \
    X(SAR_INDATAERR, 0x0A000011, "Input data error")                                               \
    X(SAR_GENRANDERR, 0x0A000012, "Random number generation failed")                               \
    X(SAR_HASHOBJERR, 0x0A000013, "Invalid hash object")                                           \
    X(SAR_HASHERR, 0x0A000014, "Hash operation failed")                                            \
    X(SAR_GENRSAKEYERR, 0x0A000015, "RSA key generation failed")                                   \
    X(SAR_RSAMODULUSLENERR, 0x0A000016, "RSA modulus length error")                                \
    X(SAR_CSPIMPRTPUBKEYERR, 0x0A000017, "CSP public key import failed")                           \
    X(SAR_RSAENCERR, 0x0A000018, "RSA encryption failed")                                          \
    X(SAR_RSADECERR, 0x0A000019, "RSA decryption failed")                                          \
    X(SAR_HASHNOTEQUALERR, 0x0A00001A, "Hash mismatch (verification failed)")                      \
    X(SAR_KEYNOTFOUNTERR, 0x0A00001B, "Key not found")                                             \
    X(SAR_CERTNOTFOUNTERR, 0x0A00001C, "Certificate not found")                                    \
    X(SAR_NOTEXPORTERR, 0x0A00001D, "Object not exportable")                                       \
    X(SAR_DECRYPTPADERR, 0x0A00001E, "Decryption padding error (wrong key or corrupt data)")       \
    X(SAR_MACLENERR, 0x0A00001F, "MAC length error")                                               \
    X(SAR_BUFFER_TOO_SMALL, 0x0A000020, "Output buffer too small")                                 \
    X(SAR_KEYINFOTYPEERR, 0x0A000021, "Key info type error")                                       \
    X(SAR_NOT_EVENTERR, 0x0A000022, "No pending device event")                                     \
    X(SAR_DEVICE_REMOVED, 0x0A000023, "Device removed or disconnected")                            \
    X(SAR_PIN_INCORRECT, 0x0A000024, "PIN incorrect (retry count decremented)")                    \
    X(SAR_PIN_LOCKED, 0x0A000025, "PIN locked (retry count exhausted; unblock required)")          \
    X(SAR_PIN_INVALID, 0x0A000026, "PIN invalid")                                                  \
    X(SAR_PIN_LEN_RANGE, 0x0A000027, "PIN length out of range (6-16 characters)")                  \
    X(SAR_USER_ALREADY_LOGGED_IN, 0x0A000028, "User already logged in")                            \
    X(SAR_USER_PIN_NOT_INITIALIZED, 0x0A000029, "User PIN not initialized")                        \
    X(SAR_USER_TYPE_INVALID, 0x0A00002A, "Invalid user type (must be admin or user)")              \
    X(SAR_APPLICATION_NAME_INVALID, 0x0A00002B, "Invalid application name")                        \
    X(SAR_APPLICATION_EXISTS, 0x0A00002C, "Application already exists")                            \
    X(SAR_USER_NOT_LOGGED_IN, 0x0A00002D, "User not logged in (SKF_VerifyPIN required)")           \
    X(SAR_APPLICATION_NOT_EXISTS, 0x0A00002E, "Application does not exist")                        \
    X(SAR_FILE_ALREADY_EXIST, 0x0A00002F, "File already exists")                                   \
    X(SAR_NO_ROOM, 0x0A000030, "No space available")                                               \
    X(SAR_FILE_NOT_EXIST, 0x0A000031, "File does not exist")                                       \
    X(SAR_REACH_MAX_CONTAINER_COUNT, 0x0A000032, "Container count limit reached")

enum
{
#define SAR_RESULT_CONSTANT(name, value, text) name = value,
    SAR_RESULTS(SAR_RESULT_CONSTANT)
#undef SAR_RESULT_CONSTANT
};

#endif
