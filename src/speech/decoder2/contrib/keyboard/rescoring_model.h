#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_RESCORING_MODEL_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_RESCORING_MODEL_H_

#include <cstdint>
#include <map>
#include <vector>

#include "speech/decoder2/rescoring/rescoring_components.h"

namespace speech_decoder {
namespace keyboard {

// Brings the user's own language models into a search and into predictions. Contexts are word
// labels, oldest first; with `sentence_start` they begin at the start of a sentence.
class RescoringModel {
 public:
  virtual ~RescoringModel() = default;

  // Called once, before anything else.
  virtual bool Init(const RescoringLmParams& params) = 0;
  // Null before Init.
  virtual RescoringComponents* components() const = 0;

  virtual void SetContext(const std::vector<int32_t>& context, bool sentence_start) = 0;
  virtual int32_t ContextState(const std::vector<int32_t>& context, bool sentence_start) = 0;
  virtual bool CheckContext(const std::vector<int32_t>& context, bool sentence_start) = 0;
  // The cost of each word that may follow the context.
  virtual std::map<int32_t, float> PredictNextWords(const std::vector<int32_t>& context,
                                                    bool sentence_start) = 0;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_RESCORING_MODEL_H_
