/*
 * Turns one touch point into one edit of the input context. Transform builds a short-lived Rules
 * object for the press, which removes a selection and then tries the Morse, double space, VNI,
 * layout and language rules in that order. The first rule that is done with the key ends the
 * press; if none is, the key goes to InsertKey. The rules share the key and the context, and a
 * rule that says no must leave the text as it was for the next one. Layouts are replaced as a
 * whole, so a press ends with the one it began with.
 */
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
#include "i18n/utf8/emoji.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-insertion.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/morse-code.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/vietnamese-vni-transform.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// A gap of exactly this length still counts as quick: 1000 passes, 1001 does not.
constexpr int64_t kDoubleSpaceMilliseconds = 1000;
constexpr int32_t kApostrophe = 0x2019;  // the printed one

// A rule has changed the text of the span without adding a touch.
void SetRewrittenText(std::string_view text, TextSpan* span) {
  TextSpanSetText(span, text, /*strip_zero_width_spaces=*/false);
  DropStrayTouches(span);
  // The corrections were offered for the text before the rewrite and must not replace the new one.
  DropAutocorrections(span);
}

}  // namespace

// Filled once by SetKeyboardLayout and only read after that, so a press can hold it while a newer
// one is set.
struct KeyPressTransformer::Layout {
  struct Rule {
    // An RE2 can be neither copied nor moved; behind a pointer the rule can still live in a
    // vector.
    std::shared_ptr<const RE2> pattern;
    std::string text;
  };

  // Looked up with the lower case form of a key, see IsOnLayout.
  absl::flat_hash_set<int32_t> codes;
  std::vector<Rule> rules;
};

// One key press on its way into the text.
class KeyPressTransformer::Rules {
 public:
  // Takes the parameters once, so that one press sees one set of them even if the host sets others
  // meanwhile. The layout is held by reference alone: the caller has to keep it until Enter
  // returns.
  Rules(const KeyPressTransformer& transformer, const Layout* layout, const TouchPoint& touch_point,
        InputContext* context)
      : language_(*transformer.language_utils_),
        params_(transformer.decoding_context_->params()),
        logger_(transformer.pelltrax_logger_),
        layout_(*layout),
        context_(context) {
    SetTouchPoint(touch_point);
  }

  // Morse comes first because a blank ends a sign there, and must not be taken for the second of
  // two blanks. The selection goes before all of them, since the rules look only at the end of it.
  void Enter() {
    if (HasSelection(*context_)) {
      FitSelectionToSpans(context_);
      DeleteSelectedText(/*keep_deleted=*/true, context_);
      key_.replaces_selection = true;
    }
    if (!EnterMorse() && !EndSentenceAtDoubleSpace() && !ApplyVni() && !ApplyLayoutRules() &&
        !ApplyCombinationRules()) {
      Insert();
    }
  }

 private:
  // Derives what InsertKey has to know from the touch point. It leaves replaces_selection alone,
  // so that EnterMorse can come here again with the decoded character and not lose what Enter has
  // noted.
  void SetTouchPoint(const TouchPoint& touch_point) {
    key_.touch_point = touch_point;
    // A key with a text alone gets 0, which IsOnLayout refuses, and so it has no place.
    key_.code = touch_point.has_tapped_code() ? touch_point.tapped_code() : 0;
    // Emoji come as texts, too, and never become part of a word.
    key_.is_separator = language_.IsSeparator(key_.code) || key_.code == kTextKeyCode ||
                        TextStartsWithEmoji(key_.touch_point.text());
    // Asks for a text first, as HasOnlyLetters holds for an empty one, too.
    key_.has_letters_as_text =
        key_.has_text() && !touch_point.has_tapped_code() && HasOnlyLetters(touch_point.text());
    // The decoder reads how the first finger comes down. Each key press is such a tap, whichever
    // finger it was, and also where it comes when that is lifted. A finger that has moved on the
    // key chose something else: its place tells nothing.
    if (touch_point.pointer_id() != 0) key_.touch_point.clear_pointer_id();
    if (touch_point.action() != ACTION_DOWN) key_.touch_point.set_action(ACTION_DOWN);
    // Looks at the action of the argument, because the copy in key_ has just been set to
    // ACTION_DOWN.
    if (touch_point.action() == ACTION_MOVE || !IsOnLayout(key_.code)) {
      ForgetPlace(&key_.touch_point);
    }
  }

  // Letters, and the marks within words.
  bool HasOnlyLetters(std::string_view text) const {
    // The separator test overrules the others: where the language separates words at the printed
    // apostrophe, a text with it does not belong to the word.
    const std::vector<int32_t> codes = CodepointsFromUtf8(text);
    return std::all_of(codes.begin(), codes.end(), [this](int32_t c) {
      return !language_.IsSeparator(c) && (language_.IsLetterOrDigit(c) || c == kApostrophe ||
                                           language_.IsWordInternalCharacter(c));
    });
  }

  // The touch counts by its code alone.
  static void ForgetPlace(TouchPoint* touch_point) {
    // Zero would not do, as it is what an unset coordinate reads as and could be a real place.
    touch_point->set_x(-std::numeric_limits<float>::infinity());
    touch_point->set_y(-std::numeric_limits<float>::infinity());
  }

  // Capitals count as the key of their small letter: with 97 for "a" on the layout, 65 for "A" is
  // found as well. Codes below 1, like kTextKeyCode, have no character to look up.
  bool IsOnLayout(int32_t code) const {
    if (code < 1) return false;
    std::string character;
    AppendUtf8(code, &character);
    int32_t lower;
    DecodeUtf8Checked(language_.ToLowerCase(character), &lower);
    return layout_.codes.contains(lower);
  }

  // Enter has removed any selection before a rule asks, so its end is the cursor.
  int cursor_span() const { return context_->end_of_selection_span_index(); }
  int cursor_character() const { return context_->end_of_selection_character_index(); }
  bool is_mode(KeyboardRuntimeParams::KeyboardMode mode) const {
    return params_->keyboard_mode() == mode;
  }

  // Only here does a popup letter become a plain key. The rules before have seen it as a text with
  // the code 0.
  void Insert() {
    TakeLetterFromPopup();
    InsertKey(key_, language_, *params_, logger_, context_);
  }

  // As a key that has no place it keeps the touches of its word, which can be corrected with them.
  void TakeLetterFromPopup() {
    // Counts code points: a single U+00E9 becomes the key 233, while "e" with a combining accent
    // has two and stays a text.
    const std::vector<int32_t> text = CodepointsFromUtf8(key_.touch_point.text());
    if (!key_.has_letters_as_text || text.size() != 1 ||
        is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION)) {
      return;
    }
    key_.code = text[0];
    key_.touch_point.set_tapped_code(text[0]);
    key_.touch_point.clear_text();
    ForgetPlace(&key_.touch_point);
  }

  // Rules: each returns whether the key press is done with.

  bool EnterMorse() {
    // Signs gather in the context from press to press and put nothing into the text until a blank
    // ends them: ".-" and a blank give "a". Any other key is left to the next rules, and the
    // pattern stays.
    if (!is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_MORSE)) return false;
    // An action holds for one press; left standing, it would be reported again with the next sign.
    context_->set_morse_action(MORSE_ACTION_NONE);
    // Lifts a smaller value, such as that of a context without a pattern yet, to the empty
    // pattern.
    const int32_t pattern = std::max(context_->morse_code(), kEmptyMorsePattern);
    context_->set_morse_code(pattern);
    if (key_.code == '.' || key_.code == '-') {
      context_->set_morse_code(AddMorseSign(pattern, key_.code == '-'));
      return true;
    }
    if (key_.code != ' ') return false;
    if (const int32_t character = MorseCharacter(pattern)) {
      TouchPoint touch_point = key_.touch_point;
      touch_point.set_tapped_code(character);
      if (character != ' ') ForgetPlace(&touch_point);  // the touch was on the space bar
      // Sets the derived fields anew, since a character such as "!" may be a separator.
      SetTouchPoint(touch_point);
      Insert();
    } else {
      // The pattern may stand for an action instead. It is only noted in the context; the text
      // stays as it is.
      context_->set_morse_action(MorseActionOf(pattern));
    }
    context_->set_morse_code(kEmptyMorsePattern);
    return true;
  }

  // Rewrites the first blank into the full stop instead of adding the second one, so the number of
  // spans stays the same.
  bool EndSentenceAtDoubleSpace() {
    if (!params_->double_space_period() || key_.code != ' ' ||
        !language_.IsDoubleSpacePeriodEnabled()) {
      return false;
    }
    const int cursor = cursor_span();
    // Behind a finished blank the cursor stands in an empty span, and the blank is the span before
    // it.
    const int space_index = context_->spans(cursor).text().empty() ? cursor - 1 : cursor;
    // Index 0 is refused as well, because a word has to come before the blank.
    if (space_index < 1) return false;
    TextSpan* space = context_->mutable_spans(space_index);
    if (!TextSpanIsSingleSpaceKey(*space)) return false;
    const TouchPoint& first_tap = space->touch_data().touch_points(0);
    if (int64_t{key_.touch_point.time()} - first_tap.time() > kDoubleSpaceMilliseconds)
      return false;
    const TextSpan& word = context_->spans(space_index - 1);
    const std::string period = language_.GetDoubleSpacePeriodText();
    // The comparison with the period keeps further blanks from setting one full stop behind
    // another.
    if (period.empty() || word.text() == period || TextSpanIsAllWhitespace(word) ||
        language_.EndsSentence(word)) {
      return false;
    }

    // Has to be complete before the touch data is cleared below, as first_tap refers into it.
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

  // Works on the one character before the cursor: "a" and 1 become "á". A digit that changes
  // nothing returns false and is typed, so "a11" gives "á1".
  bool ApplyVni() {
    if (!is_mode(KeyboardRuntimeParams::KEYBOARD_MODE_VNI) || key_.has_text() || key_.code < '0' ||
        key_.code > '9' || cursor_character() == 0) {
      return false;
    }
    TextSpan* span = context_->mutable_spans(cursor_span());
    std::vector<int32_t> codepoints = TextSpanCodepoints(*span);
    if (cursor_character() > static_cast<int>(codepoints.size())) return false;
    // A reference into the vector: the assignment below changes the text. One code point replaces
    // one, so the cursor can stay.
    int32_t& letter = codepoints[cursor_character() - 1];
    const int32_t changed = VietnameseVniTransform(letter, static_cast<char>(key_.code));
    if (changed == letter) return false;
    letter = changed;
    SetRewrittenText(CodepointsToUtf8(codepoints), span);
    span->set_source(TextSpan::KEY_TRANSFORM);
    return true;
  }

  // The text that the key types; empty, with an error in the log, for none.
  std::string TappedText() const {
    // The text wins over the code: a key with both types its text.
    if (key_.has_text()) return key_.touch_point.text();
    std::string text;
    if (key_.code >= 1) {
      AppendUtf8(key_.code, &text);
    } else {
      LOG(ERROR) << "Invalid tapped_code";
    }
    return text;
  }

  bool ApplyLayoutRules() {
    const auto& mappings = context_->dynamic_key_mappings();
    // Mappings whose texts are all empty do not count.
    const bool has_dynamic_keys =
        std::any_of(mappings.begin(), mappings.end(), [](const DynamicKeyMapping& mapping) {
          const auto& texts = mapping.texts();
          return std::any_of(texts.begin(), texts.end(),
                             [](const std::string& text) { return !text.empty(); });
        });
    if (!has_dynamic_keys || layout_.rules.empty()) return false;
    const int index = cursor_span();
    const std::string& old_text = context_->spans(index).text();
    // Both parts are copies, because old_text refers into the context that changes below.
    const std::string suffix(TextFromCharacter(old_text, cursor_character()));
    std::string text(FirstCharacters(old_text, cursor_character()));
    text += TappedText();
    // Replace alters the text only on a match, so each rule starts from the same text and the
    // first match wins. With "(a)b" to "\1c", "xa" and the key "b" become "xac".
    const bool matches =
        std::any_of(layout_.rules.begin(), layout_.rules.end(), [&text](const Layout::Rule& rule) {
          return RE2::Replace(&text, *rule.pattern, rule.text);
        });
    if (!matches) return false;

    // The patterns end at the cursor, so what stood behind it is no part of the match and moves
    // into a span of its own.
    if (!suffix.empty()) {
      TextSpan* rest = InsertEmptySpan(index + 1, context_);
      rest->set_source(context_->spans(index).source());
      TextSpanSetText(rest, suffix, /*strip_zero_width_spaces=*/false);
    }
    TextSpan* span = context_->mutable_spans(index);
    SetRewrittenText(text, span);
    if (span->source() != TextSpan::USER_EDIT) span->set_source(TextSpan::TAP);
    SetCursor(index, TextSpanCharLength(*span), context_);
    return true;
  }

  // With a rule from "aa" to "â", the second "a" makes "aa", which is kept as the original text,
  // and the span shows "â".
  bool ApplyCombinationRules() {
    const int index = cursor_span();
    if (!language_.HasCombinationRules() || !IsCursorAtEndOfSpan(*context_, index)) return false;
    const std::string tapped = TappedText();
    if (tapped.empty()) return false;
    TextSpan* span = context_->mutable_spans(index);
    const std::string combined = span->text() + tapped;
    // The rules work in place, and the text before them is still needed.
    std::string rewritten = combined;
    if (!language_.ApplyCombinationRules(&rewritten)) return false;
    span->mutable_original_span()->set_source(TextSpan::TAP);
    span->mutable_original_span()->set_text(combined);
    SetRewrittenText(rewritten, span);
    span->set_source(TextSpan::COMBINATION_RULE);
    span->clear_candidates();
    SetCursor(index, TextSpanCharLength(*span), context_);
    context_->set_revertible_span_index(-1);
    return true;
  }

  const LanguageUtilsInterface& language_;
  const std::shared_ptr<const KeyboardRuntimeParams> params_;
  PelltraxLoggerInterface* const logger_;
  const Layout& layout_;
  InputContext* const context_;
  KeyPress key_;
};

KeyPressTransformer::KeyPressTransformer(const LanguageUtilsInterface* language_utils,
                                         const DecodingContext* decoding_context,
                                         PelltraxLoggerInterface* pelltrax_logger)
    : language_utils_(CHECK_NOTNULL(language_utils)),
      decoding_context_(CHECK_NOTNULL(decoding_context)),
      pelltrax_logger_(pelltrax_logger) {}

// Stands here because Layout is incomplete in the header.
KeyPressTransformer::~KeyPressTransformer() = default;

void KeyPressTransformer::Transform(const TouchData& touch_data, InputContext* context) const {
  if (touch_data.touch_points_size() != 1 || !IsValidFor(*context)) return;
  // Holding the pointer keeps this layout alive if another is set during the press.
  const std::shared_ptr<const Layout> layout = layout_.Get();
  Rules(*this, layout.get(), touch_data.touch_points(0), context).Enter();
}

// Builds the whole layout before it is set, so that no press sees half of one.
void KeyPressTransformer::SetKeyboardLayout(const KeyboardLayout& keyboard_layout) {
  Layout layout;
  for (const Key& key : keyboard_layout.keys()) layout.codes.insert(key.code());
  for (const DynamicRule& rule : keyboard_layout.dynamic_rules()) {
    // Compiled once here, not at each press. The "$" ties a match to the cursor, and the order
    // stays because the first match wins. A pattern that does not compile remains in the list and
    // simply matches nothing.
    layout.rules.push_back(
        {std::make_shared<RE2>(ReplaceBackslashPlaceholder(rule.pattern()) + "$"),
         ReplaceBackslashPlaceholder(rule.text())});
  }
  layout_.Set(std::move(layout));
}

}  // namespace decoder
}  // namespace keyboard
