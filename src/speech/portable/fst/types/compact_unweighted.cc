/*
 * Registers the library's StdCompactUnweightedFst during static initialization.
 */
#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

const FstTypeRegisterer<fst::StdCompactUnweightedFst> registerer;

}  // namespace
}  // namespace speech
