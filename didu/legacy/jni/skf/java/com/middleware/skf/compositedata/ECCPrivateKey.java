package com.middleware.skf.compositedata;

/** A private key, big-endian. */
public class ECCPrivateKey {
    private final int bitLen;
    private final byte[] privateKey;

    public ECCPrivateKey(int bitLen, byte[] privateKey) {
        this.bitLen = bitLen;
        this.privateKey = privateKey;
    }

    public int getBitLen() {
        return bitLen;
    }

    public byte[] getPrivateKey() {
        return privateKey;
    }

    /** All numbers in a row, as the library reads them. */
    public byte[] getAllBytes() {
        return Numbers.join(privateKey);
    }
}
