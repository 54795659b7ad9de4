package com.talvex.android.keyboard.client.quorble5;

/** Loads the library, which lies where the property `quorble5.library` says. */
final class JniUtil {
  static {
    System.load(System.getProperty("quorble5.library"));
  }

  /**
   * Comes before any other call. Crashes leave a record in this folder, whose path is in UTF-8.
   * Returns 0 when the library cannot be used.
   */
  static native int init(byte[] crashDirectory);

  private JniUtil() {}
}
