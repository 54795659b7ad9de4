/*
 * Computes language probabilities straight from the model's bytes. The text is cut into lower-case
 * words, whose character pairs, triples and byte lengths are counted in three bags. Each bag
 * becomes a weighted mean of embedding rows, and the three means are joined into one input vector.
 * The layers turn that vector into one score per language, and a softmax makes the scores add up
 * to one.
 */
#include "testing/plain-lang-id.h"

#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "absl/strings/str_split.h"
#include "nlp/vask/embedding-network_generated.h"
#include "nlp/vask/model_generated.h"

namespace fixtures {
namespace {

using nlp_vask::mobile::model_file::GetModel;
using namespace nlp_vask::mobile::network_file;  // NOLINT: the accessors that flatc writes

using Character = std::string;  // its UTF-8 bytes
using Word = std::vector<Character>;

// Letters between "^" and "$".
std::vector<Word> Words(const std::string& text) {
  std::vector<Word> words(1);
  // The added space closes a word that runs to the end of the text. The last entry is then always
  // an empty one, so the `pop_back` below is right for an empty text, too.
  const icu::UnicodeString characters = icu::UnicodeString::fromUTF8(text + " ");
  for (int i = 0; i < characters.length(); i = characters.moveIndex32(i, 1)) {
    const UChar32 c = u_tolower(characters.char32At(i));
    // Anything from 0x80 on counts as part of a word, while digits and ASCII marks end one: "Hi,
    // yo" gives ^hi$ and ^yo$.
    if (c >= 0x80 || (c >= 'a' && c <= 'z')) {
      if (words.back().empty()) words.back().push_back("^");
      icu::UnicodeString(c).toUTF8String(words.back().emplace_back());
    } else if (!words.back().empty()) {
      words.back().push_back("$");
      words.emplace_back();
    }
  }
  words.pop_back();
  return words;
}

uint32_t Murmur2(const std::string& bytes) {
  const uint32_t m = 0x5bd1e995;
  uint32_t h = 0xBEEF ^ bytes.size();
  size_t i = 0;
  for (; bytes.size() - i >= 4; i += 4) {
    uint32_t k = 0;
    // Puts the first byte lowest, whatever the byte order of the machine.
    for (int b = 3; b >= 0; --b) k = k * 256 + static_cast<uint8_t>(bytes[i + b]);
    k *= m;
    h = (h * m) ^ ((k ^ (k >> 24)) * m);
  }
  if (i < bytes.size()) {
    uint32_t rest = 0;
    // One to three bytes are left here, again with the first one lowest. Of five bytes, only the
    // fifth gets this far.
    for (size_t b = bytes.size(); b > i; --b)
      rest = rest * 256 + static_cast<uint8_t>(bytes[b - 1]);
    h = (h ^ rest) * m;
  }
  h = (h ^ (h >> 13)) * m;
  return h ^ (h >> 15);
}

// How often each row of an embedding is asked for.
using Bag = std::map<int, double>;

Bag Ngrams(const std::vector<Word>& words, size_t size, int ids) {
  Bag bag;
  for (const Word& word : words) {
    // Counts characters, not bytes: ^hi$ has the pairs ^h, hi and i$. With the sum on the left, a
    // word shorter than `size` cannot make an unsigned difference wrap around.
    for (size_t i = 0; i + size <= word.size(); ++i) {
      std::string ngram;
      for (size_t c = i; c < i + size; ++c) ngram += word[c];
      ++bag[Murmur2(ngram) % ids];
    }
  }
  return bag;
}

// The languages of the lists write in Latin letters, of one or two bytes.
Bag Scripts(const std::vector<Word>& words) {
  Bag bag;
  for (const Word& word : words) {
    // Leaves out ^ and $. The row is the character's length in bytes.
    for (size_t i = 1; i + 1 < word.size(); ++i) ++bag[word[i].size()];
  }
  return bag;
}

std::vector<double> Row(const Matrix& matrix, int row) {
  std::vector<double> values;
  for (int i = row * matrix.cols(); i < (row + 1) * matrix.cols(); ++i) {
    if (matrix.quant_type() == QuantizationType_NONE) {
      values.push_back(matrix.values()->Get(i));
    } else {  // bytes, with a power of two as the scale
      // The bits above the lowest seven hold the exponent, biased by 127: 0x3C00 >> 7 is 120, so
      // the exponent is -7 and a byte of 192 becomes 64 / 128 = 0.5.
      const int exponent = (matrix.scales()->Get(row) >> 7) - 127;
      values.push_back(std::ldexp(matrix.quantized_values()->Get(i) - 128, exponent));
    }
  }
  return values;
}

}  // namespace

std::map<std::string, double> PlainLanguages(const std::string& model, const std::string& text) {
  const auto* const file = GetModel(model.data());
  const auto* const network = GetEmbeddingNetwork(file->inputs()->Get(0)->data()->Data());

  const std::vector<Word> words = Words(text);
  const Bag bags[] = {Ngrams(words, 2, 600), Ngrams(words, 3, 3000), Scripts(words)};
  std::vector<double> values;
  for (int s = 0; s < 3; ++s) {
    const Matrix& embedding = *network->input_chunks()->Get(s)->embedding();
    const size_t offset = values.size();
    values.resize(offset + embedding.cols());
    double total = 0;
    for (const auto& [id, count] : bags[s]) total += count;
    // Without words the bag is empty: nothing is divided by the zero total, and this part of the
    // input stays zero.
    for (const auto& [id, count] : bags[s]) {
      const std::vector<double> row = Row(embedding, id);
      for (size_t i = 0; i < row.size(); ++i) values[offset + i] += count / total * row[i];
    }
  }
  for (const NetworkLayer* layer : *network->layers()) {
    std::vector<double> sums(layer->bias()->values()->begin(), layer->bias()->values()->end());
    for (size_t i = 0; i < values.size(); ++i) {
      // Row i holds the weights from input i to each output, so the sums grow input by input.
      const std::vector<double> row = Row(*layer->weights(), i);
      for (size_t o = 0; o < row.size(); ++o) sums[o] += values[i] * row[o];
    }
    // The last layer keeps its negative scores for the softmax.
    if (layer != network->layers()->Get(network->layers()->size() - 1)) {
      for (double& sum : sums) sum = std::max(sum, 0.0);
    }
    values = sums;
  }
  double sum = 0;
  for (double& value : values) sum += value = std::exp(value);

  std::map<std::string, double> languages;
  for (const auto* parameter : *file->parameters()) {
    if (parameter->name()->str() != "supported_languages") continue;
    const std::vector<std::string> codes = absl::StrSplit(parameter->value()->str(), ',');
    // Codes and outputs are matched by position alone, so the list must not name more languages
    // than the last layer has outputs.
    for (size_t i = 0; i < codes.size(); ++i) languages[codes[i]] = values[i] / sum;
  }
  return languages;
}

}  // namespace fixtures
