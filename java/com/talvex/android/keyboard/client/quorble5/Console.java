package com.talvex.android.keyboard.client.quorble5;

import java.io.BufferedReader;
import java.io.IOException;
import java.io.InputStreamReader;
import java.io.PrintStream;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.List;
import java.util.function.Consumer;
import java.util.regex.Matcher;
import java.util.regex.Pattern;
import keyboard.decoder.KeyboardDecoder.DecodedCandidate;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor.LanguageModelType;

/**
 * Types lines from standard input, each into a text field of its own, and shows text and suggestions
 * after every key.
 *
 * <p>In a line, `<` is a backspace, `[word]` picks a suggestion, `{keys}` glides along these keys.
 * Lines that start with `#` are shown as they are.
 */
final class Console {
  private static final int SHOWN = 4;
  private final Keyboard keyboard;
  private final PrintStream out = new PrintStream(System.out, true, StandardCharsets.UTF_8);

  private Console(Keyboard keyboard) {
    this.keyboard = keyboard;
  }

  /** Arguments: the folder for what the user types, then one model for each language. */
  public static void main(String[] arguments) throws IOException {
    if (arguments.length < 2) {
      System.err.println("usage: keyboard USER_DIRECTORY MODEL...");
      System.exit(2);
    }
    Path userFolder = Files.createDirectories(Path.of(arguments[0]).toAbsolutePath());
    List<String> languages = new ArrayList<>();
    // In English alone, spaces follow punctuation by themselves.
    for (int i = 1; i < arguments.length; ++i) languages.add("en" + i);

    Keyboard.startLibrary(userFolder);
    Keyboard keyboard = new Keyboard(languages, userFolder);
    for (int i = 1; i < arguments.length; ++i) {
      String language = languages.get(i - 1);
      if (!keyboard.loadModel(LanguageModelType.MAIN, language, Path.of(arguments[i]))) {
        System.err.println("no model in " + arguments[i]);
        System.exit(1);
      }
      keyboard.loadModel(
          LanguageModelType.USER_HISTORY, language, userFolder.resolve("language" + i + ".words"));
    }
    Console console = new Console(keyboard);
    BufferedReader in =
        new BufferedReader(new InputStreamReader(System.in, StandardCharsets.UTF_8));
    boolean isKept = true;
    for (String line = in.readLine(); line != null; line = in.readLine()) {
      console.typeLine(line);
      // Now, for who types in a terminal often leaves by Ctrl-C.
      isKept = keyboard.save();
      if (!isKept) System.err.println("cannot keep yet what is typed in " + userFolder);
    }
    if (!isKept) System.exit(1);
  }

  private void typeLine(String line) {
    if (line.isEmpty() || line.startsWith("#")) {
      out.println(line.replaceFirst("^# ?", ""));
      return;
    }
    keyboard.openField("");
    show("");
    type(line, keyboard, this::show);
  }

  /** Tells every step of the line after it is done. */
  static void type(String line, Keyboard keyboard, Consumer<String> done) {
    Matcher steps = Pattern.compile("\\[(.+?)\\]|\\{(.+?)\\}|.").matcher(line);
    while (steps.find()) {
      String step = steps.group();
      if (steps.group(1) != null) {
        if (!keyboard.pick(steps.group(1))) step += " is not there";
      } else if (steps.group(2) != null) {
        keyboard.glide(steps.group(2));
      } else if (step.equals("<")) {
        keyboard.backspace();
      } else {
        keyboard.type(step);
      }
      done.accept(step);
    }
  }

  private void show(String key) {
    List<String> texts = new ArrayList<>();
    for (DecodedCandidate suggestion : keyboard.suggestions()) {
      if (texts.size() == SHOWN) break;
      texts.add(suggestion.getIsAutocorrection() ? "*" + suggestion.getText() : suggestion.getText());
    }
    String name = key.equals(" ") ? "space" : key;
    out.printf("  %-12s%-34s%s%n", name, keyboard.field(), String.join("  ", texts));
  }
}
