#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPACT_COMPOSED_LEXICON_LM_FST_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPACT_COMPOSED_LEXICON_LM_FST_H_

#include <fst/extensions/ngram/bitmap-index.h>
#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <utility>
#include <vector>

#include "speech/portable/fst/compact/monotone_shrunk_store.h"
#include "speech/portable/fst/compact/trie_fst.h"

namespace speech {

// The data of a CompactComposedLexiconLmFst. Does not change once it is built or read.
class CompactComposedLexiconLmFstImpl : public fst::internal::FstImpl<fst::StdArc> {
 public:
  using Arc = fst::StdArc;

  // In the order of the arcs: the back-off arc, the implicit end of a word, the tree arcs.
  struct StateData {
    StateId state = fst::kNoStateId;
    bool has_backoff = false;
    bool has_transition = false;
    int32_t first_child = 0;
    int32_t num_children = 0;
    int32_t num_arcs = 0;
  };

  CompactComposedLexiconLmFstImpl();
  // Shrunk storage takes less memory and more time.
  explicit CompactComposedLexiconLmFstImpl(const fst::Fst<Arc>& fst,
                                           bool use_shrunk_storage = false);

  bool Read(std::istream& stream, const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

  StateId Start() const { return data_ == nullptr ? fst::kNoStateId : 1; }
  StateId NumStates() const { return num_states_; }
  Weight Final(StateId s) const;
  size_t NumArcs(StateId s) const { return Describe(s).num_arcs; }
  size_t NumInputEpsilons(StateId s) const { return s != 0 && final_bits_.Get(s) ? 1 : 0; }
  size_t NumOutputEpsilons(StateId s) const { return NumInputEpsilons(s); }

  StateData Describe(StateId s) const;
  void FillArc(const StateData& state, size_t position, uint8_t fields, Arc* arc) const;
  int64_t FindArc(const StateData& state, int32_t label) const;

 private:
  class Builder;

  // Bytes in the data region or in a packed array.
  struct Bytes {
    const uint8_t* data = nullptr;
    fst::ShrunkDataAndReader packed;

    uint8_t operator[](int64_t i) const { return data != nullptr ? data[i] : packed.Get(i); }
  };

  Weight DecodeWeight(uint8_t weight) const;
  StateId BackoffState(StateId s) const;
  StateId FindChild(StateId first, int32_t count, int32_t label) const;
  StateId TransitionTarget(StateId s) const;

  bool HasSaneCounts(int64_t max_count) const;
  std::vector<std::pair<const char*, int64_t>> RegionSizes() const;
  int64_t DataSize() const;
  void PointIntoData();
  bool IsSound() const;

  bool use_shrunk_storage_ = false;
  float weight_step_ = 0;
  float weight_min_ = 0;
  int64_t num_states_ = 0;
  int64_t num_final_states_ = 0;
  int64_t num_arcs_ = 0;  // of the tree, with one that leads to state 0
  int64_t num_weighted_arcs_ = 0;
  int64_t num_transitions_ = 0;
  int64_t num_weighted_transitions_ = 0;
  std::unique_ptr<fst::MappedFile> data_;

  fst::BitmapIndex louds_bits_;
  fst::BitmapIndex final_bits_;
  fst::BitmapIndex has_weight_bits_;
  fst::BitmapIndex has_transition_bits_;
  fst::BitmapIndex has_transition_weight_bits_;
  const uint8_t* backoff_weights_ = nullptr;
  const uint8_t* backoff_states_ = nullptr;
  const uint8_t* final_weights_ = nullptr;
  Bytes labels_;
  Bytes weights_;
  Bytes transition_weights_;
};

// The composition of a spelling lexicon with a back-off language model, over letters (2 to 255),
// the end of a word (1) and the back-off (0).
//
// Each context of the model is a final state and the root of a trie of the words that it predicts.
// State 0 is the context without history, state 1 the start. A word ends in a child with label 1,
// which is the next context, or else in an arc whose target is found by spelling the word again
// from shorter and shorter contexts.
using CompactComposedLexiconLmFst = TrieFst<CompactComposedLexiconLmFstImpl>;
using CompactComposedLexiconLmFstMatcher = TrieFstMatcher<CompactComposedLexiconLmFstImpl>;

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPACT_COMPOSED_LEXICON_LM_FST_H_
