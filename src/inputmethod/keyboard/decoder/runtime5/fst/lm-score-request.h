#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_LM_SCORE_REQUEST_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_LM_SCORE_REQUEST_H_

#include <string>
#include <vector>

namespace keyboard {
namespace decoder {

// Asks how likely a word is in some language models, each named by its path.
struct LmScoreRequest {
  std::string text;
  std::vector<std::string> lm_names;
};

// For each request the score in each of its models, a log-probability. Minus infinity when the
// model is not loaded or does not know the word.
using LmScores = std::vector<std::vector<float>>;

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_LM_SCORE_REQUEST_H_
