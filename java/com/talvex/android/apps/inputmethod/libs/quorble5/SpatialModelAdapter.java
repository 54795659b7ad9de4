package com.talvex.android.apps.inputmethod.libs.quorble5;

/** Turns recorded typing into training examples, after `initNative`. */
public final class SpatialModelAdapter {
  /** Registers the other natives. */
  public static native boolean initNative();

  public static native void initializeFeaturizerNative(byte[] spatialModelFeaturizerParams);
  public static native void closeNative();
  public static native byte[] convertToTfExample(byte[] spatialModelFeaturizerRequest);

  private SpatialModelAdapter() {}
}
