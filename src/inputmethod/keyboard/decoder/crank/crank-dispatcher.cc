/*
 * Lets engines add candidates to what the decoder answers, and has a ranker merge the two. A
 * decode goes to the base class first; then the engines that fit the operation are chosen and run,
 * and the ranker gets their answers together with the decoder's. Settings arrive through separate
 * calls and are kept for later decodes. When no engine is chosen, the decoder's answer is returned
 * as it is, without ranking.
 */
#include "inputmethod/keyboard/decoder/crank/crank-dispatcher.h"

#include <algorithm>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"

namespace keyboard::decoder::crank {

void CrankDispatcher::CreateOrResetDecoder(const KeyboardDecoderParams& params) {
  VLOG(2) << "CrankDispatcher::CreateOrResetDecoder()";
  Dispatcher::CreateOrResetDecoder(params);
  // The ranker and the two switches are left alone, so the host has to add its engines again but
  // need not repeat the rest.
  engines_.RemoveAllEngines();
}

void CrankDispatcher::AddEngine(const EngineDefinition& definition) {
  VLOG(2) << "CrankDispatcher::AddEngine(): Type " << EngineTypeName(definition.type());
  engines_.AddEngine(definition);
}

void CrankDispatcher::RemoveEngine(const EngineDefinition& definition) {
  VLOG(2) << "CrankDispatcher::RemoveEngine(): Type " << EngineTypeName(definition.type());
  engines_.RemoveEngine(definition);
}

void CrankDispatcher::SetRanker(const RankerDefinition& definition) {
  VLOG(2) << "CrankDispatcher::SetRanker(): Type " << definition.type();
  crank_.SetRanker(definition);
}

void CrankDispatcher::SetDispatcherRuntimeParams(const DispatcherRuntimeParams& params) {
  dispatches_engines_ = params.dispatch_engines();
}

void CrankDispatcher::SetRuntimeParams(const KeyboardRuntimeParams& params) {
  VLOG(2) << "CrankDispatcher::SetRuntimeParams()";
  Dispatcher::SetRuntimeParams(params);
  user_wants_predictions_ = params.user_pref_predictions();
  // The host application's candidates reach their engine as its parameters. They are sent even
  // when the list is empty, which clears an earlier one.
  EngineRuntimeParams for_engine;
  for_engine.set_engine_type(HOST_APPLICATION_CANDIDATE_ENGINE);
  *for_engine.mutable_candidates() = params.host_application_candidates();
  engines_.SetEngineRuntimeParams(for_engine);
}

KeyboardDecoderResponse CrankDispatcher::Decode(const KeyboardDecoderRequest& request) {
  VLOG(2) << "CrankDispatcher::Decode()";
  KeyboardDecoderResponse response = Dispatcher::Decode(request);
  const std::vector<EngineType> types =
      ChooseEngines(request.touch_data().is_gesture() ? DecoderOperation::DecodeGesture
                                                      : DecoderOperation::FetchSuggestions);
  if (types.empty()) return response;

  // The decoder's answer comes first in the list that the engines and then the ranker are given.
  // It is moved there, so response must not be read after this.
  std::vector<EngineOperationResponse> responses(1);
  *responses[0].mutable_decoder_response() = std::move(response);
  EngineOperationContext context;
  *context.mutable_prediction_context() = GetPredictionContext();
  engines_.RunInferenceEngines(types, context, &bad_words_, &responses);
  // The ranker can have candidates replaced through this callback, which leads back to the
  // dispatcher that holds the decoder.
  return crank_.Rank(request.request_metadata(), responses,
                     [this](const OverrideDecodedCandidatesRequest& override) {
                       return OverrideDecodedCandidates(override);
                     });
}

std::vector<EngineType> CrankDispatcher::ChooseEngines(DecoderOperation operation) {
  VLOG(2) << "CrankDispatcher::Decode(): dispatch-engines? " << dispatches_engines_;
  VLOG(2) << "CrankDispatcher::Decode(): user-pref-predictions? " << user_wants_predictions_;
  std::vector<EngineType> chosen;
  // Either switch alone keeps the engines out. Both are atomic because a host may set them on
  // another thread during a decode.
  if (!dispatches_engines_ || !user_wants_predictions_) return chosen;
  EngineShouldTriggerCriteria criteria;
  criteria.set_operation(operation);
  criteria.set_suggestion_mode(decoders_.GetSuggestionMode());
  for (const EngineType type : engines_.GetEngineTypes()) {
    if (!engines_.ShouldHandle(type, criteria).should_dispatch()) {
      VLOG(2) << "CrankDispatcher::Decode(): criteria not met for " << EngineTypeName(type);
      continue;
    }
    // An engine is taken when those it needs are already chosen, so this relies on the graph
    // listing them first. Leaving one out carries on: if B needs A and C needs B, a missing A
    // drops all three. An engine without needs passes, as all_of is true for an empty list.
    const std::vector<EngineType> needed = engines_.GetDependencies(type);
    if (!std::all_of(needed.begin(), needed.end(), [&](EngineType other) {
          return std::count(chosen.begin(), chosen.end(), other) > 0;
        })) {
      VLOG(2) << "CrankDispatcher::Decode(): dependency not met for " << EngineTypeName(type);
      continue;
    }
    chosen.push_back(type);
  }
  return chosen;
}

std::string CrankDispatcher::GetDump(bool flag) const {
  return absl::StrCat("[CrankDispatcher]\n", crank_.GetDump(flag), "\n", engines_.GetDump(flag));
}

}  // namespace keyboard::decoder::crank
