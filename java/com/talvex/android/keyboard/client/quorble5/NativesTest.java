package com.talvex.android.keyboard.client.quorble5;

import com.talvex.android.apps.inputmethod.libs.quorble5.SpatialModelAdapter;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.net.URL;
import java.net.URLClassLoader;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.List;
import java.util.Random;
import java.util.stream.Collectors;
import java.util.stream.Stream;

/** Calls every native that the host's classes declare. */
final class NativesTest {
  private static final Class<?>[] CLASSES = {
    Decoder.class, DynamicLm.class, LanguageIdentifier.class, SpatialModelAdapter.class
  };

  /** Null, nothing and noise are answered, without a decoder and with one. */
  static void anyBytesAreAnswered(String folder) throws Exception {
    Keyboard.startLibrary(Path.of(folder));
    Tests.expect(true, SpatialModelAdapter.initNative(), "initNative");
    int called = callAll(new Random(1), 3);
    Tests.expect(59, called, "natives");
    for (int seed = 2; seed < 12; ++seed) {
      new Keyboard(List.of("en"), Path.of(folder)).openField("some text");
      callAll(new Random(seed), 20);
    }
  }

  /** With a class missing the library says so; the natives that are there answer as without a decoder. */
  static void missingClassIsReported(String folder) throws Exception {
    Path classes = Path.of(System.getProperty("java.class.path").split(":")[0]);
    Path some = Path.of(folder, "classes");
    try (Stream<Path> all = Files.walk(classes.resolve("com"))) {
      for (Path file : all.collect(Collectors.toList())) {
        Path copy = some.resolve(classes.relativize(file));
        if (Files.isDirectory(file)) {
          Files.createDirectories(copy);
        } else if (!file.endsWith("DynamicLm.class")) {
          Files.copy(file, copy);
        }
      }
    }
    ClassLoader loader =
        new URLClassLoader(new URL[] {some.toUri().toURL()}, ClassLoader.getPlatformClassLoader());
    Method init = method(loader, "JniUtil", "init", byte[].class);
    Tests.expect(0, init.invoke(null, folder.getBytes()), "init");
    Method flush = method(loader, "Decoder", "flushPersonalizedDataToDiskNative");
    Tests.expect(false, flush.invoke(null), "flush");
  }

  private static Method method(ClassLoader loader, String owner, String name, Class<?>... types)
      throws ReflectiveOperationException {
    String className = NativesTest.class.getPackageName() + "." + owner;
    Method method = loader.loadClass(className).getDeclaredMethod(name, types);
    method.setAccessible(true);
    return method;
  }

  private static int callAll(Random random, int times) throws Exception {
    int called = 0;
    for (Class<?> owner : CLASSES) {
      for (Method method : owner.getDeclaredMethods()) {
        if (!Modifier.isNative(method.getModifiers()) || method.getName().equals("initNative")) {
          continue;
        }
        ++called;
        method.setAccessible(true);
        for (int i = 0; i < times; ++i) {
          Object[] arguments = new Object[method.getParameterCount()];
          for (int k = 0; k < arguments.length; ++k) {
            arguments[k] = argument(method.getParameterTypes()[k], i, random);
          }
          method.invoke(null, arguments);
        }
      }
    }
    return called;
  }

  private static Object argument(Class<?> type, int i, Random random) {
    if (type == boolean.class) return random.nextBoolean();
    if (type == int.class) return random.nextInt(4);
    if (type == long.class) return i == 0 ? 0L : random.nextLong();
    if (i == 0) return null;
    byte[] bytes = new byte[i == 1 ? 0 : random.nextInt(40)];
    random.nextBytes(bytes);
    // Noise alone seldom begins with a field that a message has.
    if (bytes.length > 1) bytes[0] = (byte) (random.nextInt(10) << 3 | random.nextInt(3));
    return bytes;
  }

  private NativesTest() {}
}
