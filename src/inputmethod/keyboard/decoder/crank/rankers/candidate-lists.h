#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_CANDIDATE_LISTS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_CANDIDATE_LISTS_H_

#include "google/protobuf/repeated_field.h"
#include "inputmethod/keyboard/decoder/proto/crank.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::crank {

using CandidateList = google::protobuf::RepeatedPtrField<DecodedCandidate>;

// The sources of candidates that come from one engine alone.
inline constexpr int kNextWord = 1 << LanguageModelDescriptor::CRANK_TIV_NWP;
inline constexpr int kEmoji = 1 << LanguageModelDescriptor::CRANK_TIV_EMOJI;

bool IsDecoderResponse(const EngineOperationResponse& response);
const CandidateList& GetDecoderCandidates(const EngineOperationResponse& response);

// Whether the answer is an engine's, and its candidates come from this source alone.
bool IsFrom(const EngineOperationResponse& response,
            LanguageModelDescriptor::LanguageModelType source);

// `candidate` comes from the sources of `other`, too.
void JoinSources(const DecodedCandidate& other, DecodedCandidate* candidate);

// Adds `others` to the list. One that the list has, letter for letter, is joined to it; the higher
// score counts.
void MergeByText(const CandidateList& others, CandidateList* list);

// Best first; equal scores keep their order. What is no number comes last.
void SortByScore(CandidateList* list);

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_CANDIDATE_LISTS_H_
