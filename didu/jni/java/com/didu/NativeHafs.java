package com.didu;

/**
 * The hidden area of a security key: a private file store behind a PIN.
 *
 * <p>Nothing here throws. A method that answers an int gives a result code, 0 for success, unless it
 * says otherwise; an array is null after a failure. Results besides go into the first element of an
 * array, which may be null. Files and listings are handles: close them.
 */
public final class NativeHafs {
    static {
        System.loadLibrary("VaultBridge");
    }

    /** Result codes that programs ask for most; the library's header has them all. */
    public static final int PIN_NOT_VERIFIED = 0x0F000101;
    public static final int PIN_INCORRECT = 0x0F000102;
    public static final int NO_MORE_ITEMS = 0x0F00010B;

    public static final int OPEN_EXISTING = 0;
    public static final int OPEN_READ_ONLY = 1;
    public static final int OPEN_CREATE = 0x800000;

    /** Size of a listing's record: attributes (4), name (512, UTF-16LE), file size (4). */
    public static final int FIND_DATA_SIZE = 520;

    // ---- The library ----
    public static native String getJniVersion();
    /** Also logs to this file from now on: commands, lengths and results, never content or PINs. */
    public static native void setLogFile(String path);
    public static native void closeLogFile();
    public static native int hafsGetVersion(byte[] out);
    public static native int hafsSetEnv(Object environment);
    public static native int hafsSetPackageName(String name);

    // ---- Keys ----
    /** Names with a zero after each and one more at the end; size[0] is the room for them. */
    public static native int hafsListDevs(byte[] names, int[] size, int[] count);
    /** The device, or -1. */
    public static native int hafsConnectDev(String name);
    /** Only other systems hand out descriptors of keys: always -1. */
    public static native int hafsConnectDevWithFd(int descriptor, String name);
    public static native int hafsDisconnectDev(int device);
    public static native int hafsGetFirmwareVer(int device, byte[] out);
    public static native int hafsGetFlashID(int device, byte[] out);
    public static native int hafsGetDevSN(int device, byte[] out);
    /** Sends the key a command of its own, once. */
    public static native byte[] hafsTransmit(int device, byte[] command, long[] statusWord);
    public static native byte[] hafsTransmitEx(int device, byte[] command);

    // ---- PIN ----
    public static native int hafsVerifyPIN(int device, String pin, int[] triesLeft);
    public static native int hafsChangePIN(int device, String oldPin, String newPin, int[] triesLeft);
    public static native int hafsLogout(int device);

    // ---- The whole area ----
    public static native int hafsFormat(int device, int flag);
    public static native int hafsFormatEx(int device, int flag, int algorithm, byte[] key);
    public static native int hafsGetTotalSize(int device, int[] kibibytes);
    public static native int hafsGetFreeSize(int device, int[] kibibytes);
    public static native int hafsGetBlockSize(int device, int[] bytes);

    // ---- Files ----
    /** The file, or 0. */
    public static native long hafsOpenFile(int device, String path, int flags);
    public static native int hafsCloseFile(long file);
    public static native byte[] hafsReadFile(long file, int size);
    public static native byte[] hafsReadFileEx(long file, int size);
    public static native int hafsWriteFile(long file, byte[] data, int[] written);
    /** The offset counts from the start with mode 1, from the current position with mode 2. */
    public static native int hafsSetFilePos(long file, int mode, int offset);
    public static native int hafsSetFilePosEx(long file, int position);
    public static native int hafsTruncate(long file, int length);
    public static native int hafsGetFileLength(long file, int[] length);
    public static native int hafsDeleteFile(int device, String path);
    public static native int hafsRenameFile(int device, String oldPath, String newPath);

    // ---- Directories and listings ----
    public static native int hafsCreateDir(int device, String path);
    /** Also makes the directories above it that are missing. */
    public static native int hafsCreateDirEx(int device, String path);
    public static native int hafsDeleteDir(int device, String path, int flag);
    /** The listing, or 0. The record of the first entry goes into findData. */
    public static native long hafsFindFirstFile(int device, String pattern, byte[] findData);
    public static native int hafsFindNextFile(long find, byte[] findData);
    public static native int hafsFindClose(long find);

    // ---- Copies ----
    public static native int hafsCopyHostFileToHA(int device, String hostPath, String path);
    public static native int hafsCopyHAFileToHost(int device, String path, String hostPath);
    public static native int hafsCopyHAFileToHA(int device, String from, String to);
    public static native int hafsCopyHostDirToHA(int device, String hostPath, String path);
    public static native int hafsCopyHADirToHost(int device, String path, String hostPath);
    public static native int hafsCopyHADirToHA(int device, String from, String to);

    // ---- Not every library has these; without them the result is 0x0A000003 ----
    public static native int hafsUnblockPIN(int device, String adminPin, String newUserPin, int[] triesLeft);
    public static native int hafsGetAuth(int device, int[] out);
    public static native int hafsGetPINInfo(int device, int[] mostTries, int[] triesLeft, int[] isDefault);
    public static native int hafsDestroyKey(int device);
}
