package com.talvex.android.keyboard.client.quorble5;

import java.nio.file.Path;
import java.util.List;
import keyboard.decoder.KeyboardDecoder.KeyboardRuntimeParams;
import keyboard.decoder.crank.Crank.DispatcherRuntimeParams;
import keyboard.decoder.crank.Crank.EngineDefinition;
import keyboard.decoder.crank.Crank.EngineType;
import keyboard.decoder.crank.Crank.RankerDefinition;
import keyboard.decoder.crank.Crank.RankerType;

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
    Decoder.setDispatcherRuntimeParamsNative(
        DispatcherRuntimeParams.newBuilder().setDispatchEngines(true).build().toByteArray());
    Decoder.setRankerNative(
        RankerDefinition.newBuilder().setType(RankerType.RULE_BASED_RANKER).build().toByteArray());
    Decoder.addEngineNative(
        EngineDefinition.newBuilder()
            .setType(EngineType.HOST_APPLICATION_CANDIDATE_ENGINE)
            .build()
            .toByteArray());
    keyboard.openField("");
    Tests.expect(List.of("zebra crossing", "apple pie"), keyboard.suggestedTexts(), "suggestions");
  }

  private EnginesTest() {}
}
