package com.middleware.skf.compositedata;

/** Numbers are big-endian; the exponent has four bytes. */
public class RSAPublicKey {
    private final int algID;
    private final int bitLen;
    private final byte[] modulus;
    private final byte[] publicExponent;

    public RSAPublicKey(int algID, int bitLen, byte[] modulus, byte[] publicExponent) {
        this.algID = algID;
        this.bitLen = bitLen;
        this.modulus = modulus;
        this.publicExponent = publicExponent;
    }

    public int getAlgID() {
        return algID;
    }

    public int getBitLen() {
        return bitLen;
    }

    public byte[] getModulus() {
        return modulus;
    }

    public byte[] getPublicExponent() {
        return publicExponent;
    }

    /** All numbers in a row, as the library reads them. */
    public byte[] getAllBytes() {
        return Numbers.join(modulus, publicExponent);
    }
}
