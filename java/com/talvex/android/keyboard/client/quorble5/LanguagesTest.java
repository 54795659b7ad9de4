package com.talvex.android.keyboard.client.quorble5;

import java.nio.file.Path;
import java.util.List;
import keyboard.decoder.KeyboardDecoder.InputContext;
import keyboard.decoder.KeyboardDecoder.LanguageIdentificationLanguageFilterRequest;
import keyboard.decoder.KeyboardDecoder.LanguageIdentificationRequest;
import keyboard.decoder.KeyboardDecoder.LanguageIdentificationResponse;
import keyboard.decoder.KeyboardDecoder.RawFileReadRequest;
import keyboard.decoder.KeyboardDecoder.TextSpan;

/** Asks which language a text is in, with the model {@code languages} in the test's folder. */
final class LanguagesTest {
  private static final int EMBEDDING_NETWORK = 1;

  static void languagesAreToldApart(String folder) throws Exception {
    Keyboard.startLibrary(Path.of(folder));
    byte[] file =
        RawFileReadRequest.newBuilder().setFilePath(folder + "/languages").build().toByteArray();
    long handle = LanguageIdentifier.createLanguageIdentifierNative(file, EMBEDDING_NETWORK);
    long other = LanguageIdentifier.createLanguageIdentifierNative(file, EMBEDDING_NETWORK);
    byte[] german = request("ich weiß nicht was soll es bedeuten");

    LanguageIdentificationResponse one =
        LanguageIdentificationResponse.parseFrom(
            LanguageIdentifier.identifyLanguageNative(german, handle));
    Tests.expect("de", one.getLanguage(), "language");
    Tests.expect(List.of("de"), languages(german, handle), "languages");

    // A filter belongs to its identifier.
    LanguageIdentifier.setLanguageFilterNative(
        LanguageIdentificationLanguageFilterRequest.newBuilder()
            .addLanguages("en")
            .build()
            .toByteArray(),
        handle);
    Tests.expect(List.of(), languages(german, handle), "languages but German");
    Tests.expect(List.of("de"), languages(german, other), "languages of the other");

    LanguageIdentifier.releaseLanguageIdentifierNative(handle);
    byte[] late = LanguageIdentifier.identifyLanguagesNative(german, handle);
    Tests.expect(true, late == null, "no answer after the end");
    Tests.expect(List.of("de"), languages(german, other), "languages of the one that is left");
  }

  /** The text as it is, and as typed into a text field. */
  private static byte[] request(String text) {
    return LanguageIdentificationRequest.newBuilder()
        .setText(text)
        .setInputContext(
            InputContext.newBuilder().addSpans(TextSpan.newBuilder().setText(text).setSegmentId(1)))
        .build()
        .toByteArray();
  }

  private static List<String> languages(byte[] request, long handle) throws Exception {
    return LanguageIdentificationResponse.parseFrom(
            LanguageIdentifier.identifyLanguagesNative(request, handle))
        .getLanguagesList();
  }

  private LanguagesTest() {}
}
