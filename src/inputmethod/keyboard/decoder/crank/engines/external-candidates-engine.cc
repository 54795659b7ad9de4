/*
 * Returns the texts that the host supplied as candidates, without a model or a score.
 * SetRuntimeParams stores the list and Handle turns it into a response without using it up, so
 * repeated requests get the same answer until the next list arrives. Before the first list the
 * response is empty.
 */
#include "inputmethod/keyboard/decoder/crank/engines/external-candidates-engine.h"

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::crank {

ExternalCandidatesEngine::ExternalCandidatesEngine()
    : Engine(HOST_APPLICATION_CANDIDATE_ENGINE, {SUGGESTION_MODE_EMPTY_FIELD}) {}

void ExternalCandidatesEngine::SetRuntimeParams(const EngineRuntimeParams& params) {
  // Replaces the whole earlier list, so parameters without candidates empty it.
  texts_.assign(params.candidates().begin(), params.candidates().end());
}

EngineOperationResponse ExternalCandidatesEngine::Handle(bad_word::BadWordServiceInterface*,
                                                         const EngineOperationContext&) {
  EngineOperationResponse response;
  for (const std::string& text : texts_) {
    DecodedCandidate* const candidate = response.add_candidates();
    candidate->set_text(text);
    candidate->set_kind(DecodedCandidate::KIND_WORD);
    // The descriptor's value is a bit position, and the mask has just that bit set.
    candidate->set_lm_mask(1 << LanguageModelDescriptor::HOST_APPLICATION_CANDIDATE);
    candidate->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
    VLOG(2) << "Handle(): generated candidate :" << CandidateDebugString(*candidate);
  }
  return response;
}

std::string ExternalCandidatesEngine::GetDump(bool flag) const {
  std::string dump = "[ExternalCandidatesEngine]";
  // With the flag set the dump stops at the name and shows none of the host's texts.
  if (flag) return dump;
  dump += " external candidates =";
  for (const std::string& text : texts_) absl::StrAppend(&dump, " ", text);
  return dump;
}

}  // namespace keyboard::decoder::crank
