/*
 * Changes the case of UTF-8 texts and of single code points. The text functions hand MapText a
 * function that maps and appends one code point; MapText repairs the text, decodes it and collects
 * the result. ASCII is mapped by arithmetic, the rest by searching sorted tables.
 */
#include "i18n/utf8/case_mapping.h"

#include <algorithm>
#include <iterator>

#include "base/logging.h"
#include "i18n/utf8/case_mapping_data.h"
#include "util/utf8/utf8.h"

namespace {

int32_t LowerAscii(int32_t c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
int32_t UpperAscii(int32_t c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }

// Appends map(c, &result) for every code point of the text, once that is well-formed.
template <typename Append>
std::string MapText(std::string_view text, Append append) {
  // Declared out here because text may point into it until the loop ends.
  std::string repaired;
  if (!IsStructurallyValidUtf8(text)) {
    // Logs the size alone, so that the user's text stays out of the log.
    LOG(ERROR) << "Invalid UTF-8: " << text.size();
    repaired = ReplaceInvalidUtf8Copy(text, ' ');
    text = repaired;
  }
  std::string result;
  result.reserve(text.size() + 8);
  while (!text.empty()) {
    int32_t c;
    text.remove_prefix(DecodeUtf8Checked(text, &c));
    append(c, &result);
  }
  return result;
}

void AppendFolded(int32_t c, std::string* out) {
  const FullFolding* end = std::end(kFullFold);
  // Needs kFullFold sorted by code point. The search gives the first row not below c, which may be
  // a later one, hence the comparison that follows; a code point without a row there gets its
  // one-to-one folding.
  const FullFolding* full =
      std::lower_bound(std::begin(kFullFold), end, c,
                       [](const FullFolding& f, int32_t key) { return f.codepoint < key; });
  if (full != end && full->codepoint == c) {
    out->append(full->folded);
  } else {
    AppendUtf8(MapCodepoint(kFold, c), out);
  }
}

}  // namespace

std::string Utf8ToLowerText(std::string_view text) {
  return MapText(text, [](int32_t c, std::string* out) { AppendUtf8(SimpleLowerCase(c), out); });
}

std::string Utf8ToUpperText(std::string_view text) {
  return MapText(text, [](int32_t c, std::string* out) { AppendUtf8(SimpleUpperCase(c), out); });
}

std::string Utf8ToTitleText(std::string_view text) {
  return MapText(text, [](int32_t c, std::string* out) { AppendUtf8(SimpleTitleCase(c), out); });
}

std::string Utf8FoldCase(std::string_view text) {
  return MapText(text, [](int32_t c, std::string* out) {
    if (c < 0x80) {
      out->push_back(static_cast<char>(LowerAscii(c)));
    } else {
      AppendFolded(c, out);
    }
  });
}

int32_t SimpleLowerCase(int32_t c) { return c < 0x80 ? LowerAscii(c) : MapCodepoint(kToLower, c); }
int32_t SimpleUpperCase(int32_t c) { return c < 0x80 ? UpperAscii(c) : MapCodepoint(kToUpper, c); }
int32_t SimpleTitleCase(int32_t c) { return c < 0x80 ? UpperAscii(c) : MapCodepoint(kToTitle, c); }
int32_t ToLowerCodepoint(int32_t c) {
  // Code points in kLowerSince63 stay as they are, though SimpleLowerCase may change them.
  return FindCodepoint(kLowerSince63, c) == nullptr ? SimpleLowerCase(c) : c;
}
