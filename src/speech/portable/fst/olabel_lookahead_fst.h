#ifndef SPEECH_PORTABLE_FST_OLABEL_LOOKAHEAD_FST_H_
#define SPEECH_PORTABLE_FST_OLABEL_LOOKAHEAD_FST_H_

#include <fst/matcher-fst.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <type_traits>
#include <utility>

#include "speech/portable/fst/compact/stored_label_reachable.h"
#include "speech/portable/fst/fst_file.h"

namespace speech {

// The reachability data of an FST, for matching on its input and on its output labels. Either half
// may be missing.
template <typename Data>
class ReachabilityPair {
 public:
  ReachabilityPair(std::shared_ptr<Data> first, std::shared_ptr<Data> second)
      : first_(std::move(first)), second_(std::move(second)) {}

  const Data* First() const { return first_.get(); }
  const Data* Second() const { return second_.get(); }
  std::shared_ptr<Data> SharedFirst() const { return first_; }
  std::shared_ptr<Data> SharedSecond() const { return second_; }

  // Null when a half that is there cannot be read.
  static ReachabilityPair* Read(std::istream& stream, const fst::FstReadOptions& options) {
    std::shared_ptr<Data> halves[2];
    for (auto& half : halves) {
      uint8_t present = 0;
      if (!fst::ReadType(stream, &present)) return nullptr;
      if (present == 0) continue;
      half.reset(Data::Read(stream, options));
      if (half == nullptr) return nullptr;
    }
    return new ReachabilityPair(halves[0], halves[1]);
  }
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const {
    for (const Data* half : {First(), Second()}) {
      fst::WriteType(stream, half != nullptr);
      if (half != nullptr && !half->Write(stream, options)) return false;
    }
    return true;
  }

 private:
  std::shared_ptr<Data> first_;
  std::shared_ptr<Data> second_;
};

// The library's data can be computed from an FST; all others come from files.
template <typename Data>
constexpr bool kIsComputable = std::is_same_v<Data, fst::LabelReachableData<int>>;

template <typename Data, typename Accumulator>
using LabelReachable =
    std::conditional_t<kIsComputable<Data>,
                       fst::LabelReachable<typename Accumulator::Arc, Accumulator, Data>,
                       StoredLabelReachable<typename Accumulator::Arc, Accumulator, Data>>;

// Matches on an FST of type F, and tells from the data which output labels lead on.
template <typename F, typename Data,
          typename Accumulator = fst::FastLogAccumulator<typename F::Arc>>
using OLabelLookAheadMatcher =
    fst::LabelLookAheadMatcher<fst::SortedMatcher<F>, fst::olabel_lookahead_flags, Accumulator,
                               LabelReachable<Data, Accumulator>>;

// Computed data number the output labels anew; stored data go by the labels of their FST.
template <typename Data, typename Arc>
struct LookAheadInit {
  template <typename Impl>
  explicit LookAheadInit(std::shared_ptr<Impl>* impl) {
    if constexpr (kIsComputable<Data>) {
      if ((*impl)->GetAddOn()->Second() != nullptr) fst::LabelLookAheadRelabeler<Arc>{impl};
    }
  }
};

// An FST of type F with data for looking ahead on its output labels.
template <typename F, typename Data, const char* name>
using OLabelLookAheadFst =
    fst::MatcherFst<F, OLabelLookAheadMatcher<F, Data>, name, LookAheadInit<Data, typename F::Arc>,
                    ReachabilityPair<Data>>;

// In a file: a magic number, the inner FST with a header of its own, whether there are data, the
// pair.
template <typename F, typename Matcher, const char* name, typename Init, typename Data>
struct FstBody<fst::MatcherFst<F, Matcher, name, Init, ReachabilityPair<Data>>> {
  static bool Skip(const fst::FstHeader&, FstScanner* scanner) {
    int32_t magic;
    if (!scanner->Read(&magic)) return false;
    if (magic != fst::kAddOnMagicNumber) return true;  // the library says so
    fst::FstHeader inner;
    if (!scanner->ReadHeader(&inner)) return false;
    if (inner.FstType() != F().Type()) return true;  // likewise
    if (!scanner->SkipSymbols(inner) || !FstBody<F>::Skip(inner, scanner)) return false;
    return !kIsComputable<Data> || SkipPair(scanner);
  }

 private:
  static bool SkipPair(FstScanner* scanner) {
    uint8_t present;
    if (!scanner->Read(&present)) return false;
    for (int half = 0; half < 2 && present != 0; ++half) {
      uint8_t half_present;
      if (!scanner->Read(&half_present)) return false;
      if (half_present != 0 && !SkipLibraryData(scanner)) return false;
    }
    return true;
  }
  // Over input labels?, with a table of relabelled labels?, the table, final label, sets of
  // intervals.
  static bool SkipLibraryData(FstScanner* scanner) {
    uint8_t has_labels;
    int64_t size;
    if (!scanner->Skip(1, 1) || !scanner->Read(&has_labels)) return false;
    if (has_labels != 0 && (!scanner->Read(&size) || !scanner->Skip(size, 8))) return false;
    int64_t num_sets;
    if (!scanner->Skip(1, 4) || !scanner->Read(&num_sets)) return false;
    for (int64_t i = 0; i < num_sets; ++i) {
      if (!scanner->Read(&size) || !scanner->Skip(size, 8) || !scanner->Skip(1, 4)) return false;
    }
    return num_sets >= 0;
  }
};

// Makes a lookahead type known by its name.
template <typename F>
class LookAheadTypeRegisterer : public FstTypeRegisterer<F> {
 public:
  using Base = FstTypeRegisterer<F>;
  using Arc = typename F::Arc;

  LookAheadTypeRegisterer() : Base(&Read, &Convert) {}

 private:
  static fst::Fst<Arc>* Read(std::istream& stream, const fst::FstReadOptions& options) {
    std::unique_ptr<F> fst(Base::ReadComplete(stream, options));
    // The library's InitMatcher needs a pair, be it an empty one.
    if (fst != nullptr && fst->GetAddOn() == nullptr) {
      return new F(fst->GetFst(), std::make_shared<typename F::D>(nullptr, nullptr));
    }
    return fst.release();
  }
  static fst::Fst<Arc>* Convert(const fst::Fst<Arc>& fst) {
    if constexpr (kIsComputable<typename F::MatcherData>) {
      return new F(fst);
    } else {
      FSTERROR() << "MutableIntervalSets not implemented";
      return nullptr;
    }
  }
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_OLABEL_LOOKAHEAD_FST_H_
