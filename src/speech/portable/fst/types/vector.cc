#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

const FstTypeRegisterer<fst::StdVectorFst> registerer;

}  // namespace
}  // namespace speech
