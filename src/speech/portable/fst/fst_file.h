#ifndef SPEECH_PORTABLE_FST_FST_FILE_H_
#define SPEECH_PORTABLE_FST_FST_FILE_H_

#include <fst/compact-fst.h>
#include <fst/const-fst.h>
#include <fst/fst.h>
#include <fst/register.h>
#include <fst/vector-fst.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <istream>
#include <memory>
#include <string>
#include <vector>

#include "base/logging.h"

namespace speech {

// Reads an FST of any registered type, mapped where it can be when `map` is set. Null after an
// ERROR line, also for a file that is cut or damaged. It begins where the stream stands and need
// not be all that the file holds; `path` is the file's.
std::unique_ptr<fst::StdFst> ReadFst(std::istream& stream, const std::string& path, bool map);

// Walks over the parts of an FST file to see that they are complete and sound, before the library
// reads them: it allocates, maps and goes by the numbers that it finds. All steps answer false at
// the end of the stream.
class FstScanner {
 public:
  explicit FstScanner(std::istream& stream);

  // Puts the stream back where it was.
  void Rewind();

  template <typename T>
  bool Read(T* value) {
    if (left() < static_cast<int64_t>(sizeof *value)) return false;
    position_ += sizeof *value;
    return static_cast<bool>(stream_.read(reinterpret_cast<char*>(value), sizeof *value));
  }
  // Shows each of `count` values of this type to `is_sound`, until one is not.
  template <typename T, typename IsSound>
  bool ReadEach(int64_t count, const IsSound& is_sound) {
    constexpr int64_t kBlock = 4096;
    if (count < 0 || count > left() / static_cast<int64_t>(sizeof(T))) return false;
    std::vector<char> block(std::min(count, kBlock) * sizeof(T));
    for (; count > 0; count -= kBlock) {
      const int64_t size = std::min(count, kBlock);
      if (!stream_.read(block.data(), size * sizeof(T))) return false;
      position_ += size * sizeof(T);
      const T* const values = reinterpret_cast<const T*>(block.data());
      if (!std::all_of(values, values + size, is_sound)) return false;
    }
    return true;
  }
  bool Skip(int64_t count, int64_t size);
  bool Align() { return Skip(-position_ & 15, 1); }
  bool ReadHeader(fst::FstHeader* header);
  bool SkipSymbols(const fst::FstHeader& header);

 private:
  int64_t left() const { return end_ - position_; }
  bool SkipString(int max_size);

  std::istream& stream_;
  const int64_t start_;
  int64_t position_;
  int64_t end_;
};

inline bool IsAligned(const fst::FstHeader& header) {
  return header.Version() == 1 || (header.GetFlags() & fst::FstHeader::IS_ALIGNED) != 0;
}

// Checks what follows the header and the symbols of an FST, and steps over it. The project's own
// types check that themselves when they read it.
template <typename F>
struct FstBody {
  static bool Check(const fst::FstHeader&, FstScanner*) { return true; }
};

inline bool IsState(int64_t state, const fst::FstHeader& header) {
  return state >= 0 && state < header.NumStates();
}
inline bool HasSoundStart(const fst::FstHeader& header) {
  return header.Start() == fst::kNoStateId || IsState(header.Start(), header);
}

template <typename Arc, typename Unsigned>
struct FstBody<fst::ConstFst<Arc, Unsigned>> {
  static bool Check(const fst::FstHeader& header, FstScanner* scanner) {
    struct State {
      typename Arc::Weight final_weight;
      Unsigned first_arc;
      Unsigned num_arcs;
      Unsigned num_input_epsilons;
      Unsigned num_output_epsilons;
    };
    const auto has_arcs = [&header](const State& state) {
      return uint64_t{state.first_arc} + state.num_arcs <=
                 static_cast<uint64_t>(header.NumArcs()) &&
             state.num_input_epsilons <= state.num_arcs &&
             state.num_output_epsilons <= state.num_arcs;
    };
    const auto leads_on = [&header](const Arc& arc) { return IsState(arc.nextstate, header); };
    const bool aligned = IsAligned(header);
    return HasSoundStart(header) && (!aligned || scanner->Align()) &&
           scanner->ReadEach<State>(header.NumStates(), has_arcs) &&
           (!aligned || scanner->Align()) && scanner->ReadEach<Arc>(header.NumArcs(), leads_on);
  }
};

// For each state, the place of its first element; then the elements. An element is an arc or, as
// the first of a state, that the state is final.
template <typename Arc, typename ArcCompactor, typename Element, typename Cache>
struct FstBody<fst::CompactFst<
    Arc, fst::CompactArcCompactor<ArcCompactor, uint32_t, fst::CompactArcStore<Element, uint32_t>>,
    Cache>> {
  static bool Check(const fst::FstHeader& header, FstScanner* scanner) {
    std::vector<uint32_t> places;
    const auto add_place = [&places](uint32_t place) {
      if (place < (places.empty() ? 0 : places.back())) return false;
      places.push_back(place);
      return true;
    };
    const bool aligned = IsAligned(header);
    if (!HasSoundStart(header) || header.NumStates() < 0 || (aligned && !scanner->Align()) ||
        !scanner->ReadEach<uint32_t>(header.NumStates() + 1, add_place) ||
        (aligned && !scanner->Align())) {
      return false;
    }
    const ArcCompactor compactor;
    uint32_t place = 0;
    size_t state = 0;
    const auto is_sound = [&](const Element& element) {
      while (places[state + 1] <= place) ++state;
      const bool is_first = places[state] == place++;
      const Arc arc = compactor.Expand(state, element);
      return (is_first && arc.ilabel == fst::kNoLabel) || IsState(arc.nextstate, header);
    };
    return places[0] == 0 && scanner->ReadEach<Element>(places.back(), is_sound);
  }
};

template <typename Arc>
struct FstBody<fst::VectorFst<Arc>> {
  static bool Check(const fst::FstHeader& header, FstScanner* scanner) {
    // An arc as it is written.
    struct StoredArc {
      char labels[8];
      char weight[sizeof(typename Arc::Weight)];
      char nextstate[4];
    };
    const auto leads_on = [&header](const StoredArc& arc) {
      int32_t state;
      std::memcpy(&state, arc.nextstate, sizeof state);
      return IsState(state, header);
    };
    for (int64_t s = 0; s < header.NumStates(); ++s) {
      int64_t num_arcs;
      if (!scanner->Skip(1, sizeof(typename Arc::Weight)) || !scanner->Read(&num_arcs) ||
          !scanner->ReadEach<StoredArc>(num_arcs, leads_on)) {
        return false;
      }
    }
    return header.NumStates() >= 0 && HasSoundStart(header);
  }
};

// Reads an FST of type F, whose header may come with the options. Null after an ERROR line.
template <typename F>
F* ReadComplete(std::istream& stream, const fst::FstReadOptions& options) {
  FstScanner scanner(stream);
  fst::FstHeader header;
  if (options.header != nullptr) header = *options.header;
  const bool complete = (options.header != nullptr || scanner.ReadHeader(&header)) &&
                        (header.FstType() != F().Type() ||  // the library will say so
                         (scanner.SkipSymbols(header) && FstBody<F>::Check(header, &scanner)));
  scanner.Rewind();
  if (complete) return F::Read(stream, options);
  LOG(ERROR) << "Fst::Read: Incomplete or damaged " << F().Type() << " FST: " << options.source;
  return nullptr;
}

// Makes an FST type known by its name, for static initialisers. The library's own registration
// would read without looking at sizes first.
template <typename F>
class FstTypeRegisterer {
 public:
  using Arc = typename F::Arc;

  FstTypeRegisterer() : FstTypeRegisterer(&Read, &Convert) {}

 protected:
  using Entry = fst::FstRegisterEntry<Arc>;

  FstTypeRegisterer(typename Entry::Reader reader, typename Entry::Converter converter) {
    fst::FstRegister<Arc>::GetRegister()->SetEntry(F().Type(), Entry(reader, converter));
  }

 private:
  static fst::Fst<Arc>* Read(std::istream& stream, const fst::FstReadOptions& options) {
    return ReadComplete<F>(stream, options);
  }
  static fst::Fst<Arc>* Convert(const fst::Fst<Arc>& fst) { return new F(fst); }
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_FST_FILE_H_
