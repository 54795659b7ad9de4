/*
 * Stores a letter-level graph of a back-off language model as a trie in bit strings and byte
 * arrays, and answers arc lookups straight from them. A Builder walks the source graph once and
 * numbers its states, then Fill copies the arrays into one region; Read gets the same region from
 * a file and checks it before use. Both end in PointIntoData, which sets the pointers and rank
 * indexes that the lookups share. Describe splits a state's arcs into kinds, FillArc and FindArc
 * convert between positions and arcs, and TransitionTarget works out the targets that are not
 * stored.
 */
#include "speech/portable/fst/compact/compact_composed_lexicon_lm_fst.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include "base/logging.h"
#include "speech/portable/fst/compact/louds_lm.h"
#include "speech/portable/fst/read_region.h"

// After the FST's header:
//
//   int32    whether shrunk storage is used      from version 3 on
//   int64    numbers of states, final states, tree arcs, tree arcs with a weight, implicit word
//            ends, implicit word ends with a weight
//   float32  cost of a step of weight
//   float32  smallest weight                     from version 2 on
//   packed   labels, weights, transition weights in shrunk storage
//   zeros    up to a multiple of 16, in aligned files
//
// Then one region, whose arrays RegionSizes lists: bits in 64-bit words, then bytes and the int32
// back-off states, without gaps. A tree arc is known by the state that it leads to, and has weight
// 0 unless its bit says otherwise. A weight is a number of steps above the smallest, or 254 for
// infinity.

namespace speech {
namespace {

using fst::StdArc;
using fst::TropicalShortWeight;

constexpr int32_t kFileVersion = 3;
constexpr int32_t kMinFileVersion = 1;
// Label of the arcs that end a word. FillArc supplies it for implicit word ends, which have no
// entry among the labels.
constexpr int32_t kWordEnd = 1;
// Labels are stored in one byte each.
constexpr int32_t kMaxLabel = 255;
// Finite weights take the steps 0 to 253, so that none of them collides with the 254 that stands
// for infinity.
constexpr double kMaxWeightSteps = 253;
// Declared without being computed, for built and read graphs alike. The input checks in Build and
// the fixed order of arcs in FillArc have to keep agreeing with this list.
constexpr uint64_t kProperties =
    fst::kAcceptor | fst::kIDeterministic | fst::kODeterministic | fst::kEpsilons |
    fst::kIEpsilons | fst::kOEpsilons | fst::kILabelSorted | fst::kOLabelSorted | fst::kWeighted |
    fst::kCyclic | fst::kInitialAcyclic | fst::kNotTopSorted | fst::kAccessible |
    fst::kCoAccessible | fst::kNotString | fst::kExpanded;

}  // namespace

// Numbers the states and collects the arrays in one breadth-first walk from the unigram state.
class CompactComposedLexiconLmFstImpl::Builder {
 public:
  explicit Builder(const fst::Fst<StdArc>& fst) : fst_(fst) {}

  // False after an ERROR line.
  bool Build();
  // Needs a Build that returned true, since it takes the counts and arrays from what the walk
  // collected.
  void Fill(CompactComposedLexiconLmFstImpl* impl, bool use_shrunk_storage) const;

 private:
  // Has to run before the first AddChild, because Quantize scales by the range found here.
  bool FindWeightRange();
  void AddChild(int32_t state, int32_t label, float weight);
  bool AddState(int32_t state);
  uint8_t Quantize(StdArc::Weight weight) const;

  const fst::Fst<StdArc>& fst_;
  // Both ends of the range start at 0, so it includes 0 even when the source has only positive or
  // only negative weights.
  float min_weight_ = 0;
  float max_weight_ = 0;
  // Also the queue of the walk: AddChild appends while Build goes through it by index.
  std::vector<int32_t> states_;   // of the source, in the new order
  std::vector<int32_t> numbers_;  // the new number of each, or -1

  // Bits are pushed per state or per arc, while the value arrays hold entries only for the set
  // bits. The number of ones before a position is therefore the index of its value.
  BitString louds_bits_, final_bits_, has_weight_bits_, has_transition_bits_;
  BitString has_transition_weight_bits_;
  std::vector<uint8_t> backoff_weights_, final_weights_;
  // Source numbers are kept until Fill, as the walk may not have reached the target of a back-off
  // arc yet.
  std::vector<int32_t> backoff_states_;  // of the source; -1 for none
  // Wider than the bytes that they hold because the shrunk storage is built from 64-bit values;
  // Fill narrows them for plain storage.
  std::vector<uint64_t> labels_, weights_, transition_weights_;
};

bool CompactComposedLexiconLmFstImpl::Builder::Build() {
  // Sorted labels put the back-off arc, label 0, first and let FindChild use binary search;
  // determinism gives a label at most one arc per state.
  constexpr uint64_t kRequired = fst::kAcceptor | fst::kIDeterministic | fst::kIEpsilons |
                                 fst::kAccessible | fst::kILabelSorted;
  if (fst_.Start() == fst::kNoStateId || fst_.Properties(kRequired, true) != kRequired) {
    LOG(ERROR) << "Input FST not compatible with CompactComposedLexiconLmFst";
    return false;
  }
  if (!FindWeightRange()) {
    LOG(ERROR) << "Input FST has labels larger than max allowed value of " << kMaxLabel;
    return false;
  }
  const int32_t unigram_state = FindUnigramState(fst_);
  if (unigram_state == fst::kNoStateId) return false;
  // The two states get the fixed numbers 0 and 1, so they have to differ.
  if (unigram_state == fst_.Start()) {
    LOG(ERROR) << "Could not identify unigram state";
    return false;
  }

  numbers_.assign(fst::CountStates(fst_), -1);
  // An extra arc leads to state 0, with label 0 and no weight, and a zero bit closes its group.
  // Every state, state 0 included, then has one incoming tree arc, so that n states have n arcs
  // and 2n + 1 bits: n ones, one zero per state and this extra zero.
  louds_bits_.push_back(true);
  labels_.push_back(0);
  has_weight_bits_.push_back(false);
  numbers_[unigram_state] = 0;
  states_.push_back(unigram_state);
  louds_bits_.push_back(false);
  // Hung below state 0 before the state's own arcs are looked at, so the start becomes state 1, as
  // Start() reports. Its label 0 is smaller than any letter, which keeps the children of state 0
  // sorted.
  AddChild(fst_.Start(), 0, 0);
  // An index and not an iterator, since AddState makes the vector grow. The loop ends when no
  // state has brought in a new one.
  for (size_t i = 0; i < states_.size(); ++i) {
    if (!AddState(states_[i])) return false;
  }
  return true;
}

// Finds the smallest and the largest weight. False when the labels are not as they should be.
bool CompactComposedLexiconLmFstImpl::Builder::FindWeightRange() {
  const auto note_weight = [this](StdArc::Weight weight) {
    // Infinity has a code of its own; in the range it would make the step infinite.
    if (!std::isfinite(weight.Value())) return;
    min_weight_ = std::min(min_weight_, weight.Value());
    max_weight_ = std::max(max_weight_, weight.Value());
  };
  for (fst::StateIterator<fst::Fst<StdArc>> states(fst_); !states.Done(); states.Next()) {
    note_weight(fst_.Final(states.Value()));
    for (fst::ArcIterator<fst::Fst<StdArc>> arcs(fst_, states.Value()); !arcs.Done(); arcs.Next()) {
      note_weight(arcs.Value().weight);
      if (arcs.Value().ilabel > kMaxLabel) return false;
    }
  }
  return true;
}

void CompactComposedLexiconLmFstImpl::Builder::AddChild(int32_t state, int32_t label,
                                                        float weight) {
  // The number is taken before the push, so it is the index that the state is about to get.
  // Children of one state are added in a row and thus have consecutive numbers in the order of
  // their labels.
  numbers_[state] = states_.size();
  states_.push_back(state);
  louds_bits_.push_back(true);
  labels_.push_back(label);
  // Indexed by the number of the child, like the label. Only weights other than 0 get an entry, so
  // weights_ may be shorter than labels_.
  has_weight_bits_.push_back(weight != 0);
  if (weight != 0) weights_.push_back(Quantize(weight));
}

bool CompactComposedLexiconLmFstImpl::Builder::AddState(int32_t state) {
  const bool is_final = fst_.Final(state) != StdArc::Weight::Zero();
  final_bits_.push_back(is_final);
  // The three arrays for final states grow together, one entry each, so that one rank serves them
  // all. Without a back-off arc the entry keeps an infinite weight and -1.
  if (is_final) {
    final_weights_.push_back(Quantize(fst_.Final(state)));
    backoff_weights_.push_back(TropicalShortWeight::Zero().Value());
    backoff_states_.push_back(-1);
  }
  bool has_transition = false;
  for (fst::ArcIterator<fst::Fst<StdArc>> arcs(fst_, state); !arcs.Done(); arcs.Next()) {
    const StdArc& arc = arcs.Value();
    if (arc.ilabel == 0) {
      // Back-off entries exist for final states only, so there would be no place for this one.
      if (!is_final) {
        LOG(ERROR) << "State " << state << " has a backoff arc but is not final.";
        return false;
      }
      backoff_weights_.back() = Quantize(arc.weight);
      backoff_states_.back() = arc.nextstate;
    } else if (numbers_[arc.nextstate] < 0) {
      AddChild(arc.nextstate, arc.ilabel, arc.weight.Value());
    } else {
      if (has_transition) {
        LOG(ERROR) << "Improper FST structure: state " << state
                   << " has more than one context transition arc.";
        return false;
      }
      has_transition = true;
      const bool has_weight = arc.weight != StdArc::Weight::One();
      has_transition_weight_bits_.push_back(has_weight);
      if (has_weight) transition_weights_.push_back(Quantize(arc.weight));
    }
  }
  has_transition_bits_.push_back(has_transition);
  // Closes the group of ones that AddChild pushed for this state's children. A state without
  // children adds just this zero.
  louds_bits_.push_back(false);
  return true;
}

// Maps a finite weight linearly to 0 to 253. With a range from 0 to 10 a step is 10 / 253, about
// 0.04, and weight 10 becomes 253 steps, which DecodeWeight turns back into 10.
uint8_t CompactComposedLexiconLmFstImpl::Builder::Quantize(StdArc::Weight weight) const {
  if (weight == StdArc::Weight::Zero()) return TropicalShortWeight::Zero().Value();
  // The range includes 0, so both ends are 0 here and so is every finite weight. The scale below
  // would divide by zero.
  if (max_weight_ == min_weight_) return 0;
  const double steps = (double{weight.Value()} - min_weight_) *
                       (kMaxWeightSteps / (double{max_weight_} - min_weight_));
  return QuantizeWeight(steps).Value();
}

void CompactComposedLexiconLmFstImpl::Builder::Fill(CompactComposedLexiconLmFstImpl* impl,
                                                    bool use_shrunk_storage) const {
  // The flag and the counts come first, because DataSize computes the size of the region from
  // them.
  impl->use_shrunk_storage_ = use_shrunk_storage;
  impl->weight_min_ = min_weight_;
  impl->weight_step_ = (max_weight_ - min_weight_) / kMaxWeightSteps;
  impl->num_states_ = states_.size();
  impl->num_final_states_ = final_weights_.size();
  impl->num_arcs_ = labels_.size();
  impl->num_weighted_arcs_ = weights_.size();
  impl->num_transitions_ = has_transition_weight_bits_.size();
  impl->num_weighted_transitions_ = transition_weights_.size();

  impl->data_.reset(fst::MappedFile::Allocate(impl->DataSize()));
  char* data = static_cast<char*>(impl->data_->mutable_data());
  const auto append = [&data](const auto& values) {
    const size_t size = values.size() * sizeof values[0];
    // The data pointer of an empty vector may be null, which memcpy does not allow even for size
    // 0.
    if (size > 0) std::memcpy(data, values.data(), size);
    data += size;
  };
  // The order of the appends has to be that of RegionSizes, which PointIntoData and IsSound go by.
  for (const BitString* bits : {&louds_bits_, &final_bits_, &has_weight_bits_,
                                &has_transition_bits_, &has_transition_weight_bits_}) {
    append(bits->words());
  }
  append(backoff_weights_);
  std::vector<int32_t> backoff_states;
  // All states are numbered by now. The -1 of a final state without a back-off arc becomes 0,
  // which keeps every entry a valid state number.
  for (int32_t state : backoff_states_) backoff_states.push_back(state < 0 ? 0 : numbers_[state]);
  append(backoff_states);
  append(final_weights_);
  // Shrunk arrays live outside the region, so RegionSizes leaves them out and Write stores them
  // separately.
  if (use_shrunk_storage) {
    impl->labels_.packed = fst::ShrunkDataAndReader(labels_, 3);
    impl->weights_.packed = fst::ShrunkDataAndReader(weights_, 3);
    impl->transition_weights_.packed = fst::ShrunkDataAndReader(transition_weights_, 3);
  } else {
    for (const auto* values : {&labels_, &weights_, &transition_weights_}) {
      append(std::vector<uint8_t>(values->begin(), values->end()));
    }
  }
  impl->PointIntoData();
}

CompactComposedLexiconLmFstImpl::CompactComposedLexiconLmFstImpl() {
  SetType("compact_composed_lexicon_lm");
  SetProperties(kProperties);
}

CompactComposedLexiconLmFstImpl::CompactComposedLexiconLmFstImpl(const fst::Fst<StdArc>& fst,
                                                                 bool use_shrunk_storage)
    : CompactComposedLexiconLmFstImpl() {
  Builder builder(fst);
  // On failure data_ stays null, so Start() gives kNoStateId and the error property tells the
  // caller.
  if (builder.Build()) {
    builder.Fill(this, use_shrunk_storage);
  } else {
    SetProperties(fst::kError, fst::kError);
  }
}

// The one description of the region's layout. Sizes depend only on the counts and the storage
// flag, so both must be set before a call. A new array has to be added at the same place in Fill
// and PointIntoData, and IsSound picks arrays by their index here.
std::vector<std::pair<const char*, int64_t>> CompactComposedLexiconLmFstImpl::RegionSizes() const {
  std::vector<std::pair<const char*, int64_t>> sizes = {
      {"louds_bits", BitBytes(num_states_ + num_arcs_ + 1)},
      {"final_bits", BitBytes(num_states_)},
      {"has_weight_bits", BitBytes(num_arcs_)},
      {"has_transition_bits", BitBytes(num_states_)},
      {"has_transition_weight_bits", BitBytes(num_transitions_)},
      {"backoff_weights", num_final_states_},
      {"backoff_states", 4 * num_final_states_},
      {"final_weights", num_final_states_},
  };
  if (!use_shrunk_storage_) {
    sizes.emplace_back("labels", num_arcs_);
    sizes.emplace_back("weights", num_weighted_arcs_);
    sizes.emplace_back("transition_weights", num_weighted_transitions_);
  }
  return sizes;
}

int64_t CompactComposedLexiconLmFstImpl::DataSize() const {
  VLOG(2) << "CompactComposedLexiconLmFst storage size:";
  int64_t total = 0;
  for (const auto& [name, size] : RegionSizes()) {
    VLOG(2) << "  " << name << ": " << size;
    total += size;
  }
  VLOG(2) << "  total: " << total;
  return total;
}

void CompactComposedLexiconLmFstImpl::PointIntoData() {
  const auto sizes = RegionSizes();
  const uint8_t* data = static_cast<const uint8_t*>(data_->data());
  size_t next = 0;
  // Returns the start of the next array and moves past it, so the calls below must follow
  // RegionSizes one by one.
  const auto take = [&] {
    const uint8_t* const array = data;
    data += sizes[next++].second;
    return array;
  };
  const auto take_bits = [&](int64_t num_bits, fst::BitmapIndex* index,
                             bool enable_select = false) {
    index->BuildIndex(reinterpret_cast<const uint64_t*>(take()), num_bits, enable_select,
                      enable_select);
  };
  // Only the tree needs select, for finding children and parents; the others are used for single
  // bits and ranks.
  take_bits(num_states_ + num_arcs_ + 1, &louds_bits_, /*enable_select=*/true);
  take_bits(num_states_, &final_bits_);
  take_bits(num_arcs_, &has_weight_bits_);
  take_bits(num_states_, &has_transition_bits_);
  take_bits(num_transitions_, &has_transition_weight_bits_);
  backoff_weights_ = take();
  backoff_states_ = take();
  final_weights_ = take();
  // The data pointers of the three Bytes stay null, which makes their operator[] read the packed
  // arrays.
  if (use_shrunk_storage_) return;
  labels_.data = take();
  weights_.data = take();
  transition_weights_.data = take();
}

// Whether sizes can be computed from the counts.
bool CompactComposedLexiconLmFstImpl::HasSaneCounts(int64_t max_count) const {
  // The upper limits are checked before sizes are computed, so the sums and the product by 4 in
  // RegionSizes cannot overflow. The int32 limit is there because state numbers have that type.
  for (const int64_t count : {num_states_, num_final_states_, num_arcs_, num_weighted_arcs_,
                              num_transitions_, num_weighted_transitions_}) {
    if (count < 0 || count > max_count || count > std::numeric_limits<int32_t>::max()) return false;
  }
  // State 0 and the start always exist, and each state has exactly one incoming tree arc.
  return num_states_ >= 2 && num_arcs_ == num_states_;
}

// Whether lookups stay within the data and end.
bool CompactComposedLexiconLmFstImpl::IsSound() const {
  std::vector<const char*> arrays = {static_cast<const char*>(data_->data())};
  for (const auto& [name, size] : RegionSizes()) arrays.push_back(arrays.back() + size);
  // Lookups use the rank of a bit as an index into a value array. The index stays inside when the
  // bit string has exactly as many ones as the array has entries.
  const auto has_ones = [&arrays](int array, int64_t num_bits, int64_t num_ones) {
    const auto* bits = reinterpret_cast<const uint64_t*>(arrays[array]);
    return static_cast<int64_t>(CountOnes(bits, num_bits)) == num_ones;
  };
  if (!IsTrieShape(reinterpret_cast<const uint64_t*>(arrays[0]), num_states_) ||
      !has_ones(1, num_states_, num_final_states_) || !has_ones(2, num_arcs_, num_weighted_arcs_) ||
      !has_ones(3, num_states_, num_transitions_) ||
      !has_ones(4, num_transitions_, num_weighted_transitions_)) {
    return false;
  }
  // Back-off states are followed without a further range check in TransitionTarget and handed out
  // as arc targets. The array follows byte data and may be unaligned, hence the memcpy.
  for (int64_t i = 0; i < num_final_states_; ++i) {
    int32_t state;
    std::memcpy(&state, arrays[6] + 4 * i, sizeof state);
    if (state < 0 || state >= num_states_) return false;
  }
  return !use_shrunk_storage_ ||
         (labels_.packed.Holds(num_arcs_) && weights_.packed.Holds(num_weighted_arcs_) &&
          transition_weights_.packed.Holds(num_weighted_transitions_));
}

bool CompactComposedLexiconLmFstImpl::Read(std::istream& stream,
                                           const fst::FstReadOptions& options) {
  fst::FstHeader header;
  if (!ReadHeader(stream, options, kMinFileVersion, &header)) return false;
  SetProperties(kProperties);
  int32_t use_shrunk_storage = 0;
  // Older files have no such field and use plain storage.
  if (header.Version() >= 3) fst::ReadType(stream, &use_shrunk_storage);
  use_shrunk_storage_ = use_shrunk_storage > 0;
  for (int64_t* count : {&num_states_, &num_final_states_, &num_arcs_, &num_weighted_arcs_,
                         &num_transitions_, &num_weighted_transitions_}) {
    fst::ReadType(stream, count);
  }
  fst::ReadType(stream, &weight_step_);
  // For version 1 the smallest weight stays 0, its initial value.
  if (header.Version() >= 2) fst::ReadType(stream, &weight_min_);
  const bool aligned = (header.GetFlags() & fst::FstHeader::IS_ALIGNED) != 0;
  bool complete = static_cast<bool>(stream);
  if (use_shrunk_storage_) {
    // The packed arrays come before the padding and the region. After a failure the rest are
    // skipped, and so is the region, which leaves data_ null for the error below.
    for (Bytes* bytes : {&labels_, &weights_, &transition_weights_}) {
      complete = complete && bytes->packed.Read(stream, options, aligned);
    }
  }
  if (complete && aligned && !fst::AlignInput(stream)) {
    LOG(ERROR) << "CompactComposedLexiconLmFst::Read: Alignment failed: " << options.source;
    return false;
  }
  // Each count has at least a bit in the region.
  if (complete && HasSaneCounts(8 * BytesLeft(stream))) {
    data_ = ReadRegion(stream, options, DataSize(), /*align=*/false);
  }
  // A null data_ covers short headers, bad packed arrays, bad counts and a region that could not
  // be read. IsSound needs the data, so it must come second.
  if (data_ == nullptr || !IsSound()) {
    LOG(ERROR) << "CompactComposedLexiconLmFst::Read: Read failed: " << options.source;
    return false;
  }
  PointIntoData();
  return true;
}

// Writes the fields in the order in which Read takes them, in the newest version whatever version
// was read. An object without data cannot be written.
bool CompactComposedLexiconLmFstImpl::Write(std::ostream& stream,
                                            const fst::FstWriteOptions& options) const {
  CHECK(data_ != nullptr);
  fst::FstHeader header;
  header.SetStart(Start());
  header.SetNumStates(num_states_);
  WriteHeader(stream, options, kFileVersion, &header);
  fst::WriteType(stream, static_cast<int32_t>(use_shrunk_storage_));
  for (const int64_t count : {num_states_, num_final_states_, num_arcs_, num_weighted_arcs_,
                              num_transitions_, num_weighted_transitions_}) {
    fst::WriteType(stream, count);
  }
  fst::WriteType(stream, weight_step_);
  fst::WriteType(stream, weight_min_);
  if (use_shrunk_storage_) {
    for (const Bytes* bytes : {&labels_, &weights_, &transition_weights_}) {
      if (!bytes->packed.Write(stream)) return false;
    }
  }
  if (options.align && !fst::AlignOutput(stream)) {
    LOG(ERROR) << "Could not align file during write after header";
    return false;
  }
  stream.write(static_cast<const char*>(data_->data()), DataSize());
  return static_cast<bool>(stream);
}

// The inverse of Quantize, up to the rounding to whole steps.
fst::StdArc::Weight CompactComposedLexiconLmFstImpl::DecodeWeight(uint8_t weight) const {
  if (TropicalShortWeight(weight) == TropicalShortWeight::Zero()) return Weight::Zero();
  return weight_min_ + weight_step_ * weight;
}

fst::StdArc::Weight CompactComposedLexiconLmFstImpl::Final(StateId s) const {
  // The rank counts the ones before s. With final bits 1, 1, 0, 1, state 3 has rank 2 and owns the
  // third entry.
  return final_bits_.Get(s) ? DecodeWeight(final_weights_[final_bits_.Rank1(s)]) : Weight::Zero();
}

// Where a final state backs off to.
fst::StdArc::StateId CompactComposedLexiconLmFstImpl::BackoffState(StateId s) const {
  StateId backoff;
  std::memcpy(&backoff, backoff_states_ + 4 * final_bits_.Rank1(s), sizeof backoff);
  return backoff;
}

CompactComposedLexiconLmFstImpl::StateData CompactComposedLexiconLmFstImpl::Describe(
    StateId s) const {
  const TrieChildren children(louds_bits_, s);
  StateData state;
  state.state = s;
  // State 0 has no shorter context, so the entries that it has as a final state are not shown as
  // an arc.
  state.has_backoff = s != 0 && final_bits_.Get(s);
  state.has_transition = s != 0 && has_transition_bits_.Get(s);
  // The start state hangs below state 0, but no arc leads there.
  state.first_child = s == 0 ? 2 : children.first;
  state.num_children = s == 0 ? children.count - 1 : children.count;
  state.num_arcs = state.has_backoff + state.has_transition + state.num_children;
  return state;
}

// Turns a position into an arc. In a state with a back-off arc, a word end and three children,
// position 0 is the back-off, 1 the word end and 2 to 4 the children. Weights and labels of tree
// arcs are decoded only when `fields` asks for them.
void CompactComposedLexiconLmFstImpl::FillArc(const StateData& state, size_t position,
                                              uint8_t fields, Arc* arc) const {
  const bool wants_weight = (fields & fst::kArcWeightValue) != 0;
  if (state.has_backoff && position == 0) {
    arc->ilabel = arc->olabel = 0;
    if (wants_weight) arc->weight = DecodeWeight(backoff_weights_[final_bits_.Rank1(state.state)]);
    arc->nextstate = BackoffState(state.state);
    return;
  }
  // Cannot wrap around: position 0 of a state with a back-off arc has returned above.
  position -= state.has_backoff;
  if (state.has_transition && position == 0) {
    arc->ilabel = arc->olabel = kWordEnd;
    if (wants_weight) {
      const size_t i = has_transition_bits_.Rank1(state.state);
      arc->weight = has_transition_weight_bits_.Get(i)
                        ? DecodeWeight(transition_weights_[has_transition_weight_bits_.Rank1(i)])
                        : Weight::One();
    }
    // Computed on request only, as it spells a whole word through the trie.
    if (fields & fst::kArcNextStateValue) arc->nextstate = TransitionTarget(state.state);
    return;
  }
  const StateId child = state.first_child + position - state.has_transition;
  if (fields & (fst::kArcILabelValue | fst::kArcOLabelValue)) {
    arc->ilabel = arc->olabel = labels_[child];
  }
  if (wants_weight) {
    arc->weight = has_weight_bits_.Get(child)
                      ? DecodeWeight(weights_[has_weight_bits_.Rank1(child)])
                      : Weight::One();
  }
  arc->nextstate = child;
}

// Binary search for the first child whose label is not below `label`. Among labels 42, 82, 122, a
// search for 82 halves to the first child, passes it and stops at the second. With no children or
// only smaller labels, `first` reaches `end`, and the label there is not read.
fst::StdArc::StateId CompactComposedLexiconLmFstImpl::FindChild(StateId first, int32_t count,
                                                                int32_t label) const {
  const StateId end = first + count;
  while (count > 0) {
    const int32_t half = count / 2;
    if (labels_[first + half] < label) {
      first += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  return first < end && labels_[first] == label ? first : fst::kNoStateId;
}

// Gives the position that FillArc expects, or -1. kNoLabel asks for the back-off arc, while label
// 0 itself finds nothing.
int64_t CompactComposedLexiconLmFstImpl::FindArc(const StateData& state, int32_t label) const {
  if (label == fst::kNoLabel) return state.has_backoff ? 0 : -1;
  if (label < kWordEnd || label > kMaxLabel) return -1;
  // The implicit word end follows the back-off arc, if there is one, so its position is 0 or 1.
  if (label == kWordEnd && state.has_transition) return state.has_backoff;
  const StateId child = FindChild(state.first_child, state.num_children, label);
  if (child == fst::kNoStateId) return -1;
  return state.has_backoff + state.has_transition + child - state.first_child;
}

// The longest context that the history with the word just spelled, which ends in `s`, leads to.
fst::StdArc::StateId CompactComposedLexiconLmFstImpl::TransitionTarget(StateId s) const {
  // Collects the labels from `s` up to the context where the word began, which is the nearest
  // final state above or state 0. For a word 42, 82 the vector is 1, 82, 42, so reading it from
  // the back gives the word and then its end. `s` must not be state 0, which has no parent state.
  std::vector<uint8_t> letters = {kWordEnd};  // last first
  StateId context = s;
  do {
    letters.push_back(labels_[context]);
    context = TrieParent(louds_bits_, context);
  } while (context != 0 && !final_bits_.Get(context));

  // The context itself is not tried, since a word end stored there would have been a child of `s`.
  // Each round spells the word from the next shorter context, and the first that has it to the end
  // wins. If even state 0 lacks it, no history is left and the result is 0.
  while (context != 0) {
    const StateId backoff = BackoffState(context);
    // Also makes the loop end for any data, as the context number falls in each round.
    if (backoff >= context) return 0;  // shorter contexts have smaller numbers
    StateId next = backoff;
    for (size_t i = letters.size(); i > 0 && next != fst::kNoStateId; --i) {
      // For state 0 this includes the start, whose label 0 sorts first and equals no letter, so
      // the search still works.
      const TrieChildren children(louds_bits_, next);
      next = FindChild(children.first, children.count, letters[i - 1]);
    }
    if (next != fst::kNoStateId) return next;
    context = backoff;
  }
  return 0;
}

}  // namespace speech
