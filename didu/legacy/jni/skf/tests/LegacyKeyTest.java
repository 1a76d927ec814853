import com.middleware.skf.NativeAPI;
import com.middleware.skf.SKFException;
import com.middleware.skf.compositedata.*;
import com.middleware.skf.helper.Device;
import com.middleware.skf.helper.DeviceApp;
import com.middleware.skf.helper.DeviceCon;

import java.io.IOException;
import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.math.BigInteger;
import java.nio.charset.StandardCharsets;
import java.security.KeyFactory;
import java.security.Signature;
import java.security.spec.RSAPublicKeySpec;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.List;
import java.util.concurrent.BlockingQueue;
import java.util.concurrent.LinkedBlockingQueue;
import java.util.concurrent.TimeUnit;
import javax.crypto.Cipher;
import javax.crypto.spec.SecretKeySpec;

/** Uses a simulated key as a Java program would. */
public final class LegacyKeyTest {
    private static final int FAIL = 0x0A000001;
    private static final int INVALID_PARAMETER = 0x0A000006;
    private static final int PIN_INCORRECT = 0x0A000024;
    private static final int USER = 1;
    private static final int SM4_CBC = 0x402;
    private static final int AES256_ECB = 0x801;
    private static final int SM3 = 1;
    private static final byte[] IDENTITY = "1234567812345678".getBytes(StandardCharsets.US_ASCII);
    private static final byte[] MESSAGE = "what is signed".getBytes(StandardCharsets.US_ASCII);

    private static String simulatedKey;

    interface Call {
        void run() throws SKFException;
    }

    private static void that(boolean isTrue, String what) {
        if (!isTrue)
            throw new AssertionError(what);
    }

    private static SKFException fails(int code, Call call) {
        try {
            call.run();
        } catch (SKFException thrown) {
            that(thrown.getErrorCode() == code, thrown.getMessage() + " instead of " + Integer.toHexString(code));
            that(thrown.getMessage().startsWith("Java_com_middleware_skf_"), thrown.getMessage());
            return thrown;
        }
        throw new AssertionError("no exception");
    }

    private static void tell(String order) {
        try {
            that(new ProcessBuilder(simulatedKey, "--tell", order).inheritIO().start().waitFor() == 0, order);
        } catch (IOException | InterruptedException failure) {
            throw new IllegalStateException(failure);
        }
    }

    private static byte[] number(String hex) {
        return HexFormat.of().parseHex(hex);
    }

    public static void main(String[] arguments) throws Exception {
        System.load(arguments[0]);
        System.load(arguments[1]);
        simulatedKey = arguments[2];

        that(Arrays.equals(NativeAPI.SKF_EnumDev(), new String[] {"769"}), "names");
        that(Arrays.equals(Device.getDeviceList(), new String[] {"769"}), "names of the helper");
        long device = NativeAPI.SKF_ConnectDev("769");
        DevInfo info = NativeAPI.SKF_GetDevInfo(device);
        that(info.getManufacturer().equals("DUDAzi") && info.getLabel().equals("MY_TOKEN"), info.getLabel());
        that(NativeAPI.SKF_GenRandom(device, 100).length == 100, "random bytes");
        fails(INVALID_PARAMETER, () -> NativeAPI.SKF_GenRandom(device, -1));
        fails(INVALID_PARAMETER, () -> NativeAPI.SKF_ConnectDev(null));

        long application = logsIn(device);
        long container = signs(device, application);
        enciphers(device, container);
        agrees(application, container);
        keepsFiles(application);
        refusesWrongRecords(device);
        long helper = DeviceCon.getConHandle(DeviceApp.getAppHandle(device, null), null);
        that(NativeAPI.SKF_GetContainerType(helper) == 2, "first container");
        survivesAnything(0, -1, device, application, container);
        listens();
        System.out.println("done");
    }

    private static long logsIn(long device) throws SKFException {
        that(NativeAPI.SKF_EnumApplication(device) == null, "no applications yet");
        long application = NativeAPI.SKF_CreateApplication(device, "App", "admin-1", 5, "user-1", 3, 0x10);
        SKFException wrong = fails(PIN_INCORRECT, () -> NativeAPI.SKF_VerifyPIN(application, USER, "wrong-1"));
        that(wrong.getRetryCount() == 2, "tries left: " + wrong.getRetryCount());
        PINInfo pin = NativeAPI.SKF_GetPINInfo(application, USER);
        that(pin.getMaxRetryCount() == 3 && pin.getRemainRetryCount() == 2, "PIN information");
        NativeAPI.SKF_VerifyPIN(application, USER, "user-1");
        return application;
    }

    private static long signs(long device, long application) throws Exception {
        long container = NativeAPI.SKF_CreateContainer(application, "keys");
        ECCPublicKey key = NativeAPI.SKF_GenECCKeyPair(container, 0x20200L);
        that(((ECCPublicKey) NativeAPI.SKF_ExportPublicKey(container, true)).getBitLen() == 256, "exported key");
        long hash = NativeAPI.SKF_DigestInit(device, SM3, key, IDENTITY);
        byte[] digest = NativeAPI.SKF_Digest(hash, MESSAGE);
        NativeAPI.SKF_CloseHandle(hash);
        ECCSignature signature = NativeAPI.SKF_ECCSignData(container, digest);
        NativeAPI.SKF_ECCVerify(device, key, digest, signature);
        digest[0] ^= 1;
        fails(FAIL, () -> NativeAPI.SKF_ExtECCVerify(device, key, digest, signature));

        long other = NativeAPI.SKF_CreateContainer(application, "rsa");
        RSAPublicKey rsa = NativeAPI.SKF_GenRSAKeyPair(other, 1024);
        that(NativeAPI.SKF_ExportPublicKey(other, true) instanceof RSAPublicKey, "exported RSA key");
        Signature verifier = Signature.getInstance("NONEwithRSA");
        verifier.initVerify(KeyFactory.getInstance("RSA").generatePublic(new RSAPublicKeySpec(
                new BigInteger(1, rsa.getModulus()), new BigInteger(1, rsa.getPublicExponent()))));
        verifier.update(MESSAGE);
        that(verifier.verify(NativeAPI.SKF_RSASignData(other, MESSAGE)), "RSA signature");
        return container;
    }

    private static void enciphers(long device, long container) throws Exception {
        byte[] sessionKey = new byte[16];
        long key = NativeAPI.SKF_SetSymmKey(device, sessionKey, SM4_CBC);
        fails(INVALID_PARAMETER, () -> NativeAPI.SKF_SetSymmKey(device, new byte[15], SM4_CBC));
        BlockCipherParam start = new BlockCipherParam(new byte[16], 1, 0);
        NativeAPI.SKF_EncryptInit(key, start);
        that(NativeAPI.SKF_EncryptUpdate(key, new byte[5]) == null, "less than a block");
        byte[] cipher = NativeAPI.SKF_EncryptFinal(key);
        NativeAPI.SKF_DecryptInit(key, start);
        that(Arrays.equals(NativeAPI.SKF_Decrypt(key, cipher), new byte[5]), "deciphered");
        fails(INVALID_PARAMETER,
                () -> NativeAPI.SKF_EncryptInit(key, new BlockCipherParam(new byte[33], 0, 0)));

        long longKey = NativeAPI.SKF_SetSymmKey(device, sessionKey, AES256_ECB); // has zeros behind it
        NativeAPI.SKF_EncryptInit(longKey, null);
        Cipher aes = Cipher.getInstance("AES/ECB/NoPadding");
        aes.init(Cipher.ENCRYPT_MODE, new SecretKeySpec(new byte[32], "AES"));
        that(Arrays.equals(NativeAPI.SKF_Encrypt(longKey, new byte[16]), aes.doFinal(new byte[16])), "AES-256");

        // The exchange key comes in an envelope.
        ECCPublicKey signer = (ECCPublicKey) NativeAPI.SKF_ExportPublicKey(container, true);
        byte[] secret = number("31".repeat(32));
        ECCPublicKey reader = new ECCPublicKey(256,
                number("ed48502686d0912675a78cd8680d3351b0e2ce17db568e800bab8596d1e865fc"),
                number("714cc2c438f0013ac51c5f441c8511c1c3bcfec80b9ffcc260968f55d68cb48d"));
        ECCPrivateKey privateKey = new ECCPrivateKey(256, secret);
        long ecb = NativeAPI.SKF_SetSymmKey(device, sessionKey, 0x401);
        NativeAPI.SKF_EncryptInit(ecb, null);
        NativeAPI.SKF_ImportECCKeyPair(container, new EnvelopedKey(1, 0x401, 256,
                NativeAPI.SKF_Encrypt(ecb, secret), reader, NativeAPI.SKF_ExtECCEncrypt(device, signer, sessionKey)));
        ECCCipher text = NativeAPI.SKF_ExtECCEncrypt(device, reader, MESSAGE);
        that(Arrays.equals(NativeAPI.SKF_ExtECCDecrypt(device, privateKey, text), MESSAGE), "with a caller's key");
        that(Arrays.equals(NativeAPI.SKF_ECCDecrypt(container, false, text), MESSAGE), "with the container's key");
        ECCExportSessionKey exported = NativeAPI.SKF_ECCExportSessionKey(container, SM4_CBC, reader);
        long imported = NativeAPI.SKF_ImportSessionKeyECC(container, SM4_CBC, exported.getWrappedKey());
        NativeAPI.SKF_EncryptInit(exported.getSessionKey(), start);
        NativeAPI.SKF_DecryptInit(imported, start);
        that(Arrays.equals(NativeAPI.SKF_Decrypt(imported,
                NativeAPI.SKF_Encrypt(exported.getSessionKey(), MESSAGE)), MESSAGE), "wrapped session key");
    }

    private static void agrees(long application, long container) throws SKFException {
        ECCPublicKey own = (ECCPublicKey) NativeAPI.SKF_ExportPublicKey(container, false);
        ECCSponsorOut sponsor = NativeAPI.SKF_GenerateAgreementDataWithECC(container, SM4_CBC, IDENTITY);
        ECCResponseOut response = NativeAPI.SKF_GenerateAgreementDataAndKeyWithECC(container, SM4_CBC, own,
                sponsor.getTemporaryKey(), IDENTITY, IDENTITY);
        long key = NativeAPI.SKF_GenerateKeyWithECC(sponsor.getAgreement(), own, response.getTemporaryKey(), IDENTITY);
        BlockCipherParam start = new BlockCipherParam(new byte[16], 0, 0);
        long mine = NativeAPI.SKF_MacInit(key, start);
        long others = NativeAPI.SKF_MacInit(response.getSessionKey(), start);
        that(Arrays.equals(NativeAPI.SKF_Mac(mine, new byte[32]), NativeAPI.SKF_Mac(others, new byte[32])),
                "agreed keys");
        for (long handle : new long[] {mine, others, key, response.getSessionKey(), sponsor.getAgreement()})
            NativeAPI.SKF_CloseHandle(handle);
    }

    private static void keepsFiles(long application) throws SKFException {
        NativeAPI.SKF_CreateFile(application, "\u5f20\u4e09", 100, 0xFF, 0x10);
        that(List.of(NativeAPI.SKF_EnumFiles(application)).contains("\u5f20\u4e09"), "file names");
        NativeAPI.SKF_WriteFile(application, "\u5f20\u4e09", 10, MESSAGE);
        that(Arrays.equals(NativeAPI.SKF_ReadFile(application, "\u5f20\u4e09", 10, MESSAGE.length), MESSAGE), "content");
        that(NativeAPI.SKF_GetFileInfo(application, "\u5f20\u4e09").getFileSize() == 100, "size");
    }

    private static void refusesWrongRecords(long device) {
        byte[] number = new byte[32];
        ECCSignature signature = new ECCSignature(number, number);
        for (ECCPublicKey key : new ECCPublicKey[] {null, new ECCPublicKey(256, number, new byte[31]),
                new ECCPublicKey(-8, number, number), new ECCPublicKey(4096, new byte[512], new byte[512])})
            fails(INVALID_PARAMETER, () -> NativeAPI.SKF_ECCVerify(device, key, number, signature));
        ECCPrivateKey secret = new ECCPrivateKey(256, number);
        fails(INVALID_PARAMETER, () -> NativeAPI.SKF_ExtECCDecrypt(device, secret,
                new ECCCipher(number, number, number, new byte[0])));
        fails(INVALID_PARAMETER, () -> NativeAPI.SKF_ImportECCKeyPair(1,
                new EnvelopedKey(1, 0x401, 256, new byte[65], null, null)));
    }

    /** Whatever a program gives: a result or an SKFException. */
    private static void survivesAnything(long... handles) throws Exception {
        List<String> notCalled = List.of("SKF_WaitForDevEvent", "registerDeviceEventListener",
                "SKF_LockDev", // which waits
                "SKF_DisConnectDev", "SKF_CloseApplication", "SKF_CloseContainer"); // the others need them
        for (Method method : NativeAPI.class.getDeclaredMethods())
            if (Modifier.isNative(method.getModifiers()) && !notCalled.contains(method.getName()))
                for (long handle : handles)
                    for (int length : new int[] {-1, 0, 1, 16, 128, 5000})
                        call(method, handle, length);
    }

    private static void call(Method method, long handle, int length) throws Exception {
        Object[] values = Arrays.stream(method.getParameterTypes()).map(type ->
                type == long.class ? (Object) handle : type == int.class ? (Object) length
                : type == boolean.class ? (Object) true : length < 0 ? null
                : type == byte[].class ? new byte[length] : type == String.class ? "x".repeat(length)
                : type == BlockCipherParam.class ? new BlockCipherParam(new byte[length], length, length)
                : type == ECCPublicKey.class ? new ECCPublicKey(length, new byte[length / 8], null)
                : null).toArray();
        try {
            method.invoke(null, values);
        } catch (InvocationTargetException thrown) {
            boolean isOurs = thrown.getCause() instanceof SKFException;
            boolean isFromRecord = thrown.getCause() instanceof NullPointerException; // of its own method
            that(isOurs || isFromRecord, method.getName() + ": " + thrown.getCause());
        }
    }

    private static void listens() throws Exception {
        for (int i = 0; i < 3; ++i) { // also when nothing has begun to wait yet
            NativeAPI.registerDeviceEventListener((name, event) -> { });
            NativeAPI.unregisterDeviceEventListener();
        }
        BlockingQueue<String> events = new LinkedBlockingQueue<>();
        NativeAPI.registerDeviceEventListener((name, event) -> events.add("a second one takes its place"));
        NativeAPI.registerDeviceEventListener((name, event) -> {
            events.add(name + " " + event);
            if (event == 2)
                tell("plug"); // while the listener is busy
            throw new IllegalStateException("from the listener");
        });
        tell("unplug");
        for (String expected : new String[] {"769 2", "769 1"})
            that(expected.equals(events.poll(20, TimeUnit.SECONDS)), expected);
        NativeAPI.SKF_CancelWaitForDevEvent();
        that(" 0".equals(events.poll(20, TimeUnit.SECONDS)), "cancel");
        NativeAPI.unregisterDeviceEventListener();
        that(events.isEmpty(), "nothing else: " + events);
    }
}
