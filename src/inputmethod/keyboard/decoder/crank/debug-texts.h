#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_DEBUG_TEXTS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_DEBUG_TEXTS_H_

#include <string>

#include "inputmethod/keyboard/decoder/proto/crank.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard::decoder::crank {

// "(bad type)" for what is no engine.
std::string EngineTypeName(EngineType type);

// Holds typed text: for verbose lines only.
std::string CandidateDebugString(const DecodedCandidate& candidate);

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_DEBUG_TEXTS_H_
