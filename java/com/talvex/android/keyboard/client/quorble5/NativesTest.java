package com.talvex.android.keyboard.client.quorble5;

import com.talvex.android.apps.inputmethod.libs.quorble5.SpatialModelAdapter;
import java.io.ByteArrayOutputStream;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.net.URL;
import java.net.URLClassLoader;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.List;
import java.util.Map;
import java.util.Random;
import java.util.stream.Collectors;
import java.util.stream.Stream;
import keyboard.decoder.Keyboard.KeyboardLayout;
import keyboard.spatial_model.portable.SpatialModelTraining.SpatialModelFeaturizerParams;
import keyboard.spatial_model.portable.SpatialModelTraining.SpatialModelFeaturizerRequest;
import keyboard.spatial_model.portable.SpatialModelTraining.SpatialModelFeaturizerResponse;

/** Calls every native that the host's classes declare. */
final class NativesTest {
  private static final Class<?>[] CLASSES = {
    Decoder.class, DynamicLm.class, LanguageIdentifier.class, SpatialModelAdapter.class
  };

  /** Requests that change the text count only with the right metadata; its field in each of them. */
  private static final Map<String, Integer> METADATA_FIELDS =
      Map.of(
          "decodeNative", 7,
          "onKeyPressNative", 2,
          "onScrubDeleteNative", 2,
          "onVoiceTranscriptionNative", 2,
          "onSuggestionPressNative", 6,
          "recapitalizeSelectionNative", 1,
          "overrideDecodedCandidatesNative", 1,
          "abortComposingNative", 1,
          "getMoreSuggestionsNative", 3,
          "parseInputContextNative", 7);

  /** Null, nothing and noise are answered, without a decoder and with one. */
  static void anyBytesAreAnswered(String folder) throws Exception {
    Keyboard.startLibrary(Path.of(folder));
    Tests.expect(true, SpatialModelAdapter.initNative(), "initNative");
    Tests.expect(59, callAll(new Random(1), 3, null), "natives");
    for (int seed = 2; seed < 12; ++seed) {
      callAll(new Random(seed), 20, new Keyboard(List.of("en"), Path.of(folder)));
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

  static void typingBecomesExamples(String folder) throws Exception {
    Keyboard.startLibrary(Path.of(folder));
    new Keyboard(List.of("en"), Path.of(folder));
    SpatialModelAdapter.initNative();
    byte[] request =
        SpatialModelFeaturizerRequest.newBuilder()
            .setKeyboardLayout(KeyboardLayout.parseFrom(Decoder.getKeyboardLayoutNative()))
            .build()
            .toByteArray();
    Tests.expect(true, SpatialModelAdapter.convertToTfExample(request) == null, "no featurizer");
    SpatialModelAdapter.initializeFeaturizerNative(
        SpatialModelFeaturizerParams.newBuilder().setMinSpanCount(-1).build().toByteArray());
    SpatialModelAdapter.initializeFeaturizerNative(new byte[] {-1}); // changes nothing
    SpatialModelFeaturizerResponse response =
        SpatialModelFeaturizerResponse.parseFrom(SpatialModelAdapter.convertToTfExample(request));
    Tests.expect(1, response.getExamplesCount(), "examples");
    Tests.expect(true, SpatialModelAdapter.convertToTfExample(null) == null, "no layout");
    SpatialModelAdapter.closeNative();
    Tests.expect(true, SpatialModelAdapter.convertToTfExample(request) == null, "after the end");
  }

  private static Method method(ClassLoader loader, String owner, String name, Class<?>... types)
      throws ReflectiveOperationException {
    String className = NativesTest.class.getPackageName() + "." + owner;
    Method method = loader.loadClass(className).getDeclaredMethod(name, types);
    method.setAccessible(true);
    return method;
  }

  private static int callAll(Random random, int times, Keyboard keyboard) throws Exception {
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
          Integer metadata = METADATA_FIELDS.get(method.getName());
          if (metadata != null && i > 1 && keyboard != null) {
            keyboard.openField("some text. An");
            arguments[0] = withMetadata((byte[]) arguments[0], metadata, keyboard);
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
    if (i % 5 > 0) return message(random, 3);
    byte[] noise = new byte[random.nextInt(40)];
    random.nextBytes(noise);
    return noise;
  }

  private static byte[] withMetadata(byte[] request, int field, Keyboard keyboard) {
    byte[] metadata = keyboard.nextRequest().toByteArray();
    ByteArrayOutputStream bytes = new ByteArrayOutputStream();
    bytes.writeBytes(request);
    bytes.write(field << 3 | 2);
    bytes.write(metadata.length);
    bytes.writeBytes(metadata);
    return bytes.toByteArray();
  }

  /** Fields of all kinds, as a message has them; their numbers and values mean nothing. */
  private static byte[] message(Random random, int levels) {
    ByteArrayOutputStream bytes = new ByteArrayOutputStream();
    for (int i = random.nextInt(8); i > 0; --i) {
      int field = 1 + random.nextInt(15);
      if (random.nextBoolean()) {
        bytes.write(field << 3);
        bytes.write(random.nextInt(128));
        continue;
      }
      byte[] content =
          levels == 0 || random.nextInt(3) == 0
              ? "so héllo 😀. ".substring(random.nextInt(9)).getBytes(StandardCharsets.UTF_8)
              : message(random, levels - 1);
      if (content.length > 127) continue;
      bytes.write(field << 3 | 2);
      bytes.write(content.length);
      bytes.writeBytes(content);
    }
    return bytes.toByteArray();
  }

  private NativesTest() {}
}
