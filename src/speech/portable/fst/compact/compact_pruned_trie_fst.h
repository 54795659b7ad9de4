#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPACT_PRUNED_TRIE_FST_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPACT_PRUNED_TRIE_FST_H_

#include <fst/extensions/ngram/bitmap-index.h>
#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <vector>

#include "speech/portable/fst/compact/monotone_shrunk_store.h"
#include "speech/portable/fst/compact/trie_fst.h"

namespace speech {

// The data of a CompactPrunedTrieFst. Does not change once it is built or read.
class CompactPrunedTrieFstImpl : public fst::internal::FstImpl<fst::StdArc> {
 public:
  using Arc = fst::StdArc;

  // In the order of the arcs: the end of a word, the arcs into the loop state, or else the tree
  // arcs.
  struct StateData {
    StateId state = fst::kNoStateId;
    bool has_termination = false;
    bool has_loop = false;
    int32_t first_child = 0;
    int32_t num_children = 0;
    int32_t num_arcs = 0;
  };

  CompactPrunedTrieFstImpl();
  explicit CompactPrunedTrieFstImpl(const fst::Fst<Arc>& fst);

  bool Read(std::istream& stream, const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

  StateId Start() const { return data_ == nullptr ? fst::kNoStateId : 0; }
  StateId NumStates() const { return num_states_; }
  Weight Final(StateId s) const;
  size_t NumArcs(StateId s) const { return Describe(s).num_arcs; }
  size_t NumInputEpsilons(StateId) const { return 0; }
  size_t NumOutputEpsilons(StateId) const { return 0; }

  StateData Describe(StateId s) const;
  void FillArc(const StateData& state, size_t position, uint8_t fields, Arc* arc) const;
  int64_t FindArc(const StateData& state, int32_t label) const;

 private:
  class Builder;

  int64_t DataSize() const;
  void PointIntoData();
  bool IsSound() const;

  int64_t num_states_ = 0;
  int64_t num_arcs_ = 0;  // of the tree, with one that leads to state 0
  int64_t num_terminals_ = 0;
  std::vector<uint8_t> loop_labels_;  // ascending
  std::unique_ptr<fst::MappedFile> data_;
  fst::BitmapIndex louds_bits_;
  fst::BitmapIndex has_terminal_bits_;
  fst::BitmapIndex has_loop_transition_bits_;
  fst::ShrunkDataAndReader labels_;  // by the state that a tree arc leads to
  fst::ShrunkDataAndReader weights_;
  fst::ShrunkDataAndReader terminal_weights_;
};

// A weighted trie of words over letters (2 to 255) and the end of a word (1), parts of which are
// cut off: there any continuation from a fixed set of letters is accepted.
//
// State 0 is the root, state 1 the only final state, state 2 the loop that accepts continuations.
using CompactPrunedTrieFst = TrieFst<CompactPrunedTrieFstImpl>;
using CompactPrunedTrieFstMatcher = TrieFstMatcher<CompactPrunedTrieFstImpl>;

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPACT_PRUNED_TRIE_FST_H_
