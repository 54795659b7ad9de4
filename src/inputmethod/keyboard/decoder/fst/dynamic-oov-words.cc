/*
 * Moves words from a waiting set into the search and out again. AddPath gives a word a symbol in
 * the shared table and, if the model cannot write it, a path in the one FST that fits the model
 * type; RemovePath takes back both. The added symbols double as the record of what has been dealt
 * with, so a word found there is not added again. Time budgets decide how many waiting words are
 * added in one go.
 */
#include "inputmethod/keyboard/decoder/fst/dynamic-oov-words.h"

#include <utility>
#include <vector>

#include "base/logging.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "inputmethod/keyboard/lm/base/constants.h"

namespace keyboard {
namespace decoder {
namespace {

// They have a symbol but cannot be typed.
bool IsMarker(std::string_view word) {
  return word == ::keyboard::lm::kSentenceStartText || word == ::keyboard::lm::kUnknownText;
}

// An empty function stands for a model without a table that leads from syllables back to
// spellings.
SpellingLookupFn SpellingsOf(const fst::FstModel& model) {
  const SyllableTable* const syllables = model.syllable_table();
  return syllables != nullptr && syllables->HasReverseLookup()
             ? SpellingLookupFn(syllables->GetLookupSpellingFn())
             : SpellingLookupFn();
}

}  // namespace

DynamicOovWords::DynamicOovWords(const KeyboardDecoderParams& params, const fst::FstModel* model,
                                 ModelWords* words, IsUserWord is_user_word)
    : new_vocabulary_budget_ms_(params.new_vocabulary_budget_ms()),
      refresh_budget_ms_(params.vocabulary_refresh_budget_ms()),
      lm_type_(model->params().lm_type()),
      words_(CHECK_NOTNULL(words)),
      is_user_word_(std::move(is_user_word)) {
  const fst::FstModelParams& model_params = model->params();
  const std::vector<std::string> optional_chars(model_params.oov_word_characters().begin(),
                                                model_params.oov_word_characters().end());
  // The choice is made once and holds for the life of the object; the other methods tell the cases
  // apart by which pointer is set.
  if (lm_type_ == fst::CHAR_LM) {
    char_paths_ = std::make_unique<CharToSubwordsFst>(
        &words->model_symbols(), words->model_symbols().Find(model_params.word_terminator_symbol()),
        model_params.dynamic_word_cost(), model_params.dynamic_word_end_cost(), optional_chars);
  } else {
    // This FST gets the table that grows with added words, because it is given labels; the one for
    // characters spells words with the model's own symbols.
    word_paths_ = std::make_unique<CharToWordFst>(words->symbols(), model->literal_symbols(),
                                                  SpellingsOf(*model),
                                                  model_params.dynamic_word_cost(), optional_chars);
  }
}

const ::fst::StdVectorFst& DynamicOovWords::fst() const {
  return word_paths_ != nullptr ? word_paths_->fst() : char_paths_->fst();
}

void DynamicOovWords::AddVocabulary(absl::flat_hash_set<std::string> words) {
  const bool had_pending = !pending_.empty();
  if (had_pending) {
    // No time is spent here: whoever left words waiting goes on with AddPendingWords. Words that
    // wait already are not doubled.
    pending_.merge(words);
    return;
  }
  pending_ = std::move(words);
  AddPendingWords(new_vocabulary_budget_ms_);
}

bool DynamicOovWords::AddPendingWords(int32_t budget_ms) {
  if (budget_ms <= 0 || pending_.empty()) return false;
  const Timer timer;
  const size_t num_before = pending_.size();
  bool changed = false;
  // The time is checked before each word, so a call may run over by one word: with a budget of 5
  // ms, another word still starts at 5 ms. Which words come first is up to the hash set.
  while (!pending_.empty() && timer.ElapsedMilliseconds() <= budget_ms) {
    // Taken out before it is tried, so a word that gets no path does not come up again.
    const std::string word = std::move(pending_.extract(pending_.begin()).value());
    changed |= AddPath(word);
  }
  LOG(INFO) << "AddPendingWords: " << num_before << " -> " << pending_.size() << " "
            << timer.ElapsedMilliseconds() << " ms";
  return changed;
}

bool DynamicOovWords::AddNow(std::string_view word) {
  const std::string text(word);
  // A word that does not wait is left alone, even if it has no path.
  return pending_.erase(text) > 0 && AddPath(text);
}

bool DynamicOovWords::IsWritable(const std::string& word) const {
  // A word model must have the word itself as a symbol; the others can write it when its pieces
  // add up to a cost.
  return lm_type_ == fst::WORD_LM ? words_->model_symbols().Find(word) != ::fst::kNoSymbol
                                  : words_->Cost(word).has_value();
}

bool DynamicOovWords::AddPath(const std::string& word) {
  speech::AugmentedSymbolTable& symbols = *words_->symbols();
  // A word with a symbol has its path, too: both go together.
  if (symbols.GetAddedSymbols().Find(word) != ::fst::kNoSymbol) return false;
  // Such a word has a label in the model already and needs no second one. In the other models even
  // a writable word goes on, to get a label as a whole word.
  if (lm_type_ == fst::WORD_LM && IsWritable(word)) return false;
  const int64_t label = symbols.AddSymbol(word);
  // These keep the symbol but get no path; a path would only repeat what the model can write, or
  // make a marker typable.
  if (IsMarker(word) || IsWritable(word)) return false;
  if (char_paths_ != nullptr) return char_paths_->AddWord(word);
  if (lm_type_ == fst::BISE_LM) symbols.SetAugmentedKey(label);
  // When this fails, the symbol stays, and later calls stop at the first check.
  return word_paths_->AddWord(label);
}

bool DynamicOovWords::RemoveWord(std::string_view word) {
  if (is_user_word_(word)) return false;
  const std::string text(word);
  pending_.erase(text);
  // Looks only among the added symbols, so words of the model itself are never removed. A word
  // that merely waited gives false, as the FST is unchanged.
  const int64_t label = words_->symbols()->GetAddedSymbols().Find(text);
  return label != ::fst::kNoSymbol && RemovePath(text, label);
}

std::vector<std::string> DynamicOovWords::GetForgottenWords() const {
  // Copies, so that the caller can go through them with RemoveWord while the tables change.
  std::vector<std::string> words;
  const auto add_if_forgotten = [&](std::string word) {
    if (!IsMarker(word) && !is_user_word_(word)) words.push_back(std::move(word));
  };
  for (const std::string& word : pending_) add_if_forgotten(word);
  for (const auto& entry : words_->symbols()->GetAddedSymbols()) add_if_forgotten(entry.Symbol());
  return words;
}

bool DynamicOovWords::RemovePath(const std::string& word, int32_t label) {
  const bool removed =
      char_paths_ != nullptr ? char_paths_->RemoveWord(word) : word_paths_->RemoveWord(label);
  // Goes even if there was no path; otherwise AddPath would take the word for a known one and
  // never add it again.
  words_->symbols()->RemoveSymbol(label);
  return removed;
}

}  // namespace decoder
}  // namespace keyboard
