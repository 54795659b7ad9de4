#ifndef TESTING_WORD_COUNTS_H_
#define TESTING_WORD_COUNTS_H_

#include <fst/vector-fst.h>

#include <cstdint>
#include <string>
#include <vector>

namespace fixtures {

inline constexpr char kSentenceStart[] = "<S>";

// How often a word was seen.
struct WordCount {
  std::string word;
  double count = 0;
};

// How often a word followed another; `first` may be `kSentenceStart`.
struct PairCount {
  std::string first;
  std::string second;
  double count = 0;
};

// A back-off bigram language model; state 0 has no history, state 1 is the start of a sentence.
// `labels` holds the label of each word; pairs with other words are left out.
fst::StdVectorFst BuildBigramModel(const std::vector<WordCount>& words,
                                   const std::vector<PairCount>& pairs,
                                   const std::vector<int32_t>& labels);

// The 18 words and 8 pairs that most tests need: "hello world", "good night" and their neighbours.
const std::vector<WordCount>& SmallWordCounts();
const std::vector<PairCount>& SmallPairCounts();

// Made-up words whose counts fall as those of a language do, and pairs between them. The same
// arguments always give the same model.
void GenerateCounts(int num_words, int num_pairs, std::vector<WordCount>* words,
                    std::vector<PairCount>* pairs);

}  // namespace fixtures

#endif  // TESTING_WORD_COUNTS_H_
