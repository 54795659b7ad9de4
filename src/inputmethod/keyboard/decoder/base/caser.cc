/*
 * Changes the case of UTF-8 text by full mappings, in which a letter can become several or depend
 * on its neighbours. The public methods of BaseCaser give Map a callback; Map decodes the text and
 * calls it for each place in order, and the mapped letters are appended through virtual methods.
 * The casers for Lithuanian and for Turkish and Azeri override these for a few letters and leave
 * the rest to BaseCaser. MakeCaser picks the class by language code.
 */
#include "inputmethod/keyboard/decoder/base/caser.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <vector>

#include "absl/types/span.h"
#include "i18n/utf8/case_mapping.h"
#include "i18n/utf8/codepoint_table.h"
#include "i18n/utf8/unicode_property.h"
#include "util/utf8/unicodetext.h"

namespace keyboard {
namespace decoder {
namespace {

using Codepoints = absl::Span<const int32_t>;

// Each string is the complete replacement in UTF-8, since a letter found here no longer goes
// through the simple mappings. All three must be filled in even where nothing changes: ß has
// itself as `lower`, "Ss" as `title` and "SS" as `upper`. Rows must ascend by `codepoint` for the
// binary search in FindSpecialCasing.
struct SpecialCasing {
  int32_t codepoint;
  const char* lower;
  const char* title;
  const char* upper;
};

// The letters that change into several or differ from their simple mappings in every language,
// generated with ICU 72.
constexpr SpecialCasing kSpecialCasing[] = {
    {0xDF, "\u00DF", "Ss", "SS"},
    {0x130, "i\u0307", "\u0130", "\u0130"},
    {0x149, "\u0149", "\u02BCN", "\u02BCN"},
    {0x1F0, "\u01F0", "J\u030C", "J\u030C"},
    {0x390, "\u0390", "\u0399\u0308\u0301", "\u0399\u0308\u0301"},
    {0x3B0, "\u03B0", "\u03A5\u0308\u0301", "\u03A5\u0308\u0301"},
    {0x587, "\u0587", "\u0535\u0582", "\u0535\u0552"},
    {0x1E96, "\u1E96", "H\u0331", "H\u0331"},
    {0x1E97, "\u1E97", "T\u0308", "T\u0308"},
    {0x1E98, "\u1E98", "W\u030A", "W\u030A"},
    {0x1E99, "\u1E99", "Y\u030A", "Y\u030A"},
    {0x1E9A, "\u1E9A", "A\u02BE", "A\u02BE"},
    {0x1F50, "\u1F50", "\u03A5\u0313", "\u03A5\u0313"},
    {0x1F52, "\u1F52", "\u03A5\u0313\u0300", "\u03A5\u0313\u0300"},
    {0x1F54, "\u1F54", "\u03A5\u0313\u0301", "\u03A5\u0313\u0301"},
    {0x1F56, "\u1F56", "\u03A5\u0313\u0342", "\u03A5\u0313\u0342"},
    {0x1F80, "\u1F80", "\u1F88", "\u1F08\u0399"},
    {0x1F81, "\u1F81", "\u1F89", "\u1F09\u0399"},
    {0x1F82, "\u1F82", "\u1F8A", "\u1F0A\u0399"},
    {0x1F83, "\u1F83", "\u1F8B", "\u1F0B\u0399"},
    {0x1F84, "\u1F84", "\u1F8C", "\u1F0C\u0399"},
    {0x1F85, "\u1F85", "\u1F8D", "\u1F0D\u0399"},
    {0x1F86, "\u1F86", "\u1F8E", "\u1F0E\u0399"},
    {0x1F87, "\u1F87", "\u1F8F", "\u1F0F\u0399"},
    {0x1F88, "\u1F80", "\u1F88", "\u1F08\u0399"},
    {0x1F89, "\u1F81", "\u1F89", "\u1F09\u0399"},
    {0x1F8A, "\u1F82", "\u1F8A", "\u1F0A\u0399"},
    {0x1F8B, "\u1F83", "\u1F8B", "\u1F0B\u0399"},
    {0x1F8C, "\u1F84", "\u1F8C", "\u1F0C\u0399"},
    {0x1F8D, "\u1F85", "\u1F8D", "\u1F0D\u0399"},
    {0x1F8E, "\u1F86", "\u1F8E", "\u1F0E\u0399"},
    {0x1F8F, "\u1F87", "\u1F8F", "\u1F0F\u0399"},
    {0x1F90, "\u1F90", "\u1F98", "\u1F28\u0399"},
    {0x1F91, "\u1F91", "\u1F99", "\u1F29\u0399"},
    {0x1F92, "\u1F92", "\u1F9A", "\u1F2A\u0399"},
    {0x1F93, "\u1F93", "\u1F9B", "\u1F2B\u0399"},
    {0x1F94, "\u1F94", "\u1F9C", "\u1F2C\u0399"},
    {0x1F95, "\u1F95", "\u1F9D", "\u1F2D\u0399"},
    {0x1F96, "\u1F96", "\u1F9E", "\u1F2E\u0399"},
    {0x1F97, "\u1F97", "\u1F9F", "\u1F2F\u0399"},
    {0x1F98, "\u1F90", "\u1F98", "\u1F28\u0399"},
    {0x1F99, "\u1F91", "\u1F99", "\u1F29\u0399"},
    {0x1F9A, "\u1F92", "\u1F9A", "\u1F2A\u0399"},
    {0x1F9B, "\u1F93", "\u1F9B", "\u1F2B\u0399"},
    {0x1F9C, "\u1F94", "\u1F9C", "\u1F2C\u0399"},
    {0x1F9D, "\u1F95", "\u1F9D", "\u1F2D\u0399"},
    {0x1F9E, "\u1F96", "\u1F9E", "\u1F2E\u0399"},
    {0x1F9F, "\u1F97", "\u1F9F", "\u1F2F\u0399"},
    {0x1FA0, "\u1FA0", "\u1FA8", "\u1F68\u0399"},
    {0x1FA1, "\u1FA1", "\u1FA9", "\u1F69\u0399"},
    {0x1FA2, "\u1FA2", "\u1FAA", "\u1F6A\u0399"},
    {0x1FA3, "\u1FA3", "\u1FAB", "\u1F6B\u0399"},
    {0x1FA4, "\u1FA4", "\u1FAC", "\u1F6C\u0399"},
    {0x1FA5, "\u1FA5", "\u1FAD", "\u1F6D\u0399"},
    {0x1FA6, "\u1FA6", "\u1FAE", "\u1F6E\u0399"},
    {0x1FA7, "\u1FA7", "\u1FAF", "\u1F6F\u0399"},
    {0x1FA8, "\u1FA0", "\u1FA8", "\u1F68\u0399"},
    {0x1FA9, "\u1FA1", "\u1FA9", "\u1F69\u0399"},
    {0x1FAA, "\u1FA2", "\u1FAA", "\u1F6A\u0399"},
    {0x1FAB, "\u1FA3", "\u1FAB", "\u1F6B\u0399"},
    {0x1FAC, "\u1FA4", "\u1FAC", "\u1F6C\u0399"},
    {0x1FAD, "\u1FA5", "\u1FAD", "\u1F6D\u0399"},
    {0x1FAE, "\u1FA6", "\u1FAE", "\u1F6E\u0399"},
    {0x1FAF, "\u1FA7", "\u1FAF", "\u1F6F\u0399"},
    {0x1FB2, "\u1FB2", "\u1FBA\u0345", "\u1FBA\u0399"},
    {0x1FB3, "\u1FB3", "\u1FBC", "\u0391\u0399"},
    {0x1FB4, "\u1FB4", "\u0386\u0345", "\u0386\u0399"},
    {0x1FB6, "\u1FB6", "\u0391\u0342", "\u0391\u0342"},
    {0x1FB7, "\u1FB7", "\u0391\u0342\u0345", "\u0391\u0342\u0399"},
    {0x1FBC, "\u1FB3", "\u1FBC", "\u0391\u0399"},
    {0x1FC2, "\u1FC2", "\u1FCA\u0345", "\u1FCA\u0399"},
    {0x1FC3, "\u1FC3", "\u1FCC", "\u0397\u0399"},
    {0x1FC4, "\u1FC4", "\u0389\u0345", "\u0389\u0399"},
    {0x1FC6, "\u1FC6", "\u0397\u0342", "\u0397\u0342"},
    {0x1FC7, "\u1FC7", "\u0397\u0342\u0345", "\u0397\u0342\u0399"},
    {0x1FCC, "\u1FC3", "\u1FCC", "\u0397\u0399"},
    {0x1FD2, "\u1FD2", "\u0399\u0308\u0300", "\u0399\u0308\u0300"},
    {0x1FD3, "\u1FD3", "\u0399\u0308\u0301", "\u0399\u0308\u0301"},
    {0x1FD6, "\u1FD6", "\u0399\u0342", "\u0399\u0342"},
    {0x1FD7, "\u1FD7", "\u0399\u0308\u0342", "\u0399\u0308\u0342"},
    {0x1FE2, "\u1FE2", "\u03A5\u0308\u0300", "\u03A5\u0308\u0300"},
    {0x1FE3, "\u1FE3", "\u03A5\u0308\u0301", "\u03A5\u0308\u0301"},
    {0x1FE4, "\u1FE4", "\u03A1\u0313", "\u03A1\u0313"},
    {0x1FE6, "\u1FE6", "\u03A5\u0342", "\u03A5\u0342"},
    {0x1FE7, "\u1FE7", "\u03A5\u0308\u0342", "\u03A5\u0308\u0342"},
    {0x1FF2, "\u1FF2", "\u1FFA\u0345", "\u1FFA\u0399"},
    {0x1FF3, "\u1FF3", "\u1FFC", "\u03A9\u0399"},
    {0x1FF4, "\u1FF4", "\u038F\u0345", "\u038F\u0399"},
    {0x1FF6, "\u1FF6", "\u03A9\u0342", "\u03A9\u0342"},
    {0x1FF7, "\u1FF7", "\u03A9\u0342\u0345", "\u03A9\u0342\u0399"},
    {0x1FFC, "\u1FF3", "\u1FFC", "\u03A9\u0399"},
    {0xFB00, "\uFB00", "Ff", "FF"},
    {0xFB01, "\uFB01", "Fi", "FI"},
    {0xFB02, "\uFB02", "Fl", "FL"},
    {0xFB03, "\uFB03", "Ffi", "FFI"},
    {0xFB04, "\uFB04", "Ffl", "FFL"},
    {0xFB05, "\uFB05", "St", "ST"},
    {0xFB06, "\uFB06", "St", "ST"},
    {0xFB13, "\uFB13", "\u0544\u0576", "\u0544\u0546"},
    {0xFB14, "\uFB14", "\u0544\u0565", "\u0544\u0535"},
    {0xFB15, "\uFB15", "\u0544\u056B", "\u0544\u053B"},
    {0xFB16, "\uFB16", "\u054E\u0576", "\u054E\u0546"},
    {0xFB17, "\uFB17", "\u0544\u056D", "\u0544\u053D"}};

constexpr int32_t kDotAbove = 0x307;
constexpr int32_t kDottedCapitalI = 0x130;
constexpr int32_t kDotlessSmallI = 0x131;

const SpecialCasing* FindSpecialCasing(int32_t c) {
  const SpecialCasing* end = std::end(kSpecialCasing);
  const SpecialCasing* found =
      std::lower_bound(std::begin(kSpecialCasing), end, c,
                       [](const SpecialCasing& s, int32_t key) { return s.codepoint < key; });
  // lower_bound stops at the first row not below the letter, which may be another letter's row or
  // the end. 'a' (0x61) lands on the row of 0xDF and gives null; a letter above 0xFB17 lands on
  // the end, which must be ruled out before the row is read.
  return found != end && found->codepoint == c ? found : nullptr;
}

// Decides what counts as a letter for the start of a title and for the final sigma. Digits count
// as well: "1st" keeps its small s as a title, because the 1 is taken as the first letter, and a Σ
// after a digit at the end of a text becomes ς.
bool IsCasedForCasing(int32_t c) {
  constexpr CodepointRange kOthers[] = {{'0', '9'},       {0x2B0, 0x2B8},   {0x2C0, 0x2C1},
                                        {0x2E0, 0x2E4},   {0x345, 0x345},   {0x37A, 0x37A},
                                        {0x1D2C, 0x1D61}, {0x2160, 0x217F}, {0x24B6, 0x24E9}};
  return IsLowerCodepoint(c) || IsUpperCodepoint(c) || TitleProperty().Holds(c) ||
         FindCodepoint(kOthers, c) != nullptr;
}

constexpr int kClassAbove = 230;

// Marks that sit elsewhere than above, so that they don't part a letter from an accent.
bool IsTransparentMark(int32_t c) {
  const int combining_class = u_getCombiningClass(c);
  // Class 0, which letters have, ends a search as well. The dot below (U+0323) has class 220 and
  // is skipped.
  return combining_class != 0 && combining_class != kClassAbove;
}

// The next character after a place that is not transparent, or 0.
int32_t NextBase(Codepoints text, size_t place) {
  // In I, U+0323, U+0307 the search from place 0 skips the dot below and finds U+0307, so the
  // result can be a mark and not only a letter.
  const auto next = std::find_if_not(text.begin() + place + 1, text.end(), IsTransparentMark);
  // Zero is neither U+0307 nor a mark of class 230, so the callers take the end of the text as no
  // accent.
  return next == text.end() ? 0 : *next;
}

// Looks at the whole text, not just the word: a letter or digit must come before the place and
// none after it. In "ΟΔΟΣ ΤΟΥ Σ" the first Σ has letters after it and becomes σ, the last becomes
// ς. A lone Σ has nothing before it and becomes σ.
bool IsFinalSigmaPosition(Codepoints text, size_t place) {
  // `rend() - place` is the character just before the place, from where the search runs back to
  // the start; at place 0 the range is empty.
  return std::any_of(text.rend() - place, text.rend(), IsCasedForCasing) &&
         std::none_of(text.begin() + place + 1, text.end(), IsCasedForCasing);
}

bool IsBeforeDotAbove(Codepoints text, size_t place) { return NextBase(text, place) == kDotAbove; }

bool IsMoreAbove(Codepoints text, size_t place) {
  return u_getCombiningClass(NextBase(text, place)) == kClassAbove;
}

bool IsPrecededByCapitalI(Codepoints text, size_t place) {
  const auto before = std::find_if_not(text.rend() - place, text.rend(), IsTransparentMark);
  return before != text.rend() && *before == 'I';
}

// Full case mapping by the rules that hold in every language. The others change single characters.
class BaseCaser : public CaserInterface {
 public:
  std::string ToLower(std::string_view text) const override {
    // Passes the whole text and the place, because a small letter can depend on what surrounds it;
    // for capitals and titles the character alone is enough.
    return Map(text, [this](Codepoints codepoints, size_t place, std::string* out) {
      AppendLower(codepoints, place, out);
    });
  }

  std::string ToUpper(std::string_view text) const override {
    return Map(text, [this](Codepoints codepoints, size_t place, std::string* out) {
      AppendUpper(codepoints[place], out);
    });
  }

  // Maps the first character that IsCasedForCasing accepts and copies the others without lowering
  // them: "«hi»" gives "«Hi»", and "ΟΔΟΣ" stays as it is.
  std::string ToTitle(std::string_view text) const override {
    // Lives in this call rather than in the object, which keeps the caser stateless. It relies on
    // Map going through the text from start to end.
    bool done = false;
    return Map(text, [this, &done](Codepoints codepoints, size_t place, std::string* out) {
      const int32_t c = codepoints[place];
      if (done || !IsCasedForCasing(c)) {
        AppendUtf8(c, out);
      } else {
        AppendTitle(c, out);
        done = true;
      }
    });
  }

 protected:
  virtual void AppendLower(Codepoints text, size_t place, std::string* out) const {
    const int32_t c = text[place];
    // If Σ is not final, it has no row in the table and gets σ from SimpleLowerCase. A small σ in
    // the text is not turned into ς.
    if (c == 0x3A3 && IsFinalSigmaPosition(text, place)) {
      AppendUtf8(0x3C2, out);
    } else if (const SpecialCasing* special = FindSpecialCasing(c)) {
      out->append(special->lower);
    } else {
      AppendUtf8(SimpleLowerCase(c), out);
    }
  }

  virtual void AppendUpper(int32_t c, std::string* out) const {
    if (const SpecialCasing* special = FindSpecialCasing(c)) {
      out->append(special->upper);
    } else {
      AppendUtf8(SimpleUpperCase(c), out);
    }
  }

  // Differs from AppendUpper for letters that are pairs: ǆ gives ǅ rather than Ǆ, and U+FB01 gives
  // "Fi" rather than "FI".
  virtual void AppendTitle(int32_t c, std::string* out) const {
    if (const SpecialCasing* special = FindSpecialCasing(c)) {
      out->append(special->title);
    } else {
      AppendUtf8(SimpleTitleCase(c), out);
    }
  }

 private:
  template <typename Append>
  static std::string Map(std::string_view text, Append append) {
    const UnicodeText unicode = UTF8ToUnicodeText(text);
    const std::vector<int32_t> codepoints(unicode.begin(), unicode.end());
    std::string result;
    // A mapping can be longer than its letter. The 8 spare bytes only help to avoid a
    // reallocation; the string grows further if needed.
    result.reserve(text.size() + 8);
    for (size_t place = 0; place < codepoints.size(); ++place) append(codepoints, place, &result);
    return result;
  }
};

// Keeps the dot of an i when accents follow it.
class LithuanianCaser : public BaseCaser {
 protected:
  void AppendLower(Codepoints text, size_t place, std::string* out) const override {
    switch (text[place]) {
      // Ì, Í and Ĩ carry the accent within the letter, so they are taken apart to put the dot
      // between the i and the accent: Ì gives i, U+0307, U+0300.
      case 0xCC:
        out->append("i\u0307\u0300");
        return;
      case 0xCD:
        out->append("i\u0307\u0301");
        return;
      case 0x128:
        out->append("i\u0307\u0303");
        return;
      case 'I':
      case 'J':
      case 0x12E:
        BaseCaser::AppendLower(text, place, out);
        if (IsMoreAbove(text, place)) AppendUtf8(kDotAbove, out);
        return;
      default:
        BaseCaser::AppendLower(text, place, out);
    }
  }
};

// Has an i with a dot and one without, each with its own capital.
class TurkishAzeriCaser : public BaseCaser {
 protected:
  void AppendLower(Codepoints text, size_t place, std::string* out) const override {
    const int32_t c = text[place];
    // Must be caught before BaseCaser, whose table would give an i followed by U+0307.
    if (c == kDottedCapitalI) {
      out->push_back('i');
    } else if (c == kDotAbove && IsPrecededByCapitalI(text, place)) {
      return;
    } else if (c == 'I') {
      AppendUtf8(IsBeforeDotAbove(text, place) ? 'i' : kDotlessSmallI, out);
    } else {
      BaseCaser::AppendLower(text, place, out);
    }
  }

  // ı needs no case here, as BaseCaser already gives it the capital I.
  void AppendUpper(int32_t c, std::string* out) const override {
    c == 'i' ? AppendUtf8(kDottedCapitalI, out) : BaseCaser::AppendUpper(c, out);
  }

  void AppendTitle(int32_t c, std::string* out) const override {
    c == 'i' ? AppendUtf8(kDottedCapitalI, out) : BaseCaser::AppendTitle(c, out);
  }
};

}  // namespace

// Codes are compared as they stand, so "tr_TR", an unknown code and an empty one get BaseCaser.
// The result is never null.
std::unique_ptr<CaserInterface> MakeCaser(std::string_view language_code) {
  if (language_code == "tr" || language_code == "az") return std::make_unique<TurkishAzeriCaser>();
  if (language_code == "lt") return std::make_unique<LithuanianCaser>();
  return std::make_unique<BaseCaser>();
}

}  // namespace decoder
}  // namespace keyboard
