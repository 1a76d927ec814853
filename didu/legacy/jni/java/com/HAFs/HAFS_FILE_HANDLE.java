package com.HAFs;

/** An open file. */
public class HAFS_FILE_HANDLE {
    private final long handle;

    public HAFS_FILE_HANDLE(long handle) {
        this.handle = handle;
    }

    public long getHAHandle() {
        return handle;
    }
}
