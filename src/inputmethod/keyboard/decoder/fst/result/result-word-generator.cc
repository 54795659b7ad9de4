#include "inputmethod/keyboard/decoder/fst/result/result-word-generator.h"

#include <algorithm>
#include <string>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/fst/words/subword-rewriter.h"
#include "speech/decoder2/key_pair_labels.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using Arc = ::fst::StdLatticeArc;
using Words = std::vector<HypothesisAlignment>;
using speech_decoder::keyboard::kFirstKeyLabel;
using speech_decoder::keyboard::kSilenceSymbol;
using speech_decoder::keyboard::kWordEndLabel;

void AddCosts(const Arc& arc, HypothesisAlignment* word) {
  word->spatial_cost += arc.weight.input_cost;
  word->lm_cost += arc.weight.graph_cost;
}

void AddCosts(const HypothesisAlignment& other, HypothesisAlignment* word) {
  word->spatial_cost += other.spatial_cost;
  word->lm_cost += other.lm_cost;
}

void ExtendTo(int32_t end, HypothesisAlignment* word) {
  if (end != 0) word->end = end;
}

HypothesisAlignment NewWord(int32_t start, int32_t end) {
  HypothesisAlignment word;
  word.start = start;
  word.end = end;
  return word;
}

// Fills the empty word that arcs without output left behind, or else begins a new one.
void AddWordEntry(const Arc& arc, std::string_view text, bool is_literal, Words* words) {
  const int32_t start = arc.weight.start_frame;
  if (words->empty() || !words->back().text.empty()) {
    words->push_back(NewWord(start, arc.weight.end_frame));
    words->back().is_literal = is_literal;
  } else {
    HypothesisAlignment& word = words->back();
    if (word.start == 0 && word.end == 0) word.start = start;
    ExtendTo(arc.weight.end_frame, &word);
  }
  words->back().text = StripPrivateUseCodepoints(text);
  AddCosts(arc, &words->back());
}

// Tells which key an input label is for.
class InputKeys {
 public:
  explicit InputKeys(const ::fst::SymbolTable* key_symbols)
      : key_symbols_(key_symbols), labels_(*key_symbols) {}

  int32_t KeyOf(int32_t input_label) const { return labels_.Key(input_label); }
  std::string TextOf(int32_t key) const { return key_symbols_->Find(key); }

 private:
  const ::fst::SymbolTable* const key_symbols_;
  const speech_decoder::keyboard::KeyPairLabels labels_;
};

// Text kept as typed, between its markers.
class LiteralWordBuilder : public ResultWordBuilderInterface {
 public:
  explicit LiteralWordBuilder(const LiteralSymbols* symbols) : symbols_(symbols) {}

  void Reset() override { in_literal_ = false; }
  bool IsComplete() const override { return !in_literal_; }
  bool CanFinish() const override { return !in_literal_ || has_content_; }
  void Finish(Words*) override {}

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    if (arc.olabel == symbols_->end_label()) {
      if (in_literal_) {
        CHECK(!words->empty());
        AddCosts(arc, &words->back());
      }
      in_literal_ = has_content_ = false;
      return true;
    }
    if (arc.olabel == symbols_->begin_label()) {
      in_literal_ = true;
      has_content_ = false;
      AddWordEntry(arc, "", /*is_literal=*/true, words);
      return true;
    }
    if (!in_literal_) {
      if (!LiteralSymbols::IsLiteralChar(text)) return false;
      in_literal_ = has_content_ = true;
      AddWordEntry(arc, symbols_->LiteralText(text), /*is_literal=*/true, words);
      return true;
    }
    CHECK(!words->empty());
    has_content_ = true;
    HypothesisAlignment& word = words->back();
    ExtendTo(arc.weight.end_frame, &word);
    AddCosts(arc, &word);
    if (!text.empty()) word.text += symbols_->LiteralText(text);
    return true;
  }

 private:
  const LiteralSymbols* const symbols_;
  bool in_literal_ = false;
  bool has_content_ = false;
};

// Pieces of a word up to a label that ends it.
class SubwordMerger : public ResultWordBuilderInterface {
 public:
  explicit SubwordMerger(int32_t word_end_label) : word_end_label_(word_end_label) {}

  void Reset() override { at_boundary_ = true; }
  bool IsComplete() const override { return at_boundary_; }
  bool CanFinish() const override { return true; }
  void Finish(Words*) override {}

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    if (arc.olabel == word_end_label_) {
      if (!words->empty()) AddCosts(arc, &words->back());
      if (at_boundary_) {
        LOG(ERROR) << "Empty symbol found in the language model FST. Please check to see if your "
                      "'lm.fst' was built properly.";
      }
      at_boundary_ = true;
      return true;
    }
    if (words->empty() || (at_boundary_ && !words->back().text.empty())) {
      words->push_back(NewWord(-1, -1));
    }
    HypothesisAlignment& word = words->back();
    const int32_t start = arc.weight.start_frame;
    if (at_boundary_ && word.start == -1 && start != 0) word.start = start;
    word.text += text;
    if (!word.text.empty()) at_boundary_ = false;
    AddCosts(arc, &word);
    ExtendTo(arc.weight.end_frame, &word);
    return true;
  }

 protected:
  const int32_t word_end_label_;

 private:
  bool at_boundary_ = true;
};

// Words spelled in character symbols. They end with a space, or without one at the end of the
// input.
class CharSymbolWordMerger : public SubwordMerger {
 public:
  explicit CharSymbolWordMerger(const CharSymbols* symbols)
      : SubwordMerger(symbols->SilLabel()),
        symbols_(symbols),
        closure_label_(symbols->ClosureLabel()) {}

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    if (!symbols_->IsCharSymbol(arc.olabel)) return false;
    if (arc.olabel != closure_label_) return SubwordMerger::AddArc(arc, text, words);
    Arc word_end = arc;
    word_end.olabel = word_end_label_;
    return SubwordMerger::AddArc(word_end, text, words);
  }

 private:
  const CharSymbols* const symbols_;
  const int32_t closure_label_;
};

// Merges pieces into words and keeps which keys were typed for which piece.
class SubwordMergerWithInput : public SubwordMerger {
 public:
  SubwordMergerWithInput(int32_t word_end_label, const ::fst::SymbolTable* key_symbols)
      : SubwordMerger(word_end_label), keys_(key_symbols) {}

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    SubwordMerger::AddArc(arc, text, words);
    if (arc.olabel == word_end_label_) return true;
    HypothesisAlignment& word = words->back();
    const bool has_key = arc.ilabel >= kFirstKeyLabel;
    if (word.parts.empty() || (IsFilled(word.parts.back()) && has_key)) {
      word.parts.push_back(NewWord(arc.weight.start_frame, arc.weight.end_frame));
    }
    HypothesisAlignment& part = word.parts.back();
    part.text += text;
    AddCosts(arc, &part);
    part.end = arc.weight.end_frame;
    if (has_key) {
      const std::string key = keys_.TextOf(keys_.KeyOf(arc.ilabel));
      if (key != kSilenceSymbol) {
        word.second_text += key;
        part.second_text += key;
      }
    }
    return true;
  }

  // A last part without text or without keys belongs to the one before it.
  void Finish(Words* words) override {
    for (HypothesisAlignment& word : *words) {
      if (word.parts.size() < 2 || IsFilled(word.parts.back())) continue;
      const HypothesisAlignment last = std::move(word.parts.back());
      word.parts.pop_back();
      HypothesisAlignment& part = word.parts.back();
      part.text += last.text;
      part.second_text += last.second_text;
      AddCosts(last, &part);
      part.end = last.end;
    }
  }

 private:
  static bool IsFilled(const HypothesisAlignment& part) {
    return !part.text.empty() && !part.second_text.empty();
  }

  const InputKeys keys_;
};

// Pieces of compound words that tell by markers how they bind.
class CompoundWordMerger : public ResultWordBuilderInterface {
 public:
  explicit CompoundWordMerger(std::unique_ptr<SubwordRewriter> rewriter)
      : rewriter_(std::move(rewriter)) {}

  void Reset() override { rewriter_->Reset(); }
  bool IsComplete() const override { return rewriter_->IsEmpty(); }
  bool CanFinish() const override { return false; }
  void Finish(Words*) override {}

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    if (rewriter_->IsEmpty() && (words->empty() || !words->back().text.empty())) {
      words->emplace_back();
    }
    HypothesisAlignment& word = words->back();
    if (!text.empty() && !rewriter_->AddSubword(text, &word.text)) return false;
    AddCosts(arc, &word);
    if (word.start == 0 && word.end == 0) word.start = arc.weight.start_frame;
    ExtendTo(arc.weight.end_frame, &word);
    if (rewriter_->IsComplete()) rewriter_->Reset();
    return true;
  }

 private:
  const std::unique_ptr<SubwordRewriter> rewriter_;
};

// One word for each output.
class DefaultWordBuilder : public ResultWordBuilderInterface {
 public:
  void Reset() override {}
  bool IsComplete() const override { return true; }
  bool CanFinish() const override { return true; }
  void Finish(Words*) override {}

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    AddWordEntry(arc, text, /*is_literal=*/false, words);
    return true;
  }
};

// Builds words and keeps the keys typed for each. They come before and after its output, so a word
// is in progress until an input label ends it.
class DefaultWordBuilderWithInput : public DefaultWordBuilder {
 public:
  DefaultWordBuilderWithInput(const ::fst::SymbolTable* key_symbols, const BikeyModelParams& params)
      : keys_(key_symbols),
        space_before_(params.space_before_codes().begin(), params.space_before_codes().end()) {
    for (const AlternateCodeGroup& group : params.alternate_code_groups()) {
      for (const AlternateCode& code : group.alternate_codes()) {
        key_code_of_[code.alternate()] = code.code();
      }
    }
  }

  void Reset() override {
    input_.clear();
    input_end_ = 0;
  }
  bool IsComplete() const override { return input_.empty(); }
  void Finish(Words* words) override { FlushInput(words); }

  bool AddArc(const Arc& arc, std::string_view text, Words* words) override {
    DefaultWordBuilder::AddArc(arc, text, words);
    if (arc.ilabel == kWordEndLabel) {
      FlushInput(words);
    } else if (arc.ilabel >= kFirstKeyLabel) {
      const int32_t key = keys_.KeyOf(arc.ilabel);
      const std::string key_text = keys_.TextOf(key);
      if (key_text == kSilenceSymbol) {
        FlushInput(words);
      } else if (key != 0) {
        input_ += TypedText(key_text);
        input_end_ = arc.weight.end_frame;
      }
    }
    return true;
  }

 private:
  std::string TypedText(std::string_view key_text) const {
    std::vector<int32_t> typed;
    for (const int32_t codepoint : CodepointsFromUtf8(key_text)) {
      if (!input_.empty() && space_before_.contains(codepoint)) typed.push_back(' ');
      const auto key_code = key_code_of_.find(codepoint);
      typed.push_back(key_code == key_code_of_.end() ? codepoint : key_code->second);
    }
    return CodepointsToUtf8(typed);
  }

  // Hands the keys to the last word that has a text.
  void FlushInput(Words* words) {
    if (input_.empty()) return;  // or the word would lose those that it has
    const auto word = std::find_if(words->rbegin(), words->rend(),
                                   [](const HypothesisAlignment& w) { return !w.text.empty(); });
    if (word == words->rend()) return;
    const auto previous = std::next(word);
    if (previous != words->rend() && !previous->text.empty()) {
      word->start = std::max(word->start, previous->end);
    }
    word->second_text = std::move(input_);
    word->end = input_end_;
    input_.clear();
  }

  const InputKeys keys_;
  absl::flat_hash_map<int32_t, int32_t> key_code_of_;  // of codes typed on the key of another
  const absl::flat_hash_set<int32_t> space_before_;
  std::string input_;
  int32_t input_end_ = 0;
};

}  // namespace

ResultWordGenerator::ResultWordGenerator(const ::fst::SymbolTable& word_symbols,
                                         const LiteralSymbols* literal_symbols,
                                         const BiseSymbols* bise_symbols,
                                         const FstModelParams& params,
                                         const ::fst::SymbolTable* key_symbols,
                                         const CharSymbols* char_symbols)
    : char_symbols_(char_symbols), bise_symbols_(bise_symbols) {
  const auto add = [this](auto builder) { builders_.push_back(std::move(builder)); };
  if (CHECK_NOTNULL(literal_symbols)->begin_label() != ::fst::kNoSymbol) {
    add(std::make_unique<LiteralWordBuilder>(literal_symbols));
  }
  if (char_symbols != nullptr) add(std::make_unique<CharSymbolWordMerger>(char_symbols));

  if (params.lm_type() == WORD_LM) {
    auto rewriter = MakeSubwordRewriter(params);
    if (rewriter != nullptr) add(std::make_unique<CompoundWordMerger>(std::move(rewriter)));
  } else {
    const int32_t word_end_label = word_symbols.Find(params.word_terminator_symbol());
    if (params.lm_type() == CHAR_LM && key_symbols != nullptr) {
      add(std::make_unique<SubwordMergerWithInput>(word_end_label, key_symbols));
    } else {
      add(std::make_unique<SubwordMerger>(word_end_label));
    }
  }
  if (key_symbols != nullptr) {
    add(std::make_unique<DefaultWordBuilderWithInput>(key_symbols, params.bikey_model_params()));
  } else {
    add(std::make_unique<DefaultWordBuilder>());
  }
}

std::string ResultWordGenerator::OutputText(const ::fst::SymbolTable& output_symbols,
                                            int32_t label) const {
  if (label == 0) return "";
  if (char_symbols_ != nullptr && char_symbols_->IsCharSymbol(label)) {
    return char_symbols_->CharText(label);
  }
  if (bise_symbols_ != nullptr && bise_symbols_->IsSegment(label)) {
    return bise_symbols_->SubwordText(label);
  }
  return output_symbols.Find(label);
}

// The first builder that takes the arc.
ResultWordBuilderInterface* ResultWordGenerator::Offer(const Arc& arc, std::string_view text,
                                                       Words* words) {
  for (const auto& builder : builders_) {
    if (builder->AddArc(arc, text, words)) return builder.get();
  }
  return nullptr;
}

Words ResultWordGenerator::GenerateWords(const ::fst::SymbolTable& output_symbols,
                                         const std::vector<Arc>& path) {
  Words words;
  for (const auto& builder : builders_) builder->Reset();
  ResultWordBuilderInterface* current = nullptr;
  for (const Arc& arc : path) {
    const std::string text = OutputText(output_symbols, arc.olabel);
    if (current != nullptr && !current->IsComplete()) {
      if (!current->AddArc(arc, text, &words)) return {};
      continue;
    }
    if (current != nullptr) current->Reset();
    current = Offer(arc, text, &words);
    if (current == nullptr) return {};
  }
  if (current != nullptr && !current->IsComplete() && !words.empty()) {
    if (!current->CanFinish()) return {};
    current->Finish(&words);
  }
  while (!words.empty() && words.back().text.empty()) {
    if (words.size() > 1) AddCosts(words.back(), &words[words.size() - 2]);
    words.pop_back();
  }
  return words;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
