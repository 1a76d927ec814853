package com.middleware.skf.compositedata;

/** The two numbers of a signature, big-endian. */
public class ECCSignature {
    private final byte[] r;
    private final byte[] s;

    public ECCSignature(byte[] r, byte[] s) {
        this.r = r;
        this.s = s;
    }

    public byte[] getR() {
        return r;
    }

    public byte[] getS() {
        return s;
    }

    public int getBitLen() {
        return 8 * r.length;
    }

    /** All numbers in a row, as the library reads them. */
    public byte[] getAllBytes() {
        return Numbers.join(r, s);
    }
}
