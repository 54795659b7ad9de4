#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_KEY_VALUE_PARAMS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_KEY_VALUE_PARAMS_H_

#include <cstdint>
#include <string>

#include "inputmethod/keyboard/decoder/proto/crank.pb.h"

namespace keyboard::decoder::crank {

// The parameter of that name, or `missing` when there is none. One whose value has another type
// counts as false or 0.
bool GetBoolParam(const KeyValueParams& params, const std::string& key, bool missing);
int32_t GetIntParam(const KeyValueParams& params, const std::string& key, int32_t missing);
float GetFloatParam(const KeyValueParams& params, const std::string& key, float missing);

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_KEY_VALUE_PARAMS_H_
