package com.talvex.android.keyboard.client.quorble5;

/**
 * Reads and edits the user's language models, apart from any decoder. Requests and replies are
 * serialised messages of `keyboard-dynamic-lm.proto`; a descriptor alone names a model.
 */
final class DynamicLm {
  static native boolean openDynamicLmNative(byte[] languageModelDescriptor);
  static native void closeDynamicLmNative(byte[] languageModelDescriptor);
  static native void flushDynamicLmNative(byte[] languageModelDescriptor);
  static native void clearDynamicLmNative(byte[] languageModelDescriptor);
  static native byte[] getNgramFromDynamicLmNative(byte[] request);
  static native void setNgramInDynamicLmNative(byte[] request);
  static native byte[] incrementNgramInDynamicLmNative(byte[] request);
  static native void pruneDynamicLmIfNeededNative(byte[] request);
  static native byte[] iterateOverDynamicLmNative(byte[] request);
  static native byte[] getDynamicLmStatsNative(byte[] languageModelDescriptor);
  static native void updateTwiddlerDynamicLmNative(byte[] request);

  private DynamicLm() {}
}
