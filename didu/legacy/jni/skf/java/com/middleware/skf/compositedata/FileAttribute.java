package com.middleware.skf.compositedata;

/** A file on a key. */
public class FileAttribute {
    private final String fileName;
    private final int fileSize;
    private final int readRights;
    private final int writeRights;

    public FileAttribute(String fileName, int fileSize, int readRights, int writeRights) {
        this.fileName = fileName;
        this.fileSize = fileSize;
        this.readRights = readRights;
        this.writeRights = writeRights;
    }

    public String getFileName() {
        return fileName;
    }

    public int getFileSize() {
        return fileSize;
    }

    public int getReadRights() {
        return readRights;
    }

    public int getWriteRights() {
        return writeRights;
    }
}
