/*
 * Writes language identification models as flatbuffers, either from given matrices or from a small
 * network trained here on word lists. The matrix and layer helpers fill an EmbeddingNetwork, which
 * LangIdModel packs and nests as bytes in the outer model beside its parameters. For training,
 * random texts are drawn from the lists and turned into features by the extractor under test, and
 * the Trainer learns from one text at a time. The order of the languages ties everything together:
 * it numbers the network's outputs and the codes stored in the model.
 */
#include "testing/lang-id-model.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

#include "absl/strings/str_cat.h"
#include "nlp/vask/feature-extractor.h"
#include "nlp/vask/lang-id-text.h"
#include "nlp/vask/model-provider.h"
#include "testing/trained-layer.h"

namespace fixtures {
namespace {

using namespace nlp_vask::mobile;  // NOLINT: the code under test

// Keeps the sign, the exponent and the top 7 bits of the fraction, and cuts off the rest: 1.0f is
// 0x3F800000 and gives 0x3F80. Powers of two pass without loss.
uint16_t UpperHalf(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof bits);
  return bits >> 16;
}

// Stores a row as steps of one size, a power of two, at most `half` of them on each side of 0.
std::vector<uint8_t> QuantizeRow(const float* row, int32_t cols, float half, uint16_t* scale) {
  float largest = 0;
  for (int32_t i = 0; i < cols; ++i) largest = std::max(largest, std::abs(row[i]));
  // Rounding the exponent up keeps the largest value within `half` steps, and a power of two
  // survives UpperHalf exactly. With a largest value of 0.5 and `half` 127 the step is 1/128, so
  // 0.5 becomes 64 steps and is stored as 192. A row of zeros gives a step of 0, as log2(0) is
  // minus infinity.
  const float step = std::exp2(std::ceil(std::log2(largest / half)));
  *scale = UpperHalf(step);
  std::vector<uint8_t> bytes;
  for (int32_t i = 0; i < cols; ++i) {
    // 128 stands for 0. The test for a step of 0 avoids dividing 0 by 0.
    bytes.push_back(static_cast<uint8_t>(128 + (step == 0 ? 0 : std::round(row[i] / step))));
  }
  return bytes;
}

}  // namespace

// `values` holds the rows one after another, and their number must be a multiple of `rows`, which
// may not be 0.
std::unique_ptr<EmbeddingMatrix> MakeMatrix(int32_t rows, const std::vector<float>& values,
                                            MatrixType type) {
  auto matrix = std::make_unique<EmbeddingMatrix>();
  matrix->rows = rows;
  matrix->cols = values.size() / rows;
  matrix->quant_type = type;
  if (type == network_file::QuantizationType_NONE) {
    matrix->values = values;
  } else if (type == network_file::QuantizationType_FLOAT16) {
    for (const float value : values) {
      // The low byte goes first.
      matrix->quantized_values.push_back(UpperHalf(value) & 0xFF);
      matrix->quantized_values.push_back(UpperHalf(value) >> 8);
    }
  } else {
    // Four bits hold the odd numbers from -15 to 15 in steps of an eighth of the scale.
    const bool is_nibble = type == network_file::QuantizationType_UINT4;
    for (int32_t row = 0; row < rows; ++row) {
      uint16_t& scale = matrix->scales.emplace_back();
      // With 120 steps the bytes stay between 8 and 248, so their upper halves run from 0 to 15.
      const auto bytes = QuantizeRow(&values[row * matrix->cols], matrix->cols,
                                     is_nibble ? 120.0f : 127.0f, &scale);
      for (size_t i = 0; i < bytes.size(); i += is_nibble ? 2 : 1) {
        // Two neighbors share a byte, the first in its upper half: 0xC3 and 0x57 become 0xC5.
        // Four-bit matrices therefore need an even number of columns.
        matrix->quantized_values.push_back(is_nibble ? (bytes[i] & 0xF0) | bytes[i + 1] >> 4
                                                     : bytes[i]);
      }
    }
  }
  return matrix;
}

void AddSpace(std::unique_ptr<EmbeddingMatrix> embedding, int32_t num_features,
              EmbeddingNetwork* network) {
  auto& chunk = network->input_chunks.emplace_back(std::make_unique<network_file::InputChunkT>());
  chunk->embedding = std::move(embedding);
  chunk->num_features = num_features;
}

void AddLayer(const std::vector<float>& weights, const std::vector<float>& bias,
              EmbeddingNetwork* network) {
  auto& layer = network->layers.emplace_back(std::make_unique<network_file::NetworkLayerT>());
  // There is one bias for each output, so the division gives the number of inputs. The weights
  // have a row for each input and a column for each output: 960 weights with 24 biases make 40
  // rows.
  layer->weights = MakeMatrix(weights.size() / bias.size(), weights);
  layer->bias = MakeMatrix(bias.size(), bias);
}

std::string LangIdModel(const ModelParameters& parameters, const EmbeddingNetwork& network,
                        bool with_checksum) {
  model_file::ModelT model;
  for (const auto& [name, value] : parameters) {
    auto& parameter =
        model.parameters.emplace_back(std::make_unique<model_file::ModelParameterT>());
    parameter->name = name;
    parameter->value = value;
  }
  // The network is a finished flatbuffer with an identifier of its own. The outer model holds a
  // copy of its bytes, so this builder need not outlive the function.
  flatbuffers::FlatBufferBuilder network_builder;
  network_builder.Finish(network_file::EmbeddingNetwork::Pack(network_builder, &network),
                         network_file::EmbeddingNetworkIdentifier());
  auto& input = model.inputs.emplace_back(std::make_unique<model_file::ModelInputT>());
  input->name = "language-identifier-network";
  input->data.assign(network_builder.GetBufferPointer(),
                     network_builder.GetBufferPointer() + network_builder.GetSize());
  // Captures the model by reference, so a later call also writes what was set in between.
  const auto write = [&model] {
    flatbuffers::FlatBufferBuilder builder;
    builder.Finish(model_file::Model::Pack(builder, &model), model_file::ModelIdentifier());
    return std::string(reinterpret_cast<const char*>(builder.GetBufferPointer()),
                       builder.GetSize());
  };
  // The checksum needs a written model, so there are two writes. The temporary string lives to the
  // end of the statement, as long as the view into it is read.
  if (with_checksum) {
    // Taken over what stands in the file, where empty texts are missing.
    model.crc32 = lang_id::ContentCrc32(*model_file::GetModel(write().data()));
  }
  return write();
}

// Expects one file for each language, named after its code, with a word on each line. The order of
// the lines is kept, because training takes it as the order of frequency.
std::vector<LanguageWords> ReadLanguages(const std::string& folder) {
  std::vector<LanguageWords> languages;
  for (const auto& entry : std::filesystem::directory_iterator(folder + "/words")) {
    LanguageWords& language = languages.emplace_back();
    language.code = entry.path().stem();
    std::ifstream file(entry.path());
    for (std::string word; std::getline(file, word);) language.words.push_back(word);
  }
  // Directories are listed in no fixed order. Sorting gives each language the same index on every
  // run.
  std::sort(languages.begin(), languages.end(),
            [](const auto& a, const auto& b) { return a.code < b.code; });
  return languages;
}

// Training

namespace {

// `ids` has to agree with the size named in `feature`, since feature ids pick rows of the
// embedding.
struct SpaceShape {
  const char* feature;
  int32_t ids;
  int32_t dim;
};
// The order here is that of the extracted features, the embeddings and the blocks of the input
// layer, which start at 0, 16 and 32.
constexpr SpaceShape kSpaces[] = {
    {"continuous-bag-of-ngrams(include_terminators=true,id_dim=600,size=2)", 600, 16},
    {"continuous-bag-of-ngrams(include_terminators=true,id_dim=3000,size=3)", 3000, 16},
    {"continuous-bag-of-relevant-scripts(num_supported_scripts=12)", 12, 8},
};
constexpr int32_t kHidden = 24;
constexpr int kSamples = 100000;
constexpr float kRate = 0.05f;
constexpr float kEmbeddingRate = 10 * kRate;

class Trainer {
 public:
  explicit Trainer(size_t num_languages)
      : hidden_(NumInputs(), kHidden, &random_), softmax_(kHidden, num_languages, &random_) {
    for (const SpaceShape& space : kSpaces) {
      embeddings_.push_back(RandomValues(space.ids * space.dim, 0.1f, &random_));
    }
  }

  // One step of gradient descent on one text: forward through both layers, then back through them
  // to the embeddings. The rates fall in a straight line with `progress`, so at 0.75 kRate is down
  // from 0.05 to 0.0125.
  void Learn(const std::vector<FeatureVector>& features, size_t language, float progress) {
    const Values input = Embed(features);
    Values units = hidden_.Compute(input);
    for (float& unit : units) unit = std::max(unit, 0.0f);
    Values gradient = SoftmaxGradient(softmax_.Compute(units), language);
    const float left = 1 - progress;
    gradient = softmax_.Learn(units, gradient, kRate * left);
    for (size_t i = 0; i < units.size(); ++i) {
      // A unit that was cut off at 0 had no influence on the result, so no gradient passes through
      // it.
      if (units[i] == 0) gradient[i] = 0;
    }
    gradient = hidden_.Learn(input, gradient, kRate * left);
    const float* of_space = gradient.data();
    ForEachRow(features, [&](float* row, int32_t dim, int32_t offset, float weight) {
      for (int32_t i = 0; i < dim; ++i) {
        // Embed added the row times `weight`, so the row's share of the gradient is scaled by the
        // same weight.
        row[i] -= kEmbeddingRate * left * weight * of_space[offset + i];
      }
    });
  }

  EmbeddingNetwork Network() const {
    EmbeddingNetwork network;
    for (size_t s = 0; s < embeddings_.size(); ++s) {
      // Embed sums all features of a space into one block, hence a single feature slot for each
      // space.
      AddSpace(MakeMatrix(kSpaces[s].ids, embeddings_[s], network_file::QuantizationType_UINT8), 1,
               &network);
    }
    AddLayer(hidden_.weights, hidden_.bias, &network);
    AddLayer(softmax_.weights, softmax_.bias, &network);
    return network;
  }

  std::mt19937* random() { return &random_; }

 private:
  // Uses no members, so the constructor can call it while they are still being initialized. The
  // sum is 40.
  static size_t NumInputs() {
    size_t size = 0;
    for (const SpaceShape& space : kSpaces) size += space.dim;
    return size;
  }

  // Visits the embedding row of each feature, with the place of its space in the input. Embed and
  // Learn both go through here, so the gradient reaches just the rows that made the input. A
  // feature listed twice is visited twice.
  template <typename Function>
  void ForEachRow(const std::vector<FeatureVector>& features, Function function) {
    int32_t offset = 0;
    for (size_t s = 0; s < features.size(); ++s) {
      const int32_t dim = kSpaces[s].dim;
      for (const Feature& feature : features[s]) {
        function(&embeddings_[s][feature.id * dim], dim, offset, feature.weight);
      }
      offset += dim;
    }
  }

  Values Embed(const std::vector<FeatureVector>& features) {
    Values input(NumInputs());
    ForEachRow(features, [&input](const float* row, int32_t dim, int32_t offset, float weight) {
      for (int32_t i = 0; i < dim; ++i) input[offset + i] += weight * row[i];
    });
    return input;
  }

  // Must stay the first member: the layers draw their starting weights from it, and members are
  // initialized in the order of declaration. It has the default seed, so runs repeat.
  std::mt19937 random_;
  std::vector<Values> embeddings_;
  TrainedLayer hidden_;
  TrainedLayer softmax_;
};

}  // namespace

std::string TrainLangIdModel(const std::vector<LanguageWords>& languages) {
  std::string features, dims, codes;
  for (const SpaceShape& space : kSpaces) {
    // Taken before `features` grows, so that both lists get the same separator.
    const char* const separator = features.empty() ? "" : ";";
    absl::StrAppend(&features, separator, space.feature);
    absl::StrAppend(&dims, separator, space.dim);
  }
  // Frequent words come often, as they do in texts.
  std::vector<std::discrete_distribution<size_t>> ranks;
  for (const LanguageWords& language : languages) {
    // A code's place in this list is the index of the network output that stands for it.
    absl::StrAppend(&codes, codes.empty() ? "" : ",", language.code);
    std::vector<double> weights;
    // The first word weighs 1/5 and the sixth 1/10, so it is drawn half as often.
    for (size_t r = 0; r < language.words.size(); ++r) weights.push_back(1.0 / (r + 5));
    ranks.emplace_back(weights.begin(), weights.end());
  }
  const ModelParameters parameters = {
      {"supported_languages", codes},
      {"language_identifier_features", features},
      {"language_identifier_embedding_names", "pairs;triples;scripts"},
      {"language_identifier_embedding_dims", dims},
      {"lang_id_lowercase_input", "true"}};
  ParameterContext context;
  // The extractor is set up from the same parameters that go into the model, so that training sees
  // the features the finished model asks for.
  for (const auto& [name, value] : parameters) context.Set(name, value);
  EmbeddingFeatureExtractor extractor;
  extractor.Setup(context, "language_identifier");

  Trainer trainer(languages.size());
  // Needs at least one language, and each language at least one word to draw.
  std::uniform_int_distribution<size_t> any_language(0, languages.size() - 1);
  std::uniform_int_distribution<int> any_length(0, 6);  // no words: any language
  for (int i = 0; i < kSamples; ++i) {
    const size_t language = any_language(*trainer.random());
    std::string text;
    for (int words = any_length(*trainer.random()); words > 0; --words) {
      absl::StrAppend(&text, languages[language].words[ranks[language](*trainer.random())], " ");
    }
    // Progress stays just below 1, so the last texts still teach a little.
    trainer.Learn(extractor.ExtractFeatures(lang_id::LangIdPreprocessText(text, true)), language,
                  static_cast<float>(i) / kSamples);
  }
  return LangIdModel(parameters, trainer.Network());
}

}  // namespace fixtures
