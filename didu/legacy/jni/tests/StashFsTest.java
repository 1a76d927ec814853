import com.HAFs.HAFS_FILE_HANDLE;
import com.HAFs.HAFS_FIND_CLASS;
import com.HAFs.HAFS_FIND_DATA;
import com.HAFs.StashFs;

import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;
import java.util.Random;
import java.util.Set;
import java.util.TreeSet;

/** Uses the hidden area of a simulated older key as a Java program would. */
public final class StashFsTest {
    private static final int INVALID_PARAMETER = 0x0F000001;
    private static final int PIN_INCORRECT = 0x0F000102;
    private static final int NOT_FOUND = 0x0F000103;
    private static final int NO_MORE_ITEMS = 0x0F00010B;

    private static final StashFs area = new StashFs();
    private static int device;

    public static void main(String[] arguments) throws Exception {
        logsIn();
        movesFiles();
        lists();
        copies();
        refusesWhatCantBe();
        area.JNIHAFSDisconnectDev(device);
        succeeded("disconnect");
        System.out.println("done");
    }

    private static void succeeded(String what) {
        failedWith(0, what);
    }

    private static void failedWith(int code, String what) {
        if (area.errno != code)
            throw new AssertionError(what + ": " + Integer.toHexString(area.errno));
    }

    private static void equal(Object actual, Object expected, String what) {
        if (!expected.equals(actual))
            throw new AssertionError(what + ": " + actual + " instead of " + expected);
    }

    private static void logsIn() {
        equal(Arrays.asList(area.JNIHAFSListDevs()), Arrays.asList("769"), "list");
        equal(area.JNIHAFSConnectDev(null), -1, "connect nothing");
        failedWith(INVALID_PARAMETER, "connect nothing");
        device = area.JNIHAFSConnectDev("769");
        succeeded("connect");
        equal(area.JNIHAFSVerifyPIN(device, "wrong"), 9, "tries");
        failedWith(PIN_INCORRECT, "wrong PIN");
        area.JNIHAFSVerifyPIN(device, "12345678");
        area.JNIHAFSFormat(device, 1);
        succeeded("format");
        equal(area.JNIHAFSGetTotalSize(device), 458752L, "size");
        equal(area.JNIHAFSGetDevSN(device).length(), 16, "serial");
        equal(area.JNIHAFSGetVersion(), "3.0.0.0", "version");

        byte[] answer = new byte[16];
        byte[] askForState = {(byte) 0x80, (byte) 0xE2, 5, 0, 2};
        equal(area.JNIHAFSTransmitEx(device, askForState, 5, answer, 16), 4, "length of an answer");
        equal(answer[2], (byte) 0x90, "status word");
    }

    private static void movesFiles() {
        byte[] content = new byte[200000];
        new Random(1).nextBytes(content);
        HAFS_FILE_HANDLE file = area.JNIHAFSOpenFile(device, "\\文件 🔑", StashFs.OPEN_CREATE);
        succeeded("create");
        equal(area.JNIHAFSWriteFile(file, content, content.length), content.length, "written");
        equal(area.JNIHAFSWriteFile(file, content, content.length + 1), 0, "more than there is");
        failedWith(INVALID_PARAMETER, "more than there is");
        equal(area.JNIHAFSGetFileLength(file), 200000L, "length");
        area.JNIHAFSSetFilePos(file, StashFs.FROM_END, -1000);
        byte[] end = new byte[2000];
        equal(area.JNIHAFSReadFile(file, end, end.length), 1000, "read");
        equal(Arrays.equals(Arrays.copyOf(end, 1000), Arrays.copyOfRange(content, 199000, 200000)), true, "content");
        area.JNIHAFSReadFile(file, end, 2001);
        failedWith(INVALID_PARAMETER, "read more than the array holds");
        area.JNIHAFSCloseFile(file);
        succeeded("close");
        area.JNIHAFSCloseFile(file);
        failedWith(INVALID_PARAMETER, "close again");
    }

    private static void lists() {
        area.JNIHAFSCreateDir(device, "\\folder");
        HAFS_FIND_CLASS listing = area.JNIHAFSFindFirstFile(device, "\\");
        succeeded("list");
        Set<String> names = new TreeSet<>();
        for (HAFS_FIND_DATA entry = listing.data; entry != null; entry = area.JNIHAFSFindNextFile(listing.handle))
            names.add(entry.fullName + " " + entry.size + " " + entry.attributes);
        failedWith(NO_MORE_ITEMS, "end of the list");
        area.JNIHAFSFindClose(listing.handle);
        equal(names, new TreeSet<>(Arrays.asList("\\文件 🔑 200000 0", "\\folder 0 " + HAFS_FIND_DATA.DIRECTORY)), "names");
        equal(area.JNIHAFSFindFirstFile(device, "\\none") == null, true, "list of nothing");
        failedWith(NOT_FOUND, "list of nothing");
    }

    private static void copies() throws Exception {
        Path target = Files.createTempDirectory("stash-test").resolve("ü");
        area.JNIHAFSCopyHAFileToHost(device, "\\文件 🔑", target.toString());
        succeeded("copy out");
        equal(Files.size(target), 200000L, "size of the copy");
        area.JNIHAFSCopyHostFileToHA(device, target.toString(), "\\folder\\copy");
        succeeded("copy in");
        Files.delete(target);
        Files.delete(target.getParent());
        area.JNIHAFSDeleteDir(device, "\\folder", StashFs.DELETE_TREE);
        succeeded("delete");
    }

    private static void refusesWhatCantBe() {
        area.JNIHAFSCloseFile(null);
        failedWith(INVALID_PARAMETER, "close nothing");
        area.JNIHAFSReadFile(new HAFS_FILE_HANDLE(12345), new byte[1], 1);
        failedWith(INVALID_PARAMETER, "a handle that is none");
        area.JNIHAFSDeleteFile(device, null);
        failedWith(INVALID_PARAMETER, "delete nothing");
        area.JNIHAFSVerifyPIN(device, "12345678\0");
        failedWith(INVALID_PARAMETER, "a PIN with a zero");
        equal(area.JNIHAFSReadFile(null, new byte[1], -1), 0, "negative length");
    }
}
