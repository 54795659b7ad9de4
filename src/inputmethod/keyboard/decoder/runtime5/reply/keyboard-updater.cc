/*
 * Derives from the text around the cursor what the keyboard should show: the shift state, and the
 * labels of keys that depend on what was typed before them. The rules for the labels are compiled
 * once per layout into two tables, one by the last two characters of the pattern and one by the
 * text of the key. `MaybeUpdateKeyboardDynamicKeys` then asks them for each key text. It needs
 * rules built from the same layout, since the second table knows only the key texts of that
 * layout.
 */
#include "inputmethod/keyboard/decoder/runtime5/reply/keyboard-updater.h"

#include <algorithm>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "re2/re2.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

ShiftMode Shifted(bool shifted) { return shifted ? SHIFT_MODE_NEXT : SHIFT_MODE_OFF; }

// Reads the span at the start of the selection without a check, so the caller must have made sure
// that it exists.
ShiftMode ComputeShiftMode(const LanguageUtilsInterface& language_utils,
                           const KeyboardRuntimeParams& params, const InputContext& context) {
  using Params = KeyboardRuntimeParams;
  const int index = context.start_of_selection_span_index();
  const TextSpan& span = context.spans(index);
  VLOG(2) << "span text: ~" << span.text() << "~; start of sentence? " << span.starts_sentence();
  if (!params.auto_capitalization()) VLOG(2) << "autocapitalization disabled";
  const Params::CapsMode caps_mode =
      params.auto_capitalization() ? params.caps_mode() : Params::CAPS_MODE_OFF;

  // A gesture begins with the capital, and its word comes later: do not take the capital away.
  if (span.source() == TextSpan::GESTURE && span.text().empty()) {
    // The first span has nothing before it and so keeps the current mode. In the mode for words, a
    // typed "Hi" before the empty gesture asks for a capital, while a gesture before it leaves the
    // mode alone.
    const TextSpan* const previous = index > 0 ? &context.spans(index - 1) : nullptr;
    const bool after_word =
        previous != nullptr && !previous->is_separator() && previous->source() != TextSpan::GESTURE;
    const bool after_sentence = previous != nullptr && language_utils.EndsSentence(*previous) &&
                                language_utils.EndsWithWordConnector(previous->text());
    const bool needs_capital = (caps_mode == Params::CAPS_MODE_WORDS && after_word) ||
                               (caps_mode == Params::CAPS_MODE_SENTENCES && after_sentence);
    return needs_capital ? SHIFT_MODE_NEXT : context.shift_mode();
  }

  const bool transliterated = params.keyboard_mode() == Params::KEYBOARD_MODE_TRANSLITERATION &&
                              !span.transliteration().empty();
  // A span with a transliteration does not count as a start, even with the cursor at index 0.
  const bool at_start = context.start_of_selection_character_index() == 0 && !transliterated;
  switch (caps_mode) {
    case Params::CAPS_MODE_CHARACTERS:
      return SHIFT_MODE_NEXT;
    case Params::CAPS_MODE_WORDS:
      // A finished gesture is a whole word, so the next letter begins another one. With the cursor
      // after a gestured "hello" shift is on, after a typed "hello" it is off.
      return Shifted(at_start ||
                     (span.source() == TextSpan::GESTURE && IsCursorAtEndOfSpan(context, index)));
    case Params::CAPS_MODE_SENTENCES:
      return Shifted(at_start && span.starts_sentence());
    default:
      return SHIFT_MODE_OFF;
  }
}

// ASCII letters and digits, and all beyond ASCII: what stands for itself in a pattern.
bool IsPlain(int32_t codepoint) {
  return codepoint > 127 || (codepoint >= '0' && codepoint <= '9') ||
         (codepoint >= 'A' && codepoint <= 'Z') || (codepoint >= 'a' && codepoint <= 'z');
}

// Such a pattern can be looked up by its ending. The character before the two matters: in `\db`
// the d belongs to a class of digits and does not stand for itself, so the answer is no, while
// `adb` gives yes.
bool EndsInTwoPlainCharacters(absl::Span<const int32_t> pattern) {
  const size_t size = pattern.size();
  return size >= 2 && IsPlain(pattern[size - 1]) && IsPlain(pattern[size - 2]) &&
         !(size > 2 && pattern[size - 3] == '\\');
}

// The pattern may match a text that ends in this character.
bool MayEndIn(absl::Span<const int32_t> pattern, int32_t last) {
  if (pattern.empty()) return false;
  if (pattern.back() == last) return true;
  if (pattern.back() != ')' || pattern.size() < 2) return false;
  const int32_t inner = pattern[pattern.size() - 2];
  return inner == last || inner == ']';
}

// Needs at least two codepoints, as the subtraction would wrap around below that. Both callers
// check the size first.
std::string LastTwoCharacters(absl::Span<const int32_t> codepoints) {
  return CodepointsToUtf8(codepoints.subspan(codepoints.size() - 2));
}

}  // namespace

void UpdateShiftState(const LanguageUtilsInterface& language_utils,
                      const DecodingContext& decoding_context, InputContext* context) {
  // `SHIFT_MODE_ALL` holds until something else ends it. A context that is not valid keeps its
  // mode, and this check is also what lets `ComputeShiftMode` index the spans.
  if (context->shift_mode() == SHIFT_MODE_ALL || !IsValidFor(*context)) return;
  const auto params = decoding_context.params();
  VLOG(2) << "caps mode: " << params->caps_mode();
  context->set_shift_mode(ComputeShiftMode(language_utils, *params, *context));
}

DynamicKeyRules::DynamicKeyRules(const KeyboardLayout& layout) {
  struct OtherRule {
    std::vector<int32_t> pattern;
    Rule rule;
  };
  std::vector<OtherRule> others;
  for (const DynamicRule& dynamic_rule : layout.dynamic_rules()) {
    const std::string text = ReplaceBackslashPlaceholder(dynamic_rule.pattern());
    const std::vector<int32_t> pattern = CodepointsFromUtf8(text);
    // The `$` ties the match to the end, where the new key's text stands; the start stays open.
    // The expression is shared because an `RE2` cannot be copied and one rule may go into the
    // lists of several key texts.
    Rule rule = {std::make_shared<const RE2>(text + "$"),
                 ReplaceBackslashPlaceholder(dynamic_rule.value())};
    if (!rule.expression->ok()) continue;  // RE2 has logged it
    if (EndsInTwoPlainCharacters(pattern)) {
      by_ending_[LastTwoCharacters(pattern)].push_back(std::move(rule));
    } else {
      others.push_back({pattern, std::move(rule)});
    }
  }
  const auto add_key_text = [&](const std::string& text) {
    const int32_t last = NthCodepointFromEnd(text, 0);
    Rules& rules = by_key_text_[text];
    // The same text may occur on several keys or among the alternates. Starting afresh keeps its
    // rules from being listed twice.
    rules.clear();
    for (const OtherRule& other : others) {
      if (MayEndIn(other.pattern, last)) rules.push_back(other.rule);
    }
  };
  for (const DynamicKey& key : layout.dynamic_keys()) {
    for (const std::string& text : key.texts()) add_key_text(text);
    for (const std::string& text : key.alternate_texts()) add_key_text(text);
  }
}

// Joins the text before the cursor and the key's text and returns the label of the first rule that
// matches, or an empty string. Rules found by their ending go first, whatever their place in the
// layout; within a list the layout's order counts. `Extract` writes only the label with its groups
// filled in, not the text around the match. With prefix "ka" and key "b", the first lookup is for
// "ab" and the second for "b".
std::string DynamicKeyRules::Apply(std::string_view text, std::string_view prefix) const {
  const std::string typed = std::string(prefix).append(text);
  std::string label;
  const auto apply = [&](const RuleMap& map, std::string_view key) {
    const auto rules = map.find(key);
    return rules != map.end() &&
           std::any_of(rules->second.begin(), rules->second.end(), [&](const Rule& rule) {
             return RE2::Extract(typed, *rule.expression, rule.label, &label);
           });
  };
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(typed);
  if (codepoints.size() >= 2 && apply(by_ending_, LastTwoCharacters(codepoints))) return label;
  if (apply(by_key_text_, text)) return label;
  return "";
}

void MaybeUpdateKeyboardDynamicKeys(const KeyboardLayout& layout, const DynamicKeyRules& rules,
                                    InputContext* context) {
  // Comes before the checks, so that after an early return no labels of an older text remain.
  context->clear_dynamic_key_mappings();
  const int index = context->start_of_selection_span_index();
  if (index < 0 || index >= context->spans_size()) return;
  const int character = context->start_of_selection_character_index();
  const int length = TextSpanCharLength(context->spans(index));
  if (character < 0 || character > length) {
    LOG(ERROR) << "MaybeUpdateKeyboardDynamicKeys: invalid codepoint_index=" << character
               << " length=" << length;
    return;
  }
  const std::string& text = context->spans(index).text();
  // The cursor counts characters but the string counts bytes: in "né" a cursor at 2 gives a prefix
  // of three bytes.
  std::string prefix(text, 0, Utf8SkipChars(text.c_str(), character) - text.c_str());
  // This call may change the context, so the prefix is copied out before it and `text` is not read
  // after it. When it returns true, the rules see the key's text alone.
  if (RemoveZwnjTriplesBeforeCursor(context)) prefix.clear();

  for (const DynamicKey& key : layout.dynamic_keys()) {
    // Two mappings for each key, first the normal texts, then the alternates. A text without a
    // matching rule adds an empty string, so the positions stay in step with those of the key.
    for (const bool second_variant : {false, true}) {
      DynamicKeyMapping* mapping = context->add_dynamic_key_mappings();
      mapping->set_key_id(key.code());
      mapping->set_second_variant(second_variant);
      for (const std::string& key_text : second_variant ? key.alternate_texts() : key.texts()) {
        mapping->add_texts(rules.Apply(key_text, prefix));
      }
    }
  }
}

// Empties the strings but keeps the mappings and their number of texts, unlike the clearing in
// `MaybeUpdateKeyboardDynamicKeys`.
void ClearDynamicKeyMappingTexts(InputContext* context) {
  for (DynamicKeyMapping& mapping : *context->mutable_dynamic_key_mappings()) {
    for (std::string& text : *mapping.mutable_texts()) text.clear();
  }
}

}  // namespace decoder
}  // namespace keyboard
