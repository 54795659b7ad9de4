/*
 * Moves the pieces of stored models between memory and a standard stream. Strings and floats share
 * two templates that put a count before the raw values, in the machine's own byte order; a message
 * travels as a string of its serialized bytes.
 */
#include "inputmethod/keyboard/neural/model-stream.h"

#include <cstdint>

#include "base/logging.h"
#include "speech/micro/data/local_io_stream.h"
#include "speech/tiv/engines/net/network_config_loader.h"

namespace keyboard {
namespace neural {
namespace {

template <typename Count, typename Container>
bool ReadValues(std::istream& stream, Container* values) {
  using Value = typename Container::value_type;
  speech_data::StdInputStream input(&stream);
  Count count;
  // The count is checked before anything is allocated for it. Dividing avoids the overflow that a
  // product with the size could have: with 10 bytes left, at most 2 floats are accepted.
  if (!input.Read(&count, sizeof(count)) || count < 0 ||
      count > input.BytesLeft() / static_cast<int64_t>(sizeof(Value))) {
    return false;
  }
  values->resize(count);
  return count == 0 || input.Read(values->data(), count * sizeof(Value));
}

template <typename Count, typename Container>
void WriteValues(const Container& values, std::ostream& stream) {
  // The size must fit into Count, which is 32 bits for strings. A failed write shows only in the
  // state of the stream.
  const Count count = values.size();
  stream.write(reinterpret_cast<const char*>(&count), sizeof(count));
  stream.write(reinterpret_cast<const char*>(values.data()), count * sizeof(*values.data()));
}

}  // namespace

std::unique_ptr<tiv::NeuralNetworkConfig> ReadNetwork(std::istream& stream) {
  auto network = std::make_unique<tiv::NeuralNetworkConfig>();
  speech_data::StdInputStream input(&stream);
  const int result = tiv::CreateNetworkConfigLoader(network.get())->Load(&input);
  if (result != tiv::NetworkConfigLoader::kLoaded) {
    LOG(ERROR) << "Failed to load TIV character-level LM from stream";
  }
  // Only kNotReadable gives null; after other failures the network is still returned, behind the
  // same ERROR line.
  return result == tiv::NetworkConfigLoader::kNotReadable ? nullptr : std::move(network);
}

bool WriteNetwork(tiv::NeuralNetworkConfig* network, std::ostream& stream) {
  speech_data::StdOutputStream output(&stream);
  return network->Write(&output);
}

bool ReadString(std::istream& stream, std::string* text) {
  return ReadValues<int32_t>(stream, text);
}
void WriteString(std::string_view text, std::ostream& stream) {
  WriteValues<int32_t>(text, stream);
}

bool ReadFloats(std::istream& stream, std::vector<float>* values) {
  return ReadValues<int64_t>(stream, values);
}
void WriteFloats(const std::vector<float>& values, std::ostream& stream) {
  WriteValues<int64_t>(values, stream);
}

bool ReadMessage(std::istream& stream, google::protobuf::MessageLite* message) {
  std::string bytes;
  if (!ReadString(stream, &bytes)) return false;
  message->ParseFromString(bytes);
  return true;
}
void WriteMessage(const google::protobuf::MessageLite& message, std::ostream& stream) {
  WriteString(message.SerializeAsString(), stream);
}

}  // namespace neural
}  // namespace keyboard
