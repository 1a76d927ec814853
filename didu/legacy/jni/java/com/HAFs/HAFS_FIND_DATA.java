package com.HAFs;

/** An entry of a listing. */
public class HAFS_FIND_DATA {
    public static final int DIRECTORY = 0x40000;

    public final int attributes;
    public final String fullName;
    public final long size;

    public HAFS_FIND_DATA(int attributes, String fullName, long size) {
        this.attributes = attributes;
        this.fullName = fullName;
        this.size = size;
    }
}
