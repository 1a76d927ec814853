package com.middleware.skf.helper;

import com.middleware.skf.SKFException;

/** Containers; a missing name means the first one. */
public final class DeviceCon {
    private DeviceCon() {
    }

    public static native long getConHandle(long hApp, String name) throws SKFException;
}
