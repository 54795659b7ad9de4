#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_RESCORING_LM_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_RESCORING_LM_H_

#include <cstdint>
#include <map>
#include <vector>

#include "speech/decoder2/rescoring/rescoring_lm.h"

namespace speech_decoder {
namespace keyboard {

// A rescoring model that knows the text before the cursor and can predict what follows it.
// Histories are word labels, oldest first.
class KeyboardRescoringLm : public RescoringLm {
 public:
  virtual void SetContext(const std::vector<int32_t>& history, bool add_sentence_start) = 0;
  virtual int32_t StateForContext(const std::vector<int32_t>& history, bool add_sentence_start) = 0;
  virtual bool CheckContext(const std::vector<int32_t>& history, bool add_sentence_start) = 0;
  // The cost of each word that may follow.
  virtual std::map<int32_t, float> PredictNextWords(const std::vector<int32_t>& history,
                                                    bool add_sentence_start) = 0;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_RESCORING_LM_H_
