#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_DECOMPRESSION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_DECOMPRESSION_H_

#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// Unpacks an xz file. When it fails, part of the output may remain.
FstDecompressResponse::DecompressStatus DecompressFile(const std::string& in_path,
                                                       const std::string& out_path);

// Unpacks a model file in place, by way of the path with ".tmp" behind it. The packed file stays
// until all is on the disk.
FstDecompressResponse::DecompressStatus DecompressFstLanguageModel(const std::string& path);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_DECOMPRESSION_H_
