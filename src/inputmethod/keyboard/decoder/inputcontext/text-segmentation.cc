/*
 * Splits plain text into spans and appends them to a context. The text is decoded to code points,
 * and `Add` takes pieces off its front: separators, keycaps, flags and Chinese or Japanese letters
 * become spans at once, while words and other emoji gather in `group_` until something ends them.
 * Each path that writes a span first finishes the group under way, which keeps the spans in the
 * order of the text. A word at the start may continue the last span that the context already had.
 */
#include "inputmethod/keyboard/decoder/inputcontext/text-segmentation.h"

#include <cstdint>
#include <string>
#include <vector>

#include "absl/types/span.h"
#include "i18n/utf8/emoji.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using Codepoints = absl::Span<const int32_t>;

bool IsCjkLetter(int32_t codepoint) {
  return IsChineseLetter(codepoint) || JapaneseLetterProperty().Holds(codepoint);
}

// "1" with a box around it, with or without a presentation selector; 0 for no keycap.
size_t KeycapLength(Codepoints text) {
  // A bare "1" gives 0 here and is then treated like any other character.
  if (text.size() < 2 || !IsKeycapBase(text[0])) return 0;
  if (IsCombiningKeycap(text[1])) return 2;
  return text.size() >= 3 && IsEmojiVariationSelector(text[1]) && IsCombiningKeycap(text[2]) ? 3
                                                                                             : 0;
}

class Segmenter {
 public:
  Segmenter(const LanguageUtilsInterface& language_utils, InputContext* context)
      : language_utils_(language_utils), context_(context) {}

  // `AddNext` takes at least one code point each time, so the loop ends. The last word or emoji is
  // still in the group then and has to be written out.
  void Add(Codepoints text) {
    while (!text.empty()) text.remove_prefix(AddNext(text));
    FinishGroup();
  }

 private:
  // Takes in what belongs together at the start of the text and returns its length.
  size_t AddNext(Codepoints text) {
    const int32_t codepoint = text[0];
    // Has to come first, or the digit would join a word and lose its box.
    if (const size_t keycap = KeycapLength(text); keycap > 0) {
      return AddAlone(text.subspan(0, keycap), /*is_separator=*/true);
    }
    if (!IsEmojiCodepoint(codepoint)) {
      const bool is_separator = language_utils_.IsSeparator(codepoint);
      if (is_separator || IsCjkLetter(codepoint)) return AddAlone(text.subspan(0, 1), is_separator);
    }
    return ContinuesEmoji(codepoint) ? AddEmojiPart(text) : AddWordCharacter(codepoint);
  }

  // Scripts of India write joiners inside words, and some flags end in tags.
  bool ContinuesEmoji(int32_t codepoint) const {
    // A joiner after a letter stays in the word; at the start of a group or behind an emoji it
    // counts as part of an emoji.
    if (IsZeroWidthJoiner(codepoint)) return group_.empty() || group_is_emoji_;
    if (IsTagCharacter(codepoint)) return group_is_emoji_;
    return IsEmojiCodepoint(codepoint) || IsEmojiModifier(codepoint);
  }

  size_t AddEmojiPart(Codepoints text) {
    if (!group_is_emoji_) FinishGroup();
    const bool joiner = IsZeroWidthJoiner(text[0]);
    // Flags are pairs, so four regional indicators in a row give two spans.
    if (text.size() >= 2 && IsRegionalIndicator(text[0]) && IsRegionalIndicator(text[1])) {
      return AddAlone(text.subspan(0, 2), /*is_separator=*/true);
    }
    // Two emoji in a row thus become two spans, while a skin tone modifier stays with the emoji
    // before it.
    if (IsStandaloneEmoji(text[0])) FinishGroup();
    group_is_emoji_ = true;
    group_.push_back(text[0]);
    // The joiner takes the next emoji along in one step; on its own turn, that emoji would start a
    // new span. Person, joiner and laptop so end up as one span of three code points.
    if (joiner && text.size() >= 2) {
      if (IsStandaloneEmoji(text[1])) {
        group_.push_back(text[1]);
        return 2;
      }
      // A joiner with no emoji to join ends the group, so what follows starts afresh.
      FinishGroup();
    }
    return 1;
  }

  size_t AddWordCharacter(int32_t codepoint) {
    if (group_is_emoji_) FinishGroup();
    group_.push_back(codepoint);
    return 1;
  }

  size_t AddAlone(Codepoints text, bool is_separator) {
    FinishGroup();
    AppendSpan(text, is_separator);
    return text.size();
  }

  void FinishGroup() {
    if (!group_.empty()) AppendSpan(group_, group_is_emoji_);
    group_.clear();
    group_is_emoji_ = false;
  }

  void AppendSpan(Codepoints codepoints, bool is_separator) {
    const std::string text = CodepointsToUtf8(codepoints);
    const bool is_letter_alone = IsCjkLetter(codepoints[0]);
    // Within one call, words are always parted by separator spans, so this applies only to a span
    // that was there before: "hel" in the context and "lo" as the text give "hello".
    if (!is_separator && !is_letter_alone && LastSpanTakesLetters()) {
      TextSpan* last = context_->mutable_spans(context_->spans_size() - 1);
      last->mutable_text()->append(text);
      last->set_segment_id(-1);
      return;
    }
    TextSpan* span = context_->add_spans();
    TextSpanSetText(span, text, /*strip_zero_width_spaces=*/false);
    // A Chinese or Japanese letter is marked as a separator so that no later letters are added to
    // it, but unlike real separators it gets segment id -1.
    span->set_is_separator(is_separator || is_letter_alone);
    if (!is_separator) span->set_segment_id(-1);
  }

  bool LastSpanTakesLetters() const {
    if (context_->spans().empty()) return false;
    const TextSpan& last = context_->spans(context_->spans_size() - 1);
    // A word in Latin letters after a Chinese or Japanese span starts a new span, even if that one
    // is no separator.
    return !last.is_separator() && !ContainsChineseOrJapanese(last.text());
  }

  const LanguageUtilsInterface& language_utils_;
  InputContext* const context_;
  std::vector<int32_t> group_;  // the word or emoji under way
  bool group_is_emoji_ = false;
};

}  // namespace

void SegmentTextIntoSpans(std::string_view text, const LanguageUtilsInterface& language_utils,
                          InputContext* context) {
  // Both temporaries live until the end of this statement, so the view of the code points stays
  // valid throughout. An empty text adds nothing.
  Segmenter(language_utils, context).Add(CodepointsFromUtf8(text));
}

}  // namespace decoder
}  // namespace keyboard
