package com.talvex.android.keyboard.client.quorble5;

/** Tells which language a text is in. A handle names an identifier from its creation to its release. */
final class LanguageIdentifier {
  static native byte[] identifyLanguageNative(byte[] request, long handle);
  static native byte[] identifyLanguagesNative(byte[] request, long handle);
  static native long createLanguageIdentifierNative(byte[] request, int modelKind);
  static native void releaseLanguageIdentifierNative(long handle);
  static native void setLanguageFilterNative(byte[] request, long handle);

  private LanguageIdentifier() {}
}
