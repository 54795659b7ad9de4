/*
 * Packs a back-off language model into one block of memory, the same bytes that its file holds,
 * and serves it as an FST of standard arcs. The constructor gathers words and weights, gives short
 * labels to words that need more than a unigram weight, lets fst::NGramFst lay out the relabeled
 * model, and appends a bitmap and weight bytes. Reading checks the block and sets up the same
 * views on it. Iterator and matcher translate labels by ranks in the bitmap, so short labels must
 * keep the order of the full ones.
 */
#include "speech/portable/fst/compact/compact_lm_fst.h"

#include <fst/connect.h>
#include <fst/vector-fst.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"
#include "speech/portable/fst/compact/louds_lm.h"
#include "speech/portable/fst/read_region.h"

// After the FST's header and up to byte 128 of the file:
//
//   int32    number of labels, one more than the largest
//   int32    number of unigram weights
//   byte     whether there are final weights; else all are 0
//   float32  cost of a step of weight
//   int64    size of the n-gram structure
//   zeros    up to a multiple of 16, in aligned files
//
// Then, as one region:
//
//   the n-gram structure in the layout of fst::NGramFst, and zeros up to a multiple of 8
//   uint64...  a bit for each label: it has a short label, the number of such labels before it
//   bytes      the unigram weight of each label without a short one
//
// A weight is a number of steps, or 254 for infinity.

namespace speech {
namespace {

using fst::StdArc;
using fst::TropicalShortWeight;
using ShortArc = CompactLmFstImpl::ShortArc;

constexpr int32_t kFileVersion = 2;
constexpr int32_t kMinFileVersion = 2;
constexpr int64_t kMaxHeaderSize = 128;
// Short labels run from 1 to 65534: 0 is for the back-off, and 65535 is what fst::kNoLabel becomes
// in 16 bits, with which FindArc() asks for the back-off arc.
constexpr size_t kMaxShortLabels = 65534;
// The largest finite weight becomes 253 steps, one below the 254 that means infinity.
constexpr double kMaxWeightSteps = 253;

// The counts in front of an n-gram structure.
struct NgramCounts {
  uint64_t num_states;
  uint64_t num_futures;
  uint64_t num_final;
};

// Checks what lookups in the n-gram structure rely on.
bool IsNgramStructure(const char* data, uint64_t size) {
  NgramCounts counts;
  if (size < sizeof counts) return false;
  std::memcpy(&counts, data, sizeof counts);
  const auto& [num_states, num_futures, num_final] = counts;
  // The first comparisons keep the computation of the storage from wrapping round.
  if (num_states < 2 || num_states > size || num_futures > size || num_final > num_states ||
      fst::NGramFst<ShortArc>::Impl::Storage(num_states, num_futures, num_final) > size) {
    return false;
  }
  const auto* context_bits = reinterpret_cast<const uint64_t*>(data + sizeof counts);
  const uint64_t* future_bits = context_bits + BitBytes(2 * num_states + 1) / 8;
  const uint64_t* final_bits = future_bits + BitBytes(num_futures + num_states + 1) / 8;
  // The third context bit says that state 0 has a child. Among the future bits, num_futures ones
  // leave num_states + 1 zeros, which enclose the futures of the states, so the first bit must be
  // a zero. The numbers of ones must agree with the counts, as ranks in these bits serve as
  // indices.
  return IsTrieShape(context_bits, num_states) && (context_bits[0] & 4) != 0 &&
         (future_bits[0] & 1) == 0 &&
         CountOnes(future_bits, num_futures + num_states + 1) == num_futures &&
         CountOnes(final_bits, num_states) == num_final;
}

struct LmWord {
  int32_t label;
  float unigram_cost;
};

// Labels by short label: 0, then the words of the n-grams.
std::vector<int32_t> ChooseShortLabels(std::vector<LmWord> words) {
  if (words.size() > kMaxShortLabels) {
    // Moves the 65534 cheapest words to the front without sorting the rest. Words without a
    // unigram have infinite cost and are left out first.
    std::nth_element(
        words.begin(), words.begin() + kMaxShortLabels, words.end(),
        [](const LmWord& a, const LmWord& b) { return a.unigram_cost < b.unigram_cost; });
    words.resize(kMaxShortLabels);
  }
  std::vector<int32_t> labels = {0};
  for (const LmWord& word : words) labels.push_back(word.label);
  // Sorting makes the index the short label and keeps the order of the words, which ranks in the
  // bitmap rely on. Words 7 and 3 give {0, 3, 7}, so 7 gets short label 2.
  std::sort(labels.begin(), labels.end());
  return labels;
}

// The part of the model that has short labels, with them.
fst::StdVectorFst Relabel(const fst::Fst<StdArc>& lm, const std::vector<int32_t>& labels) {
  fst::StdVectorFst relabeled;
  relabeled.AddStates(fst::CountStates(lm));
  relabeled.SetStart(lm.Start());
  for (fst::StateIterator<fst::Fst<StdArc>> states(lm); !states.Done(); states.Next()) {
    const int32_t s = states.Value();
    relabeled.SetFinal(s, lm.Final(s));
    for (fst::ArcIterator<fst::Fst<StdArc>> arcs(lm, s); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      const auto found = std::lower_bound(labels.begin(), labels.end(), arc.olabel);
      // Back-off arcs stay, since 0 is the first entry of the labels. Arcs of words without a
      // short label are dropped; their unigrams come back as weight bytes.
      if (found == labels.end() || *found != arc.olabel) continue;
      const int32_t short_label = found - labels.begin();
      relabeled.AddArc(s, StdArc(short_label, short_label, arc.weight, arc.nextstate));
    }
  }
  fst::Connect(&relabeled);
  return relabeled;
}

fst::VectorFst<ShortArc> Quantize(const fst::StdVectorFst& lm, double steps_per_cost,
                                  bool has_final_weights) {
  const auto quantize = [&](StdArc::Weight weight) {
    if (weight == StdArc::Weight::Zero()) return TropicalShortWeight::Zero();
    // With a largest weight of 0 steps_per_cost is infinite, and 0 times infinity is not a number,
    // so a weight of 0 must not reach the product.
    return weight.Value() == 0 ? TropicalShortWeight::One()
                               : QuantizeWeight(weight.Value() * steps_per_cost);
  };
  fst::VectorFst<ShortArc> quantized;
  quantized.AddStates(lm.NumStates());
  quantized.SetStart(lm.Start());
  for (int32_t s = 0; s < lm.NumStates(); ++s) {
    // When skipped, the finals stay infinite in the structure, and Final() answers One without
    // looking at them.
    if (has_final_weights) quantized.SetFinal(s, quantize(lm.Final(s)));
    for (fst::ArcIterator<fst::StdVectorFst> arcs(lm, s); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      quantized.AddArc(s, ShortArc(arc.ilabel, arc.ilabel, quantize(arc.weight), arc.nextstate));
    }
  }
  return quantized;
}

}  // namespace

const std::string& CompactLmFstImpl::ShortArc::Type() {
  static const std::string* const type = new std::string("short");
  return *type;
}

CompactLmFstImpl::CompactLmFstImpl() {
  SetType("compact_lm");
  SetProperties(ngram_.Properties(fst::kFstProperties, false));
}

CompactLmFstImpl::CompactLmFstImpl(const fst::Fst<StdArc>& lm) : CompactLmFstImpl() {
  const int32_t unigram_state = FindUnigramState(lm);
  if (unigram_state == fst::kNoStateId) {
    SetProperties(fst::kError, fst::kError);
    return;
  }

  float max_weight = 0;
  const auto note_weight = [&](StdArc::Weight weight) {
    if (std::isfinite(weight.Value())) max_weight = std::max(max_weight, weight.Value());
  };
  int32_t max_word = 0;
  absl::flat_hash_map<int32_t, float> lm_words;  // with their unigram costs
  for (fst::StateIterator<fst::Fst<StdArc>> states(lm); !states.Done(); states.Next()) {
    const int32_t s = states.Value();
    note_weight(lm.Final(s));
    has_final_weights_ |= lm.Final(s) != StdArc::Weight::One();
    for (fst::ArcIterator<fst::Fst<StdArc>> arcs(lm, s); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      note_weight(arc.weight);
      max_word = std::max(max_word, arc.olabel);
      // A word that just leads from the unigram state back to it needs nothing but its weight. One
      // with an arc elsewhere, or to another state, needs a short label.
      if (arc.olabel != 0 && (s != unigram_state || arc.nextstate != unigram_state)) {
        lm_words.emplace(arc.olabel, std::numeric_limits<float>::infinity());
      }
    }
  }
  for (fst::ArcIterator<fst::Fst<StdArc>> arcs(lm, unigram_state); !arcs.Done(); arcs.Next()) {
    const auto word = lm_words.find(arcs.Value().olabel);
    if (word != lm_words.end()) word->second = arcs.Value().weight.Value();
  }

  std::vector<LmWord> words;
  for (const auto& [label, cost] : lm_words) words.push_back({label, cost});
  const std::vector<int32_t> short_labels = ChooseShortLabels(std::move(words));
  num_labels_ = max_word + 1;
  // Label 0 has a bit but is not deducted, so there is a byte to spare: with largest word 9 and 3
  // words with short labels, 10 - 3 = 7 bytes serve 6 labels.
  num_unigram_weights_ = num_labels_ - (short_labels.size() - 1);
  weight_step_ = max_weight / kMaxWeightSteps;
  VLOG(1) << "max_word=" << max_word << " max_weight=" << max_weight
          << " # word_labels=" << lm_words.size() << " num_short_labels=" << short_labels.size() - 1
          << " has_final_weights=" << has_final_weights_;

  const double steps_per_cost = kMaxWeightSteps / max_weight;
  const fst::NGramFst<ShortArc> ngram(
      Quantize(Relabel(lm, short_labels), steps_per_cost, has_final_weights_));
  if (ngram.Properties(fst::kError, false) != 0) {
    SetProperties(fst::kError, fst::kError);
    return;
  }
  // DataSize() adds up this size and the two label counts, so they must be set before the memory
  // is allocated.
  ngram_size_ = ngram.StorageSize();
  data_.reset(fst::MappedFile::Allocate(DataSize()));
  char* const data = static_cast<char*>(data_->mutable_data());
  std::memset(data, 0, DataSize());
  size_t size;
  std::memcpy(data, ngram.GetData(&size), ngram_size_);
  auto* const lm_words_bits = reinterpret_cast<uint64_t*>(data + (ngram_size_ + 7) / 8 * 8);
  for (int32_t label : short_labels) fst::BitmapIndex::Set(lm_words_bits, label);
  auto* const weights = reinterpret_cast<uint8_t*>(lm_words_bits + BitBytes(num_labels_) / 8);
  // Infinity is the default, so labels that the model lacks keep it.
  std::memset(weights, TropicalShortWeight::Zero().Value(), num_unigram_weights_);
  // Builds the index over the bitmap, so its bits must be complete by now; the loop below needs it
  // for ranks. The weight bytes can still change, as they are read in place.
  PointIntoData();
  for (fst::ArcIterator<fst::Fst<StdArc>> arcs(lm, unigram_state); !arcs.Done(); arcs.Next()) {
    const StdArc& arc = arcs.Value();
    if (HasShortLabel(arc.olabel)) continue;
    const double steps = arc.weight.Value() == 0 ? 0 : arc.weight.Value() * steps_per_cost;
    weights[lm_words_.Rank0(arc.olabel)] = QuantizeWeight(steps).Value();
  }
  // A word used in a longer n-gram but without a unigram has a short label and no arc in state 0,
  // where positions would then no longer follow from short labels.
  if (!IsSound()) {
    LOG(ERROR) << "CompactLmFst: A word of the model has no unigram";
    ngram_ = fst::NGramFst<ShortArc>();  // without states
    SetProperties(fst::kError, fst::kError);
  }
}

size_t CompactLmFstImpl::DataSize() const {
  return (ngram_size_ + 7) / 8 * 8 + BitBytes(num_labels_) + num_unigram_weights_;
}

// Sets up views on the block and an index over the bitmap. The block itself is not copied, so
// `data_` must outlast the views.
void CompactLmFstImpl::PointIntoData() {
  const char* const data = static_cast<const char*>(data_->data());
  ngram_ = fst::NGramFst<ShortArc>(data, /*owned=*/false);
  const auto* lm_words = reinterpret_cast<const uint64_t*>(data + (ngram_size_ + 7) / 8 * 8);
  lm_words_.BuildIndex(lm_words, num_labels_, /*enable_select_0_index=*/false,
                       /*enable_select_1_index=*/true);
  unigram_weights_ = reinterpret_cast<const uint8_t*>(lm_words + BitBytes(num_labels_) / 8);
}

// Whether every label has its place, either among the unigrams of the n-gram structure or among the
// unigram weights.
bool CompactLmFstImpl::IsSound() const {
  // Counts label 0 as well, hence the 1 added or taken off below. State 0 must have an arc for
  // each word with a short label, because the iterator expects short label k at position k - 1.
  // There may be more weight bytes than labels that use them, but not fewer.
  const size_t num_short_labels = lm_words_.Rank1(num_labels_);
  return HasShortLabel(0) && num_short_labels <= kMaxShortLabels + 1 &&
         ngram_.NumArcs(0) == num_short_labels - 1 &&
         num_labels_ - num_short_labels <= static_cast<size_t>(num_unigram_weights_);
}

std::shared_ptr<CompactLmFstImpl> CompactLmFstImpl::Read(std::istream& stream,
                                                         const fst::FstReadOptions& options) {
  auto impl = std::make_shared<CompactLmFstImpl>();
  fst::FstHeader header;
  if (!impl->ReadHeader(stream, options, kMinFileVersion, &header)) return nullptr;
  fst::ReadType(stream, &impl->num_labels_);
  fst::ReadType(stream, &impl->num_unigram_weights_);
  uint8_t has_final_weights = 0;
  fst::ReadType(stream, &has_final_weights);
  impl->has_final_weights_ = has_final_weights != 0;
  fst::ReadType(stream, &impl->weight_step_);
  fst::ReadType(stream, &impl->ngram_size_);
  if ((header.GetFlags() & fst::FstHeader::IS_ALIGNED) != 0 && !fst::AlignInput(stream)) {
    LOG(ERROR) << "CompactLmFst::Read: Alignment failed: " << options.source;
    return nullptr;
  }
  // The sizes come from the file and are held against the bytes left before DataSize() works with
  // them; a huge ngram_size_ could wrap round when it is rounded up.
  const int64_t bytes_left = BytesLeft(stream);
  if (stream && impl->num_labels_ > 0 && impl->num_unigram_weights_ >= 0 && bytes_left > 0 &&
      impl->ngram_size_ <= static_cast<uint64_t>(bytes_left)) {
    impl->data_ = ReadRegion(stream, options, impl->DataSize(), /*align=*/false);
  }
  if (impl->data_ == nullptr) {
    LOG(ERROR) << "CompactLmFst::Read: Read failed: " << options.source;
    return nullptr;
  }
  // The order matters: PointIntoData() hands the block to NGramFst, which finds its arrays by the
  // counts in it, and IsSound() needs the views and the index that result.
  if (IsNgramStructure(static_cast<const char*>(impl->data_->data()), impl->ngram_size_)) {
    impl->PointIntoData();
    if (impl->IsSound()) return impl;
  }
  LOG(ERROR) << "CompactLmFst::Read: Malformed file: " << options.source;
  return nullptr;
}

bool CompactLmFstImpl::Write(std::ostream& stream, const fst::FstWriteOptions& options) const {
  CHECK(data_ != nullptr);
  const std::streamoff start = stream.tellp();
  NgramCounts counts;
  std::memcpy(&counts, data_->data(), sizeof counts);
  fst::FstHeader header;
  header.SetStart(Start());
  header.SetNumStates(NumStates());
  header.SetNumArcs(counts.num_futures + counts.num_states - 1 + num_unigram_weights_);
  WriteHeader(stream, options, kFileVersion, &header);
  fst::WriteType(stream, num_labels_);
  fst::WriteType(stream, num_unigram_weights_);
  fst::WriteType(stream, static_cast<uint8_t>(has_final_weights_));
  fst::WriteType(stream, weight_step_);
  fst::WriteType(stream, ngram_size_);
  if (options.align && !fst::AlignOutput(stream)) {
    LOG(ERROR) << "Could not align file during write after header";
    return false;
  }
  CHECK(stream.tellp() - start <= kMaxHeaderSize) << "Header is larger than expected.";
  stream.write(static_cast<const char*>(data_->data()), DataSize());
  return static_cast<bool>(stream);
}

fst::StdArc::Weight CompactLmFstImpl::Final(StateId s) const {
  return has_final_weights_ ? DecodeWeight(ngram_.Final(s)) : Weight::One();
}

size_t CompactLmFstImpl::NumArcs(StateId s) const {
  // State 0 has an arc for each label from 1 up, even for words that the model lacks.
  if (s == 0) return num_labels_ - 1;
  // The base class counts without the scratch memory that NGramFst keeps, and without the back-off.
  using Base = fst::ImplToFst<fst::NGramFst<ShortArc>::Impl, fst::ExpandedFst<ShortArc>>;
  return ngram_.Base::NumArcs(s) + 1;
}

fst::StdArc::Weight CompactLmFstImpl::DecodeWeight(TropicalShortWeight weight) const {
  // Without this case the 254 steps would pass for a finite cost just above the largest.
  return weight == TropicalShortWeight::Zero() ? Weight::Zero() : Weight(Cost(weight));
}

fst::StdArc::Weight CompactLmFstImpl::UnigramWeight(int32_t label) const {
  // The rank counts the labels below this one that have no short label. With short labels for 0, 3
  // and 7, label 5 has 1, 2 and 4 before it and so index 3.
  return DecodeWeight(TropicalShortWeight(unigram_weights_[lm_words_.Rank0(label)]));
}

CompactLmFst* CompactLmFst::Read(std::istream& stream, const fst::FstReadOptions& options) {
  auto impl = CompactLmFstImpl::Read(stream, options);
  return impl ? new CompactLmFst(std::move(impl)) : nullptr;
}

void CompactLmFst::InitStateIterator(fst::StateIteratorData<StdArc>* data) const {
  data->base = nullptr;
  data->nstates = NumStates();
}

void CompactLmFst::InitArcIterator(StateId s, fst::ArcIteratorData<StdArc>* data) const {
  data->base = new fst::ArcIterator<CompactLmFst>(*this, s);
}

fst::MatcherBase<StdArc>* CompactLmFst::InitMatcher(fst::MatchType match_type) const {
  // Without states, the library's own matcher does.
  return Start() == fst::kNoStateId ? nullptr : new CompactLmFstMatcher(*this, match_type);
}

// Input and output labels are equal, so the n-gram matcher looks at input labels whatever the
// match type. The copy of the FST keeps the shared data alive for `impl_` and `ngram_matcher_`,
// which refer to it, and must be declared before them.
CompactLmFstMatcher::CompactLmFstMatcher(const CompactLmFst& fst, fst::MatchType match_type)
    : SingleArcMatcher(match_type),
      fst_(fst),
      impl_(*fst_.GetImpl()),
      ngram_matcher_(&impl_.ngram_, fst::MATCH_INPUT),
      unigrams_(fst_, 0) {}

void CompactLmFstMatcher::EnterState(StateId s) {
  state_ = s;
  ngram_matcher_.SetState(s);
}

bool CompactLmFstMatcher::FindArc(Label label, Arc* arc) {
  // fst::kNoLabel, which is -1, passes and asks for the back-off arc.
  if (label < fst::kNoLabel || label >= impl_.num_labels_) return false;
  const bool is_word = label != fst::kNoLabel;
  if (is_word && state_ == 0) {
    // Word w is at position w - 1 in state 0, so no search is needed. Words that the model lacks
    // have an arc of infinite weight there, which counts as not found.
    unigrams_.Seek(label - 1);
    *arc = unigrams_.Value();
    return arc->weight != Weight::Zero();
  }
  // Without a label the n-gram matcher finds the back-off arc.
  constexpr auto kNoShortLabel = static_cast<uint16_t>(fst::kNoLabel);
  // A word without a short label has no arcs outside state 0.
  if (is_word && !impl_.HasShortLabel(label)) return false;
  if (!ngram_matcher_.Find(is_word ? impl_.GetShortLabel(label) : kNoShortLabel)) return false;
  const ShortArc& short_arc = ngram_matcher_.Value();
  const Label arc_label = is_word ? label : 0;
  *arc = Arc(arc_label, arc_label, impl_.Cost(short_arc.weight), short_arc.nextstate);
  return true;
}

}  // namespace speech

namespace fst {

ArcIterator<speech::CompactLmFst>::ArcIterator(const speech::CompactLmFst& fst, StateId s)
    : impl_(fst.GetImpl()),
      is_unigram_state_(s == 0),
      num_arcs_(impl_->NumArcs(s)),
      ngram_arcs_(impl_->ngram_, s) {}

void ArcIterator<speech::CompactLmFst>::Seek(size_t position) {
  // In state 0 positions follow the full labels, not the n-gram structure; Value() seeks there
  // once it knows that the word has a short label.
  if (!is_unigram_state_) ngram_arcs_.Seek(position);
  position_ = position;
  known_ = 0;
}

void ArcIterator<speech::CompactLmFst>::SetFlags(uint8_t flags, uint8_t mask) {
  flags_ = (flags_ & ~mask) | (flags & kArcValueFlags & mask);
  ngram_arcs_.SetFlags(flags_, kArcValueFlags);
}

const StdArc& ArcIterator<speech::CompactLmFst>::Value() const {
  // Fields worked out at this position are kept, so asking for labels first and the weight later
  // costs the weight alone.
  const uint8_t wanted = flags_ & ~known_;
  if (wanted == 0) return arc_;
  known_ |= wanted;
  const int32_t label = position_ + 1;  // in the unigram state
  if (is_unigram_state_) {
    arc_.ilabel = arc_.olabel = label;
    // Searches for a label ask for labels alone.
    if ((wanted & (kArcWeightValue | kArcNextStateValue)) == 0) return arc_;
    if (!impl_->HasShortLabel(label)) {
      if (wanted & kArcWeightValue) arc_.weight = impl_->UnigramWeight(label);
      arc_.nextstate = 0;
      return arc_;
    }
    // With short labels for 0, 3 and 7, word 7 has short label 2 and is the second arc of state 0
    // in the structure, at position 1.
    ngram_arcs_.Seek(impl_->GetShortLabel(label) - 1);
  }
  const speech::CompactLmFstImpl::ShortArc& arc = ngram_arcs_.Value();
  if (!is_unigram_state_ && (wanted & (kArcILabelValue | kArcOLabelValue))) {
    // The back-off arc has short label 0, which becomes label 0 because the bitmap has a bit for
    // it.
    arc_.ilabel = arc_.olabel = impl_->GetLabel(arc.ilabel);
  }
  if (wanted & kArcWeightValue) arc_.weight = impl_->Cost(arc.weight);
  if (wanted & kArcNextStateValue) arc_.nextstate = arc.nextstate;
  return arc_;
}

}  // namespace fst
