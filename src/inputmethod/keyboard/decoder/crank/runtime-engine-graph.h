#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RUNTIME_ENGINE_GRAPH_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RUNTIME_ENGINE_GRAPH_H_

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"
#include "inputmethod/keyboard/decoder/crank/dumpable.h"
#include "inputmethod/keyboard/decoder/crank/engines/engine.h"
#include "inputmethod/keyboard/decoder/proto/crank.pb.h"

namespace keyboard::decoder::crank {

// The engines beside the decoder, which of them need which others, and a thread for each.
//
// Any thread may call. Engines neither go nor change while some of them run.
class RuntimeEngineGraph : public Dumpable {
 public:
  // Changes nothing when there is an engine of that type.
  void AddEngine(const EngineDefinition& definition);
  void RemoveEngine(const EngineDefinition& definition);
  void RemoveAllEngines();
  // Parameters for an engine that is not there are kept until it comes, through all removals.
  void SetEngineRuntimeParams(const EngineRuntimeParams& params);

  // All that were added or are needed, each behind those that it needs.
  std::vector<EngineType> GetEngineTypes() const;
  std::vector<EngineType> GetDependencies(EngineType type) const;
  EngineOperationDispatchCriteria ShouldHandle(EngineType type,
                                               const EngineShouldTriggerCriteria& criteria) const;

  // Runs these engines side by side and adds an answer for each, in their order. One that could not
  // run has an empty answer.
  void RunInferenceEngines(const std::vector<EngineType>& types,
                           const EngineOperationContext& context,
                           bad_word::BadWordServiceInterface* bad_words,
                           std::vector<EngineOperationResponse>* responses);

  std::string GetDump(bool flag) const override;

 private:
  struct Node {
    std::unique_ptr<Engine> engine;
    std::vector<EngineType> dependencies;
    std::unique_ptr<concurrent::SingleThreadBackgroundWorker> worker;  // goes before its engine
  };

  mutable Mutex mutex_;
  std::map<EngineType, Node> nodes_ ABSL_GUARDED_BY(mutex_);
  std::map<EngineType, EngineRuntimeParams> pending_params_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RUNTIME_ENGINE_GRAPH_H_
