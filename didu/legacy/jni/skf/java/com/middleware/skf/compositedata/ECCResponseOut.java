package com.middleware.skf.compositedata;

/** The agreed key, and what the other side needs to get it, too. */
public class ECCResponseOut {
    private final long sessionKey;
    private final ECCPublicKey temporaryKey;

    public ECCResponseOut(long sessionKey, ECCPublicKey temporaryKey) {
        this.sessionKey = sessionKey;
        this.temporaryKey = temporaryKey;
    }

    public long getSessionKey() {
        return sessionKey;
    }

    public ECCPublicKey getTemporaryKey() {
        return temporaryKey;
    }
}
