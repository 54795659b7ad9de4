#ifndef TESTING_LANG_ID_MODEL_H_
#define TESTING_LANG_ID_MODEL_H_

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "nlp/vask/embedding-network_generated.h"

namespace fixtures {

using EmbeddingNetwork = nlp_vask::mobile::network_file::EmbeddingNetworkT;
using EmbeddingMatrix = nlp_vask::mobile::network_file::MatrixT;
using MatrixType = nlp_vask::mobile::network_file::QuantizationType;

// A matrix as the network file stores it, with the given values row by row. One that is quantized
// holds the nearest values that it can.
std::unique_ptr<EmbeddingMatrix> MakeMatrix(
    int32_t rows, const std::vector<float>& values,
    MatrixType type = nlp_vask::mobile::network_file::QuantizationType_NONE);

void AddSpace(std::unique_ptr<EmbeddingMatrix> embedding, int32_t num_features,
              EmbeddingNetwork* network);
// `weights` has a row for each input, `bias` a value for each output.
void AddLayer(const std::vector<float>& weights, const std::vector<float>& bias,
              EmbeddingNetwork* network);

// The bytes of a language identification model.
using ModelParameters = std::vector<std::pair<std::string, std::string>>;
std::string LangIdModel(const ModelParameters& parameters, const EmbeddingNetwork& network,
                        bool with_checksum = true);

// A language with its words, the most frequent first.
struct LanguageWords {
  std::string code;
  std::vector<std::string> words;
};

// Reads `words/CODE.txt` of a folder, a word a line, in the order of the codes.
std::vector<LanguageWords> ReadLanguages(const std::string& folder);

// Trains a model that tells these languages apart, in about a second. It looks at pairs and triples
// of letters and at scripts.
std::string TrainLangIdModel(const std::vector<LanguageWords>& languages);

// The same with TensorFlow Lite, by single letters: good for languages that write differently. Its
// operators of our own are all of those that there are.
std::string TrainTfliteLangIdModel(const std::vector<LanguageWords>& languages);

}  // namespace fixtures

#endif  // TESTING_LANG_ID_MODEL_H_
