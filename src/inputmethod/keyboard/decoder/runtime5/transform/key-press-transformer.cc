#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"

#include <re2/re2.h>

#include <algorithm>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/morse-code.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/syllable-mode-usage.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/vietnamese-vni-transform.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int32_t kTextKeyCode = -10027;  // enters a text that is no word
constexpr std::string_view kLeftToRightIsolate = "\u2066";
constexpr std::string_view kPopDirectionalIsolate = "\u2069";
constexpr int64_t kDoubleSpaceMilliseconds = 1000;

bool IsDoubleQuote(int32_t c) { return c == '"' || c == 0xFF02; }

std::string TextBefore(std::string_view text, int character) {
  std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  codepoints.resize(std::min<size_t>(character, codepoints.size()));
  return CodepointsToUtf8(codepoints);
}

void SetCursor(int character, InputContext* context) {
  context->set_start_of_selection_character_index(character);
  context->set_end_of_selection_character_index(character);
}

// A rule has changed the text of the span without adding a touch.
void SetRewrittenText(std::string_view text, TextSpan* span) {
  TextSpanSetText(span, text, /*strip_zero_width_spaces=*/false);
  DropStrayTouches(span);
  DropAutocorrections(span);
}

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

}  // namespace

struct KeyPressTransformer::Layout {
  struct Rule {
    std::shared_ptr<const RE2> pattern;
    std::string text;
  };

  absl::flat_hash_set<int32_t> codes;
  std::vector<Rule> rules;
};

// One key press on its way into the text.
class KeyPressTransformer::KeyPress {
 public:
  KeyPress(const KeyPressTransformer& transformer, const Layout* layout,
           const TouchPoint& touch_point, InputContext* context)
      : language_(*transformer.language_utils_),
        params_(transformer.decoding_context_->params()),
        logger_(transformer.pelltrax_logger_),
        layout_(*layout),
        context_(context) {
    SetTouchPoint(touch_point);
  }

  void Enter() {
    if (HasSelection(*context_)) {
      FitSelectionToSpans(context_);
      DeleteSelectedText(/*keep_deleted=*/true, context_);
      deleted_selection_ = true;
    }
    if (!EnterMorse() && !EndSentenceAtDoubleSpace() && !ApplyVni() && !ApplyLayoutRules() &&
        !ApplyCombinationRules()) {
      Insert();
    }
  }

 private:
  void SetTouchPoint(const TouchPoint& touch_point) {
    touch_point_ = touch_point;
    code_ = touch_point.has_tapped_code() ? touch_point.tapped_code() : 0;
    is_separator_ = language_.IsSeparator(code_);
    // A touch beside the layout's keys counts by its code alone.
    int32_t lower;
    std::string character;
    AppendUtf8(code_, &character);
    DecodeUtf8Checked(language_.ToLowerCase(character), &lower);
    if (!layout_.codes.contains(lower)) {
      touch_point_.set_x(-std::numeric_limits<float>::infinity());
      touch_point_.set_y(-std::numeric_limits<float>::infinity());
    }
  }

  int cursor_span() const { return context_->end_of_selection_span_index(); }
  int cursor_character() const { return context_->end_of_selection_character_index(); }
  // The key enters a text instead of its code.
  bool has_text() const { return !touch_point_.text().empty(); }
  bool is_mode(KeyboardRuntimeParams::KeyboardMode mode) const {
    return params_->keyboard_mode() == mode;
  }
  // Letters are keys first; a decode turns them into text.
  bool IsTransliterated() const {
    return is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_3) && !is_separator_;
  }

  // Rules: each returns whether the key press is done with.

  bool EnterMorse() {
    if (!is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_MORSE)) return false;
    context_->set_morse_action(MORSE_ACTION_NONE);
    const int32_t pattern = std::max(context_->morse_code(), kEmptyMorsePattern);
    context_->set_morse_code(pattern);
    if (code_ == '.' || code_ == '-') {
      context_->set_morse_code(AddMorseSign(pattern, code_ == '-'));
      return true;
    }
    if (code_ != ' ') return false;
    if (const int32_t character = MorseCharacter(pattern)) {
      TouchPoint touch_point = touch_point_;
      touch_point.set_tapped_code(character);
      SetTouchPoint(touch_point);
      Insert();
    } else {
      context_->set_morse_action(MorseActionOf(pattern));
    }
    context_->set_morse_code(kEmptyMorsePattern);
    return true;
  }

  bool EndSentenceAtDoubleSpace() {
    if (!params_->double_space_period() || code_ != ' ' ||
        !language_.IsDoubleSpacePeriodEnabled()) {
      return false;
    }
    const int cursor = cursor_span();
    const int space_index = context_->spans(cursor).text().empty() ? cursor - 1 : cursor;
    if (space_index < 1) return false;
    TextSpan* space = context_->mutable_spans(space_index);
    if (!TextSpanIsSingleSpaceKey(*space)) return false;
    const TouchPoint& first_tap = space->touch_data().touch_points(0);
    if (int64_t{touch_point_.time()} - first_tap.time() > kDoubleSpaceMilliseconds) return false;
    const TextSpan& word = context_->spans(space_index - 1);
    const std::string period = language_.GetDoubleSpacePeriodText();
    if (period.empty() || word.text() == period || TextSpanIsAllWhitespace(word) ||
        language_.EndsSentence(word)) {
      return false;
    }

    TextSpan original;
    original.set_source(TextSpan::TAP);
    original.set_text(" ");
    original.set_is_separator(true);
    original.mutable_touch_data()->set_is_gesture(false);
    *original.mutable_touch_data()->add_touch_points() = first_tap;
    *space->mutable_original_span() = std::move(original);
    space->set_source(TextSpan::DOUBLE_SPACE_TO_PERIOD);
    space->set_text(period);
    space->set_is_separator(true);
    space->clear_touch_data();
    space->clear_candidates();
    space->set_segment_id(NextSavedSpanId(context_));
    context_->set_revertible_span_index(-1);
    context_->mutable_spans(cursor)->set_starts_sentence(true);
    return true;
  }

  bool ApplyVni() {
    if (!is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_6) || has_text() || code_ < '0' ||
        code_ > '9' || cursor_character() == 0) {
      return false;
    }
    TextSpan* span = context_->mutable_spans(cursor_span());
    std::vector<int32_t> codepoints = TextSpanCodepoints(*span);
    if (cursor_character() > static_cast<int>(codepoints.size())) return false;
    int32_t& letter = codepoints[cursor_character() - 1];
    const int32_t changed = VietnameseVniTransform(letter, static_cast<char>(code_));
    if (changed == letter) return false;
    letter = changed;
    SetRewrittenText(CodepointsToUtf8(codepoints), span);
    span->set_source(TextSpan::KEY_TRANSFORM);
    return true;
  }

  // The text that the key types; empty, with an error in the log, for none.
  std::string TappedText() const {
    if (has_text()) return touch_point_.text();
    std::string text;
    if (code_ >= 1) {
      AppendUtf8(code_, &text);
    } else {
      LOG(ERROR) << "Invalid tapped_code";
    }
    return text;
  }

  bool ApplyLayoutRules() {
    const auto& mappings = context_->dynamic_key_mappings();
    const bool has_dynamic_keys =
        std::any_of(mappings.begin(), mappings.end(), [](const DynamicKeyMapping& mapping) {
          const auto& texts = mapping.texts();
          return std::any_of(texts.begin(), texts.end(),
                             [](const std::string& text) { return !text.empty(); });
        });
    if (!has_dynamic_keys || layout_.rules.empty()) return false;
    const int index = cursor_span();
    const int length = TextSpanCharLength(context_->spans(index));
    if (cursor_character() > length) {
      LOG(ERROR) << "Invalid codepoint index";
      return false;
    }
    const std::string& old_text = context_->spans(index).text();
    std::string text = TextBefore(old_text, cursor_character());
    const std::string suffix = old_text.substr(text.size());
    text += TappedText();
    const bool matches =
        std::any_of(layout_.rules.begin(), layout_.rules.end(), [&text](const Layout::Rule& rule) {
          return RE2::Replace(&text, *rule.pattern, rule.text);
        });
    if (!matches) return false;

    if (!suffix.empty()) {
      TextSpan* rest = InsertEmptySpan(index + 1, context_);
      rest->set_source(context_->spans(index).source());
      TextSpanSetText(rest, suffix, /*strip_zero_width_spaces=*/false);
    }
    TextSpan* span = context_->mutable_spans(index);
    SetRewrittenText(text, span);
    if (span->source() != TextSpan::USER_EDIT) span->set_source(TextSpan::TAP);
    SetCursor(TextSpanCharLength(*span), context_);
    return true;
  }

  bool ApplyCombinationRules() {
    const int index = cursor_span();
    if (!language_.HasCombinationRules() || !IsCursorAtEndOfSpan(*context_, index)) return false;
    const std::string tapped = TappedText();
    if (tapped.empty()) return false;
    TextSpan* span = context_->mutable_spans(index);
    const std::string combined = span->text() + tapped;
    std::string rewritten = combined;
    if (!language_.ApplyCombinationRules(&rewritten)) return false;
    span->mutable_original_span()->set_source(TextSpan::TAP);
    span->mutable_original_span()->set_text(combined);
    SetRewrittenText(rewritten, span);
    span->set_source(TextSpan::COMBINATION_RULE);
    span->clear_candidates();
    SetCursor(TextSpanCharLength(*span), context_);
    context_->set_revertible_span_index(-1);
    return true;
  }

  // Insertion

  void Insert() {
    if (IsEditInsideWord()) {
      InsertIntoCursorSpan();
      language_.UpdateSentenceStarts(context_, cursor_span());
      context_->set_composing_hidden(true);
      return;
    }
    context_->set_composing_hidden(params_->hide_composing());
    if (IsCursorAtStartOfNonEmptySpan(*context_, cursor_span())) {
      InsertCursorSpan(cursor_span(), context_);
    } else if (!IsCursorAtEndOfSpan(*context_, cursor_span())) {
      const int index = cursor_span();
      SplitTextSpan(index, cursor_character(), context_);
      context_->set_end_of_composing_span_index(index + 1);
    }
    ReplaceAutomaticSpace();
    PrepareCursorSpan();
    InsertIntoCursorSpan();
    language_.UpdateSentenceStarts(context_, cursor_span());
  }

  // The user corrects a word; typing at the end of one that is still being typed is something else.
  bool IsEditInsideWord() const {
    const int index = cursor_span();
    const bool inside_word = cursor_character() != 0 && (!IsCursorAtEndOfSpan(*context_, index) ||
                                                         IsNextToNonSeparator(*context_, index));
    if (!inside_word || is_separator_ || is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_3)) {
      return false;
    }
    const TextSpan& span = context_->spans(index);
    return span.segment_id() != 0 || span.source() == TextSpan::USER_EDIT || deleted_selection_;
  }

  // Punctuation takes the place of a space that came by itself, where the language wants none
  // before it.
  void ReplaceAutomaticSpace() {
    const int index = cursor_span();
    if (has_text() || !is_separator_ || index == 0 || !TextSpanIsEmpty(context_->spans(index)) ||
        language_.IsWordCharacter(code_, FindRecentSpanLanguage(*context_, index))) {
      return;
    }
    const TextSpan& space = context_->spans(index - 1);
    if (space.text() != " " || (space.source() != TextSpan::AUTOSPACE_AFTER_PUNCTUATION &&
                                space.source() != TextSpan::AUTO_GENERATED)) {
      return;
    }
    if (params_->quotation_mark_spacing() && IsDoubleQuote(code_) &&
        HasEvenNumberOfQuotations(*context_, code_)) {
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
          language_.IsLetterOfLanguage(code_, FindRecentSpanLanguage(*context_, index));
      const bool has_keys = !span->transliteration().empty();
      if (is_letter ? !has_keys && !span->text().empty() : has_keys) {
        KeepTypedKeys(span);
        span->clear_transliteration();
        StartSpan(index + 1);
        context_->set_start_of_composing_span_index(index + 1);
        return;
      }
    }
    const bool follows_separator =
        span->is_separator() || language_.IsSeparator(NthCodepointFromEnd(span->text(), 0));
    const bool is_text_key =
        has_text() && (!touch_point_.has_tapped_code() || code_ == kTextKeyCode);
    if (!follows_separator && !is_text_key && !is_separator_ &&
        (span->segment_id() != 0 || IsTypedSource(span->source()))) {
      return;
    }
    StartSpan(index + 1);
    if (is_separator_) context_->mutable_spans(index + 1)->set_is_separator(true);
  }

  void StartSpan(int index) {
    InsertEmptySpan(index, context_)->set_source(TextSpan::TAP);
    if (language_.IsStartOfSentence(*context_, index)) {
      context_->mutable_spans(index)->set_starts_sentence(true);
    }
    context_->set_end_of_composing_span_index(index + 1);
    context_->set_start_of_selection_span_index(index);
    context_->set_end_of_selection_span_index(index);
    SetCursor(0, context_);
  }

  void InsertIntoCursorSpan() {
    TextSpan* span = context_->mutable_spans(cursor_span());
    KeepCommittedWord(span);
    std::vector<int32_t> codepoints = TextSpanCodepoints(*span);
    const int length = static_cast<int>(codepoints.size());
    const int character = std::min(cursor_character(), length);
    const std::vector<int32_t> inserted = CodepointsFromUtf8(TakeKey(character, length, span));
    codepoints.insert(codepoints.begin() + character, inserted.begin(), inserted.end());

    if (length == 0 && is_separator_) span->set_is_separator(true);
    if (span->source() != TextSpan::USER_EDIT) span->set_source(TextSpan::TAP);
    TextSpanSetText(span, CodepointsToUtf8(codepoints), /*strip_zero_width_spaces=*/false);
    DropAutocorrections(span);
    if (touch_point_.key_corrected()) {
      span->set_key_corrected_count(span->key_corrected_count() + 1);
    }
    SetCursor(character + static_cast<int>(inserted.size()), context_);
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
    if (has_text()) {
      // No touch stands for these characters, so the word is decoded from its letters.
      span->clear_touch_data();
      span->clear_transliteration();
      return TakeTextKey(span);
    }
    if (code_ < 1) {
      LOG(ERROR) << "Invalid tapped_code: "
                 << (touch_point_.has_tapped_code() ? touch_point_.tapped_code() : -1);
      return "";
    }
    if (character != length || (length > 0 && span->touch_data().touch_points().empty())) {
      span->clear_touch_data();
      span->clear_transliteration();
    } else {
      *span->mutable_touch_data()->add_touch_points() = touch_point_;
    }
    std::string text;
    AppendUtf8(code_, &text);
    if (IsTransliterated() &&
        language_.IsLetterOfLanguage(code_, FindRecentSpanLanguage(*context_, cursor_span()))) {
      span->mutable_transliteration()->append(text);
      return "";
    }
    return text;
  }

  std::string TakeTextKey(TextSpan* span) const {
    std::string text = touch_point_.text();
    if (code_ != kTextKeyCode) return text;
    span->set_is_separator(true);
    span->set_not_decodable(true);
    if (params_->ltr_isolate_key()) {
      text.insert(0, kLeftToRightIsolate);
      text.append(kPopDirectionalIsolate);
    }
    return text;
  }

  const LanguageUtilsInterface& language_;
  const std::shared_ptr<const KeyboardRuntimeParams> params_;
  PelltraxLoggerInterface* const logger_;
  const Layout& layout_;
  InputContext* const context_;
  TouchPoint touch_point_;
  int32_t code_ = 0;  // 0 for a key without one
  bool is_separator_ = false;
  bool deleted_selection_ = false;
};

KeyPressTransformer::KeyPressTransformer(const LanguageUtilsInterface* language_utils,
                                         const DecodingContext* decoding_context,
                                         PelltraxLoggerInterface* pelltrax_logger)
    : language_utils_(CHECK_NOTNULL(language_utils)),
      decoding_context_(CHECK_NOTNULL(decoding_context)),
      pelltrax_logger_(pelltrax_logger) {}

KeyPressTransformer::~KeyPressTransformer() = default;

void KeyPressTransformer::Transform(const TouchData& touch_data, InputContext* context) const {
  if (touch_data.touch_points_size() != 1 || !IsValidFor(*context)) return;
  const std::shared_ptr<const Layout> layout = layout_.Get();
  KeyPress(*this, layout.get(), touch_data.touch_points(0), context).Enter();
}

void KeyPressTransformer::SetKeyboardLayout(const KeyboardLayout& keyboard_layout) {
  Layout layout;
  for (const Key& key : keyboard_layout.keys()) layout.codes.insert(key.code());
  for (const DynamicRule& rule : keyboard_layout.dynamic_rules()) {
    layout.rules.push_back(
        {std::make_shared<RE2>(ReplaceBackslashPlaceholder(rule.pattern()) + "$"),
         ReplaceBackslashPlaceholder(rule.text())});
  }
  layout_.Set(std::move(layout));
}

}  // namespace decoder
}  // namespace keyboard
