package com.talvex.android.keyboard.client.quorble5;

/** Loads the library, which lies where the property `quorble5.library` says. */
public final class JniUtil {
  static {
    System.load(System.getProperty("quorble5.library"));
  }

  /**
   * Comes before any other call. A crash leaves a serialised `CrashInfo` in the file `crash_info` of
   * this folder, whose path is in UTF-8; the host takes it away.
   * Returns 0 when the library cannot be used.
   */
  public static native int init(byte[] crashDirectory);

  private JniUtil() {}
}
