/*
 * Turns marker characters at the two ends of a token into a pair of type numbers and back. A type
 * is an index into markers_, whose entry 0 is the empty string, so "no marker" goes through the
 * same code as the others. Stripping relies on decoding to tell how much may be cut off.
 */
#include "inputmethod/keyboard/decoder/fst/words/token-binding-types.h"

#include <set>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "base/strings.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {

// A set drops repeats, so "++" leaves one of two characters and fails. No characters at all are
// valid.
bool CompoundBindingTypeDecoder::AreValidMarkers(std::string_view marker_characters) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(marker_characters);
  return std::set<int32_t>(codepoints.begin(), codepoints.end()).size() == codepoints.size();
}

CompoundBindingTypeDecoder::CompoundBindingTypeDecoder(std::string_view marker_characters)
    : markers_(1) {
  // Ends the process on a repeat: two types would share a marker, and decoding could tell only the
  // higher one.
  CHECK(AreValidMarkers(marker_characters)) << "marker_characters must be unique";
  for (const int32_t codepoint : CodepointsFromUtf8(marker_characters)) {
    markers_.push_back(CodepointsToUtf8({codepoint}));
  }
}

// The loops end at type 0 at the latest, as everything starts and ends with "". With the markers
// "+-", "+a-" gives {1, 2}. The prefix is cut off before the suffix is sought, so the "+" of a
// lone "+" isn't counted twice.
BindingTypes CompoundBindingTypeDecoder::DecodeBindingTypes(std::string_view token) const {
  int32_t prefix = markers_.size() - 1;
  while (prefix > 0 && !absl::StartsWith(Sv(token), markers_[prefix])) --prefix;
  token.remove_prefix(markers_[prefix].size());
  int32_t suffix = markers_.size() - 1;
  while (suffix > 0 && !absl::EndsWith(Sv(token), markers_[suffix])) --suffix;
  // Nothing but markers is a word of its own.
  if (token.size() == markers_[suffix].size()) return {0, 0};
  return {prefix, suffix};
}

// Both cuts always fit, because decoding gives {0, 0} for a token of nothing but markers; "+-"
// comes back whole.
std::string CompoundBindingTypeDecoder::StripBindingMarkers(std::string_view token) const {
  const auto [prefix, suffix] = DecodeBindingTypes(token);
  token.remove_prefix(markers_[prefix].size());
  token.remove_suffix(markers_[suffix].size());
  return std::string(token);
}

std::string CompoundBindingTypeDecoder::EncodeBindingTypes(std::string_view word,
                                                           BindingTypes types) const {
  const auto [prefix, suffix] = types;
  // Must come before markers_ is indexed.
  if (prefix < 0 || prefix >= NumBindingTypes() || suffix < 0 || suffix >= NumBindingTypes()) {
    return "";
  }
  return std::string(markers_[prefix]).append(word).append(markers_[suffix]);
}

}  // namespace decoder
}  // namespace keyboard
