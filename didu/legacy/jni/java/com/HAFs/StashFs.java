package com.HAFs;

/**
 * The hidden area of a security key of the older generation. After each call {@link #errno} holds its
 * result: 0, or the library's code. No call throws; what it would have returned is then null, empty or -1.
 * One object serves one thread at a time.
 */
public class StashFs {
    public static final int OPEN_EXISTING = 0;
    public static final int OPEN_READ_ONLY = 1;
    public static final int OPEN_CREATE = 0x800000;

    public static final int FROM_START = 1;
    public static final int FROM_HERE = 2;
    public static final int FROM_END = 3;

    public static final int DELETE_EMPTY = 1;
    public static final int DELETE_TREE = 2;

    static {
        System.loadLibrary(System.getProperty("os.name").startsWith("Windows") ? "StashFsBridge" : "StashFs");
    }

    public int errno;

    public native void JNIHAFSSetPackageName(String name); // not on Windows
    public native String JNIHAFSGetVersion(); // not on Windows

    public native String[] JNIHAFSListDevs();
    public native int JNIHAFSConnectDev(String device);
    public native void JNIHAFSDisconnectDev(int device);
    public native int JNIHAFSGetFirmwareVer(int device, byte[] buffer, int length);
    public native int JNIHAFSGetFlashID(int device, byte[] buffer, int length);
    public native String JNIHAFSGetDevSN(int device);
    /** The answer is followed by the status word. */
    public native int JNIHAFSTransmitEx(int device, byte[] command, int commandLength, byte[] answer,
            int answerLength);

    /** Both return the tries that are left after a wrong PIN, else 0. */
    public native int JNIHAFSVerifyPIN(int device, String pin);
    public native int JNIHAFSChangePIN(int device, String oldPin, String newPin);
    public native void JNIHAFSLogout(int device);

    public native void JNIHAFSFormat(int device, int flag);
    public native void JNIHAFSFormatEx(int device, int flag, int algorithm, byte[] key, int keyLength); // Windows
    public native long JNIHAFSGetTotalSize(int device);
    public native long JNIHAFSGetFreeSize(int device);
    public native long JNIHAFSGetBlockSize(int device);

    public native HAFS_FILE_HANDLE JNIHAFSOpenFile(int device, String name, int flag);
    public native void JNIHAFSCloseFile(HAFS_FILE_HANDLE file);
    public native void JNIHAFSSetFilePos(HAFS_FILE_HANDLE file, int mode, int offset);
    public native void JNIHAFSTruncate(HAFS_FILE_HANDLE file, long length);
    public native int JNIHAFSWriteFile(HAFS_FILE_HANDLE file, byte[] data, int length);
    public native int JNIHAFSReadFile(HAFS_FILE_HANDLE file, byte[] data, int length);
    public native long JNIHAFSGetFileLength(HAFS_FILE_HANDLE file);
    public native void JNIHAFSRenameFile(int device, String oldName, String newName);
    public native void JNIHAFSDeleteFile(int device, String name);

    public native void JNIHAFSCreateDir(int device, String name);
    public native void JNIHAFSDeleteDir(int device, String name, int flag);
    public native HAFS_FIND_CLASS JNIHAFSFindFirstFile(int device, String pattern);
    public native HAFS_FIND_DATA JNIHAFSFindNextFile(HAFS_FIND_HANDLE find);
    public native void JNIHAFSFindClose(HAFS_FIND_HANDLE find);

    public native void JNIHAFSCopyHostFileToHA(int device, String hostFile, String file);
    public native void JNIHAFSCopyHostDirToHA(int device, String hostFolder, String folder);
    public native void JNIHAFSCopyHAFileToHost(int device, String file, String hostFile);
    public native void JNIHAFSCopyHADirToHost(int device, String folder, String hostFolder);
    public native void JNIHAFSCopyHAFileToHA(int device, String from, String to);
    public native void JNIHAFSCopyHADirToHA(int device, String from, String to);
}
