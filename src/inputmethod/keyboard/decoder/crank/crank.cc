/*
 * Turns the answers of one decode into a single reply. Rank looks for the decoder's reply among
 * them and returns it unchanged when it is final or no ranker is set. Otherwise the ranker orders
 * the candidates of all answers, the caller's override gives them to the session, and the outcome
 * is merged with the decoder's metadata. SetRanker may swap the ranker between or during calls, as
 * Rank works on its own shared pointer.
 */
#include "inputmethod/keyboard/decoder/crank/crank.h"

#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/rankers/candidate-lists.h"
#include "inputmethod/keyboard/decoder/crank/rankers/composite-rankers.h"
#include "inputmethod/keyboard/decoder/crank/rankers/rule-based-ranker.h"

namespace keyboard::decoder::crank {
namespace {

// Types other than the two named, an unset one included, get the rule-based ranker. Create gives
// null when a ranker can't load, and that null is then stored.
std::shared_ptr<const RankerInterface> MakeRanker(const RankerDefinition& definition) {
  switch (definition.type()) {
    case DUET_RANKER:
      return DuetRanker::Create(definition);
    case TRIO_RANKER:
      return TrioRanker::Create(definition);
    default:
      return std::make_shared<RuleBasedRanker>(definition);
  }
}

const KeyboardDecoderResponse& FindDecoderResponse(
    const std::vector<EngineOperationResponse>& responses) {
  const KeyboardDecoderResponse* found = nullptr;
  for (const EngineOperationResponse& response : responses) {
    const KeyboardDecoderResponse& reply = response.decoder_response();
    // Engine answers stop here: their unset decoder reply reads as the default message, which has
    // neither field. Of several that pass, the first wins.
    if (!reply.has_client_diff() && !reply.has_input_context_error()) continue;
    if (found != nullptr) {
      LOG(ERROR) << "Multiple unexpected decoder response found";
    } else {
      found = &reply;
    }
  }
  if (found != nullptr) return *found;
  LOG(ERROR) << "Decoder response not found";
  // The empty default isn't final, so engine candidates can still be ranked without a decoder
  // reply.
  return KeyboardDecoderResponse::default_instance();
}

// Whether the reply fails or does more than suggest, which an override would drop.
bool IsFinal(const KeyboardDecoderResponse& reply) {
  const ClientDiff& diff = reply.client_diff();
  return reply.has_input_context_error() || diff.has_text_field_diff() ||
         diff.has_keyboard_diff() || diff.has_text_view_suggestion_diff();
}

}  // namespace

KeyboardDecoderResponse Crank::Rank(const DecoderRequestMetadata& metadata,
                                    const std::vector<EngineOperationResponse>& responses,
                                    const Override& override_candidates) const {
  if (responses.size() == 1 && responses[0].has_decoder_response()) {
    VLOG(2) << "Rank(): returning single decode response";
    return responses[0].decoder_response();
  }
  const KeyboardDecoderResponse& reply = FindDecoderResponse(responses);
  if (IsFinal(reply)) {
    VLOG(2) << "Rank(): returning decoder response";
    return reply;
  }
  // This copy keeps the ranker alive until the call ends, even if SetRanker replaces it meanwhile.
  const std::shared_ptr<const RankerInterface> ranker = *ranker_.Get();
  if (ranker == nullptr) {
    VLOG(2) << "Rank(): no ranker set, returning decoder response";
    return reply;
  }
  OverrideDecodedCandidatesRequest request;
  *request.mutable_candidates() = std::move(*ranker->Rank(responses).mutable_candidates());
  // As the decode had it: the session then compares with what the client shows.
  *request.mutable_request_metadata() = metadata;
  LOG(INFO) << "Overriding decoder candidates by Crank";
  OverrideDecodedCandidatesResponse overridden = override_candidates(request);
  KeyboardDecoderResponse ranked;
  // The override knows nothing of likely next keys, nor what the session tells only once.
  DecoderResponseMetadata* const said = ranked.mutable_metadata();
  *said = reply.metadata();
  // MergeFrom appends to repeated fields, so a text that both name would go out twice. When the
  // override names none, the decoder's list stays.
  if (overridden.metadata().blacklisted_texts_size() > 0) said->clear_blacklisted_texts();
  // Single fields that the override has set win over the decoder's.
  said->MergeFrom(overridden.metadata());
  *ranked.mutable_client_diff() = std::move(*overridden.mutable_client_diff());
  if (overridden.has_input_context_error()) {
    ranked.set_input_context_error(overridden.input_context_error());
  }
  return ranked;
}

void Crank::SetRanker(const RankerDefinition& definition) {
  VLOG(2) << "Crank#SetRanker()";
  ranker_.Set(MakeRanker(definition));
}

std::string Crank::GetDump(bool flag) const {
  const std::shared_ptr<const RankerInterface> ranker = *ranker_.Get();
  return absl::StrCat("[Crank]\n", ranker == nullptr ? "no ranker" : ranker->GetDump(flag));
}

}  // namespace keyboard::decoder::crank
