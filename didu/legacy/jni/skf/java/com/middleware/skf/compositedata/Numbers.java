package com.middleware.skf.compositedata;

import java.io.ByteArrayOutputStream;

final class Numbers {
    private Numbers() {
    }

    static byte[] join(byte[]... numbers) {
        ByteArrayOutputStream all = new ByteArrayOutputStream();
        for (byte[] number : numbers)
            all.write(number, 0, number.length);
        return all.toByteArray();
    }
}
