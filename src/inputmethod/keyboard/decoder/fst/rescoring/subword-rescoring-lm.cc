/*
 * Numbers the points that a search reaches inside and between words, and scores a word once its
 * last piece arrives. A piece adds itself and its cost to the state; the end of a word looks up
 * the joined text and passes the word to the model of words. States stay in one list and are found
 * again by word history and hash. Reset has to run before any scoring, as it makes state 0. The
 * subclasses decide what a label is and what the main model adds.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/subword-rescoring-lm.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "speech/decoder2/rescoring/weight_combiner.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::kNoScore;

constexpr uint32_t kNoPieces = 0x15A09BD3;
// Seeds the hashes of contexts, whose states may hold pieces, unlike those under kNoPieces.
constexpr uint32_t kContext = 0x69779EA3;

// Chained over the labels, so their order counts. The arithmetic is unsigned and may wrap.
uint32_t HashStep(uint32_t hash, int32_t label) {
  const uint32_t mixed = (hash + 83) * 0xF8AB4C93u;
  return label + (mixed >> 13 | mixed << 19) + 0x58B0F503u;
}

}  // namespace

util::Status SubwordRescoringLm::InitializeLm(const speech_decoder::RescoringLmParams& params) {
  VLOG(1) << "AbstractSubwordRescoringLm::Initialize";
  const util::Status status = words_->Initialize(params);
  if (status.ok()) Reset();
  return status;
}

void SubwordRescoringLm::Reset() {
  VLOG(1) << "AbstractSubwordRescoringLm::Reset";
  words_->Reset();
  states_.clear();
  hashes_.clear();
  index_.clear();
  State initial;
  initial.words = words_->InitialState();
  initial.lm_state = LmStateForContext({}, /*add_sentence_start=*/true);
  // Has to be the first state added, since InitialState is 0.
  AddState(kNoPieces, std::move(initial));
  context_state_ = AddContextState(context_, words_->ContextState());
}

int32_t SubwordRescoringLm::AddState(uint32_t hash, State state) {
  const auto [entry, is_new] = index_.try_emplace({state.words, hash}, states_.size());
  if (is_new) {
    states_.push_back(std::move(state));
    hashes_.push_back(hash);
  } else {
    float& cost = states_[entry->second].cost;
    // The state found keeps its other fields; only the cost can fall, say from 4 to 3.
    cost = std::min(cost, state.cost);
  }
  return entry->second;
}

bool SubwordRescoringLm::ScoreNextWord(int32_t state, int32_t label, float cost,
                                       std::vector<float>* scores, int32_t* next_state) {
  const Role role = RoleOf(label);
  if (role == Role::kNothing) return false;
  const size_t num_scores = NumComponents() + NumExtraScores();
  uint32_t hash = HashStep(hashes_[state], label);
  // A copy, as AddState may grow states_ and so move its elements.
  State next = states_[state];
  next.pieces.push_back(label);
  next.cost += cost;
  VLOG(3) << "Lookup history=" << state << " label=" << label << " cost_accumulated=" << next.cost;
  if (role == Role::kPiece) {
    // Nothing to compare yet. For two characters that cost 2 and 3 and a separator that costs 1,
    // the characters end here, and the separator brings the user's costs, followed by the sum 6.
    scores->assign(num_scores, kNoScore);
    *next_state = AddState(hash, std::move(next));
    VLOG(3) << "rescoring prefix: " << WordOf(states_[*next_state].pieces)
            << " new_history = " << *next_state;
    return true;
  }

  const int32_t word = role == Role::kWord ? label : FindWord(WordOf(next.pieces));
  VLOG(3) << "rescoring word: " << WordOf(next.pieces) << " = " << word;
  const bool is_known =
      word >= 0 && words_->ScoreNextWord(states_[state].words, word, cost, scores, &next.words);
  // Where only the last words count, all ways to them are one.
  const bool joins_histories = SupportsPartialRescoring();
  if (!is_known && joins_histories) return false;
  // A whole word was not built from pieces, so there is no sum to compare with.
  scores->push_back(role == Role::kWord ? kNoScore : next.cost);
  // Called for unknown words, too: the state of the main model has to move past them even though
  // their scores are replaced just below.
  AddMainLmScores(next.pieces, &next.lm_state, scores);
  if (!is_known) {
    scores->assign(num_scores, kNoScore);
    next.words = words_->InitialState();
  }
  // The next word begins with nothing paid. Where histories are kept apart, the hash runs on and
  // still reflects the pieces before.
  next.pieces.clear();
  next.cost = 0;
  *next_state = AddState(joins_histories ? kNoPieces : hash, std::move(next));
  return true;
}

std::string SubwordRescoringLm::WordOf(const Pieces& pieces) const {
  std::string word;
  for (const int32_t piece : pieces) word += TextOf(piece);
  return word;
}

SubwordRescoringLm::Context SubwordRescoringLm::ReadContext(const std::vector<int32_t>& history,
                                                            bool add_sentence_start) {
  Context context;
  context.sentence_start = add_sentence_start;
  context.lm_state = LmStateForContext(history, add_sentence_start);
  // With characters, the labels h, i, separator, y give the word "hi" and the open piece y. If
  // "hi" is unknown, no words are left and the sentence start is gone.
  for (const int32_t label : history) {
    const Role role = RoleOf(label);
    if (role == Role::kPiece || role == Role::kWordEnd) context.pieces.push_back(label);
    if (role == Role::kPiece) continue;
    int32_t word = -1;
    if (role == Role::kWord) word = label;
    if (role == Role::kWordEnd) word = FindWord(WordOf(context.pieces));
    if (word >= 0) {
      context.words.push_back(word);
    } else {  // what stands before an unknown word says nothing
      context.words.clear();
      context.sentence_start = false;
    }
    context.pieces.clear();
  }
  return context;
}

int32_t SubwordRescoringLm::AddContextState(const Context& context, int32_t words) {
  State state;
  state.words = words;
  state.lm_state = context.lm_state;
  state.pieces = context.pieces;
  // The words are not hashed, as they are the other half of the key. The cost stays 0: the search
  // has not paid for the pieces of a context.
  uint32_t hash = HashStep(kContext, context.lm_state);
  for (const int32_t piece : context.pieces) hash = HashStep(hash, piece);
  return AddState(hash, std::move(state));
}

void SubwordRescoringLm::SetContext(const std::vector<int32_t>& history, bool add_sentence_start) {
  context_ = ReadContext(history, add_sentence_start);
  words_->SetContext(context_.words, context_.sentence_start);
  context_state_ = AddContextState(context_, words_->ContextState());
}

int32_t SubwordRescoringLm::StateForContext(const std::vector<int32_t>& history,
                                            bool add_sentence_start) {
  const Context context = ReadContext(history, add_sentence_start);
  return AddContextState(context, words_->StateForContext(context.words, context.sentence_start));
}

std::map<int32_t, float> SubwordRescoringLm::PredictNextWords(const std::vector<int32_t>& history,
                                                              bool add_sentence_start) {
  const Context context = ReadContext(history, add_sentence_start);
  // The pieces of a word that has begun are not passed on, so the words predicted need not start
  // with them.
  return words_->PredictNextWords(context.words, context.sentence_start);
}

CharSubwordRescoringLm::CharSubwordRescoringLm(std::unique_ptr<KeyboardRescoringLm> words,
                                               const speech::AugmentedSymbolTable* word_symbols,
                                               int32_t separator,
                                               const ::fst::Fst<::fst::StdArc>& main_lm,
                                               const WeightDiscounter* discounter)
    : SubwordRescoringLm(std::move(words), word_symbols),
      separator_(separator),
      discounter_(discounter),
      main_lm_(main_lm, /*match_output=*/false) {
  // Joined histories are told apart by words alone at the end of a word, so ways with different
  // states of the main model would fall together there.
  CHECK(!SupportsPartialRescoring())
      << "Partial rescoring support not yet implemented for CharSubwordRescoringLm";
}

SubwordRescoringLm::Role CharSubwordRescoringLm::RoleOf(int32_t label) const {
  return label == separator_ ? Role::kWordEnd : Role::kPiece;
}

std::string CharSubwordRescoringLm::TextOf(int32_t piece) const {
  return piece == separator_ ? "" : word_symbols().GetBaseSymbols().Find(piece);
}

int32_t CharSubwordRescoringLm::FindWord(const std::string& text) const {
  return static_cast<int32_t>(word_symbols().Find(text));
}

int32_t CharSubwordRescoringLm::LmStateForContext(const std::vector<int32_t>& history,
                                                  bool add_sentence_start) {
  // base() points just past the last separator, so the characters of a begun word are left out;
  // AddMainLmScores walks them later with the rest of the word. Without a separator the range is
  // empty.
  const auto last_separator = std::find(history.rbegin(), history.rend(), separator_);
  return main_lm_.GetState({history.begin(), last_separator.base()},
                           /*from_unigram=*/!add_sentence_start);
}

void CharSubwordRescoringLm::AddMainLmScores(const Pieces& word, int32_t* lm_state,
                                             std::vector<float>* scores) {
  const auto [next_state, cost] = main_lm_.Walk({word.begin(), word.end()}, *lm_state);
  *lm_state = next_state;
  if (!std::isfinite(cost)) {
    scores->push_back(kNoScore);
    return;
  }
  const float discount = discounter_ == nullptr
                             ? 0
                             : discounter_->Discount(std::string(word.begin(), word.end()));
  if (std::isfinite(discount)) {  // what the model forbids, the user may teach like any other word
    // For a scored word, the count of models keeps the sum of the pieces, which follows, out of
    // this. A discount of 2 turns a user cost of 7 into 5.
    for (int32_t i = 0; i < NumComponents() && i < static_cast<int32_t>(scores->size()); ++i) {
      if ((*scores)[i] != kNoScore) (*scores)[i] -= discount;
    }
  }
  scores->push_back(cost);
}

SubwordRescoringLm::Role BiseSubwordRescoringLm::RoleOf(int32_t label) const {
  if (bise_symbols_.IsSegment(label)) {
    if (bise_symbols_.SubwordText(label).empty()) return Role::kNothing;
    return bise_symbols_.IsEnd(label) ? Role::kWordEnd : Role::kPiece;
  }
  // Label 0 is epsilon in OpenFst and no word.
  const bool is_word = label > 0 && label < word_symbols().AvailableKey();
  return is_word ? Role::kWord : Role::kNothing;
}

int32_t BiseSubwordRescoringLm::FindWord(const std::string& text) const {
  return static_cast<int32_t>(word_symbols().Find(text));
}

}  // namespace decoder
}  // namespace keyboard
