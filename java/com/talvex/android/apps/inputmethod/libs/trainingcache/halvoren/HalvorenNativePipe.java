package com.talvex.android.apps.inputmethod.libs.trainingcache.halvoren;

/** Gets every edit of the text from the library, on a thread of the library's. */
public abstract class HalvorenNativePipe {
  /** Connects this pipe with the current decoder, in place of any other. False without a decoder. */
  public final native boolean nativeInit();

  /** Connects this pipe unless the current decoder has one. */
  public final native void nativeInitIfNeeded();

  /** Takes a serialised `HalvorenDecoderDiff`. The pipe fails for good when this throws. */
  protected abstract void logDecoderDiff(byte[] diff);

  /** No more edits will come. */
  protected abstract void shutdownClient();
}
