/*
 * Turns engine types and candidates into short texts for debugging.
 */
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"

#include "absl/strings/str_cat.h"

namespace keyboard::decoder::crank {

// ENGINE_TYPE_11 counts as bad although it has a name.
std::string EngineTypeName(EngineType type) {
  return EngineType_IsValid(type) && type != ENGINE_TYPE_11 ? EngineType_Name(type) : "(bad type)";
}

// Text "hi" with score 2 gives "<hi -> score : 2>".
std::string CandidateDebugString(const DecodedCandidate& candidate) {
  return absl::StrCat("<", candidate.text(), " -> score : ", candidate.score(), ">");
}

}  // namespace keyboard::decoder::crank
