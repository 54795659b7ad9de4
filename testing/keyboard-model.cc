#include "testing/keyboard-model.h"

#include <fst/arcsort.h>
#include <fst/connect.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "absl/strings/str_join.h"
#include "absl/strings/str_replace.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "inputmethod/keyboard/decoder/fst/proto/syllable-set.pb.h"
#include "inputmethod/keyboard/lm/base/text-helpers.h"
#include "speech/decoder2/key_pair_labels.h"
#include "testing/syllables.h"
#include "util/utf8/utf8.h"

namespace fixtures {
namespace {

using speech_decoder::keyboard::kLiteralStart;  // also the special label that begins a literal

using Arc = fst::StdArc;

// Some lists write "é" as "e" with a mark behind it, and "l’eau" for "l'eau".
std::string AsTyped(std::string_view word) {
  return absl::StrReplaceAll(keyboard::lm::NormalizeText(word), {{"’", "'"}});
}

std::vector<WordCount> TypableWords(const std::vector<WordCount>& words) {
  std::map<std::string, double> counts;
  for (const WordCount& w : words) {
    const std::string word = AsTyped(w.word);
    if (w.count > 0 && IsMadeOfLetters(word)) counts[word] += w.count;
  }
  std::vector<WordCount> sorted;
  for (const auto& [word, count] : counts) sorted.push_back({word, count});
  return sorted;
}

// Words begin in one of two states of a lexicon: at the start or after a space, and where the space
// after a word is missing.
constexpr int kRoot = 0;
constexpr int kAfterWord = 1;

// A lexicon that is being made.
class Lexicon {
 public:
  explicit Lexicon(const WordKeys& keys) : keys_(keys) {
    fst_.AddStates(2);
    fst_.SetStart(kRoot);
    for (const int state : {kRoot, kAfterWord}) fst_.SetFinal(state, Arc::Weight::One());
  }

  int AddState() { return fst_.AddState(); }
  int NumStates() const { return fst_.NumStates(); }
  void AddArc(int from, int32_t input, int32_t output, int to) {
    fst_.AddArc(from, Arc(input, output, 0, to));
  }

  void BeginWord(int32_t key, int32_t output, int to) {
    AddKey(kRoot, 0, key, output, to);
    AddKey(kAfterWord, kSilence, key, output, to);
  }
  void AddKey(int from, int32_t previous, int32_t key, int32_t output, int to) {
    AddArc(from, keys_.PairLabel(previous, key), output, to);
  }
  // With the space key or without.
  void EndWord(int from, int32_t last_key, int32_t output) {
    AddArc(from, kWordEnd, output, kAfterWord);
    AddKey(from, last_key, kSilence, output, kRoot);
  }

  const WordKeys& keys() const { return keys_; }
  const fst::StdVectorFst& fst() const { return fst_; }

 private:
  const WordKeys keys_;
  fst::StdVectorFst fst_;
};

// The symbols of literals and of the characters of user words.
constexpr char kLiteralBegin[] = "\x86";
constexpr char kLiteralEnd[] = "\x87";
constexpr char kLiteralPrefix[] = "\x9a";
constexpr char kCharPrefix[] = "\x99";

// Outputs of the lexicon that are no words, with provisional labels from `next_label` on.
class ExtraSymbols {
 public:
  explicit ExtraSymbols(int32_t next_label) : next_label_(next_label) {}

  int32_t Label(const std::string& symbol) {
    const auto [label, added] = labels_.try_emplace(symbol, next_label_);
    if (added) ++next_label_;
    return label->second;
  }
  const std::map<std::string, int32_t>& labels() const { return labels_; }

 private:
  std::map<std::string, int32_t> labels_;
  int32_t next_label_;
};

// The engine looks for the letters of user words without their accents.
std::string BaseForm(std::string_view letter) {
  return CodepointsToUtf8(keyboard::decoder::ToLowerBaseFormCodepoints(letter));
}

// The letters of literals or of user words.
struct Spelling {
  std::string prefix;          // of the symbol that each letter puts out
  std::string end;             // what ends it without a key
  std::string end_with_space;  // what ends it with the space key
  int literal;                 // the state where a literal begins; its letters stand for themselves
};

void AddSpelling(const Spelling& spelling, ExtraSymbols* symbols, Lexicon* lexicon) {
  const bool is_literal = spelling.literal != kRoot;
  const int32_t end = symbols->Label(spelling.end);
  const int32_t end_with_space = symbols->Label(spelling.end_with_space);
  std::map<int32_t, int> states;  // by the letter's key
  for (const int32_t key : lexicon->keys().letters()) states[key] = lexicon->AddState();
  for (const auto& [key, state] : states) {
    const std::string text = lexicon->keys().symbols().Find(key);
    const int32_t letter = symbols->Label(spelling.prefix + (is_literal ? text : BaseForm(text)));
    if (is_literal) {
      lexicon->AddKey(spelling.literal, kLiteralStart, key, letter, state);
    } else {
      lexicon->BeginWord(key, letter, state);
    }
    for (const auto& [previous, previous_state] : states) {
      const int32_t before = is_literal ? speech_decoder::keyboard::kUserWordStart : previous;
      lexicon->AddKey(previous_state, before, key, letter, state);
    }
    lexicon->AddArc(state, kWordEnd, end, kAfterWord);
    lexicon->AddKey(state, key, kSilence, end_with_space, kRoot);
  }
}

// `outputs` holds those of the lexicon, by provisional label from 1 on.
void AddExtras(const ModelExtras& extras, std::vector<std::string>* outputs, Lexicon* lexicon) {
  ExtraSymbols symbols(outputs->size() + 1);
  if (extras.literals) {
    const int begin = lexicon->AddState();
    lexicon->AddArc(kRoot, kLiteralStart, symbols.Label(kLiteralBegin), begin);
    AddSpelling({kLiteralPrefix, kLiteralEnd, kLiteralEnd, begin}, &symbols, lexicon);
  }
  if (extras.user_words) {
    const std::string prefix = kCharPrefix;
    AddSpelling({kCharPrefix, prefix + "[[closure]]", prefix + "sil", kRoot}, &symbols, lexicon);
  }
  outputs->resize(outputs->size() + symbols.labels().size());
  for (const auto& [symbol, label] : symbols.labels()) (*outputs)[label - 1] = symbol;
}

// How likely letters follow each other in words: each depends on the two before it.
class LetterModel {
 public:
  using History = std::u32string;  // keys

  LetterModel(const std::vector<WordCount>& words, const WordKeys& keys)
      : num_letters_(keys.letters().size()) {
    for (const WordCount& word : words) {  // rare ones count as much: unknown words are like them
      History history = StartOfWord();
      std::vector<int32_t> letters = keys.KeysOfWord(word.word);
      letters.push_back(kSilence);
      for (const int32_t key : letters) {
        for (int length = 0; length <= kHistory; ++length) {
          ++followers_[history.substr(kHistory - length)][key];
        }
        history = history.substr(1) + static_cast<char32_t>(key);
      }
    }
  }

  // `key` is `kSilence` for the end of the word.
  double Cost(const History& history, int32_t key) const {
    double likelihood = 1.0 / (num_letters_ + 1);
    for (size_t length = 0; length <= history.size(); ++length) {
      const auto seen = followers_.find(history.substr(history.size() - length));
      if (seen == followers_.end()) break;
      const std::map<int32_t, int>& counts = seen->second;
      int total = 0;
      for (const auto& [next, count] : counts) total += count;
      const auto found = counts.find(key);
      const int count = found == counts.end() ? 0 : found->second;
      likelihood = (count + counts.size() * likelihood) / (total + counts.size());
    }
    return -std::log(likelihood);
  }

  // Letters that never follow each other say no more than the last one: there are too many pairs.
  History Next(const History& history, int32_t key) const {
    History next = history + static_cast<char32_t>(key);
    while (next.size() > kHistory || (!next.empty() && followers_.count(next) == 0)) {
      next.erase(0, 1);
    }
    return next;
  }

  static History StartOfWord() { return History(kHistory, kSilence); }

 private:
  static constexpr int kHistory = 2;

  const size_t num_letters_;
  std::map<History, std::map<int32_t, int>> followers_;
};

// One literal, from state 0 to state 1. What looks like a word is the likelier one.
fst::StdVectorFst BuildLiterals(const std::vector<WordCount>& words, const WordKeys& keys,
                                const fst::SymbolTable& word_symbols) {
  const LetterModel letters(words, keys);
  fst::StdVectorFst literals;
  literals.AddStates(3);
  literals.SetStart(0);
  literals.SetFinal(1, Arc::Weight::One());
  const auto add_arc = [&](int from, const std::string& symbol, float cost, int to) {
    const int32_t label = word_symbols.Find(symbol);
    literals.AddArc(from, Arc(label, label, cost, to));
  };
  add_arc(0, kLiteralBegin, 0, 2);
  std::vector<LetterModel::History> histories = {LetterModel::StartOfWord()};  // from state 2 on
  std::map<LetterModel::History, int> states = {{histories[0], 2}};
  for (int state = 2; state < literals.NumStates(); ++state) {
    const LetterModel::History history = histories[state - 2];
    for (const int32_t key : keys.letters()) {
      const LetterModel::History next = letters.Next(history, key);
      const auto [entry, added] = states.try_emplace(next, literals.NumStates());
      if (added) {
        literals.AddState();
        histories.push_back(next);
      }
      add_arc(state, kLiteralPrefix + keys.symbols().Find(key), letters.Cost(history, key),
              entry->second);
    }
    if (state > 2) add_arc(state, kLiteralEnd, letters.Cost(history, kSilence), 1);
  }
  fst::ArcSort(&literals, fst::ILabelCompare<Arc>());
  return literals;
}

// Gives the model its keys, its lexicon and the symbols of what that puts out: `outputs`, by
// provisional label from 1 on. Returns their labels.
std::vector<int32_t> SetLexicon(const Lexicon& plain_lexicon,
                                const std::vector<std::string>& outputs, KeyboardModel* model) {
  const auto lexicon =
      std::make_shared<const speech::CompactOLabelLookAheadFst>(plain_lexicon.fst());
  model->key_symbols = plain_lexicon.keys().symbols();
  model->lexicon = lexicon;
  model->word_symbols = fst::SymbolTable("words");
  model->word_symbols.AddSymbol("<epsilon>", 0);
  // A label that no output has.
  model->word_symbols.AddSymbol("</S>", lexicon->GetAddOn()->Second()->FinalLabel());

  // Lookahead has numbered the outputs anew.
  std::vector<std::pair<int, int>> relabelled;
  fst::LabelLookAheadRelabeler<Arc>::RelabelPairs(*lexicon, &relabelled);
  std::vector<int32_t> labels(outputs.size(), 0);
  for (const auto& [provisional, label] : relabelled) labels[provisional - 1] = label;
  for (size_t i = 0; i < outputs.size(); ++i) model->word_symbols.AddSymbol(outputs[i], labels[i]);
  return labels;
}

// A language model of words that are spelled in several labels each. Their last labels lead back to
// the state without a history; the start of a sentence is no different.
std::shared_ptr<const fst::StdConstFst> BuildSpellingModel(
    const std::vector<std::pair<std::vector<int32_t>, double>>& words) {
  // The words as a trie, with how many of them pass each state.
  std::map<std::pair<int, int32_t>, int> children;
  std::vector<double> counts(2);
  std::set<int> ends;
  for (const auto& [labels, count] : words) {
    int state = 0;
    counts[0] += count;
    for (const int32_t label : labels) {
      const auto [child, added] = children.try_emplace({state, label}, counts.size());
      if (added) counts.push_back(0);
      state = child->second;
      counts[state] += count;
    }
    ends.insert(state);
  }
  fst::StdVectorFst lm;
  lm.AddStates(counts.size());
  lm.SetStart(1);
  lm.AddArc(1, Arc(0, 0, 0, 0));
  for (const auto& [from, to] : children) {
    const double cost = -std::log(counts[to] / counts[from.first]);
    lm.AddArc(from.first, Arc(from.second, from.second, cost, ends.count(to) > 0 ? 0 : to));
  }
  for (int state = 0; state < lm.NumStates(); ++state) lm.SetFinal(state, Arc::Weight::One());
  fst::Connect(&lm);
  fst::ArcSort(&lm, fst::ILabelCompare<Arc>());
  return std::make_shared<const fst::StdConstFst>(lm);
}

// Ends words where their segments say so, and words of other symbols as they are.
std::shared_ptr<const fst::StdConstFst> BuildWordEnds(fst::SymbolTable* symbols) {
  const int32_t end_of_word = symbols->AddSymbol(kWordTerminator);
  fst::StdVectorFst transform;
  transform.AddStates(3);
  transform.SetStart(0);
  transform.SetFinal(0, Arc::Weight::One());
  const auto add = [&](int from, const char* category, int to) {
    const int32_t label = symbols->AddSymbol(category);
    transform.AddArc(from, Arc(label, label, 0, to));
  };
  add(0, "[[begin]]", 1);
  add(1, "[[rho]]", 1);
  add(1, "[[end]]", 2);
  add(0, "[[singleton]]", 2);
  transform.AddArc(2, Arc(0, end_of_word, 0, 0));
  fst::ArcSort(&transform, fst::ILabelCompare<Arc>());
  return std::make_shared<const fst::StdConstFst>(transform);
}

// With the mark of what the segment is in its word.
std::string SegmentSymbol(const SegmentedWord& word, size_t i) {
  const bool begins = i == 0, ends = i + 1 == word.segments.size();
  const char* const mark = begins && ends ? "S___" : begins ? "B___" : ends ? "E___" : "I___";
  return mark + word.segments[i];
}

// Words are numbered from 1 in the order given.
Lexicon BuildLexicon(const std::vector<std::string>& words) {
  Lexicon lexicon{WordKeys(words)};
  absl::flat_hash_map<std::pair<int, int32_t>, int> children;
  const auto add = [&](const std::vector<int32_t>& keys, int32_t word) {
    int state = kRoot;
    int32_t previous = 0;
    for (const int32_t key : keys) {
      const auto [child, added] = children.try_emplace({state, key}, lexicon.NumStates());
      if (added) {
        lexicon.AddState();
        if (state == kRoot) {
          lexicon.BeginWord(key, 0, child->second);
        } else {
          lexicon.AddKey(state, previous, key, 0, child->second);
        }
        if (key == previous) lexicon.AddArc(state, kSameKeyAgain, 0, child->second);
      }
      state = child->second;
      previous = key;
    }
    CHECK(state != kRoot) << "a word without keys";
    lexicon.EndWord(state, previous, word);
  };
  for (size_t i = 0; i < words.size(); ++i) {
    for (const auto& keys : lexicon.keys().WaysToType(words[i])) add(keys, i + 1);
  }
  return lexicon;
}

}  // namespace

int32_t KeyboardModel::Label(std::string_view word) const {
  return word_symbols.Find(std::string(word));
}

std::string KeyboardModel::Word(int32_t label) const { return word_symbols.Find(label); }

KeyboardModel BuildKeyboardModel(const std::vector<WordCount>& words,
                                 const std::vector<PairCount>& pairs, const ModelExtras& extras) {
  const std::vector<WordCount> typable = TypableWords(words);
  std::vector<PairCount> typable_pairs;
  for (const PairCount& p : pairs) {
    typable_pairs.push_back({AsTyped(p.first), AsTyped(p.second), p.count});
  }
  std::vector<std::string> outputs;  // by provisional label, from 1 on
  for (const WordCount& w : typable) outputs.push_back(w.word);
  Lexicon lexicon = BuildLexicon(outputs);
  AddExtras(extras, &outputs, &lexicon);

  KeyboardModel model;
  std::vector<int32_t> labels = SetLexicon(lexicon, outputs, &model);
  if (extras.user_words) {  // characters that words and mail addresses may have and no key types
    for (const char character : std::string_view("'-@._+0123456789")) {
      model.word_symbols.AddSymbol(std::string(kCharPrefix) + character);
    }
  }
  for (const char* symbol : {"<UNK>", kSentenceStart}) model.word_symbols.AddSymbol(symbol);

  labels.resize(typable.size());
  model.lm =
      std::make_shared<const fst::StdConstFst>(BuildBigramModel(typable, typable_pairs, labels));
  if (extras.literals) {
    model.literals = std::make_shared<const fst::StdConstFst>(
        BuildLiterals(typable, lexicon.keys(), model.word_symbols));
  }
  return model;
}

KeyboardModel BuildCharacterModel(const std::vector<WordCount>& words) {
  // A state for each key, so that any letter may follow any other.
  constexpr int32_t kFirstLetter = kSilence + 1;
  std::vector<std::string> outputs;  // by provisional label, from 1 on
  for (char c = 'a'; c <= 'z'; ++c) outputs.push_back(std::string(1, c));
  outputs.push_back(kWordTerminator);
  const int32_t terminator = outputs.size();
  Lexicon lexicon{WordKeys()};
  for (int32_t letter = 1; letter < terminator; ++letter) lexicon.AddState();
  for (int32_t letter = 1; letter < terminator; ++letter) {
    const int32_t key = kFirstLetter + letter - 1;
    const int state = kAfterWord + letter;
    lexicon.BeginWord(key, letter, state);
    for (int32_t next = 1; next < terminator; ++next) {
      lexicon.AddKey(state, key, kFirstLetter + next - 1, next, kAfterWord + next);
    }
    lexicon.EndWord(state, key, terminator);
  }

  KeyboardModel model;
  SetLexicon(lexicon, outputs, &model);
  for (const char* symbol : {"<UNK>", kSentenceStart}) model.word_symbols.AddSymbol(symbol);

  std::vector<std::pair<std::vector<int32_t>, double>> spellings;
  for (const WordCount& word : TypableWords(words)) {
    auto& [labels, count] = spellings.emplace_back(std::vector<int32_t>(), word.count);
    for (const char c : word.word + kWordTerminator) {
      labels.push_back(model.Label(std::string(1, c)));
    }
  }
  model.lm = BuildSpellingModel(spellings);
  return model;
}

KeyboardModel BuildSegmentModel(const std::vector<SegmentedWord>& words,
                                const ModelExtras& extras) {
  std::vector<std::string> outputs;  // by provisional label, from 1 on
  Lexicon lexicon{WordKeys()};
  std::map<int32_t, int> after_key;  // states between two segments of a word
  const auto state_after = [&](int32_t key) {
    const auto [entry, added] = after_key.try_emplace(key, lexicon.NumStates());
    if (added) lexicon.AddState();
    return entry->second;
  };
  std::set<std::pair<std::string, int32_t>> known;  // segments and the keys before them
  for (const SegmentedWord& word : words) {
    int32_t previous = 0;
    for (size_t i = 0; i < word.segments.size(); ++i) {
      const bool ends_word = i + 1 == word.segments.size();
      const std::string symbol = SegmentSymbol(word, i);
      const std::vector<int32_t> keys = KeysOfWord(word.segments[i]);
      if (known.insert({symbol, previous}).second) {
        auto output = std::find(outputs.begin(), outputs.end(), symbol);
        if (output == outputs.end()) output = outputs.insert(output, symbol);
        const int32_t label = output - outputs.begin() + 1;
        int state = previous == 0 ? kRoot : state_after(previous);
        int32_t before = previous;
        for (const int32_t& key : keys) {
          const bool leads_on = !ends_word && &key == &keys.back();
          const int next = leads_on ? state_after(key) : lexicon.AddState();
          const int32_t output = leads_on ? label : 0;
          if (state == kRoot) {
            lexicon.BeginWord(key, output, next);
          } else {
            lexicon.AddKey(state, before, key, output, next);
          }
          state = next;
          before = key;
        }
        if (ends_word) lexicon.EndWord(state, before, label);
      }
      previous = keys.back();
    }
  }
  AddExtras(extras, &outputs, &lexicon);

  KeyboardModel model;
  SetLexicon(lexicon, outputs, &model);
  for (const char* symbol : {"<UNK>", kSentenceStart}) model.word_symbols.AddSymbol(symbol);
  model.result_transform = BuildWordEnds(&model.word_symbols);
  std::vector<std::pair<std::vector<int32_t>, double>> spellings;
  for (const SegmentedWord& word : words) {
    auto& [labels, count] = spellings.emplace_back(std::vector<int32_t>(), word.count);
    for (size_t i = 0; i < word.segments.size(); ++i) {
      labels.push_back(model.Label(SegmentSymbol(word, i)));
    }
  }
  model.lm = BuildSpellingModel(spellings);
  return model;
}

KeyboardModel BuildSyllableModel(const std::vector<SpokenWord>& words) {
  std::vector<std::string> typed, texts;
  std::vector<WordCount> counts;
  for (const SpokenWord& word : words) {
    typed.push_back(absl::StrJoin(word.syllables, ""));
    texts.push_back(word.text);
    counts.push_back({word.text, word.count});
  }
  KeyboardModel model;
  const std::vector<int32_t> labels = SetLexicon(BuildLexicon(typed), texts, &model);
  for (const char* symbol : {"<UNK>", kSentenceStart}) model.word_symbols.AddSymbol(symbol);
  model.lm = std::make_shared<const fst::StdConstFst>(BuildBigramModel(counts, {}, labels));

  std::map<std::string, keyboard::decoder::fst::SyllableSet> syllables;
  for (size_t i = 0; i < words.size(); ++i) {
    if (words[i].syllables.size() > 1) continue;
    auto* const syllable = syllables[typed[i]].add_syllables();
    syllable->mutable_label_sequence()->add_label(labels[i]);
    syllable->set_cost(i);
  }
  model.syllables = SyllableFile(syllables);
  return model;
}

}  // namespace fixtures
