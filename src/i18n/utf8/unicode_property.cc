/*
 * Defines sets of code points as sorted range tables and measures runs of their members in text.
 * Each table becomes a plain test function through a template, and a UnicodeProperty wraps that
 * function for use on code points, UTF-8 bytes and iterators. The free functions at the end ask
 * the tables directly or go through the shared property objects. The byte scans decode one
 * character at a time and step over malformed input byte by byte.
 */
#include "i18n/utf8/unicode_property.h"

#include "i18n/utf8/codepoint_table.h"
#include "i18n/utf8/unicode_property_data.h"

namespace {

// Unlike kWhitespace, this leaves out line and paragraph breaks: 0x0A to 0x0D, 0x85, 0x2028 and
// 0x2029.
constexpr CodepointRange kHorizWhitespace[] = {{0x09, 0x09},     {0x20, 0x20},     {0xA0, 0xA0},
                                               {0x1680, 0x1680}, {0x2000, 0x200A}, {0x202F, 0x202F},
                                               {0x205F, 0x205F}, {0x3000, 0x3000}};

constexpr CodepointRange kWhitespace[] = {
    {0x09, 0x0D},     {0x20, 0x20},     {0x85, 0x85},     {0xA0, 0xA0},     {0x1680, 0x1680},
    {0x2000, 0x200A}, {0x2028, 0x2029}, {0x202F, 0x202F}, {0x205F, 0x205F}, {0x3000, 0x3000}};

constexpr CodepointRange kChineseLetter[] = {
    {0x3005, 0x3005},   {0x3007, 0x3007},   {0x3021, 0x302D},   {0x3038, 0x303B},
    {0x3105, 0x312F},   {0x31A0, 0x31BA},   {0x3400, 0x4DB5},   {0x4E00, 0x9FEF},
    {0xF900, 0xFA6D},   {0xFA70, 0xFAD9},   {0x20000, 0x2A6D6}, {0x2A700, 0x2B734},
    {0x2B740, 0x2B81D}, {0x2B820, 0x2CEA1}, {0x2CEB0, 0x2EBE0}, {0x2F800, 0x2FA1D}};

// Han characters are not here, apart from marks such as 0x3005, so a test for Japanese text with
// kanji has to ask kChineseLetter as well.
constexpr CodepointRange kJapaneseLetter[] = {
    {0x3005, 0x3006},   {0x3031, 0x3035},   {0x303C, 0x303C},  {0x3041, 0x3096},
    {0x3099, 0x30FA},   {0x30FC, 0x30FF},   {0x31F0, 0x31FF},  {0xFF66, 0xFF9F},
    {0x1B000, 0x1B11E}, {0x1B150, 0x1B152}, {0x1B164, 0x1B167}};

constexpr CodepointRange kThaiLetter[] = {{0x0E01, 0x0E3A}, {0x0E40, 0x0E4E}};

// Covers every range of kChineseLetter and kJapaneseLetter and adds Hangul. A range added to
// either of them has to be added here too.
constexpr CodepointRange kCjk[] = {
    {0x1100, 0x11FF},   {0x3005, 0x3007},   {0x3021, 0x302F},   {0x3031, 0x3035},
    {0x3038, 0x303C},   {0x3041, 0x3096},   {0x3099, 0x30FA},   {0x30FC, 0x30FF},
    {0x3105, 0x312F},   {0x3131, 0x318E},   {0x31A0, 0x31BA},   {0x31F0, 0x31FF},
    {0x3400, 0x4DB5},   {0x4E00, 0x9FEF},   {0xA960, 0xA97C},   {0xAC00, 0xD7A3},
    {0xD7B0, 0xD7C6},   {0xD7CB, 0xD7FB},   {0xF900, 0xFA6D},   {0xFA70, 0xFAD9},
    {0xFF66, 0xFFBE},   {0xFFC2, 0xFFC7},   {0xFFCA, 0xFFCF},   {0xFFD2, 0xFFD7},
    {0xFFDA, 0xFFDC},   {0x1B000, 0x1B11E}, {0x1B150, 0x1B152}, {0x1B164, 0x1B167},
    {0x20000, 0x2A6D6}, {0x2A700, 0x2B734}, {0x2B740, 0x2B81D}, {0x2B820, 0x2CEA1},
    {0x2CEB0, 0x2EBE0}, {0x2F800, 0x2FA1D}};

// The table is a template argument, so each table gets a function of its own without captured
// state, which fits the function pointer in UnicodeProperty.
template <const auto& kTable>
bool IsIn(int32_t c) {
  return FindCodepoint(kTable, c) != nullptr;
}

template <const auto& kTable>
const UnicodeProperty& Property() {
  // A constant with static storage: the reference stays valid for the whole run and needs no
  // set-up at start.
  static constexpr UnicodeProperty property(IsIn<kTable>);
  return property;
}

// Reads one character and returns how far it reaches, at least one byte.
int Step(std::string_view text, int32_t* codepoint) {
  // Not used after a failed decode; the step is then one byte, which keeps the scanning loops
  // moving.
  int length;
  return DecodeUtf8CharOk(text, codepoint, &length) ? length : 1;
}

}  // namespace

bool UnicodeProperty::Holds(std::string_view text) const {
  int32_t c;
  DecodeUtf8Checked(text, &c);
  return Holds(c);
}

size_t UnicodeProperty::Span(std::string_view text) const {
  size_t span = 0;
  while (span < text.size()) {
    int32_t c;
    const int length = Step(text.substr(span), &c);
    // c is tested after a failed decode as well, so the decoder must leave a value there that is
    // in no set. A space followed by a cut-off E3 80 thus gives a span of 1.
    if (!Holds(c)) break;
    span += length;
  }
  return span;
}

size_t UnicodeProperty::SpanBackwards(std::string_view text) const {
  const char* const start = text.data();
  const char* const end = start + text.size();
  const char* position = end;
  while (position > start) {
    const char* before = Utf8PrevCharStart(start, position);
    const std::string_view character(before, position - before);
    int32_t c;
    // The piece counts if a single decode covers it whole. For the two bytes E3 80 the step is 1,
    // not 2, and the run ends there.
    if (Step(character, &c) != static_cast<int>(character.size()) || !Holds(c)) break;
    position = before;
  }
  return end - position;
}

size_t UnicodeProperty::SpanNot(std::string_view text) const {
  size_t span = 0;
  while (span < text.size()) {
    int32_t c;
    const int length = Step(text.substr(span), &c);
    // Malformed bytes are no members and are passed over: "a", E3, 80 and a space give 1 + 1 + 1 =
    // 3.
    if (Holds(c)) break;
    span += length;
  }
  return span;
}

// Both ends must belong to the same text; end is returned when every character is a member.
UnicodeText::const_iterator UnicodeProperty::Span(UnicodeText::const_iterator begin,
                                                  UnicodeText::const_iterator end) const {
  while (begin != end && Holds(begin)) ++begin;
  return begin;
}

UnicodeText::const_iterator UnicodeProperty::SpanNot(UnicodeText::const_iterator begin,
                                                     UnicodeText::const_iterator end) const {
  while (begin != end && !Holds(begin)) ++begin;
  return begin;
}

const UnicodeProperty& HorizWhitespaceProperty() { return Property<kHorizWhitespace>(); }
const UnicodeProperty& WhitespaceProperty() { return Property<kWhitespace>(); }
const UnicodeProperty& ChineseLetterProperty() { return Property<kChineseLetter>(); }
const UnicodeProperty& JapaneseLetterProperty() { return Property<kJapaneseLetter>(); }
const UnicodeProperty& ThaiLetterProperty() { return Property<kThaiLetter>(); }
// The tables of these three, and kAlnum below, come from unicode_property_data.h, which
// unicode_tables_main.cc prints.
const UnicodeProperty& UpperProperty() { return Property<kUpper>(); }
const UnicodeProperty& TitleProperty() { return Property<kTitle>(); }
const UnicodeProperty& LowerProperty() { return Property<kLower>(); }

bool IsUpperCodepoint(int32_t c) { return IsIn<kUpper>(c); }
bool IsUpperUtf8Char(std::string_view character) { return UpperProperty().Holds(character); }
bool IsLowerCodepoint(int32_t c) { return IsIn<kLower>(c); }
bool IsWhitespaceCodepoint(int32_t c) { return c == ' ' || IsIn<kWhitespace>(c); }
bool IsWhitespaceUtf8Char(std::string_view character) {
  return WhitespaceProperty().Holds(character);
}
bool IsChineseLetter(int32_t c) { return IsIn<kChineseLetter>(c); }
// The table starts at 0x1100, so the first comparison changes no result; it spares ASCII the
// search.
bool IsCjkCodepoint(int32_t c) { return c >= 0x80 && IsIn<kCjk>(c); }
bool IsAlnumCodepoint(int32_t c) { return IsIn<kAlnum>(c); }
