package com.middleware.skf.compositedata;

/** A key pair whose private part is enciphered by a key that is wrapped itself. */
public class EnvelopedKey {
    private final int version;
    private final int symAlgID;
    private final int bitsLen;
    private final byte[] encryptedPriKey;
    private final ECCPublicKey pubKey;
    private final ECCCipher cipherBlob;

    public EnvelopedKey(int version, int symAlgID, int bitsLen, byte[] encryptedPriKey,
            ECCPublicKey pubKey, ECCCipher cipherBlob) {
        this.version = version;
        this.symAlgID = symAlgID;
        this.bitsLen = bitsLen;
        this.encryptedPriKey = encryptedPriKey;
        this.pubKey = pubKey;
        this.cipherBlob = cipherBlob;
    }

    public int getVersion() {
        return version;
    }

    public int getSymAlgID() {
        return symAlgID;
    }

    public int getBitsLen() {
        return bitsLen;
    }

    public byte[] getEncryptedPriKey() {
        return encryptedPriKey;
    }

    public ECCPublicKey getPubKey() {
        return pubKey;
    }

    public ECCCipher getECCCipherBlob() {
        return cipherBlob;
    }
}
