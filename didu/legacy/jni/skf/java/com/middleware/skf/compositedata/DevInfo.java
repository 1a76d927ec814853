package com.middleware.skf.compositedata;

/** What a key tells of itself. */
public class DevInfo {
    private final byte versionMajor;
    private final byte versionMinor;
    private final String manufacturer;
    private final String issuer;
    private final String label;
    private final String serialNumber;
    private final byte hwVersionMajor;
    private final byte hwVersionMinor;
    private final byte firmwareVersionMajor;
    private final byte firmwareVersionMinor;
    private final int algSymCap;
    private final int algAsymCap;
    private final int algHashCap;
    private final int devAuthAlgId;
    private final int totalSpace;
    private final int freeSpace;
    private final int maxECCBufferSize;
    private final int maxBufferSize;

    public DevInfo(byte versionMajor, byte versionMinor, String manufacturer, String issuer,
            String label, String serialNumber, byte hwVersionMajor, byte hwVersionMinor,
            byte firmwareVersionMajor, byte firmwareVersionMinor, int algSymCap, int algAsymCap,
            int algHashCap, int devAuthAlgId, int totalSpace, int freeSpace, int maxECCBufferSize,
            int maxBufferSize) {
        this.versionMajor = versionMajor;
        this.versionMinor = versionMinor;
        this.manufacturer = manufacturer;
        this.issuer = issuer;
        this.label = label;
        this.serialNumber = serialNumber;
        this.hwVersionMajor = hwVersionMajor;
        this.hwVersionMinor = hwVersionMinor;
        this.firmwareVersionMajor = firmwareVersionMajor;
        this.firmwareVersionMinor = firmwareVersionMinor;
        this.algSymCap = algSymCap;
        this.algAsymCap = algAsymCap;
        this.algHashCap = algHashCap;
        this.devAuthAlgId = devAuthAlgId;
        this.totalSpace = totalSpace;
        this.freeSpace = freeSpace;
        this.maxECCBufferSize = maxECCBufferSize;
        this.maxBufferSize = maxBufferSize;
    }

    public byte getVersionMajor() {
        return versionMajor;
    }

    public byte getVersionMinor() {
        return versionMinor;
    }

    public String getManufacturer() {
        return manufacturer;
    }

    public String getIssuer() {
        return issuer;
    }

    public String getLabel() {
        return label;
    }

    public String getSerialNumber() {
        return serialNumber;
    }

    public byte getHwVersionMajor() {
        return hwVersionMajor;
    }

    public byte getHwVersionMinor() {
        return hwVersionMinor;
    }

    public byte getFirmwareVersionMajor() {
        return firmwareVersionMajor;
    }

    public byte getFirmwareVersionMinor() {
        return firmwareVersionMinor;
    }

    public int getAlgSymCap() {
        return algSymCap;
    }

    public int getAlgAsymCap() {
        return algAsymCap;
    }

    public int getAlgHashCap() {
        return algHashCap;
    }

    public int getDevAuthAlgId() {
        return devAuthAlgId;
    }

    public int getTotalSpace() {
        return totalSpace;
    }

    public int getFreeSpace() {
        return freeSpace;
    }

    public int getMaxECCBufferSize() {
        return maxECCBufferSize;
    }

    public int getMaxBufferSize() {
        return maxBufferSize;
    }
}
