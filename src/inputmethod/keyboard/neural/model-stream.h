#ifndef INPUTMETHOD_KEYBOARD_NEURAL_MODEL_STREAM_H_
#define INPUTMETHOD_KEYBOARD_NEURAL_MODEL_STREAM_H_

#include <google/protobuf/message_lite.h>

#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "speech/tiv/engines/net/network_config.h"

namespace keyboard {
namespace neural {

// The pieces that neural models are stored in, one after another, without names or padding:
//
//   network   its records; arrays in them begin at multiples of 16 from the network's first byte
//   string    int32 length, the bytes
//   floats    int64 count, the numbers
//   message   a string
//
// Reading answers false for a piece that the stream does not have whole.

// The network is of the current version, or of one that nobody can run. Null after an ERROR line.
std::unique_ptr<tiv::NeuralNetworkConfig> ReadNetwork(std::istream& stream);
bool WriteNetwork(tiv::NeuralNetworkConfig* network, std::ostream& stream);

bool ReadString(std::istream& stream, std::string* text);
void WriteString(std::string_view text, std::ostream& stream);

bool ReadFloats(std::istream& stream, std::vector<float>* values);
void WriteFloats(const std::vector<float>& values, std::ostream& stream);

// What does not parse leaves the rest of the message at its defaults.
bool ReadMessage(std::istream& stream, google::protobuf::MessageLite* message);
void WriteMessage(const google::protobuf::MessageLite& message, std::ostream& stream);

}  // namespace neural
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_NEURAL_MODEL_STREAM_H_
