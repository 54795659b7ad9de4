package com.talvex.android.keyboard.client.quorble5;

import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor.LanguageModelType;
import keyboard.decoder.crank.Crank.EngineType;

/**
 * Times key presses, each with its request for suggestions, from the touch to the changed text field:
 * with more and more engines beside the decoder, then with every core busy.
 */
final class Benchmark {
  private static final String LINE = "thanks for the pizza see you tomorrow at the party ";
  private static final int LINES = 100;
  private static final EngineType[] ENGINES = {
    EngineType.HOST_APPLICATION_CANDIDATE_ENGINE, EngineType.TWIDDLER_MULTIWORD, EngineType.FAKE
  };

  /** Arguments: a model directory. */
  public static void main(String[] arguments) throws IOException {
    Path folder = Files.createTempDirectory("keyboard");
    Keyboard.startLibrary(folder);
    Keyboard keyboard = new Keyboard(List.of("en"), folder);
    keyboard.loadModel(LanguageModelType.MAIN, "en", Path.of(arguments[0]));
    keyboard.setRuntimeParams(
        Keyboard.usualRuntimeParams()
            .addHostApplicationCandidates("thank you")
            .addHostApplicationCandidates("see you")
            .build());
    type(keyboard); // until Java has compiled its part

    report("through Java, no engine", keyboard);
    for (int i = 0; i < ENGINES.length; ++i) {
      keyboard.addEngine(ENGINES[i]);
      if (i != 1) report("through Java, " + (i + 1) + " engine" + (i == 0 ? "" : "s"), keyboard);
    }
    for (int i = 0; i < Runtime.getRuntime().availableProcessors(); ++i) {
      Thread busy = new Thread(Benchmark::compute);
      busy.setDaemon(true);
      busy.start();
    }
    report("the same, all cores busy", keyboard);
  }

  private static void compute() {
    for (long i = 1; i != 0; ++i) {}
  }

  private static void report(String name, Keyboard keyboard) {
    double[] times = type(keyboard);
    Arrays.sort(times);
    System.out.printf(
        "%-32s median %6.3f ms   99 of 100 below %6.3f ms   longest %6.3f ms%n",
        name, times[times.length / 2], times[times.length * 99 / 100], times[times.length - 1]);
  }

  /** Returns what each key press took, in milliseconds. */
  private static double[] type(Keyboard keyboard) {
    List<Double> times = new ArrayList<>();
    for (int i = 0; i < LINES; ++i) {
      keyboard.openField("");
      for (String key : LINE.split("")) {
        long start = System.nanoTime();
        keyboard.type(key);
        times.add((System.nanoTime() - start) / 1e6);
      }
    }
    return times.stream().mapToDouble(time -> time).toArray();
  }

  private Benchmark() {}
}
