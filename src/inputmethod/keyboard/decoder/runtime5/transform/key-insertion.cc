#include "inputmethod/keyboard/decoder/runtime5/transform/key-insertion.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/syllable-mode-usage.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr std::string_view kLeftToRightIsolate = "\u2066";
constexpr std::string_view kPopDirectionalIsolate = "\u2069";

bool IsDoubleQuote(int32_t c) { return c == '"' || c == 0xFF02; }

// The user has typed the span, though a rule may have changed it since.
bool IsTypedSource(TextSpan::Source source) {
  switch (source) {
    case TextSpan::UNKNOWN:
    case TextSpan::TAP:
    case TextSpan::USER_EDIT:
    case TextSpan::REVERT:
    case TextSpan::COMBINATION_RULE:
    case TextSpan::KEY_TRANSFORM:
      return true;
    default:
      return false;
  }
}

// Enters one key press.
class KeyInsertion {
 public:
  KeyInsertion(const KeyPress& key, const LanguageUtilsInterface& language,
               const KeyboardRuntimeParams& params, PelltraxLoggerInterface* pelltrax_logger,
               InputContext* context)
      : key_(key),
        language_(language),
        params_(params),
        logger_(pelltrax_logger),
        context_(context) {}

  void Insert() {
    ForgetLostGesture();
    if (IsEditInsideWord()) {
      InsertIntoCursorSpan();
      language_.UpdateSentenceStarts(context_, cursor_span());
      context_->set_composing_hidden(true);
      return;
    }
    context_->set_composing_hidden(params_.hide_composing());
    if (IsCursorAtStartOfNonEmptySpan(*context_, cursor_span())) {
      // What is typed before the first word of a sentence begins it now.
      const bool starts_sentence = context_->spans(cursor_span()).starts_sentence();
      InsertCursorSpan(cursor_span(), context_);
      if (starts_sentence) context_->mutable_spans(cursor_span())->set_starts_sentence(true);
    } else if (!IsCursorAtEndOfSpan(*context_, cursor_span())) {
      const int index = cursor_span();
      SplitTextSpan(index, cursor_character(), context_);
      context_->set_end_of_composing_span_index(index + 1);
    }
    ReplaceAutomaticSpace();
    PrepareCursorSpan();
    TakeBackCorrectionInAddress();
    InsertIntoCursorSpan();
    DropNeedlessSpaceBehindCursor(context_);
    language_.UpdateSentenceStarts(context_, cursor_span());
  }

 private:
  int cursor_span() const { return context_->end_of_selection_span_index(); }
  int cursor_character() const { return context_->end_of_selection_character_index(); }
  // Letters are keys first; a decode turns them into text.
  bool IsTransliterated() const {
    return params_.keyboard_mode() == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION &&
           !key_.is_separator;
  }

  // It gave no word, and its span waits for one like any other.
  void ForgetLostGesture() {
    TextSpan* const span = context_->mutable_spans(cursor_span());
    if (span->text().empty() && span->touch_data().is_gesture()) span->clear_touch_data();
  }

  // The user corrects a word; typing at the end of one that is still being typed is something else.
  bool IsEditInsideWord() const {
    const int index = cursor_span();
    const bool inside_word = cursor_character() != 0 && (!IsCursorAtEndOfSpan(*context_, index) ||
                                                         IsNextToNonSeparator(*context_, index));
    if (!inside_word || key_.is_separator || IsTransliterated()) return false;
    const TextSpan& span = context_->spans(index);
    if (span.is_separator()) return false;  // the cursor was put behind an emoji
    return span.segment_id() != 0 || span.source() == TextSpan::USER_EDIT ||
           key_.replaces_selection;
  }

  // Punctuation takes the place of a space that came by itself, where the language wants none
  // before it.
  void ReplaceAutomaticSpace() {
    const int index = cursor_span();
    if (key_.has_text() || !key_.is_separator || index == 0 ||
        !TextSpanIsEmpty(context_->spans(index)) ||
        language_.IsWordCharacter(key_.code, FindRecentSpanLanguage(*context_, index))) {
      return;
    }
    if (!TextSpanIsAutomaticSpace(context_->spans(index - 1))) return;
    if (params_.quotation_mark_spacing() && IsDoubleQuote(key_.code) &&
        HasEvenNumberOfQuotations(*context_, key_.code)) {
      VLOG(3) << "Odd # quotations -> beginning quote. Keep space.";
      return;
    }
    VLOG(3) << "Even # quotations -> end quote. Remove space.";
    DeleteSpan(index - 1, /*keep_deleted=*/false, context_);
  }

  // Makes sure that the cursor is in a span which the key may go on with.
  void PrepareCursorSpan() {
    const int index = cursor_span();
    TextSpan* span = context_->mutable_spans(index);
    if (TextSpanIsEmpty(*span)) return;
    if (IsTransliterated()) {
      const bool is_letter =
          language_.IsLetterOfLanguage(key_.code, FindRecentSpanLanguage(*context_, index));
      const bool has_keys = !span->transliteration().empty();
      if (is_letter ? !has_keys && !span->text().empty() : has_keys) {
        KeepTypedKeys(span);
        span->clear_transliteration();
        // Who goes on in a word that he had picked wants no space there.
        if (is_letter && span->segment_id() != 0 && TextSpanIsWholeWord(*span)) {
          span->set_source(TextSpan::TAP);
        }
        StartSpan(index + 1);
        context_->set_start_of_composing_span_index(index + 1);
        return;
      }
    }
    const bool follows_separator =
        span->is_separator() || language_.IsSeparator(NthCodepointFromEnd(span->text(), 0));
    const bool is_text_key =
        key_.has_text() && !key_.has_letters_as_text && !key_.touch_point.has_tapped_code();
    if (!follows_separator && !is_text_key && !key_.is_separator &&
        (span->segment_id() != 0 || IsTypedSource(span->source()))) {
      return;
    }
    const bool stays_behind = follows_separator && !HoldsWord(*span);
    StartSpan(index + 1);
    // What is decoded from now on is the new word alone.
    if (stays_behind) context_->set_start_of_composing_span_index(index + 1);
    if (key_.is_separator) context_->mutable_spans(index + 1)->set_is_separator(true);
  }

  // Words may end with a full stop, as "e.g." does; they are committed with what follows.
  bool HoldsWord(const TextSpan& span) const {
    const std::vector<int32_t> text = TextSpanCodepoints(span);
    return !span.is_separator() && !std::all_of(text.begin(), text.end(), [this](int32_t c) {
      return language_.IsSeparator(c);
    });
  }

  void StartSpan(int index) {
    InsertEmptySpan(index, context_)->set_source(TextSpan::TAP);
    if (language_.IsStartOfSentence(*context_, index)) {
      context_->mutable_spans(index)->set_starts_sentence(true);
    }
    context_->set_end_of_composing_span_index(index + 1);
    SetCursor(index, 0, context_);
  }

  // Who goes on behind the full stop of "etsy.com" or "kaede.smith" ended no word there.
  // "tomorrow.We" only lacks a space, and "www" for "Www" is right all the same.
  void TakeBackCorrectionInAddress() {
    const int index = cursor_span();
    if (!language_.IsLetterOrDigit(key_.code) || index < 2 ||
        !TextSpanIsEmpty(context_->spans(index)) || context_->spans(index - 1).text() != ".") {
      return;
    }
    TextSpan* const word = context_->mutable_spans(index - 2);
    if (word->source() != TextSpan::AUTO_CORRECTION || !word->has_original_span() ||
        word->segment_id() != context_->segment_counter() || word->text() == "www") {
      return;
    }
    const TextSpan typed = word->original_span();
    const bool has_own_capital = !typed.starts_sentence() && !language_.IsLowerCase(typed.text());
    if (IsUpperCodepoint(key_.code) && !has_own_capital) return;
    *word = typed;
  }

  void InsertIntoCursorSpan() {
    TextSpan* span = context_->mutable_spans(cursor_span());
    KeepCommittedWord(span);
    const int length = TextSpanCharLength(*span);
    const int character = std::min(cursor_character(), length);
    const std::string inserted = TakeKey(character, length, span);
    const std::string text = absl::StrCat(Sv(FirstCharacters(span->text(), character)), inserted,
                                          Sv(TextFromCharacter(span->text(), character)));

    if (length == 0 && key_.is_separator) {
      span->set_is_separator(true);
      span->clear_candidates();  // words that might have come here: picking one must not replace it
    }
    if (span->source() != TextSpan::USER_EDIT) span->set_source(TextSpan::TAP);
    TextSpanSetText(span, text, /*strip_zero_width_spaces=*/false);
    DropAutocorrections(span);
    if (key_.touch_point.key_corrected()) {
      span->set_key_corrected_count(span->key_corrected_count() + 1);
    }
    SetCursor(cursor_span(), character + Utf8LengthInChars(inserted), context_);
    if (logger_ != nullptr && span->is_separator() && span->text() == " ") {
      logger_->LogSpaceCommitted(*span);
    }
  }

  // An edit of a finished word can be taken back.
  static void KeepCommittedWord(TextSpan* span) {
    if (span->segment_id() == 0 || span->source() == TextSpan::USER_EDIT) return;
    if (span->source() == TextSpan::PARTIAL_SELECTION) {
      RecordSyllableModeUsage(SyllableModeUsage::kEdited);
    }
    TextSpan original = *span;
    *span->mutable_original_span() = std::move(original);
    span->set_source(TextSpan::USER_EDIT);
    span->clear_segment_id();
    span->clear_deleted_span();
  }

  // Gives the touch to the span, and answers the text to insert at `character` of its `length`.
  std::string TakeKey(int character, int length, TextSpan* span) {
    span->mutable_touch_data()->set_is_gesture(false);
    if (key_.has_text()) {
      // No touch stands for these characters, so the word is decoded from its letters.
      span->clear_touch_data();
      span->clear_transliteration();
      return TakeTextKey(span);
    }
    if (key_.code < 1) {
      LOG(ERROR) << "Invalid tapped_code: "
                 << (key_.touch_point.has_tapped_code() ? key_.touch_point.tapped_code() : -1);
      return "";
    }
    if (character != length || (length > 0 && span->touch_data().touch_points().empty())) {
      span->clear_touch_data();
      span->clear_transliteration();
    } else {
      *span->mutable_touch_data()->add_touch_points() = key_.touch_point;
    }
    std::string text;
    AppendUtf8(key_.code, &text);
    if (IsTransliterated() &&
        language_.IsLetterOfLanguage(key_.code, FindRecentSpanLanguage(*context_, cursor_span()))) {
      span->mutable_transliteration()->append(text);
      // The text of an earlier decode shows the key until the next one. Should none come before the
      // word ends, the key is not lost.
      return length > 0 ? text : "";
    }
    return text;
  }

  std::string TakeTextKey(TextSpan* span) const {
    std::string text = key_.touch_point.text();
    if (key_.code != kTextKeyCode) return text;
    span->set_is_separator(true);
    span->set_not_decodable(true);
    if (params_.ltr_isolate_key()) {
      text.insert(0, kLeftToRightIsolate);
      text.append(kPopDirectionalIsolate);
    }
    return text;
  }

  const KeyPress& key_;
  const LanguageUtilsInterface& language_;
  const KeyboardRuntimeParams& params_;
  PelltraxLoggerInterface* const logger_;
  InputContext* const context_;
};

}  // namespace

void InsertKey(const KeyPress& key, const LanguageUtilsInterface& language,
               const KeyboardRuntimeParams& params, PelltraxLoggerInterface* pelltrax_logger,
               InputContext* context) {
  KeyInsertion(key, language, params, pelltrax_logger, context).Insert();
}

}  // namespace decoder
}  // namespace keyboard
