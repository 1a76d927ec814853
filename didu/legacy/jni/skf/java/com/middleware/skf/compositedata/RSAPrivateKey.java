package com.middleware.skf.compositedata;

/** The numbers of an RSA key pair, big-endian. */
public class RSAPrivateKey {
    private final int algID;
    private final int bitLen;
    private final byte[] modulus;
    private final byte[] publicExponent;
    private final byte[] privateExponent;
    private final byte[] prime1;
    private final byte[] prime2;
    private final byte[] prime1Exponent;
    private final byte[] prime2Exponent;
    private final byte[] coefficient;

    public RSAPrivateKey(int algID, int bitLen, byte[] modulus, byte[] publicExponent,
            byte[] privateExponent, byte[] prime1, byte[] prime2, byte[] prime1Exponent,
            byte[] prime2Exponent, byte[] coefficient) {
        this.algID = algID;
        this.bitLen = bitLen;
        this.modulus = modulus;
        this.publicExponent = publicExponent;
        this.privateExponent = privateExponent;
        this.prime1 = prime1;
        this.prime2 = prime2;
        this.prime1Exponent = prime1Exponent;
        this.prime2Exponent = prime2Exponent;
        this.coefficient = coefficient;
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

    public byte[] getPrivateExponent() {
        return privateExponent;
    }

    public byte[] getPrime1() {
        return prime1;
    }

    public byte[] getPrime2() {
        return prime2;
    }

    public byte[] getPrime1Exponent() {
        return prime1Exponent;
    }

    public byte[] getPrime2Exponent() {
        return prime2Exponent;
    }

    public byte[] getCoefficient() {
        return coefficient;
    }

    /** All numbers in a row, as the library reads them. */
    public byte[] getAllBytes() {
        return Numbers.join(modulus, publicExponent, privateExponent, prime1, prime2, prime1Exponent, prime2Exponent, coefficient);
    }
}
