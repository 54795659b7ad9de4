#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_SUBWORD_RESCORING_LM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_SUBWORD_RESCORING_LM_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/inlined_vector.h"
#include "inputmethod/keyboard/decoder/fst/context/subword-lm-fst-state.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"
#include "speech/decoder2/contrib/keyboard/keyboard_rescoring_lm.h"
#include "speech/portable/fst/augmented_symbol_table.h"

namespace keyboard {
namespace decoder {

// Lets models of whole words score a search that finds words piece by piece.
//
// The pieces of a word that has begun are gathered, together with what the search has paid for
// them. The one that ends the word gets the costs of all of it: those of the user's models, then
// what the search's pieces cost together. `KeyboardWeightCombiner` carries the difference over to
// the last piece. Pieces before it keep their costs.
class SubwordRescoringLm : public speech_decoder::keyboard::KeyboardRescoringLm {
 public:
  bool SupportsPartialRescoring() const override { return words_->SupportsPartialRescoring(); }
  void Reset() override;
  std::vector<std::string> Identifiers() const override { return words_->Identifiers(); }
  int32_t ContextState() const override { return context_state_; }
  int32_t InitialState() const override { return 0; }
  int32_t NumComponents() const override { return words_->NumComponents(); }
  bool ScoreNextWord(int32_t state, int32_t label, float cost, std::vector<float>* scores,
                     int32_t* next_state) override;

  void SetContext(const std::vector<int32_t>& history, bool add_sentence_start) override;
  int32_t StateForContext(const std::vector<int32_t>& history, bool add_sentence_start) override;
  bool CheckContext(const std::vector<int32_t>& history, bool add_sentence_start) override {
    return words_->CheckContext(history, add_sentence_start);
  }
  std::map<int32_t, float> PredictNextWords(const std::vector<int32_t>& history,
                                            bool add_sentence_start) override;

 protected:
  using Pieces = absl::InlinedVector<int32_t, 8>;  // labels

  enum class Role {
    kPiece,    // goes on in its word
    kWordEnd,  // the last piece
    kWord,     // a whole word that is known as such
    kNothing,  // belongs to no word
  };

  // `words` scores whole words; `word_symbols` must outlive this object.
  SubwordRescoringLm(std::unique_ptr<KeyboardRescoringLm> words,
                     const speech::AugmentedSymbolTable* word_symbols)
      : words_(std::move(words)), word_symbols_(*word_symbols) {}

  virtual Role RoleOf(int32_t label) const = 0;
  virtual std::string TextOf(int32_t piece) const = 0;
  virtual int32_t FindWord(const std::string& text) const = 0;  // -1 for an unknown one

  // What is known of the main model before the word that comes next. By default nothing.
  virtual int32_t LmStateForContext(const std::vector<int32_t>& /*history*/,
                                    bool /*add_sentence_start*/) {
    return 0;
  }
  // Appends what the combiner wants to know beside the costs of the user's models and of the
  // search, and moves the state of the main model past the word. May change the user's costs.
  virtual void AddMainLmScores(const Pieces& /*word*/, int32_t* /*lm_state*/,
                               std::vector<float>* /*scores*/) {}
  virtual int32_t NumExtraScores() const { return 1; }

  util::Status InitializeLm(const speech_decoder::RescoringLmParams& params) override;

  const speech::AugmentedSymbolTable& word_symbols() const { return word_symbols_; }
  const KeyboardRescoringLm& words() const { return *words_; }

 private:
  struct State {
    int32_t words = 0;     // the history of whole words, as a state of the model of words
    int32_t lm_state = 0;  // of the main model, where the word that has begun began
    Pieces pieces;         // of that word
    float cost = 0;        // what the search has paid for them
  };

  // A text before the cursor.
  struct Context {
    std::vector<int32_t> words;   // the whole ones at its end that are known
    bool sentence_start = false;  // they begin a sentence
    Pieces pieces;                // of a word that has begun
    int32_t lm_state = 0;         // before it
  };
  Context ReadContext(const std::vector<int32_t>& history, bool add_sentence_start);
  int32_t AddContextState(const Context& context, int32_t words);

  std::string WordOf(const Pieces& pieces) const;

  // `hash` tells states after the same words apart. Of two ways to one state the cheaper one
  // counts, as in the search.
  int32_t AddState(uint32_t hash, State state);

  const std::unique_ptr<KeyboardRescoringLm> words_;
  const speech::AugmentedSymbolTable& word_symbols_;
  std::vector<State> states_;
  std::vector<uint32_t> hashes_;                                      // by state
  absl::flat_hash_map<std::pair<int32_t, uint32_t>, int32_t> index_;  // by words and hash
  Context context_;
  int32_t context_state_ = 0;
};

// For models that spell words in characters and end them with a separator. The combiner also gets
// what the main model asks for the whole word.
class CharSubwordRescoringLm : public SubwordRescoringLm {
 public:
  // `discounter` may be null. `words` must keep unknown words.
  CharSubwordRescoringLm(std::unique_ptr<KeyboardRescoringLm> words,
                         const speech::AugmentedSymbolTable* word_symbols, int32_t separator,
                         const ::fst::Fst<::fst::StdArc>& main_lm,
                         const WeightDiscounter* discounter);

  // Words are scored where all of their characters are known: none is unknown to the main model.
  bool IsLabelOutsideSet(int32_t /*label*/) const override { return false; }

 protected:
  Role RoleOf(int32_t label) const override;
  std::string TextOf(int32_t piece) const override;
  int32_t FindWord(const std::string& text) const override;
  int32_t LmStateForContext(const std::vector<int32_t>& history, bool add_sentence_start) override;
  void AddMainLmScores(const Pieces& word, int32_t* lm_state, std::vector<float>* scores) override;
  int32_t NumExtraScores() const override { return 2; }

 private:
  const int32_t separator_;
  const WeightDiscounter* const discounter_;
  SubwordLmFstState main_lm_;
};

// For models that build words of segments.
class BiseSubwordRescoringLm : public SubwordRescoringLm {
 public:
  // `bise_symbols` must outlive this object.
  BiseSubwordRescoringLm(std::unique_ptr<KeyboardRescoringLm> words,
                         const speech::AugmentedSymbolTable* word_symbols,
                         const fst::BiseSymbols* bise_symbols)
      : SubwordRescoringLm(std::move(words), word_symbols), bise_symbols_(*bise_symbols) {}

  bool IsLabelOutsideSet(int32_t label) const override { return words().IsLabelOutsideSet(label); }

 protected:
  Role RoleOf(int32_t label) const override;
  std::string TextOf(int32_t piece) const override { return bise_symbols_.SubwordText(piece); }
  int32_t FindWord(const std::string& text) const override;

 private:
  const fst::BiseSymbols& bise_symbols_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_SUBWORD_RESCORING_LM_H_
