/*
 * Builds small bigram language models as transducers and supplies the counts for them.
 * BuildBigramModel turns word and pair counts into states and arcs whose costs are negative
 * logarithms of probabilities, with a way back to single words for pairs not seen. Its input can
 * be the handwritten Small counts or a larger made-up vocabulary from GenerateCounts.
 */
#include "testing/word-counts.h"

#include <fst/arcsort.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"

namespace fixtures {

using Arc = fst::StdArc;

constexpr double kDiscount = 0.5;

fst::StdVectorFst BuildBigramModel(const std::vector<WordCount>& words,
                                   const std::vector<PairCount>& pairs,
                                   const std::vector<int32_t>& labels) {
  // Labels belong to words by position. Label 0 is used below for backing off, so no word may have
  // it.
  CHECK_EQ(words.size(), labels.size());
  double total = 0;
  absl::flat_hash_map<std::string, int> index;
  for (size_t i = 0; i < words.size(); ++i) {
    total += words[i].count;
    index[words[i].word] = i;
  }

  // The followers of each history (-1: start of a sentence), by word index.
  std::map<int, std::map<int, double>> followers = {{-1, {}}};
  for (const PairCount& pair : pairs) {
    const auto first = index.find(pair.first);
    const auto second = index.find(pair.second);
    // Pairs whose second word is not in the vocabulary are dropped, as are those with an unknown
    // history. Pairs listed twice add up.
    if (second == index.end() || pair.count <= 0) continue;
    if (pair.first == kSentenceStart) {
      followers[-1][second->second] += pair.count;
    } else if (first != index.end()) {
      followers[first->second][second->second] += pair.count;
    }
  }

  fst::StdVectorFst lm;
  const int unigram = lm.AddState();
  // A word that nothing is known to follow leads straight back to the unigram state.
  std::vector<int> state_of_word(words.size(), unigram);
  for (const auto& [history, counts] : followers) {
    const int state = lm.AddState();
    if (history >= 0) state_of_word[history] = state;
  }
  // State 0 holds the unigrams. The map is sorted and -1 is its lowest key, so the start of a
  // sentence got state 1.
  lm.SetStart(1);
  for (int state = 0; state < lm.NumStates(); ++state) lm.SetFinal(state, Arc::Weight::One());

  const auto add_word = [&](int state, int word, double probability) {
    lm.AddArc(state, Arc(labels[word], labels[word], -std::log(probability), state_of_word[word]));
  };
  for (size_t i = 0; i < words.size(); ++i) add_word(unigram, i, words[i].count / total);
  // Walks the map in the same order as the loop that added the states, so counting up from 1 finds
  // the state of each history.
  int state = 1;
  for (const auto& [history, counts] : followers) {
    double pair_total = 0, unigram_mass = 0;
    for (const auto& [word, count] : counts) {
      pair_total += count;
      unigram_mass += words[word].count / total;
    }
    double left = 0;
    for (const auto& [word, count] : counts) {
      // Half of the count at most, so that a seen pair keeps a positive probability: 12 loses 0.5,
      // but 0.4 loses only 0.2.
      const double discount = std::min(kDiscount, count / 2);
      add_word(state, word, (count - discount) / pair_total);
      left += discount / pair_total;
    }
    // What is left goes to the words not seen here; with none of those, backing off just costs it.
    const double unseen = 1 - unigram_mass;
    // With the small counts, "good" is followed by "morning" 12 times and "night" 8 times, which
    // get 11.5 / 20 and 7.5 / 20 and leave 0.05. The two have 27 / 400 of the unigrams, so backing
    // off weighs 0.05 / 0.9325 = 0.054 and costs about 2.93. The limit avoids dividing by almost
    // nothing.
    const double backoff = counts.empty() ? 1 : unseen > 1e-6 ? left / unseen : left;
    lm.AddArc(state, Arc(0, 0, -std::log(backoff), unigram));
    ++state;
  }
  // Lookups by label need sorted arcs; the backoff arc with label 0 comes first.
  fst::ArcSort(&lm, fst::ILabelCompare<Arc>());
  return lm;
}

// The counts add up to 400, so "the" has a unigram probability of 0.25 and costs about 1.39.
const std::vector<WordCount>& SmallWordCounts() {
  static const auto* const words = new std::vector<WordCount>{
      {"the", 100},  {"you", 50},   {"he", 40},   {"are", 30},     {"good", 25}, {"hello", 20},
      {"your", 20},  {"world", 18}, {"help", 15}, {"morning", 15}, {"how", 14},  {"night", 12},
      {"would", 12}, {"word", 10},  {"ok", 9},    {"hold", 5},     {"held", 3},  {"gold", 2}};
  return *words;
}

// Each word here is also in SmallWordCounts; a pair with any other would be dropped from the
// model.
const std::vector<PairCount>& SmallPairCounts() {
  static const auto* const pairs = new std::vector<PairCount>{{kSentenceStart, "hello", 10},
                                                              {kSentenceStart, "good", 12},
                                                              {kSentenceStart, "how", 9},
                                                              {"hello", "world", 12},
                                                              {"good", "morning", 12},
                                                              {"good", "night", 8},
                                                              {"how", "are", 10},
                                                              {"are", "you", 9}};
  return *pairs;
}

void GenerateCounts(int num_words, int num_pairs, std::vector<WordCount>* words,
                    std::vector<PairCount>* pairs) {
  // The seed is fixed, so every run yields the same counts.
  std::mt19937 random(1);
  const auto pick = [&random](int n) { return static_cast<int>(random() % n); };

  // Syllables of one or two consonants, a vowel and perhaps an end; frequent words are short.
  static constexpr const char* kOnsets[] = {"b", "c", "d", "f", "g",  "h",  "l",  "m",  "n",  "p",
                                            "r", "s", "t", "w", "st", "tr", "ch", "sh", "br", ""};
  static constexpr const char* kVowels[] = {"a", "e", "i", "o", "u", "e", "a", "ea", "ou", "io"};
  static constexpr const char* kEnds[] = {"", "", "", "n", "r", "s", "t", "l", "ng", "d"};
  std::set<std::string> seen;
  words->clear();
  while (static_cast<int>(words->size()) < num_words) {
    // The rank comes from the words kept so far, so a duplicate uses up no rank. Rank 1 gets a
    // count of 1e7 / 4 = 2500000.
    const int rank = words->size() + 1;
    const int syllables = 1 + pick(2) + (rank > 300 ? pick(3) : 0);
    std::string word;
    for (int i = 0; i < syllables; ++i) {
      word += kOnsets[pick(20)];
      word += kVowels[pick(10)];
      word += kEnds[pick(10)];
    }
    if (seen.insert(word).second) words->push_back({word, std::ceil(1e7 / (rank + 3))});
  }

  // Squaring a uniform number prefers frequent words.
  std::uniform_real_distribution<double> uniform(0, 1);
  const auto frequent = [&] {
    const double u = uniform(random);
    // With 1000 words, u = 0.5 picks index 250, so half of the draws fall into the first quarter.
    return (*words)[static_cast<size_t>(u * u * num_words)].word;
  };
  pairs->clear();
  for (int i = 0; i < num_pairs; ++i) {
    // Every fiftieth pair, from the first on, starts a sentence. The braces fix the order of the
    // draws from left to right; counts run from 1 to 20.
    pairs->push_back({i % 50 == 0 ? kSentenceStart : frequent(), frequent(), 1.0 + pick(20)});
  }
}

}  // namespace fixtures
