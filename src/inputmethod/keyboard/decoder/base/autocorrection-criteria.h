#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_AUTOCORRECTION_CRITERIA_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_AUTOCORRECTION_CRITERIA_H_

#include <cstdint>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// What a candidate must fulfil to replace the typed text by itself.
struct AutocorrectionOptions {
  // `criteria` are those of the current language's model, null when it has none.
  static AutocorrectionOptions Make(const fst::AutocorrectionCriteria* criteria,
                                    const DecoderExperimentParams& experiment_params,
                                    KeyboardRuntimeParams::KeyboardMode keyboard_mode);

  fst::AutocorrectionCriteria criteria;
  bool criteria_absent = true;
  uint32_t length_test_kinds = 0;  // bit n for candidates of kind n
  int32_t max_length_difference = 0;
  bool pass_without_reference = false;
  bool reject_unfinished_multi_word = false;
};

// Whether the candidate is good enough beside the reference, which is normally the typed text.
// Either may be null.
bool MeetsAutocorrectionCriteria(const AutocorrectionOptions& options,
                                 const DecodedCandidate* candidate,
                                 const DecodedCandidate* reference);

// The part of the check that needs no model.
bool MeetsAutocorrectionLengthRule(const DecoderExperimentParams& experiment_params,
                                   const DecodedCandidate& candidate,
                                   const DecodedCandidate* reference);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_AUTOCORRECTION_CRITERIA_H_
