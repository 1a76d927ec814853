package com.HAFs;

/** A listing that has begun, and its first entry. */
public class HAFS_FIND_CLASS {
    public final HAFS_FIND_HANDLE handle;
    public final HAFS_FIND_DATA data;

    public HAFS_FIND_CLASS(HAFS_FIND_HANDLE handle, HAFS_FIND_DATA data) {
        this.handle = handle;
        this.data = data;
    }
}
