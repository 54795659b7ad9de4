#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPACT_LM_FST_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPACT_LM_FST_H_

#include <fst/expanded-fst.h>
#include <fst/extensions/ngram/bitmap-index.h>
#include <fst/extensions/ngram/ngram-fst.h>
#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>

#include "speech/portable/fst/single_arc_matcher.h"
#include "speech/portable/fst/tropical_short_weight.h"

namespace speech {

class CompactLmFst;

// The data of a CompactLmFst. Does not change once it is built or read.
class CompactLmFstImpl : public fst::internal::FstImpl<fst::StdArc> {
 public:
  using Arc = fst::StdArc;

  // An arc of the n-gram structure, whose labels are short ones.
  struct ShortArc {
    using Label = uint16_t;
    using Weight = fst::TropicalShortWeight;
    using StateId = int32_t;

    ShortArc() = default;
    ShortArc(Label label, Label, Weight weight, StateId nextstate)
        : ilabel(label), weight(weight), nextstate(nextstate) {}
    static const std::string& Type();

    union {
      Label ilabel;
      Label olabel;
    };
    Weight weight;
    StateId nextstate;
  };

  CompactLmFstImpl();
  // An error is a property of the result.
  explicit CompactLmFstImpl(const fst::Fst<fst::StdArc>& lm);

  static std::shared_ptr<CompactLmFstImpl> Read(std::istream& stream,
                                                const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

  StateId Start() const { return ngram_.Start(); }
  Weight Final(StateId s) const;
  size_t NumArcs(StateId s) const;
  size_t NumInputEpsilons(StateId s) const { return s == 0 ? 0 : 1; }
  size_t NumOutputEpsilons(StateId s) const { return s == 0 ? 0 : 1; }
  StateId NumStates() const { return ngram_.NumStates(); }

 private:
  friend class fst::ArcIterator<CompactLmFst>;
  friend class CompactLmFstMatcher;

  bool HasShortLabel(int32_t label) const { return lm_words_.Get(label); }
  uint16_t GetShortLabel(int32_t label) const { return lm_words_.Rank1(label); }
  int32_t GetLabel(uint16_t short_label) const { return lm_words_.Select1(short_label); }
  float Cost(fst::TropicalShortWeight weight) const { return weight_step_ * weight.Value(); }
  Weight DecodeWeight(fst::TropicalShortWeight weight) const;
  Weight UnigramWeight(int32_t label) const;  // of a label without a short label

  size_t DataSize() const;
  void PointIntoData();
  bool IsSound() const;

  int32_t num_labels_ = 0;
  int32_t num_unigram_weights_ = 0;
  bool has_final_weights_ = false;
  float weight_step_ = 0;
  uint64_t ngram_size_ = 0;
  std::unique_ptr<fst::MappedFile> data_;
  fst::NGramFst<ShortArc> ngram_;
  fst::BitmapIndex lm_words_;  // the labels that have short ones
  const uint8_t* unigram_weights_ = nullptr;
};

// A back-off n-gram language model in little memory, used in place in its file.
//
// The words of the n-grams are numbered anew with 16 bits; the others are only unigrams and have
// nothing but a weight of one byte. State 0 is the unigram state, whose arcs cover all labels;
// words that the model lacks have infinite weight there. Threads may share the FST, but not an
// iterator or a matcher.
class CompactLmFst : public fst::ImplToExpandedFst<CompactLmFstImpl> {
 public:
  CompactLmFst() : ImplToExpandedFst(std::make_shared<CompactLmFstImpl>()) {}
  explicit CompactLmFst(const fst::Fst<fst::StdArc>& lm)
      : ImplToExpandedFst(std::make_shared<CompactLmFstImpl>(lm)) {}
  CompactLmFst(const CompactLmFst&) = default;

  CompactLmFst* Copy(bool /*safe*/ = false) const override { return new CompactLmFst(*this); }

  // Null after an ERROR line.
  static CompactLmFst* Read(std::istream& stream, const fst::FstReadOptions& options);

  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const override {
    return GetImpl()->Write(stream, options);
  }
  bool Write(const std::string& source) const override { return WriteFile(source); }

  void InitStateIterator(fst::StateIteratorData<fst::StdArc>* data) const override;
  void InitArcIterator(StateId s, fst::ArcIteratorData<fst::StdArc>* data) const override;
  fst::MatcherBase<fst::StdArc>* InitMatcher(fst::MatchType match_type) const override;

 private:
  friend class fst::ArcIterator<CompactLmFst>;
  friend class CompactLmFstMatcher;

  explicit CompactLmFst(std::shared_ptr<CompactLmFstImpl> impl) : ImplToExpandedFst(impl) {}
};

}  // namespace speech

namespace fst {

// The labels of state 0 in order; elsewhere the back-off arc, then the words by label. Computes
// what the flags ask for.
template <>
class ArcIterator<speech::CompactLmFst> : public ArcIteratorBase<StdArc> {
 public:
  using StateId = StdArc::StateId;

  ArcIterator(const speech::CompactLmFst& fst, StateId s);

  bool Done() const override { return position_ >= num_arcs_; }
  const StdArc& Value() const override;
  void Next() override { Seek(position_ + 1); }
  size_t Position() const override { return position_; }
  void Reset() override { Seek(0); }
  void Seek(size_t position) override;
  uint8_t Flags() const override { return flags_; }
  void SetFlags(uint8_t flags, uint8_t mask) override;

 private:
  const speech::CompactLmFstImpl* const impl_;
  const bool is_unigram_state_;
  const size_t num_arcs_;
  size_t position_ = 0;
  uint8_t flags_ = kArcValueFlags;
  mutable ArcIterator<NGramFst<speech::CompactLmFstImpl::ShortArc>> ngram_arcs_;
  mutable uint8_t known_ = 0;  // the fields of `arc_` that hold
  mutable StdArc arc_;
};

}  // namespace fst

namespace speech {

class CompactLmFstMatcher : public SingleArcMatcher<fst::StdArc> {
 public:
  CompactLmFstMatcher(const CompactLmFst& fst, fst::MatchType match_type);

  CompactLmFstMatcher* Copy(bool /*safe*/ = false) const override {
    return new CompactLmFstMatcher(fst_, match_type_);
  }
  const CompactLmFst& GetFst() const override { return fst_; }

 private:
  void EnterState(StateId s) override;
  bool FindArc(Label label, Arc* arc) override;

  const CompactLmFst fst_;
  const CompactLmFstImpl& impl_;
  fst::NGramFstMatcher<CompactLmFstImpl::ShortArc> ngram_matcher_;
  fst::ArcIterator<CompactLmFst> unigrams_;
  StateId state_ = fst::kNoStateId;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPACT_LM_FST_H_
