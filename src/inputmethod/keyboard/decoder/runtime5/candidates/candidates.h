#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATES_H_

#include <google/protobuf/repeated_ptr_field.h>

#include <algorithm>

#include "absl/functional/function_ref.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// What a decode proposes, on its way to the text. A key press makes dozens of candidates, each of
// many small parts: a request keeps its list on the arena of its text, where they come and go
// together.
using Candidates = google::protobuf::RepeatedPtrField<DecodedCandidate>;

// The candidates stay where they are in memory: `condition` may remember views of their texts.
inline void EraseIf(Candidates* candidates,
                    absl::FunctionRef<bool(const DecodedCandidate&)> condition) {
  int num_kept = 0;
  for (int i = 0; i < candidates->size(); ++i) {
    if (!condition((*candidates)[i])) candidates->SwapElements(num_kept++, i);
  }
  candidates->DeleteSubrange(num_kept, candidates->size() - num_kept);
}

// Best first; equals keep their order.
inline void SortByScore(Candidates* candidates) {
  std::stable_sort(
      candidates->pointer_begin(), candidates->pointer_end(),
      [](const DecodedCandidate* a, const DecodedCandidate* b) { return a->score() > b->score(); });
}

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATES_H_
