#ifndef I18N_UTF8_EMOJI_H_
#define I18N_UTF8_EMOJI_H_

#include <cstdint>
#include <string_view>

#include "absl/types/span.h"

bool IsEmojiCodepoint(int32_t codepoint);
// A presentation selector, an enclosing mark or a skin tone.
bool IsEmojiModifier(int32_t codepoint);
// An emoji of its own: neither a modifier nor half a flag.
bool IsStandaloneEmoji(int32_t codepoint);
// Takes a skin tone.
bool IsEmojiModifierBase(int32_t codepoint);
bool IsRegionalIndicator(int32_t codepoint);
bool IsZeroWidthJoiner(int32_t codepoint);
bool IsCombiningKeycap(int32_t codepoint);
bool IsEmojiVariationSelector(int32_t codepoint);
bool IsTagCharacter(int32_t codepoint);
bool IsKeycapBase(int32_t codepoint);
// Two regional indicators that make a flag.
bool IsValidFlagPair(int32_t first, int32_t second);
bool IsKeycapSequence(absl::Span<const int32_t> codepoints);

// The first or the second code point is an emoji.
bool TextStartsWithEmoji(std::string_view text);
// Whether the text holds an emoji or a part of one. Joiners do not count: many scripts use them in
// words.
bool ContainsEmojiPart(std::string_view text);
// Exactly one emoji: a single one, a flag, a keycap or a joined sequence.
bool TextIsSingleEmoji(std::string_view text);

#endif  // I18N_UTF8_EMOJI_H_
