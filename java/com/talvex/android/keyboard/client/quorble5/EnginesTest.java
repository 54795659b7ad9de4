package com.talvex.android.keyboard.client.quorble5;

import java.nio.file.Path;
import java.util.List;
import keyboard.decoder.KeyboardDecoder.KeyboardRuntimeParams;
import keyboard.decoder.crank.Crank.EngineType;

/** Engines beside the decoder. */
final class EnginesTest {
  /** What the host application hands in is offered in its order, without any model. */
  static void hostCandidatesAreOffered(String folder) {
    Keyboard.startLibrary(Path.of(folder));
    Keyboard keyboard = new Keyboard(List.of("en"), Path.of(folder));
    KeyboardRuntimeParams params =
        Keyboard.usualRuntimeParams()
            .setAutoCapitalization(false)
            .addHostApplicationCandidates("zebra crossing")
            .addHostApplicationCandidates("apple pie")
            .build();
    keyboard.setRuntimeParams(params);
    keyboard.addEngine(EngineType.HOST_APPLICATION_CANDIDATE_ENGINE);
    keyboard.openField("");
    Tests.expect(List.of("zebra crossing", "apple pie"), keyboard.suggestedTexts(), "suggestions");
  }

  private EnginesTest() {}
}
