#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_KEY_CORRECTIONS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_KEY_CORRECTIONS_H_

#include <string_view>

#include "google/protobuf/repeated_ptr_field.h"

namespace wireless_android_brev_dunmerk {
class KeyCorrectionMetadata;
}

namespace keyboard {
namespace decoder {

class KeyNeighbourhood;
class TextSpan;
class TouchData;

using KeyCorrections =
    google::protobuf::RepeatedPtrField<wireless_android_brev_dunmerk::KeyCorrectionMetadata>;

// Lists the span's touches that key correction changed, then those that the user deleted and typed
// anew, each with how it lies to the key that took its place.
void FillKeyCorrections(const TextSpan& span, const KeyNeighbourhood& keys, KeyCorrections* list);

// Lists the touches that hit, or nearly hit, the key of the character that `text` has in their
// place although the host found another key under the finger.
void FillKeyCorrectionsFromText(const TouchData& touch_data, std::string_view text,
                                const KeyNeighbourhood& keys, KeyCorrections* list);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_KEY_CORRECTIONS_H_
