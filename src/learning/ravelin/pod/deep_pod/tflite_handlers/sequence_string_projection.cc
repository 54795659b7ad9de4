#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <iostream>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "flatbuffers/flexbuffers.h"
#include "i18n/utf8/case_mapping.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/operators.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"
#include "util/utf8/utf8.h"

namespace ravelin::predictondevice {
namespace {

constexpr int32_t kLargestFeatureSize = 65536;

// What the model says about the operator, as a map of FlexBuffers.
struct Options {
  int32_t feature_size = 0;     // features of a token
  bool split_on_space = false;  // tokens are words; otherwise characters
  int32_t max_splits = 0;       // the most tokens; no limit from 0 down
  std::string vocabulary;       // the characters that tokens keep; all when empty
  bool add_eos_tag = true;      // one more token at the end
  // The last feature tells how often a token came before: 2 to the power of this many times and
  // more are the same. 0: it does not.
  int32_t word_novelty_bits = 0;
  // The last feature but one tells how many tokens there are: 2 to the power of this many and more
  // are the same. 0: it does not.
  int32_t doc_size_levels = 0;
};

Options ReadOptions(const char* buffer, size_t length) {
  Options options;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(buffer);
  std::vector<uint8_t> seen;
  if (length == 0 || !flexbuffers::VerifyBuffer(bytes, length, &seen)) return options;
  const flexbuffers::Map map = flexbuffers::GetRoot(bytes, length).AsMap();
  options.feature_size = map["feature_size"].AsInt32();
  options.split_on_space = map["split_on_space"].AsBool();
  options.max_splits = map["max_splits"].AsInt32();
  if (map["vocabulary"].IsString()) options.vocabulary = map["vocabulary"].AsString().str();
  if (!map["add_eos_tag"].IsNull()) options.add_eos_tag = map["add_eos_tag"].AsBool();
  options.word_novelty_bits = map["word_novelty_bits"].AsInt32();
  options.doc_size_levels = map["doc_size_levels"].AsInt32();
  return options;
}

// The characters by number. A model's mistakes are told to its makers.
absl::flat_hash_map<int32_t, int32_t> ReadVocabulary(std::string_view text) {
  absl::flat_hash_map<int32_t, int32_t> vocabulary;
  int32_t c;
  while (const int length = DecodeUtf8Checked(text, &c)) {
    text.remove_prefix(length);
    if (c == kReplacementCodepoint) {
      std::clog << "Invalid rune in vocabulary.";
    } else if (vocabulary.contains(c)) {
      std::clog << "Duplicate rune " << c << " found in vocabulary.";
    } else if (ToLowerCodepoint(c) != c) {
      std::clog << "Upper case rune " << c << " found in vocabulary.";
    } else {
      vocabulary.emplace(c, vocabulary.size());
    }
  }
  return vocabulary;
}

// Hashing. Each pair of codes holds 64 features of two bits; the first comes from the word, each
// further one from the pair before it.

constexpr uint64_t kMultiplier = 0xC6A4A7935BD1E995;
constexpr uint64_t kPairMultiplier = 0x9E3779B97F4A7835;

uint64_t ShiftMix(uint64_t value) { return value ^ value >> 47; }

struct CodePair {
  uint64_t first;
  uint64_t second;
};

// Up to eight bytes, the lowest first.
uint64_t ReadBlock(std::string_view bytes) {
  uint64_t block = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    block |= uint64_t{static_cast<unsigned char>(bytes[i])} << 8 * i;
  }
  return block;
}

CodePair HashWord(std::string_view word) {
  uint64_t first = word.size() * kMultiplier;
  uint64_t second = 0;
  for (; word.size() >= 8; word.remove_prefix(8)) {
    first =
        (first ^ ShiftMix(ReadBlock(word.substr(0, 8)) * kMultiplier) * kMultiplier) * kMultiplier;
    second ^= first;
  }
  if (!word.empty()) {
    first = (first ^ ReadBlock(word)) * kMultiplier;
    second ^= first;
  }
  first = ShiftMix(first) * kMultiplier;
  second ^= first;
  return {ShiftMix(first), ShiftMix(second * kPairMultiplier) * kPairMultiplier};
}

CodePair NextPair(const CodePair& pair) {
  const uint64_t mixed = ShiftMix(pair.first) * kMultiplier;
  return {ShiftMix((pair.second ^ mixed) * kPairMultiplier) * kPairMultiplier, ShiftMix(mixed)};
}

std::vector<uint64_t> GetHashCodes(std::string_view word, int32_t feature_size) {
  std::vector<uint64_t> codes;
  CodePair pair = HashWord(word);
  for (int32_t i = 0; i < feature_size; i += 64) {
    if (i > 0) pair = NextPair(pair);
    codes.push_back(pair.first);
    codes.push_back(pair.second);
  }
  return codes;
}

// Tokens

std::vector<std::string_view> SplitBySpace(std::string_view text, int32_t max_splits) {
  std::vector<std::string_view> tokens;
  size_t begin = std::min(text.find_first_not_of(' '), text.size());
  while (true) {
    const size_t end = text.find(' ', begin);
    // An empty token is not kept, but ends the text as any other does.
    const bool is_last = max_splits >= 1 && static_cast<int64_t>(tokens.size()) >= max_splits - 1;
    const std::string_view token = text.substr(begin, end - begin);
    if (!token.empty()) tokens.push_back(token);
    if (is_last || end == std::string_view::npos) return tokens;
    begin = end + 1;
  }
}

std::vector<std::string_view> SplitByChar(std::string_view text, int32_t max_splits) {
  std::vector<std::string_view> tokens;
  while (!text.empty()) {
    int32_t c;
    tokens.push_back(text.substr(0, std::max(1, DecodeUtf8Checked(text, &c))));
    if (static_cast<int64_t>(tokens.size()) == max_splits) break;
    text.remove_prefix(tokens.back().size());
  }
  return tokens;
}

// The two ways to store features. Those of the hash are one of four values.
struct FloatFeatures {
  using Type = float;
  static constexpr Type kValues[] = {0, 1, -1, 0};
  static Type Store(float value) { return value; }
};
struct ByteFeatures {
  using Type = uint8_t;
  static constexpr Type kValues[] = {127, 255, 0, 127};
  static Type Store(float value) {
    return static_cast<Type>(std::clamp(std::floor(0.5f + 127 * value) + 127, 0.0f, 255.0f));
  }
};

class Projection {
 public:
  explicit Projection(Options options)
      : options_(std::move(options)),
        vocabulary_(ReadVocabulary(options_.vocabulary)),
        null_codes_(GetHashCodes("<null>", IsSizeGood() ? options_.feature_size : 0)) {}

  // The special features need places of their own.
  bool IsSizeGood() const {
    const int32_t smallest = options_.doc_size_levels != 0     ? 2
                             : options_.word_novelty_bits != 0 ? 1
                                                               : 0;
    return options_.feature_size >= smallest && options_.feature_size <= kLargestFeatureSize;
  }

  std::vector<std::string_view> Tokenize(std::string_view text) const {
    return options_.split_on_space ? SplitBySpace(text, options_.max_splits)
                                   : SplitByChar(text, options_.max_splits);
  }

  int32_t NumRows(size_t num_tokens) const { return num_tokens + (options_.add_eos_tag ? 1 : 0); }
  int32_t NumFeatures() const { return options_.feature_size; }

  template <typename Features>
  void Project(const std::vector<std::string_view>& tokens, typename Features::Type* row) const {
    absl::flat_hash_map<uint64_t, int32_t> times_seen;
    const auto add_row = [&](const std::string& word) {
      const std::vector<uint64_t> codes =
          word.empty() ? null_codes_ : GetHashCodes(word, options_.feature_size);
      for (int32_t i = 0; i < options_.feature_size; ++i) {
        row[i] = Features::kValues[codes[i / 32] >> 2 * (i % 32) & 3];
      }
      if (options_.word_novelty_bits != 0) {
        const float step = std::ldexp(2.0f, -options_.word_novelty_bits);
        const auto times = static_cast<float>(times_seen[codes[0]]++);
        row[options_.feature_size - 1] = Features::Store(std::min(-1 + step * times, 1.0f));
      }
      if (options_.doc_size_levels != 0) {
        row[options_.feature_size - 2] = Features::Store(DocumentSize(tokens.size()));
      }
      row += options_.feature_size;
    };
    for (const std::string_view token : tokens) add_row(PreprocessToken(token));
    if (options_.add_eos_tag) add_row("<EOS>");
  }

 private:
  // From -1 for one token to 1; minus infinity without tokens.
  float DocumentSize(size_t num_tokens) const {
    const float level = std::log2(static_cast<float>(num_tokens));
    return 2 * std::min(level / static_cast<float>(options_.doc_size_levels), 1.0f) - 1;
  }

  // In small letters, without what is no text and what the model does not know.
  std::string PreprocessToken(std::string_view token) const {
    std::string word;
    int32_t c;
    while (const int length = DecodeUtf8Checked(token, &c)) {
      token.remove_prefix(length);
      if (c == kReplacementCodepoint) continue;
      c = ToLowerCodepoint(c);
      if (!vocabulary_.empty() && !vocabulary_.contains(c)) continue;
      char bytes[4];
      word.append(bytes, EncodeUtf8(c, bytes));
    }
    return word;
  }

  const Options options_;
  const absl::flat_hash_map<int32_t, int32_t> vocabulary_;
  const std::vector<uint64_t> null_codes_;  // of a token of which nothing is left
};

void* Init(TfLiteContext*, const char* buffer, size_t length) {
  return new Projection(ReadOptions(buffer, length));
}
void Free(TfLiteContext*, void* data) { delete static_cast<Projection*>(data); }

TfLiteStatus Prepare(TfLiteContext* context, TfLiteNode* node) {
  TF_LITE_ENSURE(context, node->inputs->size > 0 && node->outputs->size > 0);
  TF_LITE_ENSURE(context, HasAllTensors(node));
  // How many rows there are shows only when there is a text.
  TfLiteTensor* const output = OutputTensor(context, node);
  if (output->allocation_type != kTfLiteDynamic) {
    output->allocation_type = kTfLiteDynamic;
    output->data.raw = nullptr;
  }
  return kTfLiteOk;
}

TfLiteStatus Invoke(TfLiteContext* context, TfLiteNode* node) {
  const Projection& projection = *static_cast<const Projection*>(node->user_data);
  TfLiteTensor* const output = OutputTensor(context, node);
  const auto fail = [context](const char* message) {
    TF_LITE_KERNEL_LOG(context, message);
    return kTfLiteError;
  };
  if (!projection.IsSizeGood()) return fail("Number of features out of range.");
  const auto texts = ReadStrings(*InputTensor(context, node, 0));
  if (!texts) return fail("Input is no text.");
  const auto tokens =
      texts->empty() ? std::vector<std::string_view>() : projection.Tokenize((*texts)[0]);

  if (output->allocation_type != kTfLiteDynamic) return fail("Output must by dynamic.");
  TfLiteIntArray* const shape = TfLiteIntArrayCreate(3);
  shape->data[0] = 1;
  shape->data[1] = projection.NumRows(tokens.size());
  shape->data[2] = projection.NumFeatures();
  if (context->ResizeTensor(context, output, shape) != kTfLiteOk) return kTfLiteError;
  if (output->type == kTfLiteFloat32) {
    projection.Project<FloatFeatures>(tokens, output->data.f);
  } else if (output->type == kTfLiteUInt8) {
    projection.Project<ByteFeatures>(tokens, output->data.uint8);
  } else {
    return fail("Output type must be UInt8 or Float32.");
  }
  return kTfLiteOk;
}

}  // namespace

tiv::TfliteCustomOp SequenceStringProjection() {
  static const TfLiteRegistration registration = {Init, Free, Prepare, Invoke};
  return {"SEQUENCE_STRING_PROJECTION", &registration};
}

}  // namespace ravelin::predictondevice
