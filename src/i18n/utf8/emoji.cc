/*
 * Tells emoji from other text, for single code points and for whole strings. The code point tests
 * use fixed ranges and sorted tables; the sequence tests combine them for flags, keycaps, skin
 * tones and emoji held together by joiners. The string functions decode UTF-8 first and then work
 * on code points. TextIsSingleEmoji tries the special forms and then splits the rest at the
 * joiners, where IsJoinedElement judges the pieces.
 */
#include "i18n/utf8/emoji.h"

#include <algorithm>
#include <string>
#include <vector>

#include "i18n/utf8/codepoint_table.h"
#include "util/utf8/utf8.h"

namespace {

constexpr int32_t kTextSelector = 0xFE0E;
constexpr int32_t kEmojiSelector = 0xFE0F;
constexpr int32_t kKeycap = 0x20E3;
constexpr int32_t kFirstRegionalIndicator = 0x1F1E6;

// Emoji below U+1F000.
constexpr CodepointRange kEmoji[] = {
    {0x00A9, 0x00A9}, {0x00AE, 0x00AE}, {0x203C, 0x203C}, {0x2049, 0x2049}, {0x20E0, 0x20E0},
    {0x20E3, 0x20E3}, {0x2122, 0x2122}, {0x2139, 0x2139}, {0x2194, 0x2199}, {0x21A9, 0x21AA},
    {0x231A, 0x231B}, {0x2328, 0x2328}, {0x23CF, 0x23CF}, {0x23E9, 0x23F3}, {0x23F8, 0x23FA},
    {0x24C2, 0x24C2}, {0x25AA, 0x25AB}, {0x25B6, 0x25B6}, {0x25C0, 0x25C0}, {0x25FB, 0x25FE},
    {0x2600, 0x2604}, {0x260E, 0x260E}, {0x2611, 0x2611}, {0x2614, 0x2615}, {0x2618, 0x2618},
    {0x261D, 0x261D}, {0x2620, 0x2620}, {0x2622, 0x2623}, {0x2626, 0x2626}, {0x262A, 0x262A},
    {0x262E, 0x262F}, {0x2638, 0x263A}, {0x2648, 0x2653}, {0x2660, 0x2660}, {0x2663, 0x2663},
    {0x2665, 0x2666}, {0x2668, 0x2668}, {0x267B, 0x267B}, {0x267F, 0x267F}, {0x2692, 0x2694},
    {0x2696, 0x2697}, {0x2699, 0x2699}, {0x269B, 0x269C}, {0x26A0, 0x26A1}, {0x26AA, 0x26AB},
    {0x26B0, 0x26B1}, {0x26BD, 0x26BE}, {0x26C4, 0x26C5}, {0x26C8, 0x26C8}, {0x26CE, 0x26CF},
    {0x26D1, 0x26D1}, {0x26D3, 0x26D4}, {0x26E9, 0x26EA}, {0x26F0, 0x26F5}, {0x26F7, 0x26FA},
    {0x26FD, 0x26FD}, {0x2702, 0x2702}, {0x2705, 0x2705}, {0x2708, 0x270D}, {0x270F, 0x270F},
    {0x2712, 0x2712}, {0x2714, 0x2714}, {0x2716, 0x2716}, {0x271D, 0x271D}, {0x2721, 0x2721},
    {0x2728, 0x2728}, {0x2733, 0x2734}, {0x2744, 0x2744}, {0x2747, 0x2747}, {0x274C, 0x274C},
    {0x274E, 0x274E}, {0x2753, 0x2755}, {0x2757, 0x2757}, {0x2763, 0x2764}, {0x2795, 0x2797},
    {0x27A1, 0x27A1}, {0x27B0, 0x27B0}, {0x27BF, 0x27BF}, {0x2934, 0x2935}, {0x2B05, 0x2B07},
    {0x2B1B, 0x2B1C}, {0x2B50, 0x2B50}, {0x2B55, 0x2B55}, {0x3030, 0x3030}, {0x303D, 0x303D},
    {0x3297, 0x3297}, {0x3299, 0x3299}, {0xFE0F, 0xFE0F}};

// What a skin tone may follow. FindCodepoint searches by halves, so the rows must stay sorted and
// must not overlap.
constexpr CodepointRange kModifierBases[] = {
    {0x261D, 0x261D},   {0x26F9, 0x26F9},   {0x270A, 0x270D},   {0x1F385, 0x1F385},
    {0x1F3C3, 0x1F3C4}, {0x1F3CA, 0x1F3CB}, {0x1F442, 0x1F443}, {0x1F446, 0x1F450},
    {0x1F466, 0x1F469}, {0x1F46E, 0x1F46E}, {0x1F470, 0x1F478}, {0x1F47C, 0x1F47C},
    {0x1F481, 0x1F483}, {0x1F485, 0x1F487}, {0x1F4AA, 0x1F4AA}, {0x1F575, 0x1F575},
    {0x1F57A, 0x1F57A}, {0x1F590, 0x1F590}, {0x1F595, 0x1F596}, {0x1F645, 0x1F647},
    {0x1F64B, 0x1F64F}, {0x1F6A3, 0x1F6A3}, {0x1F6B4, 0x1F6B6}, {0x1F6C0, 0x1F6C0},
    {0x1F918, 0x1F91E}, {0x1F926, 0x1F926}, {0x1F930, 0x1F930}, {0x1F933, 0x1F939},
    {0x1F93C, 0x1F93E}};

// Flags are found here by a plain substring search. The spaces keep the end of one code and the
// start of the next from matching as a pair, so new codes need them too.
constexpr std::string_view kFlags =
    "AC AD AE AF AG AI AL AM AO AQ AR AS AT AU AW AX AZ BA BB BD BE BF BG BH BI BJ BL BM "
    "BN BO BQ BR BS BT BV BW BY BZ CA CC CD CF CG CH CI CK CL CM CN CO CP CR CU CV CW CX "
    "CY CZ DE DG DJ DK DM DO DZ EA EC EE EG EH ER ES ET EU FI FJ FK FM FO FR GA GB GD GE "
    "GF GG GH GI GL GM GN GP GQ GR GS GT GU GW GY HK HM HN HR HT HU IC ID IE IL IM IN IO "
    "IQ IR IS IT JE JM JO JP KE KG KH KI KM KN KP KR KW KY KZ LA LB LC LI LK LR LS LT LU "
    "LV LY MA MC MD ME MF MG MH MK ML MM MN MO MP MQ MR MS MT MU MV MW MX MY MZ NA NC NE "
    "NF NG NI NL NO NP NR NU NZ OM PA PE PF PG PH PK PL PM PN PR PS PT PW PY QA RE RO RS "
    "RU RW SA SB SC SD SE SG SH SI SJ SK SL SM SN SO SR SS ST SV SX SY SZ TA TC TD TF TG "
    "TH TJ TK TL TM TN TO TR TT TV TW TZ UA UG UM US UY UZ VA VC VE VG VI VN VU WF WS XK "
    "YE YT ZA ZM ZW";

bool IsSkinTone(int32_t c) { return c >= 0x1F3FB && c <= 0x1F3FF; }

bool StartsWithEmoji(absl::Span<const int32_t> c) {
  // The second code point counts because a keycap starts with a plain character: in '1', 0xFE0F,
  // 0x20E3 it is 0xFE0F that is in the table. A letter followed by an emoji passes as well.
  return (!c.empty() && IsEmojiCodepoint(c[0])) || (c.size() > 1 && IsEmojiCodepoint(c[1]));
}

// What may stand between two joiners.
bool IsJoinedElement(absl::Span<const int32_t> c) {
  switch (c.size()) {
    case 1:
      return IsStandaloneEmoji(c[0]);
    case 2:
      // The emoji selector may follow a standalone emoji, a skin tone just those in
      // kModifierBases.
      return (IsStandaloneEmoji(c[0]) && c[1] == kEmojiSelector) ||
             (IsEmojiModifierBase(c[0]) && IsSkinTone(c[1]));
    case 3:
      return IsEmojiModifierBase(c[0]) && c[1] == kEmojiSelector && IsSkinTone(c[2]);
    // This takes in the empty piece that a joiner at either end, or two in a row, leaves behind.
    default:
      return false;
  }
}

}  // namespace

bool IsEmojiCodepoint(int32_t c) {
  // The whole block from 0x1F000 to 0x1FFFF counts, assigned or not; below it the table decides.
  return (c >= 0x1F000 && c <= 0x1FFFF) || FindCodepoint(kEmoji, c) != nullptr;
}

bool IsEmojiModifier(int32_t c) {
  return c == kTextSelector || c == kEmojiSelector || c == 0x20E0 || c == kKeycap || IsSkinTone(c);
}

bool IsStandaloneEmoji(int32_t c) {
  // The table and the block also hold code points that do not stand alone, such as 0x20E3, 0xFE0F,
  // the skin tones and the regional indicators, so these are taken out again.
  return IsEmojiCodepoint(c) && !IsEmojiModifier(c) && !IsRegionalIndicator(c);
}

bool IsEmojiModifierBase(int32_t c) { return FindCodepoint(kModifierBases, c) != nullptr; }

bool IsRegionalIndicator(int32_t c) {
  // One for each letter from A to Z, which makes 0x1F1FF the last.
  return c >= kFirstRegionalIndicator && c < kFirstRegionalIndicator + 26;
}

bool IsZeroWidthJoiner(int32_t c) { return c == 0x200D; }
bool IsCombiningKeycap(int32_t c) { return c == kKeycap; }
bool IsEmojiVariationSelector(int32_t c) { return c == kEmojiSelector; }
bool IsTagCharacter(int32_t c) { return c >= 0xE0020 && c <= 0xE007F; }
bool IsKeycapBase(int32_t c) { return c == '*' || c == '#' || (c >= '0' && c <= '9'); }

bool IsValidFlagPair(int32_t first, int32_t second) {
  if (!IsRegionalIndicator(first) || !IsRegionalIndicator(second)) return false;
  // 0x1F1E9 and 0x1F1EA are 3 and 4 places after the first indicator and give "DE", which is in
  // the list. The check above keeps the sums between 'A' and 'Z'.
  const char letters[] = {static_cast<char>('A' + first - kFirstRegionalIndicator),
                          static_cast<char>('A' + second - kFirstRegionalIndicator)};
  // The length is given because letters has no terminator.
  return kFlags.find(std::string_view(letters, 2)) != std::string_view::npos;
}

bool IsKeycapSequence(absl::Span<const int32_t> c) {
  // The size is tested first, so c[0] and c.back() exist. With three code points the middle one
  // must be the emoji selector, as in '1', 0xFE0F, 0x20E3.
  if (c.size() < 2 || c.size() > 3 || !IsKeycapBase(c[0]) || c.back() != kKeycap) return false;
  return c.size() == 2 || c[1] == kEmojiSelector;
}

bool TextStartsWithEmoji(std::string_view text) {
  // Eight bytes hold two code points of up to four bytes, and StartsWithEmoji looks at no more
  // than two. A third one that is cut in half does no harm.
  return StartsWithEmoji(CodepointsFromUtf8(text.substr(0, 8)));
}

bool ContainsEmojiPart(std::string_view text) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  return std::any_of(codepoints.begin(), codepoints.end(),
                     [](int32_t c) { return IsEmojiCodepoint(c) || IsEmojiModifier(c); });
}

bool TextIsSingleEmoji(std::string_view text) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  // Also turns away the empty text, for which the span has no first element.
  if (!StartsWithEmoji(codepoints)) return false;
  if (IsKeycapSequence(codepoints)) return true;
  // These pairs have to be accepted here, as the loop below would refuse them: regional indicators
  // are not standalone emoji, and IsJoinedElement does not know the text selector.
  if (codepoints.size() == 2 &&
      (IsValidFlagPair(codepoints[0], codepoints[1]) ||
       (IsStandaloneEmoji(codepoints[0]) && codepoints[1] == kTextSelector))) {
    return true;
  }
  // For 0x1F468, 0x200D, 0x1F469 the first round finds length 1, accepts the piece and drops two
  // code points; the second finds length 1 again, which is the whole rest, and returns true.
  for (absl::Span<const int32_t> rest = codepoints;;) {
    const size_t length = std::find_if(rest.begin(), rest.end(), IsZeroWidthJoiner) - rest.begin();
    // Comes before the test for the end, so that the last piece is judged too. After a trailing
    // joiner that piece is empty and the text is refused.
    if (!IsJoinedElement(rest.first(length))) return false;
    if (length == rest.size()) return true;
    // Drops the joiner with the piece. There is one, since length is smaller than the size here.
    rest.remove_prefix(length + 1);
  }
}
