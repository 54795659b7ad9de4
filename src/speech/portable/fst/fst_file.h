#ifndef SPEECH_PORTABLE_FST_FST_FILE_H_
#define SPEECH_PORTABLE_FST_FST_FILE_H_

#include <fst/compact-fst.h>
#include <fst/const-fst.h>
#include <fst/fst.h>
#include <fst/register.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <string>

#include "base/logging.h"

namespace speech {

// Reads an FST of any registered type, mapped where it can be when `map` is set. Null after an
// ERROR line, also for a file that is cut or damaged.
std::unique_ptr<fst::StdFst> ReadFst(const std::string& path, bool map);
// The same from the current position of a file that holds more; `path` is the file's.
std::unique_ptr<fst::StdFst> ReadFst(std::istream& stream, const std::string& path, bool map);

// Steps over the parts of an FST file to see that they are complete, before the library reads them:
// it allocates and maps by the numbers that it finds. All steps answer false at the end of the
// stream.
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

// Steps over what follows the header and the symbols of an FST. The project's own types check that
// themselves when they read it.
template <typename F>
struct FstBody {
  static bool Skip(const fst::FstHeader&, FstScanner*) { return true; }
};

template <typename Arc, typename Unsigned>
struct FstBody<fst::ConstFst<Arc, Unsigned>> {
  static bool Skip(const fst::FstHeader& header, FstScanner* scanner) {
    constexpr int64_t kStateSize = sizeof(typename Arc::Weight) + 4 * sizeof(Unsigned);
    const bool aligned = IsAligned(header);
    return (!aligned || scanner->Align()) && scanner->Skip(header.NumStates(), kStateSize) &&
           (!aligned || scanner->Align()) && scanner->Skip(header.NumArcs(), sizeof(Arc));
  }
};

template <typename Arc, typename ArcCompactor, typename Element, typename Cache>
struct FstBody<fst::CompactFst<
    Arc, fst::CompactArcCompactor<ArcCompactor, uint32_t, fst::CompactArcStore<Element, uint32_t>>,
    Cache>> {
  static bool Skip(const fst::FstHeader& header, FstScanner* scanner) {
    const bool aligned = IsAligned(header);
    uint32_t num_elements;  // the last offset
    return (!aligned || scanner->Align()) && scanner->Skip(header.NumStates(), 4) &&
           scanner->Read(&num_elements) && (!aligned || scanner->Align()) &&
           scanner->Skip(num_elements, sizeof(Element));
  }
};

template <typename Arc>
struct FstBody<fst::VectorFst<Arc>> {
  static bool Skip(const fst::FstHeader& header, FstScanner* scanner) {
    using Weight = typename Arc::Weight;
    for (int64_t s = 0; s < header.NumStates(); ++s) {
      int64_t num_arcs;
      if (!scanner->Skip(1, sizeof(Weight)) || !scanner->Read(&num_arcs) ||
          !scanner->Skip(num_arcs, 12 + sizeof(Weight))) {
        return false;
      }
    }
    return header.NumStates() >= 0;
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
                         (scanner.SkipSymbols(header) && FstBody<F>::Skip(header, &scanner)));
  scanner.Rewind();
  if (complete) return F::Read(stream, options);
  LOG(ERROR) << "Fst::Read: Incomplete " << F().Type() << " FST: " << options.source;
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
