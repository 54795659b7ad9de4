/*
 * Turns the labels of words into the term ids of each user model, asks the models that know a word
 * for its cost, and gives out states that stand for the words before. Ids are kept by model and
 * label until that model's lexicon changes. A state gets only as many last words as some model
 * could use. Contexts are replayed through the same scoring as the search, and the one that was
 * set is kept for Reset.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/multi-dynamic-rescoring-lm.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "speech/decoder2/rescoring/weight_combiner.h"

namespace keyboard {
namespace decoder {
namespace {

using ::keyboard::lm::kUnknownId;
using speech_decoder::kNoScore;

// Has to differ from kUnknownId, which is an answer to be kept; otherwise unknown words would be
// looked up again each time.
constexpr int32_t kNotAskedFor = -1;

}  // namespace

MultiDynamicRescoringLm::MultiDynamicRescoringLm(std::vector<lm::DynamicLm*> lms,
                                                 const speech::AugmentedSymbolTable* word_symbols,
                                                 const Options& options)
    : lms_(std::move(lms)),
      word_symbols_(word_symbols),
      options_(options),
      char_symbols_(&word_symbols->GetBaseSymbols(), nullptr),
      first_added_label_(word_symbols->GetBaseSymbols().AvailableKey()),
      sentence_start_(static_cast<int32_t>(word_symbols->Find(::keyboard::lm::kSentenceStartText))),
      terms_(lms_.size()),
      histories_(options.keep_unknown_words ? WordHistories::Identity::kAllWords
                                            : WordHistories::Identity::kLastWords) {
  for (const lm::DynamicLm* lm : lms_) {
    // Bounds what Trim keeps. Without models it stays 0, and contexts come out empty.
    max_order_ = std::max<size_t>(max_order_, lm->max_ngram_order());
  }
}

void MultiDynamicRescoringLm::Reset() {
  histories_.Clear();
  // The old context state belonged to the histories just cleared, so it is made anew from the kept
  // labels.
  context_state_ = StateAfter(context_);
}

// Forgets the ids that don't hold any more.
void MultiDynamicRescoringLm::FollowLexicon(const lm::DynamicLm& lm, Terms* terms) const {
  if (const auto added = lm.TermsAddedSince(terms->lexicon_version)) {
    for (const std::string& word : *added) {
      const int64_t label = word_symbols_->Find(word);
      // A label beyond the table needs nothing: its entry starts as kNotAskedFor when TermId grows
      // the table.
      if (label >= 0 && static_cast<size_t>(label) < terms->ids.size()) {
        terms->ids[label] = kNotAskedFor;
      }
    }
  } else {
    std::fill(terms->ids.begin(), terms->ids.end(), kNotAskedFor);
  }
  // Set last, as the old version was needed to ask for the added words.
  terms->lexicon_version = lm.lexicon_version();
}

int32_t MultiDynamicRescoringLm::TermId(size_t lm, int32_t label) {
  Terms& terms = terms_[lm];
  if (terms.lexicon_version != lms_[lm]->lexicon_version()) FollowLexicon(*lms_[lm], &terms);
  if (label < 0 || label >= word_symbols_->AvailableKey()) return kUnknownId;
  if (static_cast<size_t>(label) >= terms.ids.size()) {
    // Grows to all labels at once, and before the reference below is taken, which a resize could
    // leave dangling.
    terms.ids.resize(word_symbols_->AvailableKey(), kNotAskedFor);
  }
  int32_t& id = terms.ids[label];
  if (id == kNotAskedFor) id = FindTermId(lm, label);
  return id;
}

int32_t MultiDynamicRescoringLm::FindTermId(size_t lm, int32_t label) const {
  if (options_.skip_char_symbols && char_symbols_.IsCharSymbol(label)) return kUnknownId;
  const std::string word = word_symbols_->Find(label);
  return word.empty() ? kUnknownId : lms_[lm]->GetTermId(word);
}

bool MultiDynamicRescoringLm::ScoreNextWord(int32_t state, int32_t label, float /*cost*/,
                                            std::vector<float>* scores, int32_t* next_state) {
  const WordHistory& history = histories_.last_words(state);
  bool is_known = false;
  size_t num_used = 0;  // of the last words, by any model after this one
  absl::InlinedVector<int32_t, 5> ids;
  for (size_t i = 0; i < lms_.size(); ++i) {
    const int32_t id = TermId(i, label);
    if (id == kUnknownId) {
      // Scores are matched to models by their place, so a gap has to be filled.
      scores->push_back(kNoScore);
      continue;
    }
    ids.clear();
    for (const int32_t earlier : history) ids.push_back(TermId(i, earlier));
    ids.push_back(id);
    int32_t matched = 0;
    const float log_prob = lms_[i]->GetLogProb(absl::MakeConstSpan(ids), &matched);
    scores->push_back(std::isfinite(log_prob) ? -log_prob : kNoScore);
    is_known |= std::isfinite(log_prob);
    // A model of order n looks back n - 1 words at most. With order 3 and 2 matched, num_used is
    // 2: after A B, the word C leaves B C as the last words.
    num_used =
        std::max<size_t>(num_used, std::min(lms_[i]->max_ngram_order() - 1, std::max(matched, 0)));
  }

  WordHistory last_words;
  // One of the used words is the new label, so the history has to supply num_used - 1 words and
  // must not be asked for more than it has.
  num_used = std::min(num_used, history.size() + 1);
  if (num_used > 0) {
    last_words.assign(history.end() - (num_used - 1), history.end());
    last_words.push_back(label);
  }
  *next_state = histories_.Add(state, label, last_words);
  // If no model has an id for the word, last_words is empty; a kept unknown word still passes,
  // with kNoScore from each model.
  return is_known || options_.keep_unknown_words;
}

bool MultiDynamicRescoringLm::IsLabelOutsideSet(int32_t label) const {
  if (!options_.words_are_segments) return label >= first_added_label_;
  // A word that was removed may have had the last label.
  return label >= 0 && label < word_symbols_->AvailableKey() &&
         word_symbols_->IsAugmentedKey(label);
}

// With max_order_ 3, a history of 2 words gets the sentence start before it, while one of 5 keeps
// its last 3 and no start.
std::vector<int32_t> MultiDynamicRescoringLm::Trim(const std::vector<int32_t>& history,
                                                   bool add_sentence_start) const {
  std::vector<int32_t> labels;
  if (add_sentence_start && history.size() < max_order_ && sentence_start_ >= 0) {
    labels.push_back(sentence_start_);
  }
  labels.insert(labels.end(), history.end() - std::min(history.size(), max_order_), history.end());
  return labels;
}

int32_t MultiDynamicRescoringLm::StateAfter(const std::vector<int32_t>& labels) {
  int32_t state = InitialState();
  std::vector<float> scores;
  for (const int32_t label : labels) {
    scores.clear();
    // A refused word cuts off what came before it: after A X B with X unknown, only B counts.
    if (!ScoreNextWord(state, label, 0, &scores, &state)) state = InitialState();
  }
  return state;
}

void MultiDynamicRescoringLm::SetContext(const std::vector<int32_t>& history,
                                         bool add_sentence_start) {
  context_ = Trim(history, add_sentence_start);
  context_state_ = StateAfter(context_);
}

int32_t MultiDynamicRescoringLm::StateForContext(const std::vector<int32_t>& history,
                                                 bool add_sentence_start) {
  return StateAfter(Trim(history, add_sentence_start));
}

std::map<int32_t, float> MultiDynamicRescoringLm::PredictNextWords(
    const std::vector<int32_t>& history, bool add_sentence_start) {
  const std::vector<int32_t> labels = Trim(history, add_sentence_start);
  const bool at_sentence_start = labels.empty() || labels.back() == sentence_start_;
  std::vector<std::string> context;
  for (const int32_t label : labels) context.push_back(word_symbols_->Find(label));

  std::map<std::string, float> log_probs;
  for (lm::DynamicLm* lm : lms_) {
    // The limit itself is still too small: with 200, a model needs 201 terms to be asked.
    if (at_sentence_start && lm->NumTerms() <= options_.min_lexicon_size_at_sentence_start) {
      continue;
    }
    lm->PredictNextWords(context, &log_probs);
  }
  std::map<int32_t, float> costs;
  for (const auto& [word, log_prob] : log_probs) {
    const int64_t label = word_symbols_->Find(word);
    if (label >= 0) costs[static_cast<int32_t>(label)] = -log_prob;
  }
  return costs;
}

}  // namespace decoder
}  // namespace keyboard
