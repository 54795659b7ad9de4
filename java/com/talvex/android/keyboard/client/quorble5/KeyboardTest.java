package com.talvex.android.keyboard.client.quorble5;

import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.List;
import java.util.Locale;
import keyboard.decoder.KeyboardDecoder.GetInputContextRequest;
import keyboard.decoder.KeyboardDecoder.GetInputContextResponse;
import keyboard.decoder.KeyboardDecoder.TextSpan;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor.LanguageModelType;
import keyboard.decoder.crank.Crank.EngineType;

/** Types with the demo's model, as people do. */
final class KeyboardTest {
  /** What is typed, the text field after it, the first suggestion for what follows. */
  private static final String[][] LINES = {
    {"see yuo tomorow ", "See you tomorrow |", "morning"},
    {"tjanks <", "[Tjanks|]", "Tjanks"},
    {"happy bir[birthday][to][you]", "Happy birthday to you |", "are"},
    {"{how}{are}{you}", "How are [you|]", "you"},
    {"good<<<<", "|", "I"},
    {"good ".repeat(30) + "<".repeat(150), "|", "I"},
    {"{how},{are}", "How, [are|]", "are"},
    {"see you.{how}", "See you. [How|]", "How"},
    {"note:{how}", "Note: [how|]", "how"},
    {"see NYt< soon ", "See NY soon |", "as"},
    {"{How}{4}{are}", "How [are|]", "are"},
    {"so, google.com ", "So, google.com |", "the"},
    {"see google.com/teh ", "See google.com/teh |", "the"},
    {"ask you vs. teh ", "Ask you vs. the |", "same"},
  };

  static void linesComeOutRight(String model, String folder) throws Exception {
    Keyboard.startLibrary(Path.of(folder));
    Keyboard keyboard = new Keyboard(List.of("en"), Path.of(folder));
    keyboard.loadModel(LanguageModelType.MAIN, "en", Path.of(model));
    typeLines(keyboard);
    // It knows no phrases. Still, all suggestions go through the ranker and back from now on.
    keyboard.addEngine(EngineType.TWIDDLER_MULTIWORD);
    typeLines(keyboard);
    checkUsageLog();
  }

  /**
   * The host starts the library anew, and nobody has saved: what was typed is known all the same. But
   * the files count, and the last time the host takes them away.
   */
  static void newStartForgetsNothing(String model, String folder) throws Exception {
    for (int start = 0; start < 3; ++start) {
      Keyboard.startLibrary(Path.of(folder));
      if (start == 2) Files.delete(Path.of(folder, "words"));
      Keyboard keyboard = new Keyboard(List.of("en"), Path.of(folder));
      keyboard.loadModel(LanguageModelType.MAIN, "en", Path.of(model));
      keyboard.loadModel(LanguageModelType.USER_HISTORY, "en", Path.of(folder, "words"));
      keyboard.openField("Pizza ");
      boolean isKnown = keyboard.suggestedTexts().contains("grandma");
      Tests.expect(start == 1, isKnown, "a pair of words, start " + start);
      keyboard.openField("");
      keyboard.type("see you anna");
      isKnown = keyboard.suggestedTexts().contains("anna.fox@example.com");
      Tests.expect(start == 1, isKnown, "an address, start " + start);
      keyboard.openField("");
      keyboard.type("pizza grandma ");
      keyboard.type("anna.fox@example.com ");
    }
  }

  private static void typeLines(Keyboard keyboard) {
    for (String[] line : LINES) {
      keyboard.openField("");
      Console.type(line[0], keyboard, step -> checkContext(keyboard, line[0] + ", at " + step));
      Tests.expect(line[1], keyboard.field().toString(), line[0]);
      Tests.expect(line[2], keyboard.suggestedTexts().get(0), line[0]);
    }
  }

  /** It says how words came about, not which. */
  private static void checkUsageLog() {
    byte[] bytes = Decoder.getMetricsByClientIdNative(Keyboard.CLIENT_ID);
    String log = new String(bytes, StandardCharsets.ISO_8859_1).toLowerCase(Locale.ROOT);
    Tests.expect(true, log.contains("\b\013\022"), "a correction in the usage log");
    for (String word : List.of("tomor", "tjan", "than", "birth", "how", "good")) {
      Tests.expect(false, log.contains(word), word + " in the usage log");
    }
  }

  /** The library sees the text that the user sees, or the end of it. */
  private static void checkContext(Keyboard keyboard, String when) {
    StringBuilder text = new StringBuilder();
    byte[] request = GetInputContextRequest.getDefaultInstance().toByteArray();
    try {
      for (TextSpan span :
          GetInputContextResponse.parseFrom(Decoder.getInputContextNative(request))
              .getInputContext()
              .getSpansList()) {
        text.append(span.getText());
      }
    } catch (java.io.IOException e) {
      throw new AssertionError(e);
    }
    String shown = keyboard.field().text();
    Tests.expect(true, shown.endsWith(text.toString()), when + ": " + text + " in " + shown);
  }

  private KeyboardTest() {}
}
