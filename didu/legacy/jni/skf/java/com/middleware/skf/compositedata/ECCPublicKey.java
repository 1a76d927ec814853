package com.middleware.skf.compositedata;

/** A point; both coordinates are big-endian. */
public class ECCPublicKey {
    private final int bitLen;
    private final byte[] xCoordinate;
    private final byte[] yCoordinate;

    public ECCPublicKey(int bitLen, byte[] xCoordinate, byte[] yCoordinate) {
        this.bitLen = bitLen;
        this.xCoordinate = xCoordinate;
        this.yCoordinate = yCoordinate;
    }

    public int getBitLen() {
        return bitLen;
    }

    public byte[] getXCoordinate() {
        return xCoordinate;
    }

    public byte[] getYCoordinate() {
        return yCoordinate;
    }

    /** All numbers in a row, as the library reads them. */
    public byte[] getAllBytes() {
        return Numbers.join(xCoordinate, yCoordinate);
    }
}
