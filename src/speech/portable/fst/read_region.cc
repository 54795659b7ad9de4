/*
 * Hands out stretches of a model file after comparing the wanted size with what the stream still
 * holds, so a wrong size in a damaged file fails early.
 */
#include "speech/portable/fst/read_region.h"

#include <fst/util.h>

namespace speech {

int64_t BytesLeft(std::istream& stream) {
  const std::streamoff position = stream.tellg();
  if (position < 0 || !stream.seekg(0, std::ios::end)) return -1;
  const std::streamoff end = stream.tellg();
  // Goes back to where the caller was; a failure here also gives -1.
  stream.seekg(position);
  return stream && end >= position ? end - position : -1;
}

fst::FstReadOptions ReadOptions(const std::string& source, bool map) {
  fst::FstReadOptions options(source);
  options.mode = map ? fst::FstReadOptions::MAP : fst::FstReadOptions::READ;
  return options;
}

std::unique_ptr<fst::MappedFile> ReadRegion(std::istream& stream,
                                            const fst::FstReadOptions& options, int64_t size,
                                            bool align) {
  if (!stream || (align && !fst::AlignInput(stream))) return nullptr;
  // Aligning comes first because padding uses up bytes too. An unknown rest of -1 refuses even a
  // size of 0.
  if (size < 0 || size > BytesLeft(stream)) return nullptr;
  std::unique_ptr<fst::MappedFile> region(fst::MappedFile::Map(
      &stream, options.mode == fst::FstReadOptions::MAP, options.source, size));
  return stream ? std::move(region) : nullptr;
}

}  // namespace speech
