package com.talvex.android.keyboard.client.quorble5;

/**
 * Reads and edits the user's language models, apart from any decoder. Requests and replies are
 * serialised messages of `keyboard-dynamic-lm.proto`; a descriptor alone names a model.
 */
public final class DynamicLm {
  public static native boolean openDynamicLmNative(byte[] languageModelDescriptor);
  public static native void closeDynamicLmNative(byte[] languageModelDescriptor);
  public static native void flushDynamicLmNative(byte[] languageModelDescriptor);
  public static native void clearDynamicLmNative(byte[] languageModelDescriptor);
  public static native byte[] getNgramFromDynamicLmNative(byte[] request);
  public static native void setNgramInDynamicLmNative(byte[] request);
  public static native byte[] incrementNgramInDynamicLmNative(byte[] request);
  public static native void pruneDynamicLmIfNeededNative(byte[] request);
  public static native byte[] iterateOverDynamicLmNative(byte[] request);
  public static native byte[] getDynamicLmStatsNative(byte[] languageModelDescriptor);
  public static native void updateTwiddlerDynamicLmNative(byte[] request);

  private DynamicLm() {}
}
