/*
 * Turns the bytes of a model file into settings, language codes and network parameters. FromFile
 * and FromBytes both end in Read, which verifies the buffer and its checksum, then reads the
 * settings, the languages that are one of them, and last the network. Any failing step makes
 * FromBytes drop the half-filled provider and answer null. The model and the views taken from it
 * point into the provider's own bytes, which therefore have to live as long as they do.
 */
#include "nlp/vask/model-provider.h"

#include <zlib.h>

#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>

#include "absl/strings/str_split.h"
#include "base/files.h"
#include "base/logging.h"

namespace nlp_vask::mobile::lang_id {
namespace {

using model_file::Model;
using model_file::ModelInput;
using model_file::ModelParameter;

constexpr std::string_view kNetworkInput = "language-identifier-network";

// The checksum is taken over a text with all names and values; what is missing reads "empty".
class ContentText {
 public:
  // Going on from the last value gives the same checksum as one call over the joined text, so the
  // text is never built. zlib answers a null pointer with its start value, so even an empty piece
  // needs a pointer.
  void Add(std::string_view piece) {
    crc_ = crc32(crc_, reinterpret_cast<const Bytef*>(piece.data()), piece.size());
  }
  // Serves strings and byte vectors alike, as both have Data() and size(). A missing type adds
  // "|type:empty", one of length zero "|type:".
  template <typename Vector>
  void AddField(std::string_view label, const Vector* value) {
    Add("|");
    Add(label);
    Add(":");
    Add(value == nullptr
            ? "empty"
            : std::string_view(reinterpret_cast<const char*>(value->Data()), value->size()));
  }
  uint32_t crc() const { return crc_; }

 private:
  // The value from which zlib starts a CRC-32.
  uint32_t crc_ = 0;
};

// Null unless the bytes are a whole model with the checksum that they name.
const Model* GetVerifiedModel(std::string_view bytes) {
  if (bytes.empty()) {
    LOG(ERROR) << "GetModel called on an empty sequence of bytes";
    return nullptr;
  }
  flatbuffers::Verifier verifier(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  // Must come before any access: the accessors follow the offsets in the buffer without checking
  // them.
  if (!model_file::VerifyModelBuffer(verifier)) {
    LOG(ERROR) << "Not a valid Model flatbuffer";
    return nullptr;
  }
  const Model* const model = model_file::GetModel(bytes.data());
  // Optional, so a stored checksum of 0 counts as present and is compared.
  const auto stored = model->crc32();
  if (!stored) {
    LOG(WARNING) << "No CRC32, most likely an old model; skip CRC32 check";
    return model;
  }
  const uint32_t computed = ContentCrc32(*model);
  if (computed != *stored) {
    LOG(ERROR) << "Corrupt model: different CRC32: " << computed << " vs " << *stored;
    return nullptr;
  }
  LOG(INFO) << "Successfully checked CRC32 " << *stored;
  return model;
}

// The first match wins, and inputs without a name are passed over.
const ModelInput* GetInputByName(const Model& model, std::string_view name) {
  if (model.inputs() == nullptr) {
    LOG(ERROR) << "null inputs";
    return nullptr;
  }
  for (const ModelInput* input : *model.inputs()) {
    if (input->name() != nullptr && input->name()->string_view() == name) return input;
  }
  return nullptr;
}

// The view points into the model's buffer. It is empty for a missing input as for missing data, so
// ReadNetwork needs only one check.
std::string_view GetInputBytes(const ModelInput* input) {
  if (input == nullptr || input->data() == nullptr) {
    LOG(ERROR) << "ModelInput has no content";
    return {};
  }
  return {reinterpret_cast<const char*>(input->data()->Data()), input->data()->size()};
}

}  // namespace

// Parameters and inputs count in their stored order. A parameter a=b and an input n with data xyz,
// but no type or sub-type, are read as
// "|Parameters:|name:a|value:b|Inputs:|name:n|type:empty|sub-type:empty|data:xyz".
uint32_t ContentCrc32(const Model& model) {
  ContentText text;
  text.Add("|Parameters:");
  if (model.parameters() != nullptr) {
    for (const ModelParameter* parameter : *model.parameters()) {
      text.AddField("name", parameter->name());
      text.AddField("value", parameter->value());
    }
  }
  text.Add("|Inputs:");
  if (model.inputs() != nullptr) {
    for (const ModelInput* input : *model.inputs()) {
      text.AddField("name", input->name());
      text.AddField("type", input->type());
      text.AddField("sub-type", input->sub_type());
      text.AddField("data", input->data());
    }
  }
  return text.crc();
}

std::unique_ptr<const ModelProvider> ModelProvider::FromFile(const std::string& path) {
  std::string bytes;
  // A failure does not return here. When nothing was read, GetVerifiedModel refuses the empty
  // bytes and the answer is null.
  if (ReadWholeFile(path, &bytes) != FileReading::kDone) {
    LOG(ERROR) << "Error opening " << path << ": " << std::strerror(errno);
  }
  return FromBytes(std::move(bytes));
}

std::unique_ptr<const ModelProvider> ModelProvider::FromBytes(std::string bytes) {
  // The constructor is private, out of reach for std::make_unique. The bytes are in their final
  // place before Read takes pointers into them, and handing on the unique_ptr does not move them.
  std::unique_ptr<ModelProvider> provider(new ModelProvider(std::move(bytes)));
  return provider->Read() ? std::move(provider) : nullptr;
}

bool ModelProvider::Read() {
  const Model* const model = GetVerifiedModel(bytes_);
  if (model == nullptr) {
    LOG(ERROR) << "Unable to initialize ModelProviderFromFlatbuffer";
    return false;
  }
  if (!ReadParameters(*model)) return false;
  const std::string codes = parameters_.Get("supported_languages", "");
  if (codes.empty()) {
    LOG(ERROR) << "Unable to find list of supported_languages";
    return false;
  }
  // Empty pieces are kept, so each code stays at the position of its output: "aa,,bb" gives three.
  languages_ = absl::StrSplit(codes, ',');
  return ReadNetwork(*model);
}

bool ModelProvider::ReadParameters(const Model& model) {
  if (model.parameters() == nullptr) {
    LOG(ERROR) << "null list of parameters";
    return false;
  }
  // Stops at the first bad parameter. An empty value is allowed, a missing one is not.
  for (const ModelParameter* parameter : *model.parameters()) {
    const char* problem = nullptr;
    if (parameter->name() == nullptr) {
      problem = "null parameter name";
    } else if (parameter->name()->size() == 0) {
      problem = "empty parameter name";
    } else if (parameter->value() == nullptr) {
      problem = "null parameter value";
    }
    if (problem != nullptr) {
      LOG(ERROR) << problem;
      return false;
    }
    // When a name comes twice, the later value replaces the earlier one.
    parameters_.Set(parameter->name()->str(), parameter->value()->str());
  }
  return true;
}

bool ModelProvider::ReadNetwork(const Model& model) {
  const std::string_view bytes = GetInputBytes(GetInputByName(model, kNetworkInput));
  if (bytes.empty()) {
    LOG(ERROR) << "Unable to get bytes for model input " << kNetworkInput;
    return false;
  }
  auto network = ReadEmbeddingNetworkParams(bytes);
  if (!network) {
    LOG(ERROR) << "EmbeddingNetworkParamsFromFlatbuffer not valid";
    return false;
  }
  network_ = *std::move(network);
  return true;
}

}  // namespace nlp_vask::mobile::lang_id
