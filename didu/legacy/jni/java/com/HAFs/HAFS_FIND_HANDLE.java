package com.HAFs;

/** An open listing. */
public class HAFS_FIND_HANDLE {
    private final long handle;

    public HAFS_FIND_HANDLE(long handle) {
        this.handle = handle;
    }

    public long getFindHandle() {
        return handle;
    }
}
