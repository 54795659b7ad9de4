#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_DECODER_GRAPH_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_DECODER_GRAPH_H_

#include <cstdint>
#include <memory>
#include <utility>

#include "speech/decoder2/contrib/keyboard/composite_lm.h"
#include "speech/decoder2/contrib/keyboard/matcher_factory.h"
#include "speech/decoder2/decoder_graph.h"

namespace speech_decoder {
namespace keyboard {

// The lexicon composed with the language model, state by state as the search reaches them: keys in,
// words out. A state stands for a state of each and for what lookahead has already made of the
// words ahead: the cheapest cost they add and, once only one is left, the word itself.
//
// States stay cached between searches, in memory that GarbageCollect bounds. One decoder uses the
// graph, on one thread.
class ComposedKeyboardDecoderGraph : public DecoderGraph {
 public:
  // `lexicon` must be a lookahead FST. The language model's additional components must outlive the
  // graph.
  ComposedKeyboardDecoderGraph(const fst::Fst<fst::StdArc>& lexicon, const fst::CompositeLmFst& lm,
                               int32_t state_table_init_size,
                               const MatcherFactory& matcher_factory);
  ~ComposedKeyboardDecoderGraph() override;

  // False when the lexicon cannot look ahead or the two cannot be matched. Nothing else may be
  // called then.
  bool IsValid() const { return composed_ != nullptr; }

  std::unique_ptr<SearchSpaceBase> CreateSearchSpace() override;
  bool InputLabelSorted() const override;
  int32_t Start() const override { return start_; }
  bool IsFinal(int32_t state) const override;
  bool Final(int32_t state, float* weight) const override;
  const fst::Fst<fst::StdArc>& fst() const override;

  // Makes the searches that follow start in a state of the language model.
  void SetLmState(int32_t lm_state);

  // The states of the lexicon and of the language model.
  std::pair<int32_t, int32_t> ComponentStates(int32_t state) const;
  // The cost that lookahead has charged ahead of the word, and the word that it has already put out
  // (-1: none).
  float PushedWeight(int32_t state) const;
  int32_t PushedLabel(int32_t state) const;

  // Expands the first states of a new graph, which are those nearest to its start.
  void ExpandFirst(int32_t num_states);

  int32_t NumStates() const;
  int64_t MemoryUsage() const;

  // Trims the cached states to a number of bytes, 0 for none. Ends the validity of all states but
  // Start(), which is the language model's own start again.
  void GarbageCollect(int64_t limit);

  // Forgets everything and looks at the additional language models afresh.
  void Reset();
  // The same when only the last of the additional models has changed: the states of the others
  // stay.
  void UpdateLastModel();

 private:
  struct Composed;

  const std::unique_ptr<const fst::Fst<fst::StdArc>> lexicon_;  // caches states, so no one else's
  std::unique_ptr<Composed> composed_;
  int32_t start_ = fst::kNoStateId;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_DECODER_GRAPH_H_
