#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_RULE_BASED_RANKER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_RULE_BASED_RANKER_H_

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/rankers/ranker-interface.h"

namespace keyboard::decoder::crank {

// Ranks by the scores that candidates have, after a little arithmetic on those of the engines.
class RuleBasedRanker : public RankerInterface {
 public:
  explicit RuleBasedRanker(const RankerDefinition& definition);

  RankerResponse Rank(const std::vector<EngineOperationResponse>& responses) const override;
  std::string GetDump(bool flag) const override;

 private:
  const float emoji_slope_;
  const float emoji_intercept_;
  const float next_word_and_other_weight_;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_RULE_BASED_RANKER_H_
