#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_PARAMS_FLAG_GUARDS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_PARAMS_FLAG_GUARDS_H_

#include "inputmethod/keyboard/decoder/proto/flag-guard.pb.h"

namespace keyboard {
namespace decoder {

// Behaviour that the host switches on for the whole process, all sessions alike. Thread-safe.

// False until the host lists the guard.
bool FlagGuardEnabled(FlagGuards::Guard guard);

// Switches on what is listed, and everything else off.
void SetFlagGuards(const FlagGuards& guards);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_PARAMS_FLAG_GUARDS_H_
