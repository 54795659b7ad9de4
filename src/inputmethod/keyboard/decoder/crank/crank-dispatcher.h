#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_CRANK_DISPATCHER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_CRANK_DISPATCHER_H_

#include <atomic>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/crank.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher.h"
#include "inputmethod/keyboard/decoder/crank/runtime-engine-graph.h"

namespace keyboard::decoder::crank {

// The dispatcher of the keyboard: engines beside the decoder answer each decode, too.
//
// They run once the host has asked for them and the user wants words that are not being typed. A
// new decoder removes them; the ranker stays.
class CrankDispatcher : public Dispatcher {
 public:
  void CreateOrResetDecoder(const KeyboardDecoderParams& params) override;

  void AddEngine(const EngineDefinition& definition) override;
  void RemoveEngine(const EngineDefinition& definition) override;
  void SetRanker(const RankerDefinition& definition) override;
  void SetDispatcherRuntimeParams(const DispatcherRuntimeParams& params) override;
  void SetRuntimeParams(const KeyboardRuntimeParams& params) override;

  KeyboardDecoderResponse Decode(const KeyboardDecoderRequest& request) override;

  std::string GetDump(bool flag) const override;

 private:
  // The engines for this operation, each behind those that it needs.
  std::vector<EngineType> ChooseEngines(DecoderOperation operation);

  Crank crank_;
  RuntimeEngineGraph engines_;
  std::atomic<bool> dispatches_engines_{false};
  std::atomic<bool> user_wants_predictions_{false};
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_CRANK_DISPATCHER_H_
