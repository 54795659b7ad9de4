#ifndef SPEECH_PORTABLE_FST_READ_REGION_H_
#define SPEECH_PORTABLE_FST_READ_REGION_H_

#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <string>

namespace speech {

// The number of bytes from the current position to the end; -1 when that cannot be told.
int64_t BytesLeft(std::istream& stream);

// Options to read from the file `source`, or to map it.
fst::FstReadOptions ReadOptions(const std::string& source, bool map);

// The next `size` bytes of a model file, mapped when the options ask for it, else read; with
// `align`, from the next position that is a multiple of 16. Null when the stream does not hold
// them: nothing is allocated or mapped then. Callers log the error.
std::unique_ptr<fst::MappedFile> ReadRegion(std::istream& stream,
                                            const fst::FstReadOptions& options, int64_t size,
                                            bool align);

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_READ_REGION_H_
