#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_MODEL_BASED_RANKERS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_MODEL_BASED_RANKERS_H_

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/rankers/candidate-lists.h"
#include "inputmethod/keyboard/decoder/crank/rankers/ranker-interface.h"
#include "inputmethod/keyboard/decoder/crank/rankers/tflite-dnn-model.h"

namespace keyboard::decoder::crank {

// Rankers that ask a network how good a candidate is, given what the decoder and the engines think
// of it. A word that several of them suggest becomes one candidate, whatever its case.
class ModelBasedRanker : public RankerInterface {
 public:
  std::string GetDump(bool flag) const override;

 protected:
  // What a candidate gets that the decoder, an engine or both suggest; the other one is null.
  using Scorer =
      std::function<float(const DecodedCandidate* by_decoder, const DecodedCandidate* by_engine)>;

  // The network has `input_size` features unless the definition says otherwise.
  ModelBasedRanker(const RankerDefinition& definition, const char* name, int32_t input_size);

  bool is_ready() const { return model_.is_ready(); }
  // What the network says, as a natural logarithm; minus infinity when it can't.
  float Score(const std::vector<float>& features) const;

  static RankerResponse Merge(const CandidateList& by_decoder, const CandidateList& by_engines,
                              const Scorer& score);

 private:
  const char* const name_;
  const int32_t version_;
  mutable TFLiteDnnModel model_;  // locks itself
};

// For the decoder and the next-word engine.
class DuetBaseRanker : public ModelBasedRanker {
 public:
  // Null when the definition names no network that fits.
  static std::unique_ptr<DuetBaseRanker> Create(const RankerDefinition& definition);

  RankerResponse Rank(const std::vector<EngineOperationResponse>& responses) const override;

 private:
  explicit DuetBaseRanker(const RankerDefinition& definition);
};

// For the decoder, next words and emoji.
class TrioBaseRanker : public ModelBasedRanker {
 public:
  // Null when the definition names no network that fits.
  static std::unique_ptr<TrioBaseRanker> Create(const RankerDefinition& definition);

  RankerResponse Rank(const std::vector<EngineOperationResponse>& responses) const override;

 private:
  explicit TrioBaseRanker(const RankerDefinition& definition);
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_MODEL_BASED_RANKERS_H_
