/*
 * Stores a trie of words as bits for its shape plus packed labels and half-precision weights, and
 * answers for its arcs by ranks in these arrays. Builder walks the source breadth first and
 * numbers the states by their place in the walk; as each state has one entry for the arc into it,
 * that number is also the index of the arc's label and weight. Describe() looks up a state once,
 * and FillArc() and FindArc() work from its result. Building and reading both end in
 * PointIntoData(), without which lookups have no index.
 */
#include "speech/portable/fst/compact/compact_pruned_trie_fst.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "base/logging.h"
#include "speech/portable/fst/compact/louds_lm.h"
#include "speech/portable/fst/half_float.h"
#include "speech/portable/fst/read_region.h"

// After the FST's header:
//
//   int64   numbers of states, tree arcs, word ends
//   int64   number of loop labels
//   bytes   loop labels
//   packed  labels and weights of tree arcs, weights of word ends; weights are binary16 values
//   zeros   up to a multiple of 16, in aligned files
//   uint64  bits: the shape of the trie; states with a word end; states cut off
//
// The shape has states 1 and 2 as the first children of state 0, which its arcs leave out.

namespace speech {
namespace {

using fst::StdArc;

constexpr int32_t kFileVersion = 1;
constexpr int32_t kWordEnd = 1;
constexpr int32_t kMaxLabel = 255;
constexpr int32_t kFinalState = 1;
constexpr int32_t kLoopState = 2;
constexpr uint64_t kProperties =
    fst::kAcceptor | fst::kIDeterministic | fst::kODeterministic | fst::kILabelSorted |
    fst::kOLabelSorted | fst::kWeighted | fst::kCyclic | fst::kInitialAcyclic | fst::kNotTopSorted |
    fst::kAccessible | fst::kCoAccessible | fst::kNotString | fst::kExpanded;

}  // namespace

// Numbers the states and collects the arrays in one breadth-first walk from the root.
class CompactPrunedTrieFstImpl::Builder {
 public:
  explicit Builder(const fst::Fst<StdArc>& fst) : fst_(fst) {}

  // False after an ERROR line.
  bool Build();
  void Fill(CompactPrunedTrieFstImpl* impl) const;

 private:
  bool HasStructure();
  void AddChild(int32_t state, int32_t label, float weight);
  bool AddState(int32_t state);

  const fst::Fst<StdArc>& fst_;
  int32_t loop_state_ = fst::kNoStateId;  // of the source
  std::vector<uint8_t> loop_labels_;
  std::vector<int32_t> states_;  // of the source, in the new order
  std::vector<bool> reached_;
  BitString louds_bits_, has_terminal_bits_, has_loop_transition_bits_;
  // Labels and weights have an entry for each state, for the arc into it. The weights of word ends
  // follow the order of the states that have one.
  std::vector<uint64_t> labels_, weights_, terminal_weights_;
};

// Whether the FST has the shape of a pruned trie; finds its loop state on the way.
bool CompactPrunedTrieFstImpl::Builder::HasStructure() {
  // The root must be state 0, and state 1 a final state of weight One without arcs.
  if (fst_.Start() != 0 || fst::CountStates(fst_) <= kFinalState ||
      fst_.NumArcs(kFinalState) != 0 || fst_.Final(kFinalState) != StdArc::Weight::One()) {
    return false;
  }
  // The first state with arcs to itself is taken as the loop state. Its labels come out sorted
  // because Build() has checked the order of the arcs, and FindArc() relies on that.
  for (fst::StateIterator<fst::Fst<StdArc>> states(fst_); !states.Done(); states.Next()) {
    const int32_t s = states.Value();
    for (fst::ArcIterator<fst::Fst<StdArc>> arcs(fst_, s); !arcs.Done(); arcs.Next()) {
      if (arcs.Value().nextstate != s) continue;
      if (arcs.Value().ilabel > kMaxLabel) return false;
      loop_labels_.push_back(arcs.Value().ilabel);
    }
    if (loop_labels_.empty()) continue;
    loop_state_ = s;
    break;
  }
  // The root cannot be the loop state. If there is none, fst::kNoStateId remains, which is
  // allowed.
  return loop_state_ != 0;
}

bool CompactPrunedTrieFstImpl::Builder::Build() {
  constexpr uint64_t kRequired =
      fst::kAcceptor | fst::kIDeterministic | fst::kAccessible | fst::kILabelSorted;
  if (fst_.Start() == fst::kNoStateId || fst_.Properties(kRequired, true) != kRequired) {
    LOG(ERROR) << "Input FST not compatible with CompactPrunedTrieFst";
    return false;
  }
  if (!HasStructure()) {
    LOG(ERROR) << "Input FST does not have expected structure.";
    return false;
  }

  reached_.resize(fst::CountStates(fst_));
  // These calls write the bits 1 0 1 1: the root, the end of the level above it, and states 1 and
  // 2 as its first children. Adding the root in the loop below appends its other children and the
  // closing 0. The placeholders for label and weight keep the arrays in step with the states and
  // do not appear as arcs.
  AddChild(0, 0, 0);
  louds_bits_.push_back(false);
  AddChild(kFinalState, 0, std::numeric_limits<float>::infinity());
  AddChild(loop_state_, 0, std::numeric_limits<float>::infinity());
  // AddState() appends the children it finds, so the loop runs through a growing list and needs an
  // index; an iterator would not survive the growth.
  for (size_t i = 0; i < states_.size(); ++i) {
    if (!AddState(states_[i])) return false;
  }
  return true;
}

// `state` is -1 for a loop state that the source lacks.
void CompactPrunedTrieFstImpl::Builder::AddChild(int32_t state, int32_t label, float weight) {
  if (state >= 0) reached_[state] = true;
  states_.push_back(state);
  louds_bits_.push_back(true);
  labels_.push_back(label);
  weights_.push_back(FloatToHalf(weight));
}

bool CompactPrunedTrieFstImpl::Builder::AddState(int32_t state) {
  bool has_terminal = false, has_loop_transition = false, has_children = false;
  // The arcs of these two are known without being stored. A missing loop state is -1 on both sides
  // and is skipped too, before the source is asked for its arcs.
  if (state != kFinalState && state != loop_state_) {
    for (fst::ArcIterator<fst::Fst<StdArc>> arcs(fst_, state); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      if (arc.ilabel == 0) {
        LOG(ERROR) << "Found unexpected epsilon arc: state " << state;
        return false;
      }
      if (arc.ilabel > kMaxLabel) {
        LOG(ERROR) << "Input FST has labels larger than max allowed value of " << kMaxLabel;
        return false;
      }
      // Just a bit remains of arcs to the loop state; FillArc() gives such a state one arc of
      // weight One for each loop label.
      if (arc.nextstate == loop_state_) {
        has_loop_transition = true;
      } else if (arc.ilabel == kWordEnd) {
        if (has_terminal) {
          LOG(ERROR) << "Improper FST structure: state " << state
                     << " has more than one word end arc.";
          return false;
        }
        has_terminal = true;
        terminal_weights_.push_back(FloatToHalf(arc.weight.Value()));
      } else if (reached_[arc.nextstate]) {
        // A state in two places of the tree would need two numbers.
        LOG(ERROR) << "Found unexpected non-tree arc: state " << state;
        return false;
      } else {
        has_children = true;
        // Children found one after another get successive numbers, so the first number and the
        // count describe them.
        AddChild(arc.nextstate, arc.ilabel, arc.weight.Value());
      }
    }
  }
  // Describe() insists on this condition and the next, and FindArc() searches either loop labels
  // or children, not both.
  if (has_loop_transition && !has_terminal) {
    LOG(ERROR) << "Improper FST structure: state " << state
               << " has loop transition but no word terminator arc.";
    return false;
  }
  if (has_loop_transition && has_children) {
    LOG(ERROR) << "Improper FST structure: state " << state
               << " has loop transition and other children.";
    return false;
  }
  has_terminal_bits_.push_back(has_terminal);
  has_loop_transition_bits_.push_back(has_loop_transition);
  louds_bits_.push_back(false);
  return true;
}

void CompactPrunedTrieFstImpl::Builder::Fill(CompactPrunedTrieFstImpl* impl) const {
  impl->num_states_ = states_.size();
  impl->num_arcs_ = labels_.size();
  impl->num_terminals_ = terminal_weights_.size();
  impl->loop_labels_ = loop_labels_;
  impl->labels_ = fst::ShrunkDataAndReader(labels_, 3);
  impl->weights_ = fst::ShrunkDataAndReader(weights_, 3);
  impl->terminal_weights_ = fst::ShrunkDataAndReader(terminal_weights_, 3);
  impl->data_.reset(fst::MappedFile::Allocate(impl->DataSize()));
  auto* data = static_cast<uint64_t*>(impl->data_->mutable_data());
  for (const BitString* bits : {&louds_bits_, &has_terminal_bits_, &has_loop_transition_bits_}) {
    data = std::copy(bits->words().begin(), bits->words().end(), data);
  }
  impl->PointIntoData();
}

CompactPrunedTrieFstImpl::CompactPrunedTrieFstImpl() {
  SetType("compact_pruned_trie");
  SetProperties(kProperties);
}

CompactPrunedTrieFstImpl::CompactPrunedTrieFstImpl(const fst::Fst<StdArc>& fst)
    : CompactPrunedTrieFstImpl() {
  Builder builder(fst);
  if (builder.Build()) {
    builder.Fill(this);
  } else {
    SetProperties(fst::kError, fst::kError);
  }
}

int64_t CompactPrunedTrieFstImpl::DataSize() const {
  // A 1 for each tree arc, a 0 for each state and the 0 above the root: 5 states make 5 + 5 + 1 =
  // 11 bits.
  const int64_t louds_size = BitBytes(num_states_ + num_arcs_ + 1);
  const int64_t state_size = BitBytes(num_states_);
  const int64_t total = louds_size + 2 * state_size;
  VLOG(2) << "CompactPrunedTrieFst storage size:";
  VLOG(2) << "  louds_bits: " << louds_size;
  VLOG(2) << "  has_terminal_bits: " << state_size;
  VLOG(2) << "  has_loop_transition_bits: " << state_size;
  VLOG(2) << "  total: " << total;
  return total;
}

void CompactPrunedTrieFstImpl::PointIntoData() {
  const auto* bits = static_cast<const uint64_t*>(data_->data());
  louds_bits_.BuildIndex(bits, num_states_ + num_arcs_ + 1, /*enable_select_0_index=*/true);
  bits += louds_bits_.ArraySize();
  has_terminal_bits_.BuildIndex(bits, num_states_);
  bits += has_terminal_bits_.ArraySize();
  has_loop_transition_bits_.BuildIndex(bits, num_states_);
}

// Whether lookups stay within the data and end.
bool CompactPrunedTrieFstImpl::IsSound() const {
  // Works on the plain bits, because Read() calls it before PointIntoData() builds indices over
  // them.
  const auto* louds_bits = static_cast<const uint64_t*>(data_->data());
  const uint64_t* terminal_bits = louds_bits + BitBytes(num_states_ + num_arcs_ + 1) / 8;
  const uint64_t* loop_bits = terminal_bits + BitBytes(num_states_) / 8;
  // From the lowest on, the first four bits must be 1 0 1 1, which is 1 + 4 + 8 = 13, as Build()
  // writes them. The number of word end bits must match the count, since their ranks are indices
  // of the weights.
  if ((louds_bits[0] & 15) != 13 || !IsTrieShape(louds_bits, num_states_) ||
      static_cast<int64_t>(CountOnes(terminal_bits, num_states_)) != num_terminals_ ||
      !labels_.Holds(num_arcs_) || !weights_.Holds(num_arcs_) ||
      !terminal_weights_.Holds(num_terminals_)) {
    return false;
  }
  // Only leaves at which words end can be cut off.
  int64_t bit = 2;
  // After the first two bits, the ones up to the next 0 are the children of state s. States 0 to 2
  // are exempt from the check, as Describe() does not ask whether they are cut off.
  for (int64_t s = 0; s < num_states_; ++s, ++bit) {
    const int64_t first = bit;
    while (fst::BitmapIndex::Get(louds_bits, bit)) ++bit;
    if (s > kLoopState && fst::BitmapIndex::Get(loop_bits, s) &&
        (bit > first || !fst::BitmapIndex::Get(terminal_bits, s))) {
      return false;
    }
  }
  return true;
}

bool CompactPrunedTrieFstImpl::Read(std::istream& stream, const fst::FstReadOptions& options) {
  fst::FstHeader header;
  if (!ReadHeader(stream, options, kFileVersion, &header)) return false;
  SetProperties(kProperties);
  int64_t num_loop_labels = -1;
  for (int64_t* count : {&num_states_, &num_arcs_, &num_terminals_, &num_loop_labels}) {
    fst::ReadType(stream, count);
  }
  // The count is held against the bytes left before memory is taken for it.
  bool complete = stream && num_loop_labels >= 0 && num_loop_labels <= BytesLeft(stream);
  if (complete) {
    loop_labels_.resize(num_loop_labels);
    stream.read(reinterpret_cast<char*>(loop_labels_.data()), num_loop_labels);
  }
  const bool aligned = (header.GetFlags() & fst::FstHeader::IS_ALIGNED) != 0;
  fst::FstReadOptions map_options = options;
  map_options.mode = fst::FstReadOptions::MAP;
  for (fst::ShrunkDataAndReader* store : {&labels_, &weights_, &terminal_weights_}) {
    complete = complete && store->Read(stream, map_options, aligned);
  }
  if (complete && aligned && !fst::AlignInput(stream)) {
    LOG(ERROR) << "CompactPrunedTrieFst::Read: Alignment failed: " << options.source;
    return false;
  }
  // Each state has at least a bit in the region.
  if (complete && num_states_ > kLoopState && num_states_ <= 8 * BytesLeft(stream) &&
      num_states_ <= std::numeric_limits<int32_t>::max() && num_arcs_ == num_states_) {
    // The bounds above also keep the sums in DataSize() from overflowing. States and arcs are
    // equal in number, as the root has an entry among the arcs too.
    data_ = ReadRegion(stream, options, DataSize(), /*align=*/false);
  }
  if (data_ == nullptr || !IsSound()) {
    LOG(ERROR) << "CompactPrunedTrieFst::Read: Read failed: " << options.source;
    return false;
  }
  PointIntoData();
  return true;
}

bool CompactPrunedTrieFstImpl::Write(std::ostream& stream,
                                     const fst::FstWriteOptions& options) const {
  CHECK(data_ != nullptr);
  fst::FstHeader header;
  header.SetStart(Start());
  header.SetNumStates(num_states_);
  WriteHeader(stream, options, kFileVersion, &header);
  for (const int64_t count :
       {num_states_, num_arcs_, num_terminals_, static_cast<int64_t>(loop_labels_.size())}) {
    fst::WriteType(stream, count);
  }
  stream.write(reinterpret_cast<const char*>(loop_labels_.data()), loop_labels_.size());
  for (const fst::ShrunkDataAndReader* store : {&labels_, &weights_, &terminal_weights_}) {
    if (!store->Write(stream)) return false;
  }
  if (options.align && !fst::AlignOutput(stream)) {
    LOG(ERROR) << "Could not align file during write after header";
    return false;
  }
  stream.write(static_cast<const char*>(data_->data()), DataSize());
  return static_cast<bool>(stream);
}

fst::StdArc::Weight CompactPrunedTrieFstImpl::Final(StateId s) const {
  return s == kFinalState ? Weight::One() : Weight::Zero();
}

CompactPrunedTrieFstImpl::StateData CompactPrunedTrieFstImpl::Describe(StateId s) const {
  StateData state;
  state.state = s;
  if (s == kFinalState) return state;
  const TrieChildren children(louds_bits_, s);
  if (s == 0) {
    // The first two children in the shape are states 1 and 2, which the root's arcs leave out.
    // With 5 children there, the root has 3 arcs, to states 3, 4 and 5.
    state.first_child = kLoopState + 1;
    state.num_children = children.count - kLoopState;
  } else if (s == kLoopState) {
    // Its stored bits are 0, as AddState() skips its arcs, so both are set here.
    state.has_termination = state.has_loop = true;
  } else {
    state.has_termination = has_terminal_bits_.Get(s);
    state.has_loop = has_loop_transition_bits_.Get(s);
    state.first_child = children.first;
    state.num_children = children.count;
    if (state.has_loop) {
      CHECK_EQ(0, state.num_children);
      CHECK(state.has_termination);
    }
  }
  state.num_arcs = state.has_termination + state.num_children;
  if (state.has_loop) state.num_arcs += loop_labels_.size();
  return state;
}

void CompactPrunedTrieFstImpl::FillArc(const StateData& state, size_t position, uint8_t fields,
                                       Arc* arc) const {
  if (state.has_termination && position == 0) {
    // The word end of the loop state costs nothing and has no stored weight. For other states the
    // rank is the number of word ends in the states before this one, which is the index of the
    // weight.
    const bool is_free = state.state == kLoopState;
    const float weight =
        is_free ? 0 : HalfToFloat(terminal_weights_.Get(has_terminal_bits_.Rank1(state.state)));
    *arc = Arc(kWordEnd, kWordEnd, weight, kFinalState);
    return;
  }
  position -= state.has_termination;
  if (state.has_loop) {
    *arc = Arc(loop_labels_[position], loop_labels_[position], Weight::One(), kLoopState);
    return;
  }
  // The number of the child is also the index of its label and weight.
  const StateId child = state.first_child + position;
  if (fields & (fst::kArcILabelValue | fst::kArcOLabelValue)) {
    arc->ilabel = arc->olabel = static_cast<uint8_t>(labels_.Get(child));
  }
  if (fields & fst::kArcWeightValue) arc->weight = HalfToFloat(weights_.Get(child));
  arc->nextstate = child;
}

int64_t CompactPrunedTrieFstImpl::FindArc(const StateData& state, int32_t label) const {
  if (label < kWordEnd || label > kMaxLabel) return -1;
  // Label 1 is the smallest allowed, so the word end comes first among the sorted arcs.
  if (label == kWordEnd) return state.has_termination ? 0 : -1;
  // The arcs behind the end of a word are sorted, whichever they are.
  int64_t first = 0;
  const int64_t count = state.num_arcs - state.has_termination;
  const auto label_at = [&](int64_t i) {
    return state.has_loop ? loop_labels_[i]
                          : static_cast<uint8_t>(labels_.Get(state.first_child + i));
  };
  // Finds the first label not below the wanted one. With loop labels 5, 6 and 8 and label 6, `end`
  // goes to 1, then `first` to 1; behind the word end that is position 2.
  for (int64_t end = count; first < end;) {
    const int64_t middle = first + (end - first) / 2;
    if (label_at(middle) < label) {
      first = middle + 1;
    } else {
      end = middle;
    }
  }
  return first < count && label_at(first) == label ? first + state.has_termination : -1;
}

}  // namespace speech
