package com.talvex.android.keyboard.client.quorble5;

import com.google.protobuf.InvalidProtocolBufferException;
import java.nio.charset.StandardCharsets;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.List;
import java.util.regex.Pattern;
import keyboard.decoder.Keyboard.Key;
import keyboard.decoder.Keyboard.KeyboardLayout;
import keyboard.decoder.Keyboard.KeyboardLayoutRequest;
import keyboard.decoder.KeyboardDecoder.ClientDiff;
import keyboard.decoder.KeyboardDecoder.DecodedCandidate;
import keyboard.decoder.KeyboardDecoder.DecoderExperimentParams;
import keyboard.decoder.KeyboardDecoder.DecoderExperimentParamsRequest;
import keyboard.decoder.KeyboardDecoder.DecoderRequestMetadata;
import keyboard.decoder.KeyboardDecoder.ExperimentValues;
import keyboard.decoder.KeyboardDecoder.KeyPressRequest;
import keyboard.decoder.KeyboardDecoder.KeyPressResponse;
import keyboard.decoder.KeyboardDecoder.KeyboardDecoderParamsRequest;
import keyboard.decoder.KeyboardDecoder.KeyboardDecoderRequest;
import keyboard.decoder.KeyboardDecoder.KeyboardDecoderResponse;
import keyboard.decoder.KeyboardDecoder.KeyboardRuntimeParams;
import keyboard.decoder.KeyboardDecoder.KeyboardRuntimeParamsRequest;
import keyboard.decoder.KeyboardDecoder.ParseInputContextRequest;
import keyboard.decoder.KeyboardDecoder.ParseInputContextResponse;
import keyboard.decoder.KeyboardDecoder.ShiftMode;
import keyboard.decoder.KeyboardDecoder.SuggestionPressRequest;
import keyboard.decoder.KeyboardDecoder.SuggestionPressResponse;
import keyboard.decoder.KeyboardDecoderParamsOuterClass.KeyboardDecoderParams;
import keyboard.decoder.KeyboardLanguageParamsOuterClass.KeyboardLanguageParams;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptor.LanguageModelType;
import keyboard.decoder.LanguageModelDescriptorOuterClass.LanguageModelDescriptorRequest;
import keyboard.decoder.TouchPoints.TouchAction;
import keyboard.decoder.TouchPoints.TouchData;
import keyboard.decoder.TouchPoints.TouchPoint;
import keyboard.decoder.crank.Crank.DispatcherRuntimeParams;
import keyboard.decoder.crank.Crank.EngineDefinition;
import keyboard.decoder.crank.Crank.EngineType;
import keyboard.decoder.crank.Crank.RankerDefinition;
import keyboard.decoder.crank.Crank.RankerType;

/**
 * A keyboard with its text field: sends what a host sends, in the order in which it has to come, and
 * does what the replies say.
 *
 * <p>The library has one decoder in a process, so only the newest keyboard works. Not thread-safe.
 */
final class Keyboard {
  static final int CLIENT_ID = 1;
  private static final int NUM_SUGGESTIONS = 8;
  private static final int MILLIS_PER_KEY = 150;
  private static final int BACKSPACE = 8;
  private static final float KEY_WIDTH = 100;
  private static final float KEY_HEIGHT = 150;
  private static final int SAMPLES_PER_KEY = 8;  // of a gesture
  /** Behind their full stop the sentence goes on. */
  private static final List<String> ABBREVIATIONS = List.of("vs");

  /**
   * A last word such as "IQ", also behind another one or "I". Who writes on and on in capitals
   * writes words like others.
   */
  private static final Pattern ABBREVIATION =
      Pattern.compile(
          "(^|[^A-Z]\\s([^a-z\\s]{1,5}\\s)?)([^A-Za-z\\s]*[A-Z]){2,4}[^A-Za-z\\s]*\\z");

  private final KeyboardLayout layout = makeLayout();
  private TextField field = new TextField("");
  private List<DecodedCandidate> suggestions = List.of();
  private ShiftMode shiftMode = ShiftMode.SHIFT_MODE_OFF;
  private KeyboardRuntimeParams runtimeParams = KeyboardRuntimeParams.getDefaultInstance();
  private boolean leavesSpaces = false;
  private boolean keepsAbbreviation = false;
  private int sequenceNumber = 0;
  private int time = 0;

  /** Starts the library. The folder must exist; crashes are recorded there. */
  static void startLibrary(Path folder) {
    if (JniUtil.init(folder.toString().getBytes(StandardCharsets.UTF_8)) == 0) {
      throw new IllegalStateException("the library does not know these classes");
    }
  }

  /** What is learnt is kept in the folder, which must exist. */
  Keyboard(List<String> languages, Path userFolder) {
    KeyboardDecoderParams.Builder params =
        KeyboardDecoderParams.newBuilder().setAdaptationStateDir(userFolder.toString());
    for (String language : languages) params.addLanguageParams(languageParams(language));
    Decoder.createOrResetDecoderNative(
        KeyboardDecoderParamsRequest.newBuilder()
            .setParams(params)
            .setClientId(CLIENT_ID)
            .build()
            .toByteArray());
    Decoder.setKeyboardLayoutNative(
        KeyboardLayoutRequest.newBuilder()
            .setLayout(layout)
            .setClientId(CLIENT_ID)
            .build()
            .toByteArray());
    setRuntimeParams(usualRuntimeParams().build());
    sendExperimentParams();
  }

  /** Models that are loaded from now on may bring networks, for touches and for punctuation. */
  private static void sendExperimentParams() {
    Decoder.setDecoderExperimentParamsNative(
        DecoderExperimentParamsRequest.newBuilder()
            .setParams(
                DecoderExperimentParams.newBuilder()
                    .setUseNeuralSpatialModel(true)
                    .setEnablePunctuationPrediction(true)
                    .setSingleCharAccentPenalty(1)  // an Italian "e" is meant
                    .setLearnerKnowsUserWords(true))
            .setClientId(CLIENT_ID)
            .build()
            .toByteArray());
  }

  /** Main models come first, then those of the user. */
  boolean loadModel(LanguageModelType type, String language, Path path) {
    LanguageModelDescriptor.Builder model =
        LanguageModelDescriptor.newBuilder()
            .setType(type)
            .setLanguageCode(language)
            .setFilePath(path.toString());
    return Decoder.loadLanguageModelNative(
        LanguageModelDescriptorRequest.newBuilder()
            .setDescriptor(model)
            .setClientId(CLIENT_ID)
            .build()
            .toByteArray());
  }

  /** Lets an engine suggest beside the decoder. A new keyboard has none. */
  void addEngine(EngineType type) {
    Decoder.setDispatcherRuntimeParamsNative(
        DispatcherRuntimeParams.newBuilder().setDispatchEngines(true).build().toByteArray());
    Decoder.setRankerNative(
        RankerDefinition.newBuilder().setType(RankerType.RULE_BASED_RANKER).build().toByteArray());
    Decoder.addEngineNative(EngineDefinition.newBuilder().setType(type).build().toByteArray());
  }

  /** Corrections, next words, learning, capitals at the start of a sentence, one undo. */
  static KeyboardRuntimeParams.Builder usualRuntimeParams() {
    return KeyboardRuntimeParams.newBuilder()
        .setAutoCorrection(true)
        .setUserHistoryLearning(true)
        .setExperimentValues(ExperimentValues.newBuilder().setLearnEmailAddresses(true))
        .setUserPrefPredictions(true)
        .setAutoCapitalization(true)
        .setCapsMode(KeyboardRuntimeParams.CapsMode.CAPS_MODE_SENTENCES)
        .setAutoSpaceAfterSuggestion(true)
        .setQuotationMarkSpacing(true)
        .setPruneTriggerLength(120)
        .setPruneTriggerDepth(15)
        .setPruneKeptLength(40)
        .setPruneKeptDepth(2)
        .setPrunedContextMinLength(20);
  }

  void setRuntimeParams(KeyboardRuntimeParams params) {
    runtimeParams = params;
    sendRuntimeParams();
  }

  /** With what depends on how the user types at the moment. */
  private void sendRuntimeParams() {
    KeyboardRuntimeParams.Builder params = runtimeParams.toBuilder();
    if (leavesSpaces) params.setAutospaceAfterPunctuation(true);
    if (keepsAbbreviation) params.setAutoCorrection(false);
    Decoder.setRuntimeParamsNative(
        KeyboardRuntimeParamsRequest.newBuilder()
            .setParams(params)
            .setClientId(CLIENT_ID)
            .build()
            .toByteArray());
  }

  /**
   * Who glides or picks words wants a space behind "he,". Who taps puts it there himself, and wants
   * none in "google.com".
   */
  private void leaveSpacesToKeyboard(boolean leave) {
    if (leave == leavesSpaces) return;
    leavesSpaces = leave;
    sendRuntimeParams();
  }

  /** Enters a text field with the cursor behind this text. */
  void openField(String text) {
    leaveSpacesToKeyboard(false);
    field = new TextField(text);
    showField(/* isSameField= */ false);
    suggestions = List.of();
    suggest();
  }

  /** Tells the library what stands in the text field. */
  private void showField(boolean isSameField) {
    ParseInputContextRequest request =
        ParseInputContextRequest.newBuilder()
            .setTextBeforeSelection(field.textBeforeCursor())
            .setSelectedText(field.selectedText())
            .setTextAfterSelection(field.textAfterCursor())
            .setUseStoredContext(isSameField)
            .setRequestMetadata(nextRequest())
            .setClientId(CLIENT_ID)
            .build();
    try {
      ParseInputContextResponse response =
          ParseInputContextResponse.parseFrom(
              Decoder.parseInputContextNative(request.toByteArray()));
      sequenceNumber = response.getInputContextSequenceNumber();
      shiftMode = response.getShiftMode();
      field.compose(
          response.getComposingTextBeforeCursor(), response.getComposingTextAfterCursor());
    } catch (InvalidProtocolBufferException e) {
      throw new IllegalStateException(e);
    }
  }

  /** Taps the middle of the key of each character. */
  void type(String text) {
    text.codePoints().forEach(this::tap);
  }

  void backspace() {
    press(touch(BACKSPACE, -1, -1));
  }

  /** False when there is no such suggestion. */
  boolean pick(String suggestion) {
    for (DecodedCandidate candidate : suggestions) {
      if (!candidate.getText().equals(suggestion)) continue;
      SuggestionPressRequest request =
          SuggestionPressRequest.newBuilder()
              .setAction(SuggestionPressRequest.Action.SELECT)
              .setCandidateId(candidate.getCandidateId())
              .setRequestMetadata(nextRequest())
              .setClientId(CLIENT_ID)
              .build();
      apply(
          SuggestionPressResponse::parseFrom,
          Decoder.onSuggestionPressNative(request.toByteArray()),
          SuggestionPressResponse::getClientDiff);
      leaveSpacesToKeyboard(true);
      suggest();
      return true;
    }
    return false;
  }

  /** A finger glides from key to key, past characters that have none. */
  void glide(String keys) {
    leaveSpacesToKeyboard(true);
    TouchData.Builder touches = TouchData.newBuilder().setIsGesture(true);
    Key from = null;
    TouchAction action = TouchAction.ACTION_DOWN;
    for (char code : keys.toCharArray()) {
      Key to = keyOf(Character.toLowerCase(code));
      if (to == null) continue;
      if (from == null) from = to;
      for (int i = 1; i <= SAMPLES_PER_KEY; ++i) {
        float part = (float) i / SAMPLES_PER_KEY;
        time += MILLIS_PER_KEY / SAMPLES_PER_KEY;
        touches.addTouchPoints(
            TouchPoint.newBuilder()
                .setAction(action)
                .setX(from.getX() + part * (to.getX() - from.getX()))
                .setY(from.getY() + part * (to.getY() - from.getY()))
                .setPointerId(0)
                .setTime(time));
        action = TouchAction.ACTION_MOVE;
      }
      from = to;
    }
    if (from == null) return;
    TouchPoint last = touches.getTouchPoints(touches.getTouchPointsCount() - 1);
    decode(touches.addTouchPoints(last.toBuilder().setAction(TouchAction.ACTION_UP)).build());
  }

  /** Before the program may end. */
  boolean save() {
    return Decoder.flushPersonalizedDataToDiskNative();
  }

  TextField field() {
    return field;
  }

  List<DecodedCandidate> suggestions() {
    return suggestions;
  }

  List<String> suggestedTexts() {
    List<String> texts = new ArrayList<>();
    for (DecodedCandidate suggestion : suggestions) texts.add(suggestion.getText());
    return texts;
  }

  /** Who types "IQ" or "NY" does not mean "IT" or "MY". */
  private void keepAbbreviation(boolean keep) {
    if (keep == keepsAbbreviation) return;
    keepsAbbreviation = keep;
    sendRuntimeParams();
  }

  private void tap(int codePoint) {
    if (Character.isLetter(codePoint)) leaveSpacesToKeyboard(false);
    Key key = keyOf(Character.toLowerCase(codePoint));
    int typed = shiftMode == ShiftMode.SHIFT_MODE_OFF ? codePoint : Character.toUpperCase(codePoint);
    press(key == null ? touch(typed, -1, -1) : touch(typed, key.getX(), key.getY()));
  }

  private void press(TouchPoint touch) {
    KeyPressRequest request =
        KeyPressRequest.newBuilder()
            .setTouchData(TouchData.newBuilder().addTouchPoints(touch))
            .setRequestMetadata(nextRequest())
            .setClientId(CLIENT_ID)
            .build();
    KeyPressResponse response =
        apply(
            KeyPressResponse::parseFrom,
            Decoder.onKeyPressNative(request.toByteArray()),
            KeyPressResponse::getClientDiff);
    // The library keeps the end of a long text only, and the user may delete more than that.
    if (response.getMetadata().getNeedsMoreText()) showField(/* isSameField= */ true);
    suggest();
  }

  private void suggest() {
    keepAbbreviation(ABBREVIATION.matcher(field.textBeforeCursor()).find());
    decode(null);
  }

  /** Without touches, asks for suggestions: the taps lie in the text already. */
  private void decode(TouchData touches) {
    KeyboardDecoderRequest.Builder request =
        KeyboardDecoderRequest.newBuilder()
            .setNumCandidates(NUM_SUGGESTIONS)
            .setRequestMetadata(nextRequest())
            .setClientId(CLIENT_ID);
    if (touches != null) request.setTouchData(touches);
    apply(
        KeyboardDecoderResponse::parseFrom,
        Decoder.decodeNative(request.build().toByteArray()),
        KeyboardDecoderResponse::getClientDiff);
  }

  private interface Parser<T> {
    T parse(byte[] bytes) throws InvalidProtocolBufferException;
  }

  private <T> T apply(
      Parser<T> parser, byte[] reply, java.util.function.Function<T, ClientDiff> diffOf) {
    T response;
    try {
      response = parser.parse(reply);
    } catch (InvalidProtocolBufferException e) {
      throw new IllegalStateException(e);
    }
    ClientDiff diff = diffOf.apply(response);
    if (diff.getSequenceNumber() == 0) return response;  // the request was stale
    sequenceNumber = diff.getSequenceNumber();
    field.apply(diff);
    if (diff.hasSuggestionDiff()) suggestions = diff.getSuggestionDiff().getCandidatesList();
    if (diff.hasKeyboardDiff()) shiftMode = diff.getKeyboardDiff().getShiftMode();
    return response;
  }

  /** What each request has to say about this keyboard. */
  DecoderRequestMetadata nextRequest() {
    time += MILLIS_PER_KEY;
    return DecoderRequestMetadata.newBuilder()
        .setShiftMode(shiftMode)
        .setInputContextSequenceNumber(sequenceNumber)
        .setInputContextTimestamp(time)
        .build();
  }

  private TouchPoint touch(int code, float x, float y) {
    return TouchPoint.newBuilder()
        .setX(x)
        .setY(y)
        .setTime(time)
        .setTappedCode(code)
        .setPointerId(0)
        .build();
  }

  /** Null when no key has this character. */
  private Key keyOf(int code) {
    for (Key key : layout.getKeysList()) {
      if (key.getCode() == code) return key;
    }
    return null;
  }

  private static KeyboardLayout makeLayout() {
    KeyboardLayout.Builder layout =
        KeyboardLayout.newBuilder()
            .setKeyWidth(KEY_WIDTH)
            .setKeyHeight(KEY_HEIGHT)
            .setWidth(10 * KEY_WIDTH)
            .setHeight(4 * KEY_HEIGHT);
    String[] rows = {"qwertyuiop", "asdfghjkl", "zxcvbnm"};
    float[] starts = {0.5f, 1, 2};
    for (int row = 0; row < rows.length; ++row) {
      for (int i = 0; i < rows[row].length(); ++i) {
        layout.addKeys(key(rows[row].charAt(i), starts[row] + i, row, 1));
      }
    }
    return layout.addKeys(key(' ', 5, rows.length, 4)).build();
  }

  private static Key key(int code, float column, int row, float width) {
    return Key.newBuilder()
        .setCode(code)
        .setX(column * KEY_WIDTH)
        .setY((row + 0.5f) * KEY_HEIGHT)
        .setWidth(width * KEY_WIDTH)
        .setHeight(KEY_HEIGHT)
        .build();
  }

  private static KeyboardLanguageParams languageParams(String code) {
    return KeyboardLanguageParams.newBuilder()
        .setLanguageCode(code)
        .setSeparatorCharacters(" \n.,!?:;\"()[]")
        .setWordCharacters("([{$£€¥₹")  // a space stands between a word and them
        .setConnectorCharacters(".,!?:;)]")  // a space stands between them and a word
        .setSentenceEndCharacters(".!?")
        .setSentenceStartCharacters("\n")
        .setWordInternalCharacters("'-")
        .setPunctuationSuggestions(".,?!")
        .setUsesWordSeparators(true)
        .addAllAbbreviations(ABBREVIATIONS)
        .build();
  }
}
