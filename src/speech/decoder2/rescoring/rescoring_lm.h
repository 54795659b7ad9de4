#ifndef SPEECH_DECODER2_RESCORING_RESCORING_LM_H_
#define SPEECH_DECODER2_RESCORING_RESCORING_LM_H_

#include <cstdint>
#include <string>
#include <vector>

#include "util/task/status.h"

namespace speech_decoder {

class RescoringLmParams;

// A language model that scores the words of hypotheses once more while the search runs. A state
// stands for a history of words; what its number means is the model's own business.
class RescoringLm {
 public:
  virtual ~RescoringLm() = default;

  // Takes the model's name, then initialises the model itself.
  util::Status Initialize(const RescoringLmParams& params);

  virtual bool IsValid() const { return true; }
  virtual bool SupportsPartialRescoring() const { return false; }
  virtual void SetOption(int32_t option) { option_ = option; }
  // The words of the main language model, one bit a label; must outlive the model.
  virtual void SetVocabulary(const std::vector<bool>* vocabulary) { vocabulary_ = vocabulary; }

  // Forgets the histories of the last search.
  virtual void Reset() {}

  virtual std::vector<std::string> Identifiers() const { return {name_}; }

  // The history after the text before the cursor: where every hypothesis starts.
  virtual int32_t ContextState() const = 0;
  // The history that nothing is known of: where a hypothesis goes on after an unknown word.
  virtual int32_t InitialState() const { return ContextState(); }

  virtual int32_t NumComponents() const { return 1; }

  // The costs of a word after a history, one for each component (the largest float: none), and the
  // history that follows. False when the model does not know the word.
  virtual bool ScoreNextWord(int32_t state, int32_t label, float cost, std::vector<float>* scores,
                             int32_t* next_state) = 0;
  virtual int32_t MapState(int32_t state) const { return state; }

  // Whether the word lies outside the vocabulary that was set.
  virtual bool IsLabelOutsideSet(int32_t label) const;

 protected:
  virtual util::Status InitializeLm(const RescoringLmParams& params) = 0;

  const std::string& name() const { return name_; }
  int32_t option() const { return option_; }
  const std::vector<bool>* vocabulary() const { return vocabulary_; }

 private:
  std::string name_;
  int32_t option_ = 0;
  const std::vector<bool>* vocabulary_ = nullptr;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_RESCORING_RESCORING_LM_H_
