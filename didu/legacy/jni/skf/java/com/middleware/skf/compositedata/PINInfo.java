package com.middleware.skf.compositedata;

/** The tries of a PIN, and whether it is still the first one. */
public class PINInfo {
    private final int maxRetryCount;
    private final int remainRetryCount;
    private final boolean defaultPin;

    public PINInfo(int maxRetryCount, int remainRetryCount, boolean defaultPin) {
        this.maxRetryCount = maxRetryCount;
        this.remainRetryCount = remainRetryCount;
        this.defaultPin = defaultPin;
    }

    public int getMaxRetryCount() {
        return maxRetryCount;
    }

    public int getRemainRetryCount() {
        return remainRetryCount;
    }

    public boolean isDefaultPin() {
        return defaultPin;
    }
}
