package com.middleware.skf;

/** A call that didn't succeed. */
public class SKFException extends Exception {
    private static final long serialVersionUID = 1;
    private final int errorCode;
    private final int retryCount;

    public SKFException(int errorCode, String method, int line, int retryCount) {
        super(String.format("%s: 0x%08X (%d)", method, errorCode, line));
        this.errorCode = errorCode;
        this.retryCount = retryCount;
    }

    public int getErrorCode() {
        return errorCode;
    }

    /** The tries that are left for a PIN, after a wrong one. */
    public int getRetryCount() {
        return retryCount;
    }
}
