package com.middleware.skf.compositedata;

/** A session key, and the same wrapped for somebody. */
public class RSAExportSessionKey {
    private final long sessionKey;
    private final byte[] wrappedKey;

    public RSAExportSessionKey(long sessionKey, byte[] wrappedKey) {
        this.sessionKey = sessionKey;
        this.wrappedKey = wrappedKey;
    }

    public long getSessionKey() {
        return sessionKey;
    }

    public byte[] getWrappedKey() {
        return wrappedKey;
    }
}
