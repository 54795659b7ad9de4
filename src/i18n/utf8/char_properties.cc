/*
 * Defines named sets of code points and builds them on demand. Static CharPropertyRegisterer
 * objects put definitions, which are plain tables and names of other properties, into one
 * registry. The first Lookup of a name turns its definition into a CharProperty, looking up the
 * properties it names in the same way, and keeps the result for later calls. Registration has to
 * be over before threads look names up, since the registry has no lock; building is guarded for
 * each entry by its once flag.
 */
#include "i18n/utf8/char_properties.h"

#include <functional>
#include <map>
#include <mutex>

#include "absl/strings/str_format.h"
#include "base/logging.h"
#include "util/utf8/utf8.h"

namespace {

// One entry of the registry: the definition, the file it came from, to tell name conflicts, and
// the property, which stays null until the first Lookup.
struct Registration {
  std::string filename;
  CharPropertyDefinition definition;
  std::once_flag once;
  const CharProperty* property = nullptr;
};

// Filled by static initialisers, so nobody writes once there are threads.
std::map<std::string, Registration, std::less<>>& Registrations() {
  // Made on first use, because a registerer in another file may run before the static objects of
  // this one.
  static auto& registrations = *new std::map<std::string, Registration, std::less<>>;
  return registrations;
}

// Text for failure messages: -1 gives "-1", 0x40 gives "'@'", 0xD800 gives "0xD800" and 0x1F600
// gives "0x1F600".
std::string CodepointText(int32_t c) {
  if (c < 0) return absl::StrFormat("%d", c);
  if (c < 128) return absl::StrFormat("'%c'", c);
  return absl::StrFormat(c < 0x10000 ? "0x%04X" : "0x%X", c);
}

// The tables need no order, as the set sorts them, and a code point may occur in several lists.
// Names in the last braces are resolved at the first Lookup, not here, so a definition may name
// one that comes later, but definitions must not name each other in a circle.
const CharPropertyRegisterer registerer(
    __FILE__,
    {{"start_sentence_punc", {0xA1, 0xBF}},
     {"end_sentence_punc",
      {0x2E,   0x21,   0x3F,   0x55C,  0x55E,  0x589,  0x61F,  0x6D4,  0x700,  0x701,  0x702,
       -1,     0x964,  0x965,  -2,     0x1362, 0x1367, 0x1368, 0x104A, 0x104B, 0x166E, 0x17D4,
       0x1803, 0x1809, 0x1944, 0x1945, 0x203C, 0x203D, 0x2047, 0x2048, 0x2049, 0x3002, 0x37E,
       0xFE52, 0xFE56, 0xFE57, 0xFF01, 0xFF0E, 0xFF1F, 0xFF61, 0x2026}},
     {"open_expr_punc", {0x28,   0x5B,   0x3C,   0x7B,   0x207D, 0x208D, 0x27E6, 0x27E8, 0x27EA,
                         0x2983, 0x2985, 0x2987, 0x2989, 0x298B, 0x298D, 0x298F, 0x2991, 0x2993,
                         0x2995, 0x2997, 0x29D8, 0x29DA, 0x29FC, 0x3008, 0x300A, 0x3010, 0x3014,
                         0x3016, 0x3018, 0x301A, 0xFD3E, 0xFE59, 0xFE5B, 0xFF08, 0xFF3B, 0xFF5B}},
     {"close_expr_punc", {0x29,   0x5D,   0x3E,   0x7D,   0x207E, 0x208E, 0x27E7, 0x27E9, 0x27EB,
                          0x2984, 0x2986, 0x2988, 0x298A, 0x298C, 0x298E, 0x2990, 0x2992, 0x2994,
                          0x2996, 0x2998, 0x29D9, 0x29DB, 0x29FD, 0x3009, 0x300B, 0x3011, 0x3015,
                          0x3017, 0x3019, 0x301B, 0xFD3F, 0xFE5A, 0xFE5C, 0xFF09, 0xFF3D, 0xFF5D}},
     {"open_quote",
      {0x22,   0x27,   0x60, 0xFF07, 0xFF02, 0x2018, 0x201C, 0x201B, 0x201A, 0x201E, 0x201F, 0x2019,
       0x201D, 0x2039, 0xAB, 0x203A, 0xBB,   0x300C, 0xFE41, 0xFF62, 0x300E, 0xFE43, 0x301D}},
     {"close_quote", {0x27, 0x22,   0x60, 0xFF07, 0xFF02, 0x2019, 0x201D, 0x2018, 0x201C, 0x203A,
                      0xBB, 0x2039, 0xAB, 0x300D, 0xFE42, 0xFF63, 0x300F, 0xFE44, 0x301F, 0x301E}},
     {"open_punc", {}, {"open_expr_punc", "open_quote"}},
     {"close_punc", {}, {"close_expr_punc", "close_quote"}},
     {"leading_sentence_punc", {}, {"open_punc", "start_sentence_punc"}},
     {"trailing_sentence_punc", {}, {"close_punc", "end_sentence_punc"}},
     {"currency_symbol",
      {0x24, 0xA3,   0xA4,   0xA5, 0x192,  0x9F2,  0x9F3,  0xAF1,  0xBF9,  0xE3F, 0x17DB,
       -1,   0x20A0, 0x20B1, -2,   0x2133, 0xFDFC, 0xFFE0, 0xFFE1, 0xFFE5, 0xFFE6}},
     {"open_bookquote", {0x300A}},
     {"close_bookquote", {0x300B}},
     {"noncurrency_token_prefix_symbol", {0x23, 0x2116}},
     {"token_prefix_symbol", {}, {"currency_symbol", "noncurrency_token_prefix_symbol"}},
     {"token_suffix_symbol",
      {0x25,   0x66A,  0x2030, 0x2031, 0xA2,   0x2125, 0xAA, 0xBA,   0xB0,   0x2109, 0x2103,
       0x2126, 0x212A, 0x212B, 0xA9,   0x2117, 0x2122, 0xAE, 0x2120, 0x2106, 0x2020, 0x2021}},
     {"subscript_symbol", {-1, 0x2080, 0x208E, -2}},
     {"superscript_symbol",
      {0x2070, 0xB9, 0xB2, 0xB3, -1, 0x2074, 0x2079, -2, 0x2071, -1, 0x207A, 0x207F, -2}},
     {"connector_punc", {0x30FB, 0xFF65, 0x2040}},
     {"dash_punc",
      {0x2D,   0x7E,   0x58A,  0x5BE,  0x1806, -1,     0x2010, 0x2015, -2,     0x2053, 0x207B,
       0x208B, 0x2212, 0x301C, 0x3030, -1,     0xFE31, 0xFE32, -2,     0xFE58, 0xFE63, 0xFF0D}},
     {"other_punc",
      {0x2C,   0x3A,   0x3B,   0xB7,   0x387,  0x5C3,  0x60C,  0x61B,  0x66B,  0x66C,
       -1,     0x703,  0x70A,  -2,     0x70C,  0xE5A,  0xE5B,  0xF08,  -1,     0xF0D,
       0xF12,  -2,     0x1361, -1,     0x1363, 0x1366, -2,     0x166D, -1,     0x16EB,
       0x16ED, -2,     -1,     0x17D5, 0x17D6, -2,     0x17DA, 0x1802, -1,     0x1804,
       0x1805, -2,     0x1808, 0x3001, -1,     0xFE50, 0xFE51, -2,     -1,     0xFE54,
       0xFE55, -2,     0xFF0C, -1,     0xFF0E, 0xFF0F, -2,     -1,     0xFF1A, 0xFF1B,
       -2,     0xFF64, 0x2016, -1,     0x2032, 0x2034, -2,     0xFE61, 0xFE68, 0xFF3C}},
     {"punctuation",
      {-1, 0x21, 0x2F, -2, -1, 0x3A, 0x40, -2, -1, 0x5B, 0x60, -2, -1, 0x7B, 0x7E, -2},
      {"open_punc", "close_punc", "leading_sentence_punc", "trailing_sentence_punc",
       "connector_punc", "dash_punc", "other_punc"}},
     {"line_separator", {0x2028}},
     {"paragraph_separator", {0x2029}},
     {"space_separator",
      {0x20, 0xA0, 0x1680, 0x180E, -1, 0x2000, 0x200A, -2, 0x202F, 0x205F, 0x3000, 0xE5E5}},
     {"separator",
      {-1, 0x09, 0x0D, -2, 0x20},
      {"line_separator", "paragraph_separator", "space_separator"}},
     {"digit", {-1, 0x30, 0x39, -2, -1, 0x660, 0x669, -2, -1, 0x6F0, 0x6F9, -2}},
     {"katakana", {-1, 0x3099, 0x309C, -2, -1, 0x30A0, 0x30FF, -2, -1, 0xFF65, 0xFF9F, -2}},
     {"directional_formatting_code", {0x200E, 0x200F, -1, 0x202A, 0x202E, -2}},
     {"punctuation_or_symbol",
      {},
      {"punctuation", "subscript_symbol", "superscript_symbol", "token_prefix_symbol",
       "token_suffix_symbol"}}});

}  // namespace

CharProperty::CharProperty(std::string_view name, absl::Span<const int32_t> table) : name_(name) {
  for (size_t i = 0; i < table.size(); ++i) {
    // The size test keeps the look at i + 3 inside the table. A -1 without its -2 three places on
    // is taken for a code point and goes to AddChar.
    if (table[i] == -1 && table.size() - i > 3 && table[i + 3] == -2) {
      const int32_t lower = table[i + 1];
      const int32_t upper = table[i + 2];
      // AddRange would silently add nothing for a reversed range.
      CHECK(lower <= upper) << ": invalid char range in " << name_ << ": [" << CodepointText(lower)
                            << ", " << CodepointText(upper) << "]";
      AddRange(lower, upper);
      // Together with the loop's own step this passes the four entries of a range: {-1, 0x30,
      // 0x39, -2} adds the ten digits and moves i from 0 to 4.
      i += 3;
    } else {
      AddChar(table[i]);
    }
  }
}

void CharProperty::AddChar(int32_t c) {
  // Surrogates are refused as well, so a range that touches 0xD800 ends the process.
  CHECK(UniLib::IsValidCodepoint(c))
      << "Unicode in " << name_ << " out of range: " << CodepointText(c);
  members_.insert(c);
}

void CharProperty::AddRange(int32_t lower, int32_t upper) {
  for (int32_t c = lower; c <= upper; ++c) AddChar(c);
}

void CharProperty::AddCharProperty(std::string_view name) {
  // May build the other property first. That is a nested call_once on another entry's flag; a
  // circle would come back to a flag that is still in use.
  const CharProperty* prop = Lookup(name);
  CHECK(prop != NULL) << ": unknown char property \"" << name << "\" in " << name_;
  // Copies the members, so what is added to the other property later does not show up here.
  // Members held already are no problem for a set.
  members_.insert(prop->members_.begin(), prop->members_.end());
}

// With the members a, e, i, o and u, a negative value gives 'a', 'a' gives 'e', and 'u' gives -1.
// For 'b' the find ends at end(), which gives -1 too.
int32_t CharProperty::NextElementAfter(int32_t c) const {
  auto next = members_.begin();
  if (c >= 0) {
    next = members_.find(c);
    if (next != members_.end()) ++next;
  }
  return next == members_.end() ? -1 : *next;
}

const CharProperty* CharProperty::Lookup(std::string_view name) {
  // std::less<> lets the map compare a string_view with its keys without making a string.
  const auto found = Registrations().find(name);
  if (found == Registrations().end()) {
    LOG(ERROR) << "Unknown CharProperty name: \"" << name << "\"";
    return nullptr;
  }
  Registration& registration = found->second;
  // Threads that ask for the same name at once wait here until one of them has built the property,
  // so the read after it sees the finished pointer.
  std::call_once(registration.once, [&registration] {
    const CharPropertyDefinition& definition = registration.definition;
    auto* property = new CharProperty(definition.name, definition.table);
    for (const std::string& other : definition.properties) property->AddCharProperty(other);
    // Set last, when the members of the other properties are in.
    registration.property = property;
  });
  return registration.property;
}

CharPropertyRegisterer::CharPropertyRegisterer(
    std::string_view filename, std::initializer_list<CharPropertyDefinition> definitions) {
  for (const CharPropertyDefinition& definition : definitions) {
    // Builds the entry in place, as a once_flag can be neither copied nor moved. An existing entry
    // is left alone: a repeated name from the same file keeps its first definition.
    const auto p = Registrations().try_emplace(definition.name);
    if (p.second) {
      p.first->second.filename = std::string(filename);
      p.first->second.definition = definition;
    }
    // For a new entry the names agree, having just been set; for an old one this finds a name
    // taken by another file.
    CHECK(p.first->second.filename == filename)
        << ": Object " << definition.name
        << " is defined in different files. Please fix the name conflict.";
  }
}

bool IsPunctuationCodepoint(int32_t codepoint) {
  // Looked up at the first call and kept, so later calls skip the registry. The name is registered
  // by this file's static registerer, which must have run before that call.
  static const CharProperty& punctuation = *CharProperty::Lookup("punctuation");
  return punctuation.HoldsCharacter(codepoint);
}

bool IsDigitCodepoint(int32_t codepoint) {
  static const CharProperty& digit = *CharProperty::Lookup("digit");
  return digit.HoldsCharacter(codepoint);
}
