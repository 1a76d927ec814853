package com.middleware.skf.helper;

import com.middleware.skf.SKFException;

/** Keys; a missing name means the first one. */
public final class Device {
    private Device() {
    }

    public static native String[] getDeviceList() throws SKFException;
    public static native long getDeviceHandle(String name) throws SKFException;
}
