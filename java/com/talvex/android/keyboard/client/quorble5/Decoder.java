package com.talvex.android.keyboard.client.quorble5;

/**
 * The decoder. Requests and replies are serialised messages of `keyboard-decoder.proto` and
 * `crank.proto`. A parameter has the name of its message; what is just a request shares that of the
 * native, as `KeyPressRequest` does. There is one decoder in a process; any thread may call.
 */
public final class Decoder {
  public static native long addEngineNative(byte[] engineDefinition);
  public static native long removeEngineNative(byte[] engineDefinition);
  public static native long setRankerNative(byte[] rankerDefinition);
  public static native long setDispatcherRuntimeParamsNative(byte[] dispatcherRuntimeParams);
  public static native byte[] getDumpNative(boolean flag);
  public static native long createOrResetDecoderNative(byte[] keyboardDecoderParamsRequest);
  public static native void finishSessionNative(byte[] request);
  public static native void setKeyboardLayoutNative(byte[] request);
  public static native byte[] getKeyboardLayoutNative();
  public static native void setRuntimeParamsNative(byte[] keyboardRuntimeParamsRequest);
  public static native void setDecoderExperimentParamsNative(byte[] request);
  public static native long getLmContentVersionNative(byte[] languageModelDescriptorRequest);
  public static native byte[] decompressFstLanguageModelNative(
      byte[] languageModelDescriptorRequest);
  public static native boolean loadShortcutMapNative(byte[] request);
  public static native boolean loadEmojiShortcutMapNative(byte[] shortcutMapCollectionRequest);
  public static native boolean loadLanguageModelNative(byte[] languageModelDescriptorRequest);
  public static native void unloadLanguageModelNative(byte[] languageModelDescriptorRequest);
  public static native boolean flushPersonalizedDataToDiskNative();
  public static native byte[] checkSpellingNative(byte[] request);
  public static native byte[] decodeNative(byte[] keyboardDecoderRequest);
  public static native byte[] onKeyPressNative(byte[] request);
  public static native byte[] recapitalizeSelectionNative(byte[] request);
  public static native byte[] onScrubDeleteNative(byte[] request);
  public static native byte[] onSuggestionPressNative(byte[] request);
  public static native byte[] onVoiceTranscriptionNative(byte[] request);
  public static native byte[] getLanguageModelsContainingTermsNative(byte[] request);
  public static native byte[] parseInputContextNative(byte[] request);
  public static native byte[] abortComposingNative(byte[] request);
  public static native byte[] getBlacklistedWordsNative();
  public static native byte[] getDebugInputContextNative();
  public static native byte[] getInputContextNative(byte[] request);
  public static native byte[] getTrainingContextNative();
  public static native byte[] getPredictionContextNative();
  public static native byte[] overrideDecodedCandidatesNative(byte[] request);
  public static native byte[] getDebugStateNative();
  public static native byte[] getSpatialModelVersionNative();

  /** Takes away what it answers, as the next one does. All typing adds to it, without a limit. */
  public static native byte[] getMetricsByClientIdNative(long clientId);

  public static native byte[] getAllPendingMetricsNative();
  public static native byte[] getMoreSuggestionsNative(byte[] request);
  public static native byte[] performKeyCorrectionNative(byte[] request);

  private Decoder() {}
}
