package com.middleware.skf.compositedata;

/** How a cipher begins; without a start value for ECB. */
public class BlockCipherParam {
    private final byte[] iv;
    private final int paddingType;
    private final int feedBitLen;

    public BlockCipherParam(byte[] iv, int paddingType, int feedBitLen) {
        this.iv = iv;
        this.paddingType = paddingType;
        this.feedBitLen = feedBitLen;
    }

    public byte[] getIV() {
        return iv;
    }

    public int getPaddingType() {
        return paddingType;
    }

    public int getFeedBitLen() {
        return feedBitLen;
    }
}
