package com.middleware.skf;

/** Is told when keys come (1) and go (2). */
public interface DeviceEventListener {
    void onDeviceEvent(String name, int event);
}
