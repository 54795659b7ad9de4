/*
 * Proposes characters to follow a text or a candidate word, at a cost that a recurrent network
 * gives them. PredictNextCharacters cuts the context down to its last sentence and hands it, alone
 * and with each candidate, to OfferMarks, which keeps the characters whose cost is below their
 * limit. ReadText and Read run the network one character at a time and store its state and last
 * output in readings_, so that texts with the same beginning share the work. The engine has a
 * single state, which Read sets anew each time. The serializer keeps the network and the limits
 * together in a stream.
 */
#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"

#include <absl/container/flat_hash_set.h>
#include <absl/strings/ascii.h>
#include <absl/strings/str_cat.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/case_mapping.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/neural/model-stream.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace lm {
namespace {

// readings_ has the latest used in front; when there are more than this, the last one goes.
constexpr size_t kMaxReadings = 10;

std::string TextOf(int32_t codepoint) {
  std::string text;
  AppendUtf8(codepoint, &text);
  return text;
}

// Returns -1 also for a key that is not below the number of symbols. Keys of a symbol table may
// have gaps, but here they serve as indexes into the network's input and output, which have one
// place for each symbol.
int64_t FindSymbol(const ::fst::SymbolTable& symbols, const std::string& symbol) {
  const int64_t key = symbols.Find(symbol);
  return key < static_cast<int64_t>(symbols.NumSymbols()) ? key : -1;
}

// The cheapest texts, each once. Of equal costs the first one stays.
class BestTexts {
 public:
  // A negative capacity counts as 0, and then nothing is kept.
  explicit BestTexts(int32_t capacity) : capacity_(std::max(capacity, 0)) {}

  void Offer(const std::string& text, float cost) {
    // A full list takes only what is cheaper than its last entry. This loses no better price for a
    // text it already holds, since that one costs no more than the last. Capacity 0 is asked first
    // because back() needs an entry.
    if (texts_.size() >= capacity_ && (capacity_ == 0 || !(cost < texts_.back().second))) return;
    const auto same = std::find_if(texts_.begin(), texts_.end(),
                                   [&text](const auto& entry) { return entry.first == text; });
    if (same != texts_.end()) {
      if (!(cost < same->second)) return;
      texts_.erase(same);
    }
    // Goes behind entries of equal cost, which keeps the earlier one ahead. With room for two, a
    // at 1 and b at 3, a c at 2 lands between them and b drops out.
    const auto place =
        std::upper_bound(texts_.begin(), texts_.end(), cost,
                         [](float c, const auto& entry) { return c < entry.second; });
    texts_.insert(place, {text, cost});
    if (texts_.size() > capacity_) texts_.pop_back();
  }

  // Empties the list, so it is the last call.
  NeuralCharPredictionModel::Predictions Take() { return std::move(texts_); }

 private:
  const size_t capacity_;
  NeuralCharPredictionModel::Predictions texts_;
};

}  // namespace

// Serializer: the network with its symbols; the characters as one text; both limits; a zero.

std::unique_ptr<NeuralCharPredModelSerializer> NeuralCharPredModelSerializer::Read(
    std::istream& stream, const std::string& source) {
  auto model = neural::BasicNeuralSymbolModelSerializer::Read(stream, source);
  if (model == nullptr) return nullptr;
  std::string text;
  std::vector<float> in_sentence, after_word;
  int32_t unused;
  // The closing number has no use here, but it must be there, and reading it leaves the stream
  // behind the model.
  if (!neural::ReadString(stream, &text) || !neural::ReadFloats(stream, &in_sentence) ||
      !neural::ReadFloats(stream, &after_word) ||
      !stream.read(reinterpret_cast<char*>(&unused), sizeof(unused))) {
    return nullptr;
  }
  const std::vector<int32_t> characters = CodepointsFromUtf8(text);
  if (characters.size() != in_sentence.size() || characters.size() != after_word.size()) {
    LOG(ERROR) << "Mismatching number of symbols and thresholds.";
  }
  std::vector<CharThreshold> thresholds;
  absl::flat_hash_set<int32_t> seen;
  // Lists of unequal length are cut to the shortest rather than refused: five characters with four
  // limits give four thresholds.
  const size_t size = std::min({characters.size(), in_sentence.size(), after_word.size()});
  for (size_t i = 0; i < size; ++i) {
    // A character that comes twice keeps its first limits.
    if (!seen.insert(characters[i]).second) continue;
    thresholds.push_back({characters[i], in_sentence[i], after_word[i]});
  }
  return std::make_unique<NeuralCharPredModelSerializer>(std::move(model), std::move(thresholds));
}

NeuralCharPredModelSerializer::NeuralCharPredModelSerializer(
    std::unique_ptr<neural::BasicNeuralSymbolModelSerializer> model,
    std::vector<CharThreshold> char_thresholds)
    : model_(std::move(model)), char_thresholds_(std::move(char_thresholds)) {}

bool NeuralCharPredModelSerializer::Write(std::ostream& stream) const {
  if (!model_->Write(stream)) return false;
  std::string text;
  std::vector<float> in_sentence, after_word;
  // Read pairs characters and limits by position, so all three lists are filled in the same order.
  for (const CharThreshold& threshold : char_thresholds_) {
    AppendUtf8(threshold.codepoint, &text);
    in_sentence.push_back(threshold.in_sentence);
    after_word.push_back(threshold.after_word);
  }
  neural::WriteString(text, stream);
  neural::WriteFloats(in_sentence, stream);
  neural::WriteFloats(after_word, stream);
  // Four zero bytes: three are written out, and the fourth ends the literal.
  stream.write("\0\0\0", 4);
  return stream.good();
}

// Model

std::unique_ptr<NeuralCharPredictionModel> NeuralCharPredictionModel::Create(
    const NeuralCharPredModelSerializer* serializer, float cost_offset) {
  CHECK(serializer != nullptr);
  const tiv::NeuralNetworkConfig& network = serializer->nn_config();
  // Read fills one input for each symbol and OfferMarks picks outputs by symbol key, so other
  // sizes would lead outside the engine's buffers.
  if (network.n_inputs != serializer->input_syms().NumSymbols() ||
      network.n_outputs != serializer->output_syms().NumSymbols()) {
    LOG(ERROR) << "A network for characters needs an input and an output for each symbol.";
    return nullptr;
  }
  auto engine = tiv::CreateInferenceEngine(network);
  if (engine == nullptr) return nullptr;
  return std::unique_ptr<NeuralCharPredictionModel>(
      new NeuralCharPredictionModel(serializer, cost_offset, std::move(engine)));
}

NeuralCharPredictionModel::NeuralCharPredictionModel(
    const NeuralCharPredModelSerializer* serializer, float cost_offset,
    std::unique_ptr<tiv::InferenceEngine> engine)
    : serializer_(*serializer), cost_offset_(cost_offset), engine_(std::move(engine)) {
  for (const CharThreshold& threshold : serializer_.char_thresholds()) {
    const std::string text = TextOf(threshold.codepoint);
    // outputs_ runs parallel to the thresholds. A character without a symbol keeps its place as
    // -1, and OfferMarks passes over it.
    outputs_.push_back(FindSymbol(serializer_.output_syms(), text));
    if (outputs_.back() < 0) LOG(ERROR) << "Posterior is missing for '" << text << "'.";
  }
}

// Goes by the thresholds alone, so it is also true for a character that has no output and is never
// offered.
bool NeuralCharPredictionModel::HasCharThreshold(int32_t codepoint) const {
  const auto& thresholds = serializer_.char_thresholds();
  return std::any_of(thresholds.begin(), thresholds.end(),
                     [codepoint](const CharThreshold& t) { return t.codepoint == codepoint; });
}

bool NeuralCharPredictionModel::HasThresholdForLastChar(std::string_view text) const {
  return !text.empty() && HasCharThreshold(CodepointsFromUtf8(text).back());
}

// What is found counts as new again: candidates come one after another, and all of them go on from
// the same text.
const NeuralCharPredictionModel::Reading* NeuralCharPredictionModel::Find(std::string_view text) {
  const auto found = std::find_if(readings_.begin(), readings_.end(),
                                  [text](const Reading& r) { return r.text == text; });
  if (found == readings_.end()) return nullptr;
  // Moves the reading to the front and the ones before it back by one: a, b, c becomes c, a, b.
  // The returned pointer holds only until readings_ changes again.
  std::rotate(readings_.begin(), found, found + 1);
  return &readings_.front();
}

// Reads `text`, which starts with `begin`. What was read of that is taken up where it ended.
const NeuralCharPredictionModel::Reading& NeuralCharPredictionModel::Read(std::string_view text,
                                                                          std::string_view begin) {
  int32_t state_size = 0;
  void* const state = engine_->GetState(&state_size);
  const Reading* const before = begin.empty() ? nullptr : Find(begin);
  // The reset comes before the copy, or it would wipe out the state just restored. Without an
  // earlier reading the network starts from nothing.
  engine_->ResetState();
  if (before != nullptr && state_size > 0) {
    std::memcpy(state, before->state.data(), state_size);
  }

  const ::fst::SymbolTable& symbols = serializer_.input_syms();
  // With "how are " known, "how are you " costs four steps instead of twelve.
  const std::string_view rest = before == nullptr ? text : text.substr(begin.size());
  const int32_t num_outputs = engine_->GetOutputShape().width;
  std::vector<float> output(num_outputs);
  // The network sees lower case, while readings are stored and found under the text as it was
  // written.
  for (const int32_t codepoint : CodepointsFromUtf8(Utf8ToLowerText(rest))) {
    float* const input = engine_->GetInputBuffer(0);
    std::fill_n(input, symbols.NumSymbols(), 0.0f);
    const int64_t symbol = FindSymbol(symbols, TextOf(codepoint));
    // A character without a symbol leaves the input all zeros but still takes a step.
    if (symbol >= 0) input[symbol] = 1;
    engine_->Run();
    ++num_steps_;
    // Each step overwrites the one before, so what remains is the output after the last character.
    std::copy_n(engine_->GetOutputBuffer(0), num_outputs, output.begin());
  }
  // The state is copied after the last step, so a longer text can go on from exactly there.
  readings_.push_front({std::string(text), std::string(static_cast<const char*>(state), state_size),
                        std::move(output)});
  if (readings_.size() > kMaxReadings) readings_.pop_back();
  return readings_.front();
}

// The last word changes with every letter and every candidate; what stands before it stays, so that
// gets a reading of its own.
const NeuralCharPredictionModel::Reading& NeuralCharPredictionModel::ReadText(std::string text) {
  // The space marks the end of the last word, so "you" and "you " share one reading.
  if (text.empty() || text.back() != ' ') text += ' ';
  if (const Reading* const known = Find(text)) return *known;
  // The search starts in front of the closing space. "how are you " has 12 characters, so it looks
  // back from 10, finds the space at 7, and the beginning is "how are ". A single word has no such
  // space and is read whole.
  const size_t space = text.size() < 2 ? std::string::npos : text.rfind(' ', text.size() - 2);
  const std::string begin = space == std::string::npos ? "" : text.substr(0, space + 1);
  if (!begin.empty() && Find(begin) == nullptr) Read(begin, "");
  return Read(text, begin);
}

template <typename Offer>
void NeuralCharPredictionModel::OfferMarks(std::string_view text, float cost, const Offer& offer) {
  const Reading& reading = ReadText(std::string(text));
  // Asks the text as it was given, without the space that ReadText adds to its copy: "hello" is
  // held to after_word, "how are" to in_sentence.
  const bool has_space = text.find(' ') != std::string_view::npos;
  const auto& thresholds = serializer_.char_thresholds();
  for (size_t i = 0; i < thresholds.size(); ++i) {
    if (outputs_[i] < 0) continue;
    // A higher output makes the character cheaper. With an offset of 0, a cost of 2 and an output
    // of -0.5 the total is 2.5, which is offered only under a limit above 2.5.
    const float total = cost_offset_ + cost - reading.output[outputs_[i]];
    const float limit = has_space ? thresholds[i].in_sentence : thresholds[i].after_word;
    if (total < limit) offer(TextOf(thresholds[i].codepoint), total);
  }
}

NeuralCharPredictionModel::Predictions NeuralCharPredictionModel::PredictNextCharacters(
    std::string_view context, const Predictions& candidates, int32_t max_results, int32_t mode) {
  bool found;
  std::string text(TextAfterLastSentenceStart(context, &found));
  absl::StripLeadingAsciiWhitespace(&text);
  BestTexts best(max_results);
  // Characters that directly follow the text are offered by themselves, at no cost of their own.
  // After a space, or with a mode above 1, only the candidates count.
  if (!text.empty() && mode <= 1 && text.back() != ' ') {
    OfferMarks(text, 0, [&best](const std::string& mark, float cost) { best.Offer(mark, cost); });
  }
  for (const auto& [candidate, cost] : candidates) {
    std::string extended = absl::StrCat(text, " ", candidate);
    // Takes off the joining space when there is no text before the candidate, so that a lone word
    // doesn't pass for part of a sentence.
    absl::StripAsciiWhitespace(&extended);
    // The candidate is captured through a pointer, as C++17 lambdas can't capture a structured
    // binding directly. Its own cost is part of the total, so results of different candidates can
    // be compared.
    OfferMarks(extended, cost, [&best, word = &candidate](const std::string& mark, float total) {
      best.Offer(*word + mark, total);
    });
  }
  return best.Take();
}

// Both lists must already be sorted by cost, as PredictNextCharacters returns them. At equal cost
// those of `a` come first, and a text found in both stays twice.
NeuralCharPredictionModel::Predictions NeuralCharPredictionModel::MergeByCost(
    const Predictions& a, const Predictions& b) {
  Predictions merged;
  std::merge(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(merged),
             [](const auto& x, const auto& y) { return x.second < y.second; });
  return merged;
}

}  // namespace lm
}  // namespace keyboard
