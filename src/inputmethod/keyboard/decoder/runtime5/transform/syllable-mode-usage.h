#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SYLLABLE_MODE_USAGE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SYLLABLE_MODE_USAGE_H_

namespace keyboard {
namespace decoder {

// What users do with syllables picked for the beginning of a transliterated word. The host reads
// the numbers.
enum class SyllableModeUsage {
  kPicked = 1,
  kPickedAgain = 2,  // where another one had been picked
  kPickedLast = 3,   // and nothing is left of the word
  kCorrected = 5,    // the word behind it was corrected
  kReverted = 6,     // and the correction was taken back
  kEdited = 7,
};

void RecordSyllableModeUsage(SyllableModeUsage usage);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SYLLABLE_MODE_USAGE_H_
