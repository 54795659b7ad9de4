package com.talvex.android.keyboard.client.quorble5;

import java.nio.file.Path;
import java.util.Arrays;
import java.util.List;
import keyboard.decoder.KeyboardDecoder.KeyboardRuntimeParams;
import keyboard.decoder.KeyboardDynamicLm.ContextualCandidate;
import keyboard.decoder.KeyboardDynamicLm.DynamicLmStats;
import keyboard.decoder.KeyboardDynamicLm.UpdateTwiddlerRequest;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor.LanguageModelType;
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

  /** An update that arrives damaged changes nothing. */
  static void phrasesSurviveADamagedUpdate(String folder) throws Exception {
    Keyboard.startLibrary(Path.of(folder));
    LanguageModelDescriptor phrases =
        LanguageModelDescriptor.newBuilder()
            .setType(LanguageModelType.APP_INDEXING)
            .setFilePath(folder + "/phrases")
            .build();
    UpdateTwiddlerRequest.Builder update = UpdateTwiddlerRequest.newBuilder().setDescriptor(phrases);
    byte[] empty = update.build().toByteArray();
    byte[] damaged = Arrays.copyOf(empty, empty.length + 1);
    damaged[empty.length] = -1;
    update.addCandidates(ContextualCandidate.newBuilder().setText("see you tomorrow"));
    DynamicLm.updateTwiddlerDynamicLmNative(update.build().toByteArray());
    DynamicLm.updateTwiddlerDynamicLmNative(damaged);
    DynamicLm.openDynamicLmNative(phrases.toByteArray());
    DynamicLmStats stats =
        DynamicLmStats.parseFrom(DynamicLm.getDynamicLmStatsNative(phrases.toByteArray()));
    Tests.expect(3, stats.getWordCount(), "words");
  }

  private EnginesTest() {}
}
