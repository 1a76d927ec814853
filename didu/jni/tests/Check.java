import java.lang.reflect.Array;
import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.util.Arrays;
import java.util.List;

/** What the tests of both bridges need. The first thing that is wrong ends the program. */
final class Check {
    static void that(boolean isTrue, String what) {
        if (!isTrue)
            throw new AssertionError(what);
    }

    static void equal(Object actual, Object expected, String what) {
        that(expected.equals(actual), what + ": " + actual + " instead of " + expected);
    }

    /** Result codes are easier to read in hexadecimal. */
    static void code(int actual, int expected, String what) {
        equal(Integer.toHexString(actual), Integer.toHexString(expected), what);
    }

    /**
     * Calls each native with arrays that are missing or of every length up to a few records, and with
     * handles that are none. Nothing may be thrown, and the virtual machine has to survive it.
     */
    static void survivesAnyArrays(Class<?> natives, List<String> besides, long... handles) throws Exception {
        int[] lengths = {-1, 0, 1, 3, 16, 100, 131, 132, 164, 200, 372, 600};
        for (Method method : natives.getDeclaredMethods()) {
            if (!Modifier.isNative(method.getModifiers()) || besides.contains(method.getName()))
                continue;
            for (long handle : handles)
                for (int length : lengths)
                    for (int number : new int[] {0, -1, 5000})
                        call(method, handle, length, number);
        }
    }

    private static void call(Method method, long handle, int length, int number) throws Exception {
        Object[] arguments = Arrays.stream(method.getParameterTypes())
                .map(type -> argument(type, handle, length, number)).toArray();
        try {
            method.invoke(null, arguments);
        } catch (InvocationTargetException thrown) {
            throw new AssertionError(method.getName() + " with arrays of " + length, thrown.getCause());
        }
    }

    private static Object argument(Class<?> type, long handle, int length, int number) {
        if (type.isArray())
            return length < 0 ? null : Array.newInstance(type.getComponentType(), length);
        if (type == String.class)
            return length < 0 ? null : "x".repeat(length);
        if (type == long.class)
            return handle;
        if (type == boolean.class)
            return true;
        return type == int.class ? number : null;
    }
}
