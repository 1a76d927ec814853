package com.middleware.skf.helper;

import com.middleware.skf.SKFException;

/** Applications; a missing name means the first one. */
public final class DeviceApp {
    private DeviceApp() {
    }

    public static native long getAppHandle(long hDev, String name) throws SKFException;
}
