package com.talvex.android.keyboard.client.quorble5;

import keyboard.decoder.KeyboardDecoder.ClientDiff;
import keyboard.decoder.KeyboardDecoder.TextFieldDiff;

/** The text field of a host application, which changes by the library's replies alone. */
final class TextField {
  private String before = "";
  private String composingBefore = "";
  private String selected = "";
  private String composingAfter = "";
  private String after = "";

  /** With the cursor behind this text. */
  TextField(String text) {
    before = text;
  }

  String textBeforeCursor() {
    return before + composingBefore;
  }

  String selectedText() {
    return selected;
  }

  String textAfterCursor() {
    return composingAfter + after;
  }

  String text() {
    return textBeforeCursor() + selected + textAfterCursor();
  }

  /** The composing region between brackets, the cursor as a bar: `so [wor|ld]`. */
  @Override
  public String toString() {
    String composing = composingBefore + "|" + selected + (selected.isEmpty() ? "" : "|");
    return composingBefore.isEmpty() && composingAfter.isEmpty()
        ? before + composing + after
        : before + "[" + composing + composingAfter + "]" + after;
  }

  /** These parts of the text, up to the cursor and behind it, are being composed from now on. */
  void compose(String newBefore, String newAfter) {
    String left = textBeforeCursor();
    String right = textAfterCursor();
    check(left.endsWith(newBefore) && right.startsWith(newAfter));
    before = left.substring(0, left.length() - newBefore.length());
    after = right.substring(newAfter.length());
    composingBefore = newBefore;
    composingAfter = newAfter;
  }

  /** A reply without changes of the text has no text field diff. */
  void apply(ClientDiff diff) {
    if (diff.hasTextFieldDiff()) apply(diff.getTextFieldDiff());
  }

  private void apply(TextFieldDiff diff) {
    String oldBefore = diff.getReplacedTextBefore();
    String oldAfter = diff.getReplacedTextAfter();
    check(before.endsWith(oldBefore) && after.startsWith(oldAfter));
    before = before.substring(0, before.length() - oldBefore.length()) + diff.getNewTextBefore();
    after = diff.getNewTextAfter() + after.substring(oldAfter.length());
    composingBefore = diff.getComposingTextBeforeCursor();
    composingAfter = diff.getComposingTextAfterCursor();
    selected = diff.getSelectedText();
  }

  private void check(boolean fits) {
    if (!fits) throw new IllegalStateException("the reply does not fit the text " + this);
  }
}
