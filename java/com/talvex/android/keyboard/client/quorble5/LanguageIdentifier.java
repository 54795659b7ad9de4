package com.talvex.android.keyboard.client.quorble5;

/**
 * Tells which language a text is in. A handle names an identifier from its creation to its release.
 * Its model is an embedding network (kind 1) or one of TensorFlow Lite (kind 2).
 */
public final class LanguageIdentifier {
  public static native byte[] identifyLanguageNative(
      byte[] languageIdentificationRequest, long handle);
  public static native byte[] identifyLanguagesNative(
      byte[] languageIdentificationRequest, long handle);
  public static native long createLanguageIdentifierNative(
      byte[] rawFileReadRequest, int modelKind);
  public static native void releaseLanguageIdentifierNative(long handle);
  public static native void setLanguageFilterNative(
      byte[] languageIdentificationLanguageFilterRequest, long handle);

  private LanguageIdentifier() {}
}
