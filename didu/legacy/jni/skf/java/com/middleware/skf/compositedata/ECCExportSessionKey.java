package com.middleware.skf.compositedata;

/** A session key, and the same wrapped for somebody. */
public class ECCExportSessionKey {
    private final long sessionKey;
    private final ECCCipher wrappedKey;

    public ECCExportSessionKey(long sessionKey, ECCCipher wrappedKey) {
        this.sessionKey = sessionKey;
        this.wrappedKey = wrappedKey;
    }

    public long getSessionKey() {
        return sessionKey;
    }

    public ECCCipher getWrappedKey() {
        return wrappedKey;
    }
}
