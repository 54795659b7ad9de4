#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

const FstTypeRegisterer<fst::StdConstFst> registerer;

}  // namespace
}  // namespace speech
