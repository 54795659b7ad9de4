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

// The library's data can be computed from an FST; all others come from files.
template <typename Data>
constexpr bool kIsComputable = std::is_same_v<Data, fst::LabelReachableData<int>>;

// Whether a stream holds the library's data to the end: over input labels or not, with a table of
// relabelled labels or not, the table, the final label, the sets of intervals.
inline bool HoldsLibraryData(std::istream& stream) {
  FstScanner scanner(stream);
  const auto skip = [&scanner] {
    uint8_t reach_input, has_labels;
    int64_t size, num_sets;
    if (!scanner.Read(&reach_input) || !scanner.Read(&has_labels)) return false;
    if (reach_input > 1 || has_labels > 1) return false;
    if (has_labels != 0 && (!scanner.Read(&size) || !scanner.Skip(size, 8))) return false;
    if (!scanner.Skip(1, 4) || !scanner.Read(&num_sets)) return false;
    for (int64_t i = 0; i < num_sets; ++i) {
      if (!scanner.Read(&size) || !scanner.Skip(size, 8) || !scanner.Skip(1, 4)) return false;
    }
    return num_sets >= 0;
  };
  const bool complete = skip();
  scanner.Rewind();
  return complete;
}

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
      if (kIsComputable<Data> && !HoldsLibraryData(stream)) return nullptr;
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

// Makes a lookahead type known by its name. In a file, after the header: a magic number, the inner
// FST with a header of its own, whether there are data, the pair.
template <typename F>
class LookAheadTypeRegisterer : public FstTypeRegisterer<F> {
 public:
  using Arc = typename F::Arc;

  LookAheadTypeRegisterer() : FstTypeRegisterer<F>(&Read, &Convert) {}

 private:
  // Takes the parts as they are; the constructors of F would number the labels anew.
  struct Assembled : F {
    explicit Assembled(std::shared_ptr<typename F::Impl> impl) : F(std::move(impl)) {}
  };

  static fst::Fst<Arc>* Read(std::istream& stream, const fst::FstReadOptions& options) {
    const auto failed = [&options](const char* what) {
      LOG(ERROR) << "AddOnImpl::Read: " << what << ": " << options.source;
      return nullptr;
    };
    const fst::FstHeader& header = *options.header;
    if (header.ArcType() != Arc::Type() || header.Version() < 1) return failed("Bad FST header");
    int32_t magic = 0;
    fst::ReadType(stream, &magic);
    if (magic != fst::kAddOnMagicNumber) return failed("Bad add-on header");

    fst::FstReadOptions inner_options(options);
    inner_options.header = nullptr;
    const std::unique_ptr<typename F::FST> inner(
        ReadComplete<typename F::FST>(stream, inner_options));
    if (inner == nullptr) return nullptr;

    uint8_t present = 0;
    if (!fst::ReadType(stream, &present)) return failed("Read failed");
    // The library's InitMatcher needs a pair, be it an empty one.
    const std::shared_ptr<typename F::D> data(present != 0 ? F::D::Read(stream, inner_options)
                                                           : new typename F::D(nullptr, nullptr));
    if (data == nullptr || !Fits(*data, *inner)) return failed("Read failed");
    return new Assembled(std::make_shared<typename F::Impl>(*inner, header.FstType(), data));
  }

  // The library looks its own data up by state.
  static bool Fits(const typename F::D& data, const typename F::FST& inner) {
    if constexpr (kIsComputable<typename F::MatcherData>) {
      for (const auto* half : {data.First(), data.Second()}) {
        if (half != nullptr && half->NumIntervalSets() != inner.NumStates()) return false;
      }
    }
    return true;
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
