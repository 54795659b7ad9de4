/*
 * Builds small language models in memory and checks which of them are accepted and what they
 * answer. Parameters and SmallNetwork give settings and a network that fit together, and
 * LangIdModel makes the bytes of a model from them. Find takes such bytes through
 * ModelProvider::FromBytes and LangId to a ranked list, so a refused model shows as the single
 * answer "und". The later tests damage a good model, in its parts before it is written or in its
 * bytes afterwards.
 */
#include "nlp/vask/lang-id.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/lang-id-model.h"

namespace nlp_vask::mobile::lang_id {
namespace {

using fixtures::EmbeddingNetwork;
using fixtures::LangIdModel;
using fixtures::MakeMatrix;
using fixtures::ModelParameters;
using network_file::QuantizationType_FLOAT16;
using network_file::QuantizationType_NONE;
using network_file::QuantizationType_UINT4;
using network_file::QuantizationType_UINT8;

// Ids run up to id_dim, so a network for this feature needs 10000 rows to have one for each id.
constexpr char kTriples[] = "continuous-bag-of-ngrams(include_terminators=true,id_dim=10000)";
// With id_dim=8 the ids fit the eight rows of SmallNetwork.
constexpr char kPairs[] = "continuous-bag-of-ngrams(include_terminators=true,id_dim=8,size=2)";

// The languages must stay the first entry, as tests replace parameters[0] to change them. Two
// codes match the two outputs of the networks here.
ModelParameters Parameters(const std::string& feature) {
  return {{"supported_languages", "aa,bb"},
          {"language_identifier_features", feature},
          {"language_identifier_embedding_dims", "1"}};
}

// Pairs of characters, with two columns of whole numbers that are odd, and a hidden layer.
EmbeddingNetwork SmallNetwork(fixtures::MatrixType type = QuantizationType_NONE) {
  // The sizes form a chain: eight rows of two columns, one feature, so two inputs; then two by
  // three weights with three biases; then three by two weights with two biases, one for each
  // language. The odd numbers from -15 to 15 are sixteen values, as many as four bits can tell
  // apart, and each row has a 15 or a -15, so all rows have the same largest magnitude.
  EmbeddingNetwork network;
  fixtures::AddSpace(
      MakeMatrix(8, {-15, 3, 15, 1, 15, -7, -15, 9, 13, 15, 15, -1, -15, 11, 5, 15}, type), 1,
      &network);
  fixtures::AddLayer({0.5, -0.25, 0.125, 0.25, 0.5, -0.5}, {1, 0, -1}, &network);
  fixtures::AddLayer({1, -1, 0.5, 0, -0.25, 0.75}, {0, 0.5}, &network);
  return network;
}

std::vector<LanguageResult> Find(const std::string& model, const std::string& text) {
  return LangId(ModelProvider::FromBytes(model)).FindLanguages(text);
}

// As "aa 0.8176 bb 0.1824".
std::string FindText(const std::string& model, const std::string& text) {
  std::string found;
  for (const auto& [language, probability] : Find(model, text)) {
    char entry[64];
    // Four decimals let tests compare probabilities as text without the last bits of a float.
    std::snprintf(entry, sizeof entry, "%s%s %.4f", found.empty() ? "" : " ", language.c_str(),
                  probability);
    found += entry;
  }
  return found;
}

TEST(LangIdTest, ComputesProbabilities) {
  std::vector<float> rows(10000);
  // The 3 must reach the layer as 1 for the answer below: the scores are then 1 * 1 + 0 = 1 and 1
  // * -1 + 0.5 = -0.5, and e^1 / (e^1 + e^-0.5) is 0.8176.
  rows[3821] = 3;  // "abc"
  EmbeddingNetwork network;
  fixtures::AddSpace(MakeMatrix(10000, rows), 1, &network);
  fixtures::AddLayer({1, -1}, {0, 0.5}, &network);
  const std::string model = LangIdModel(Parameters(kTriples), network);
  EXPECT_EQ(FindText(model, "abc"), "aa 0.8176 bb 0.1824");
  EXPECT_EQ(FindText(model, "xyz"), "bb 0.6220 aa 0.3780");

  // Scores that are 20 apart leave "aa" about 2e-9, which prints as 0.0000.
  network.layers[0]->bias->values = {0, 20};
  EXPECT_EQ(FindText(LangIdModel(Parameters(kTriples), network), "xyz"), "bb 1.0000 aa 0.0000");
  // With equal scores the earlier output has to come first.
  network.layers[0]->bias->values = {0, 0};
  EXPECT_EQ(FindText(LangIdModel(Parameters(kTriples), network), "xyz"), "aa 0.5000 bb 0.5000");
}

TEST(LangIdTest, ReadsAllFormsOfAMatrixAlike) {
  // The texts cover one word, several words, a letter of two bytes, and no word at all.
  for (const char* text : {"hello", "one two three", "ж", ""}) {
    const auto plain = Find(LangIdModel(Parameters(kPairs), SmallNetwork()), text);
    ASSERT_EQ(plain.size(), 2);
    for (const auto type :
         {QuantizationType_UINT8, QuantizationType_UINT4, QuantizationType_FLOAT16}) {
      const auto stored = Find(LangIdModel(Parameters(kPairs), SmallNetwork(type)), text);
      ASSERT_EQ(stored.size(), 2);
      EXPECT_EQ(stored[0].language, plain[0].language) << text << type;
      // Compared exactly, not nearly: the numbers of the matrix were chosen so that each form can
      // hold them without rounding.
      EXPECT_EQ(stored[0].probability, plain[0].probability) << text << type;
    }
  }
}

TEST(LangIdTest, ReadsSettings) {
  ModelParameters parameters = Parameters(kPairs);
  // Only "en" and "pt" are well formed. The others are an empty entry, one without "=", one with
  // two of them, and one whose value is no number.
  parameters.emplace_back("per_lang_reliability_thresholds", "en=0.5,,fr,de=1=2,it=x,pt=.75");
  parameters.emplace_back("reliability_thresh", "0.25");
  // ParseInt32 reads the prefix as in C, so this is 16.
  parameters.emplace_back("model_version", "0x10");
  const LangId lang_id(ModelProvider::FromBytes(LangIdModel(parameters, SmallNetwork())));
  EXPECT_THAT(lang_id.per_language_thresholds(),
              testing::UnorderedElementsAre(testing::Pair("en", 0.5f), testing::Pair("pt", 0.75f)));
  EXPECT_EQ(lang_id.reliability_threshold(), 0.25f);
  EXPECT_EQ(lang_id.model_version(), 16);

  // An output without a language of its own.
  parameters[0].second = "aa";
  const auto found = Find(LangIdModel(parameters, SmallNetwork()), "hello");
  ASSERT_EQ(found.size(), 2);
  // Either output may be the likelier one, so this asks that exactly one of the two is "und".
  EXPECT_NE(found[0].language == "und", found[1].language == "und");
}

// A model may be in order but for one thing.
TEST(LangIdTest, RefusesModelsThatDoNotFitTogether) {
  const auto is_valid = [](const ModelParameters& parameters, const EmbeddingNetwork& network) {
    return LangId(ModelProvider::FromBytes(LangIdModel(parameters, network))).is_valid();
  };
  // The unchanged model has to pass, or the refusals below would prove nothing.
  EXPECT_TRUE(is_valid(Parameters(kPairs), SmallNetwork()));

  using Change = void (*)(EmbeddingNetwork*);
  // Each entry spoils one aspect of a network that is otherwise in order. None captures anything,
  // so they convert to plain function pointers.
  const Change kChanges[] = {
      [](EmbeddingNetwork* n) { n->layers.clear(); },
      [](EmbeddingNetwork* n) { n->layers.pop_back(), n->layers[0]->weights = nullptr; },
      [](EmbeddingNetwork* n) { n->layers[0]->bias = nullptr; },
      [](EmbeddingNetwork* n) { std::swap(n->layers[0]->bias->rows, n->layers[0]->bias->cols); },
      [](EmbeddingNetwork* n) { n->layers[0]->bias->values.pop_back(); },
      [](EmbeddingNetwork* n) { n->layers[0]->weights->values.pop_back(); },
      [](EmbeddingNetwork* n) { ++n->layers[1]->weights->rows; },
      [](EmbeddingNetwork* n) {  // layers have no scales
        n->layers[0]->weights = MakeMatrix(2, {1, 1, 1, 1, 1, 1}, QuantizationType_UINT8);
      },
      [](EmbeddingNetwork* n) { n->input_chunks[0]->num_features = 0; },
      [](EmbeddingNetwork* n) { n->input_chunks[0]->num_features = -1; },
      [](EmbeddingNetwork* n) { n->input_chunks[0]->embedding = nullptr; },
      [](EmbeddingNetwork* n) { n->input_chunks[0]->embedding->values.pop_back(); },
      [](EmbeddingNetwork* n) { n->input_chunks[0]->embedding->rows = -8; },
      [](EmbeddingNetwork* n) {  // as many bytes as none, counted in 32 bits
        // 2^30 rows of two floats are 2^33 bytes, which is 0 in 32 bits.
        n->input_chunks[0]->embedding->rows = 1 << 30;
      },
      [](EmbeddingNetwork* n) {
        n->input_chunks[0]->embedding =
            MakeMatrix(8, std::vector<float>(16), QuantizationType_UINT8);
        n->input_chunks[0]->embedding->scales.pop_back();
      },
      [](EmbeddingNetwork* n) {  // half a byte too many in each row
        n->input_chunks[0]->embedding =
            MakeMatrix(8, std::vector<float>(16), QuantizationType_UINT4);
        // Two 4-bit values fill the byte of a row, and one leaves half of it over. Two features of
        // one column still make two inputs, so the layer's width agrees as before.
        n->input_chunks[0]->embedding->cols = 1;
        n->input_chunks[0]->num_features = 2;
      },
      [](EmbeddingNetwork* n) { fixtures::AddSpace(MakeMatrix(1, {}), 1, n); },
  };
  for (const Change& change : kChanges) {
    // A fresh network each time, so that changes do not add up.
    EmbeddingNetwork network = SmallNetwork();
    change(&network);
    // The message gives the position in kChanges, as the lambdas have no names.
    EXPECT_FALSE(is_valid(Parameters(kPairs), network)) << &change - kChanges;
  }
  // Two features, but the network has a space for only one.
  EXPECT_FALSE(is_valid(Parameters(std::string(kPairs) + " " + kPairs), SmallNetwork()));
  EXPECT_FALSE(is_valid(Parameters(""), SmallNetwork()));
  ModelParameters parameters = Parameters(kPairs);
  // ModelProvider itself refuses an empty list of languages, so LangId gets null.
  parameters[0].second = "";
  EXPECT_FALSE(is_valid(parameters, SmallNetwork()));
}

// Good models may have fewer rows than ids: not all ids come up.
TEST(LangIdTest, FindsNothingWhereANetworkIsBroken) {
  const std::string too_few_rows = LangIdModel(Parameters(kTriples), SmallNetwork());
  EXPECT_EQ(FindText(too_few_rows, "abc"), "und 1.0000");
  // Two results show that the model as such is valid, and that "und" above comes from the lookup
  // for "abc".
  EXPECT_EQ(Find(too_few_rows, "").size(), 2);  // no feature, no row

  EmbeddingNetwork network = SmallNetwork();
  // The bias of the last output goes straight into the score of "bb", which is then not a number.
  network.layers[1]->bias->values[1] = std::nanf("");
  EXPECT_EQ(FindText(LangIdModel(Parameters(kPairs), network), "abc"), "und 1.0000");
}

TEST(ModelProviderTest, ChecksumIsThatOfOtherWriters) {
  model_file::ModelT model;
  model.parameters.push_back(std::make_unique<model_file::ModelParameterT>());
  model.parameters[0]->name = "a";
  model.parameters[0]->value = "b";
  model.inputs.push_back(std::make_unique<model_file::ModelInputT>());
  model.inputs[0]->name = "n";
  model.inputs[0]->data = {'x', 'y', 'z'};
  flatbuffers::FlatBufferBuilder builder;
  builder.Finish(model_file::Model::Pack(builder, &model));
  // Fixed in advance rather than computed here, so a change in the layout of the checksummed text
  // cannot go unnoticed.
  EXPECT_EQ(ContentCrc32(*model_file::GetModel(builder.GetBufferPointer())), 0xE601DF67);
}

TEST(ModelProviderTest, ChecksumFindsEveryChangeOfContent) {
  const std::string model = LangIdModel(Parameters(kPairs), SmallNetwork());
  const model_file::Model& file = *model_file::GetModel(model.data());
  // The pointers lead into `model`, which must stay unchanged while they are in use; the loop
  // below damages copies.
  std::vector<std::pair<const uint8_t*, size_t>> contents;
  for (const auto* parameter : *file.parameters()) {
    contents.emplace_back(parameter->name()->Data(), parameter->name()->size());
    contents.emplace_back(parameter->value()->Data(), parameter->value()->size());
  }
  contents.emplace_back(file.inputs()->Get(0)->data()->Data(),
                        file.inputs()->Get(0)->data()->size());
  for (const auto& [data, size] : contents) {
    for (size_t i = 0; i < size; ++i) {
      std::string changed = model;
      // The distance from the start of `model` is the place of the same byte in the copy. Only
      // content changes, not lengths or offsets, so it is the checksum that has to refuse it, and
      // a CRC finds any single flipped bit.
      changed[data + i - reinterpret_cast<const uint8_t*>(model.data())] ^= 0x10;
      EXPECT_EQ(ModelProvider::FromBytes(changed), nullptr);
    }
  }
}

// Old models have no checksum. Sanitizers see what is read outside of one.
TEST(LangIdTest, SurvivesDamagedModels) {
  // Without a checksum, damaged content gets past GetVerifiedModel and reaches the code that reads
  // settings and network.
  const std::string good = LangIdModel(Parameters(kPairs), SmallNetwork(), false);
  ASSERT_EQ(Find(good, "hello").size(), 2);
  for (size_t i = 0; i < good.size(); ++i) {
    // Every shorter beginning, from no bytes to all but the last. Only returning at all is asked
    // for here.
    Find(good.substr(0, i), "hello");
    // The lowest bit, the highest bit and all bits, so that sizes and offsets change by a little
    // and by a lot.
    for (const char bits : {'\x01', '\x80', '\xff'}) {
      std::string changed = good;
      changed[i] ^= bits;
      // A damaged model may still be accepted, but even a refused one answers with "und".
      EXPECT_FALSE(Find(changed, "hello").empty());
    }
  }
  EXPECT_FALSE(LangId(ModelProvider::FromFile("/nowhere")).is_valid());
}

}  // namespace
}  // namespace nlp_vask::mobile::lang_id
