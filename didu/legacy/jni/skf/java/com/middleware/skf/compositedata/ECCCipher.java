package com.middleware.skf.compositedata;

/** A point, a digest and the enciphered text. */
public class ECCCipher {
    private final byte[] xCoordinate;
    private final byte[] yCoordinate;
    private final byte[] hash;
    private final byte[] cipher;

    public ECCCipher(byte[] xCoordinate, byte[] yCoordinate, byte[] hash, byte[] cipher) {
        this.xCoordinate = xCoordinate;
        this.yCoordinate = yCoordinate;
        this.hash = hash;
        this.cipher = cipher;
    }

    public byte[] getXCoordinate() {
        return xCoordinate;
    }

    public byte[] getYCoordinate() {
        return yCoordinate;
    }

    public byte[] getHash() {
        return hash;
    }

    public byte[] getCipher() {
        return cipher;
    }

    public int getBitLen() {
        return 8 * xCoordinate.length;
    }

    /** All numbers in a row, as the library reads them. */
    public byte[] getAllBytes() {
        return Numbers.join(xCoordinate, yCoordinate, hash, cipher);
    }
}
