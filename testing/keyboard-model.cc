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
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/proto/syllable-set.pb.h"
#include "speech/decoder2/key_pair_labels.h"
#include "testing/syllables.h"

namespace fixtures {
namespace {

using speech_decoder::keyboard::kLiteralStart;  // also the special label that begins a literal

using Arc = fst::StdArc;

std::vector<WordCount> TypableWords(const std::vector<WordCount>& words) {
  std::map<std::string, double> counts;
  for (const WordCount& w : words) {
    if (w.count > 0 && !KeysOfWord(w.word).empty()) counts[w.word] += w.count;
  }
  std::vector<WordCount> sorted;
  for (const auto& [word, count] : counts) sorted.push_back({word, count});
  return sorted;
}

// Words begin in one of two states of a lexicon: at the start or after a space, and where the space
// after a word is missing.
constexpr int kRoot = 0;
constexpr int kAfterWord = 1;

fst::StdVectorFst EmptyLexicon() {
  fst::StdVectorFst lexicon;
  lexicon.AddStates(2);
  lexicon.SetStart(kRoot);
  for (const int state : {kRoot, kAfterWord}) lexicon.SetFinal(state, Arc::Weight::One());
  return lexicon;
}

void BeginWord(int32_t key, int32_t output, int to, fst::StdVectorFst* lexicon) {
  lexicon->AddArc(kRoot, Arc(KeyPairLabel(0, key), output, 0, to));
  lexicon->AddArc(kAfterWord, Arc(KeyPairLabel(kSilence, key), output, 0, to));
}

// With the space key or without.
void EndWord(int from, int32_t last_key, int32_t output, fst::StdVectorFst* lexicon) {
  lexicon->AddArc(from, Arc(kWordEnd, output, 0, kAfterWord));
  lexicon->AddArc(from, Arc(KeyPairLabel(last_key, kSilence), output, 0, kRoot));
}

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

std::string WithLetter(const char* prefix, int32_t key) {
  return prefix + std::string(1, 'a' + key - kSilence - 1);
}

// The letters of literals or of user words.
struct Spelling {
  const char* prefix;          // of the symbol that each letter puts out
  std::string end;             // what ends it without a key
  std::string end_with_space;  // what ends it with the space key
  int literal;                 // the state where a literal begins; its letters stand for themselves
};

void AddSpelling(const Spelling& spelling, ExtraSymbols* symbols, fst::StdVectorFst* lexicon) {
  const bool is_literal = spelling.literal != kRoot;
  const int32_t end = symbols->Label(spelling.end);
  const int32_t end_with_space = symbols->Label(spelling.end_with_space);
  const int first_state = lexicon->NumStates() - kSilence - 1;  // less the first letter's key
  for (int32_t key = kSilence + 1; key < kEndOfLetters; ++key) lexicon->AddState();
  for (int32_t key = kSilence + 1; key < kEndOfLetters; ++key) {
    const int state = first_state + key;
    const int32_t letter = symbols->Label(WithLetter(spelling.prefix, key));
    if (is_literal) {
      lexicon->AddArc(spelling.literal, Arc(KeyPairLabel(kLiteralStart, key), letter, 0, state));
    } else {
      BeginWord(key, letter, state, lexicon);
    }
    for (int32_t previous = kSilence + 1; previous < kEndOfLetters; ++previous) {
      const int32_t before = is_literal ? speech_decoder::keyboard::kUserWordStart : previous;
      lexicon->AddArc(first_state + previous, Arc(KeyPairLabel(before, key), letter, 0, state));
    }
    lexicon->AddArc(state, Arc(kWordEnd, end, 0, kAfterWord));
    lexicon->AddArc(state, Arc(KeyPairLabel(key, kSilence), end_with_space, 0, kRoot));
  }
}

// `outputs` holds those of the lexicon, by provisional label from 1 on.
void AddExtras(const ModelExtras& extras, std::vector<std::string>* outputs,
               fst::StdVectorFst* lexicon) {
  ExtraSymbols symbols(outputs->size() + 1);
  if (extras.literals) {
    const int begin = lexicon->AddState();
    lexicon->AddArc(lexicon->Start(), Arc(kLiteralStart, symbols.Label(kLiteralBegin), 0, begin));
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
  explicit LetterModel(const std::vector<WordCount>& words) {
    for (const WordCount& word : words) {  // rare ones count as much: unknown words are like them
      std::string history = kStartOfWord;
      for (const int32_t key : KeysOfWord(word.word)) Count(key, &history);
      Count(kSilence, &history);
    }
  }

  // `key` is `kSilence` for the end of the word.
  double Cost(std::string_view history, int32_t key) const {
    double likelihood = 1.0 / (kEndOfLetters - kSilence);
    for (int length = 0; length <= kHistory; ++length) {
      const auto seen = followers_.find(std::string(history.substr(kHistory - length)));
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

  static std::string Next(std::string_view history, int32_t key) {
    return std::string(history.substr(1)) + static_cast<char>(key);
  }

  static constexpr char kStartOfWord[] = "<<";

 private:
  static constexpr int kHistory = 2;

  void Count(int32_t key, std::string* history) {
    for (int length = 0; length <= kHistory; ++length) {
      ++followers_[history->substr(kHistory - length)][key];
    }
    *history = Next(*history, key);
  }

  std::map<std::string, std::map<int32_t, int>> followers_;
};

// One literal, from state 0 to state 1. What looks like a word is the likelier one.
fst::StdVectorFst BuildLiterals(const std::vector<WordCount>& words,
                                const fst::SymbolTable& word_symbols) {
  const LetterModel letters(words);
  fst::StdVectorFst literals;
  literals.AddStates(3);
  literals.SetStart(0);
  literals.SetFinal(1, Arc::Weight::One());
  const auto add_arc = [&](int from, const std::string& symbol, float cost, int to) {
    const int32_t label = word_symbols.Find(symbol);
    literals.AddArc(from, Arc(label, label, cost, to));
  };
  add_arc(0, kLiteralBegin, 0, 2);
  std::map<std::string, int> states = {{LetterModel::kStartOfWord, 2}};
  std::vector<std::string> histories = {LetterModel::kStartOfWord};  // of the states from 2 on
  for (int state = 2; state < literals.NumStates(); ++state) {
    const std::string history = histories[state - 2];
    for (int32_t key = kSilence + 1; key < kEndOfLetters; ++key) {
      const std::string next = LetterModel::Next(history, key);
      const auto [entry, added] = states.try_emplace(next, literals.NumStates());
      if (added) {
        literals.AddState();
        histories.push_back(next);
      }
      add_arc(state, WithLetter(kLiteralPrefix, key), letters.Cost(history, key), entry->second);
    }
    if (state > 2) add_arc(state, kLiteralEnd, letters.Cost(history, kSilence), 1);
  }
  fst::ArcSort(&literals, fst::ILabelCompare<Arc>());
  return literals;
}

fst::SymbolTable KeySymbols() {
  fst::SymbolTable symbols("keys");
  symbols.AddSymbol("<eps>", 0);
  symbols.AddSymbol("sil", kSilence);
  for (char c = 'a'; c <= 'z'; ++c) symbols.AddSymbol(std::string(1, c), kSilence + 1 + c - 'a');
  symbols.AddSymbol("'", kApostrophe);
  symbols.AddSymbol("-", kHyphen);
  return symbols;
}

// Gives the model its keys, its lexicon and the symbols of what that puts out: `outputs`, by
// provisional label from 1 on. Returns their labels.
std::vector<int32_t> SetLexicon(const fst::StdVectorFst& plain_lexicon,
                                const std::vector<std::string>& outputs, KeyboardModel* model) {
  const auto lexicon = std::make_shared<const speech::CompactOLabelLookAheadFst>(plain_lexicon);
  model->key_symbols = KeySymbols();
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

}  // namespace

int32_t KeyboardModel::Label(std::string_view word) const {
  return word_symbols.Find(std::string(word));
}

std::string KeyboardModel::Word(int32_t label) const { return word_symbols.Find(label); }

std::vector<int32_t> KeysOfWord(std::string_view word, bool with_marks) {
  std::vector<int32_t> keys;
  for (char c : word) {
    if (c == '\'' || c == '-') {
      if (with_marks) keys.push_back(c == '-' ? kHyphen : kApostrophe);
      continue;
    }
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    if (c < 'a' || c > 'z') return {};
    keys.push_back(kSilence + 1 + c - 'a');
  }
  return keys;
}

int32_t KeyPairLabel(int32_t previous, int32_t key) {
  return speech_decoder::keyboard::KeyPairLabels(kNumKeySymbols).Label(previous, key);
}

std::vector<int32_t> KeyPairLabels(const std::vector<std::string>& words) {
  std::vector<int32_t> labels;
  for (const std::string& word : words) {
    int32_t previous = 0;
    std::vector<int32_t> keys = KeysOfWord(word);
    keys.push_back(kSilence);
    for (const int32_t key : keys) {
      labels.push_back(KeyPairLabel(previous, key));
      previous = key;
    }
  }
  return labels;
}

fst::StdVectorFst BuildLexicon(const std::vector<std::string>& words) {
  fst::StdVectorFst lexicon = EmptyLexicon();
  absl::flat_hash_map<std::pair<int, int32_t>, int> children;
  const auto add = [&](const std::vector<int32_t>& keys, int32_t word) {
    int state = kRoot;
    int32_t previous = 0;
    for (const int32_t key : keys) {
      const auto [child, added] = children.try_emplace({state, key}, lexicon.NumStates());
      if (added) {
        lexicon.AddState();
        if (state == kRoot) {
          BeginWord(key, 0, child->second, &lexicon);
        } else {
          lexicon.AddArc(state, Arc(KeyPairLabel(previous, key), 0, 0, child->second));
        }
        if (key == previous) lexicon.AddArc(state, Arc(kSameKeyAgain, 0, 0, child->second));
      }
      state = child->second;
      previous = key;
    }
    CHECK(state != kRoot) << "a word without keys";
    EndWord(state, previous, word, &lexicon);
  };
  for (size_t i = 0; i < words.size(); ++i) {
    const std::vector<int32_t> keys = KeysOfWord(words[i]);
    add(keys, i + 1);
    // Some type the apostrophe, some leave it to the keyboard.
    const std::vector<int32_t> all_keys = KeysOfWord(words[i], /*with_marks=*/true);
    if (all_keys != keys) add(all_keys, i + 1);
  }
  return lexicon;
}

KeyboardModel BuildKeyboardModel(const std::vector<WordCount>& words,
                                 const std::vector<PairCount>& pairs, const ModelExtras& extras) {
  const std::vector<WordCount> typable = TypableWords(words);
  std::vector<std::string> outputs;  // by provisional label, from 1 on
  for (const WordCount& w : typable) outputs.push_back(w.word);
  fst::StdVectorFst lexicon = BuildLexicon(outputs);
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
  model.lm = std::make_shared<const fst::StdConstFst>(BuildBigramModel(typable, pairs, labels));
  if (extras.literals) {
    model.literals =
        std::make_shared<const fst::StdConstFst>(BuildLiterals(typable, model.word_symbols));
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
  fst::StdVectorFst lexicon = EmptyLexicon();
  lexicon.AddStates(terminator - 1);
  for (int32_t letter = 1; letter < terminator; ++letter) {
    const int32_t key = kFirstLetter + letter - 1;
    const int state = kAfterWord + letter;
    BeginWord(key, letter, state, &lexicon);
    for (int32_t next = 1; next < terminator; ++next) {
      const int32_t label = KeyPairLabel(key, kFirstLetter + next - 1);
      lexicon.AddArc(state, Arc(label, next, 0, kAfterWord + next));
    }
    EndWord(state, key, terminator, &lexicon);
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
  fst::StdVectorFst lexicon = EmptyLexicon();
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
            BeginWord(key, output, next, &lexicon);
          } else {
            lexicon.AddArc(state, Arc(KeyPairLabel(before, key), output, 0, next));
          }
          state = next;
          before = key;
        }
        if (ends_word) EndWord(state, before, label, &lexicon);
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
