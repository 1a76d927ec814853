package com.middleware.skf;

/** Is told when keys come (1) and go (2), and of a cancelled wait (0, without a name). */
public interface DeviceEventListener {
    void onDeviceEvent(String name, int event);
}
