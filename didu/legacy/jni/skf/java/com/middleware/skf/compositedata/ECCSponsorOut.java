package com.middleware.skf.compositedata;

/** An agreement that waits for the other side, and what that one needs. */
public class ECCSponsorOut {
    private final long agreement;
    private final ECCPublicKey temporaryKey;

    public ECCSponsorOut(long agreement, ECCPublicKey temporaryKey) {
        this.agreement = agreement;
        this.temporaryKey = temporaryKey;
    }

    public long getAgreement() {
        return agreement;
    }

    public ECCPublicKey getTemporaryKey() {
        return temporaryKey;
    }
}
