#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_PARSE_REQUEST_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_PARSE_REQUEST_H_

#include <string_view>

#include "google/protobuf/message_lite.h"

namespace keyboard {
namespace decoder {

// Reads a message of the host. Malformed bytes are logged and answered with false; the request then
// holds the fields before the first broken one, each of them whole.
bool ParseRequest(std::string_view bytes, google::protobuf::MessageLite* request);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_PARSE_REQUEST_H_
