#ifndef I18N_UTF8_CASE_MAPPING_H_
#define I18N_UTF8_CASE_MAPPING_H_

#include <cstdint>
#include <string>
#include <string_view>

// Whole texts, character by character, with the simple mappings (one code point to one). Invalid
// bytes become spaces. Title case maps every character: which ones to map is the caller's business.
std::string Utf8ToLowerText(std::string_view text);
std::string Utf8ToUpperText(std::string_view text);
std::string Utf8ToTitleText(std::string_view text);

// Full case folding, for comparing texts: "Straße" gives "strasse".
std::string Utf8FoldCase(std::string_view text);

// The simple mappings of one code point.
int32_t SimpleLowerCase(int32_t codepoint);
int32_t SimpleUpperCase(int32_t codepoint);
int32_t SimpleTitleCase(int32_t codepoint);

// Lower case as Unicode 6.3 had it, which the language identification models were trained with.
int32_t ToLowerCodepoint(int32_t codepoint);

#endif  // I18N_UTF8_CASE_MAPPING_H_
