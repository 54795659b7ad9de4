#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_MATCHER_FACTORY_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_MATCHER_FACTORY_H_

#include <fst/accumulator.h>
#include <fst/matcher.h>

#include <memory>
#include <utility>

namespace speech_decoder {
namespace keyboard {

// Makes the matchers that look ahead from the lexicon into the language model, which needs sums of
// the model's weights.
class MatcherFactory {
 public:
  // The sums of the main language model's arcs; null when there are none.
  explicit MatcherFactory(std::shared_ptr<fst::FastLogAccumulatorData> lm_data)
      : lm_data_(std::move(lm_data)) {}
  virtual ~MatcherFactory() = default;

  // An owned matcher on the output labels of `fst`, which must outlive it. Null without sums and
  // for an FST that is no lookahead FST or lacks its data.
  virtual fst::MatcherBase<fst::StdArc>* CreateMatcher(const fst::Fst<fst::StdArc>& fst) const;

  // Whether the FST says that it can look ahead but its file lacked the data. Its own matcher must
  // not be asked for then.
  static bool LacksReachableLabels(const fst::Fst<fst::StdArc>& fst);

 private:
  const std::shared_ptr<fst::FastLogAccumulatorData> lm_data_;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_MATCHER_FACTORY_H_
