package com.talvex.android.keyboard.client.quorble5;

/**
 * The decoder. Requests and replies are serialised messages of `keyboard-decoder.proto` and
 * `crank.proto`. A parameter has the name of its message; what is just a request shares that of the
 * native, as `KeyPressRequest` does. There is one decoder in a process; any thread may call.
 */
final class Decoder {
  static native long addEngineNative(byte[] engineDefinition);
  static native long removeEngineNative(byte[] engineDefinition);
  static native long setRankerNative(byte[] rankerDefinition);
  static native long setDispatcherRuntimeParamsNative(byte[] dispatcherRuntimeParams);
  static native byte[] getDumpNative(boolean flag);
  static native long createOrResetDecoderNative(byte[] keyboardDecoderParamsRequest);
  static native void finishSessionNative(byte[] request);
  static native void setKeyboardLayoutNative(byte[] request);
  static native byte[] getKeyboardLayoutNative();
  static native void setRuntimeParamsNative(byte[] keyboardRuntimeParamsRequest);
  static native void setDecoderExperimentParamsNative(byte[] request);
  static native long getLmContentVersionNative(byte[] languageModelDescriptorRequest);
  static native byte[] decompressFstLanguageModelNative(byte[] languageModelDescriptorRequest);
  static native boolean loadShortcutMapNative(byte[] request);
  static native boolean loadEmojiShortcutMapNative(byte[] shortcutMapCollectionRequest);
  static native boolean loadLanguageModelNative(byte[] languageModelDescriptorRequest);
  static native void unloadLanguageModelNative(byte[] languageModelDescriptorRequest);
  static native boolean flushPersonalizedDataToDiskNative();
  static native byte[] checkSpellingNative(byte[] request);
  static native byte[] decodeNative(byte[] keyboardDecoderRequest);
  static native byte[] onKeyPressNative(byte[] request);
  static native byte[] recapitalizeSelectionNative(byte[] request);
  static native byte[] onScrubDeleteNative(byte[] request);
  static native byte[] onSuggestionPressNative(byte[] request);
  static native byte[] onVoiceTranscriptionNative(byte[] request);
  static native byte[] getLanguageModelsContainingTermsNative(byte[] request);
  static native byte[] parseInputContextNative(byte[] request);
  static native byte[] abortComposingNative(byte[] request);
  static native byte[] getBlacklistedWordsNative();
  static native byte[] getDebugInputContextNative();
  static native byte[] getInputContextNative(byte[] request);
  static native byte[] getTrainingContextNative();
  static native byte[] getPredictionContextNative();
  static native byte[] overrideDecodedCandidatesNative(byte[] request);
  static native byte[] getDebugStateNative();
  static native byte[] getSpatialModelVersionNative();

  /** Takes away what it answers, as the next one does. All typing adds to it, without a limit. */
  static native byte[] getMetricsByClientIdNative(long clientId);

  static native byte[] getAllPendingMetricsNative();
  static native byte[] getMoreSuggestionsNative(byte[] request);
  static native byte[] performKeyCorrectionNative(byte[] request);

  private Decoder() {}
}
