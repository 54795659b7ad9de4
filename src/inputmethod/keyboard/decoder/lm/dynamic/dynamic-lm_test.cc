/*
 * Checks the model from outside: counting, pruning, scoring, and writing and reading its file in
 * both kinds. The broadest test runs random operations on a DynamicLm and on PlainModel, a slow
 * list of n-grams that follows the same rules, and compares their whole content through ContentOf
 * after every step. The parameterised tests run once for each kind, on a file of their own in a
 * temporary directory. Others damage files bit by bit and look at what Load makes of them. The
 * mutable kind stores times in days, which comparisons have to allow for.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <map>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/files.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-scorer.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/lm/triemap/trie-map-stores.h"
#include "testing/files.h"

namespace keyboard::decoder::lm {
namespace {

using Words = std::vector<std::string>;
using Kind = LanguageModelDescriptor::VersionCode;

constexpr uint32_t kDay = 86400;
constexpr Kind kMutable = LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP;
constexpr Kind kTrieMap = LanguageModelDescriptor::VERSION_TRIEMAP;

LanguageModelDescriptor Descriptor(Kind kind, const std::string& path = "") {
  LanguageModelDescriptor descriptor;
  descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
  descriptor.set_file_path(path);
  descriptor.set_version_code(kind);
  return descriptor;
}

// Count and time of every n-gram, by its text.
using Content = std::map<std::string, std::pair<int, uint32_t>>;

// Every n-gram is found through its first word. NextTerm passes over reserved words, so the
// n-grams that begin with "<S>" have to be asked for by name.
Content ContentOf(const DynamicLm& model) {
  Content content;
  const auto add = [&](const std::string& term) {
    for (const auto& ngram : model.GetNgramsOfTerm(term, 0)) {
      content[ngram.text] = {ngram.count, ngram.time};
    }
  };
  add("<S>");
  for (std::string term = model.NextTerm("", 0); !term.empty(); term = model.NextTerm(term, 0)) {
    add(term);
  }
  return content;
}

// The rules of counting over a flat list of n-grams.
class PlainModel {
 public:
  // `time_unit` is the step to which times are rounded down: a day for the mutable kind, a second
  // for the other.
  explicit PlainModel(uint32_t time_unit) : time_unit_(time_unit) {}

  // Counts the word by itself first, then after one and two words of context. When learning, each
  // n-gram first gets its missing beginnings, then its new count, and then its beginnings are
  // raised to cover it.
  void Increment(const std::string& term, const Words& context, int delta, int max_count,
                 uint32_t time) {
    if (!Knows(term) && delta < 1) return;
    Words words = {term};
    // Goes backwards and ends at an unknown word. The term itself passes though not yet known, as
    // the model adds it to the lexicon before it looks up the context.
    for (size_t i = context.size(); i-- > 0 && words.size() < kOrder;) {
      if (!Knows(context[i]) && context[i] != term) break;
      words.insert(words.begin(), context[i]);
    }
    for (size_t begin = words.size(); begin-- > 0;) {
      const Words ngram(words.begin() + begin, words.end());
      if (delta > 0) {
        Complete(ngram, delta, time);
      } else if (ngram.size() > 1 && ngrams_.count({ngram.begin(), ngram.end() - 1}) == 0) {
        // Unlearning invents no beginnings: without "a b" there is no "a b c" to lower.
        continue;
      }
      const int count = Count(ngram) + delta;
      // A limit also lowers: under a limit of 4, a count of 3 raised by 2 ends at 4, and so does a
      // count of 9.
      Put(ngram, max_count > 0 ? std::min(count, max_count) : count, time);
      if (delta > 0) Raise(ngram);
    }
    // A word counted down to nothing takes its n-grams with it, also those in which it stands in
    // the context.
    if (Count({term}) == 0) Forget(term);
  }

  // A count below 1 removes, and does so before the words are cut to the order, so that too long
  // an n-gram matches nothing. Otherwise the count goes to the n-gram and then to its endings, as
  // none may be rarer than what contains it.
  void Set(const std::string& term, const Words& context, int count, uint32_t time) {
    Words words = context;
    words.push_back(term);
    if (count < 1) {
      if (words.size() == 1) {
        Forget(term);
      } else {
        Drop(words);
      }
      return;
    }
    if (words.size() > kOrder) words.erase(words.begin(), words.end() - kOrder);
    if (std::count(words.begin(), words.end(), "<S>") > 0) return;
    // Setting "a b c" to 4 goes on with "b c" and "c" while these are below 4, and stops at the
    // first that already reaches it.
    do {
      Complete(words, count, time);
      Put(words, count, time);
      Raise(words);
      words.erase(words.begin());
    } while (!words.empty() && Count(words) < count);
  }

  void Forget(const std::string& term) {
    for (auto i = ngrams_.begin(); i != ngrams_.end();) {
      i = std::count(i->first.begin(), i->first.end(), term) > 0 ? ngrams_.erase(i) : std::next(i);
    }
  }

  // Collects before it removes: erasing during the walk would spoil the iterator, as Forget and
  // Drop may erase several entries, the current one among them.
  template <typename Predicate>
  void Prune(const Predicate& must_go) {
    std::vector<Words> gone;
    for (const auto& [words, value] : ngrams_) {
      if (must_go(value)) gone.push_back(words);
    }
    for (const Words& words : gone) {
      if (words.size() == 1 && words[0] != "<S>") {
        Forget(words[0]);
      } else {
        Drop(words);
      }
    }
  }

  Content content() const {
    Content content;
    for (const auto& [words, value] : ngrams_) content[absl::StrJoin(words, " ")] = value;
    return content;
  }

 private:
  static constexpr size_t kOrder = 3;

  bool Knows(const std::string& word) const { return word == "<S>" || ngrams_.count({word}) > 0; }
  int Count(const Words& ngram) const {
    const auto i = ngrams_.find(ngram);
    return i == ngrams_.end() ? 0 : i->second.first;
  }
  static bool Continues(const Words& ngram, const Words& beginning) {
    return ngram.size() >= beginning.size() &&
           std::equal(beginning.begin(), beginning.end(), ngram.begin());
  }
  // Adds up the n-grams that are one word longer. The rule behind Put and Raise is that this sum
  // must not exceed the count of the beginning.
  int Sum(const Words& beginning) const {
    int sum = 0;
    for (const auto& [ngram, value] : ngrams_) {
      if (ngram.size() == beginning.size() + 1 && Continues(ngram, beginning)) sum += value.first;
    }
    return sum;
  }
  void Drop(const Words& beginning) {
    for (auto i = ngrams_.begin(); i != ngrams_.end();) {
      i = Continues(i->first, beginning) ? ngrams_.erase(i) : std::next(i);
    }
  }
  void Put(const Words& ngram, int count, uint32_t time) {
    // If "see you" has 6 and "see" is set to 5, the continuations no longer fit under it and go,
    // and "see" is entered anew with 5.
    if (count < 1 || Sum(ngram) > count) Drop(ngram);
    if (count > 0) ngrams_[ngram] = {count, time / time_unit_ * time_unit_};
  }
  // "a b c" needs "a" and "a b". Those that exist keep their count and time, as `try_emplace` does
  // not overwrite.
  void Complete(const Words& ngram, int count, uint32_t time) {
    for (size_t size = 1; size < ngram.size(); ++size) {
      ngrams_.try_emplace({ngram.begin(), ngram.begin() + size}, count,
                          time / time_unit_ * time_unit_);
    }
  }
  // Goes from the longest beginning to the shortest, as each may add to the sum of the next: with
  // "a b c" at 5, "a b" rises from 3 to 5, and then "a" from 4 to 5.
  void Raise(const Words& ngram) {
    for (size_t size = ngram.size() - 1; size > 0; --size) {
      const Words beginning(ngram.begin(), ngram.begin() + size);
      ngrams_[beginning].first = std::max(Count(beginning), Sum(beginning));
    }
  }

  const uint32_t time_unit_;
  std::map<Words, std::pair<int, uint32_t>> ngrams_;
};

// Every changing operation in any order, with the file written and read now and then: what is
// stored stays what a plain list of n-grams holds.
TEST(DynamicLmTest, CountsAsAPlainListDoes) {
  const fixtures::TemporaryDirectory directory;
  for (const Kind kind : {kMutable, kTrieMap}) {
    for (int seed = 0; seed < 12; ++seed) {
      const auto descriptor =
          Descriptor(kind, directory.path() + "/" + std::to_string(kind) + std::to_string(seed));
      auto model = std::make_unique<DynamicLm>(descriptor, DynamicLm::Options());
      const uint32_t time_unit = kind == kMutable ? kDay : 1;
      PlainModel plain(time_unit);
      std::mt19937 random(seed);
      const auto below = [&random](int n) { return static_cast<int>(random() % n); };
      // Ten words in all, one of five letters once or twice, so that repeated words and shared
      // n-grams come up often.
      const auto word = [&] { return std::string(1 + below(2), 'a' + below(5)); };
      for (int step = 0; step < 300; ++step) {
        // The clock moves on by a day in ten steps. About one time in twenty lies 15 days back,
        // which is beyond the 12 days that pruning by time keeps.
        const uint32_t time = (20000 + step / 10 - (below(20) == 0 ? 15 : 0)) * kDay + below(kDay);
        const std::string term = word();
        Words context;
        if (below(3) == 0) context.push_back("<S>");
        for (int i = below(4); i > 0; --i) context.push_back(word());
        const std::string text = absl::StrJoin(context, " ");
        std::string what = "increment";
        const int choice = below(100);
        if (choice < 70) {
          const int delta = below(5) == 0 ? -1 - below(3) : 1 + below(3);
          const int max_count = below(5) == 0 ? 1 + below(4) : 0;
          model->IncrementNgram(term, text, {delta, max_count, time});
          plain.Increment(term, context, delta, max_count, time);
        } else if (choice < 85) {
          const int count = below(6);
          what = "set " + std::to_string(count);
          model->SetNgram(term, text, count, time);
          plain.Set(term, context, count, time);
        } else if (choice < 92) {
          what = "remove";
          model->RemoveTerm(term);
          plain.Forget(term);
        } else if (choice < 95) {
          what = "prune by time";
          // Rounded down to the unit, so that the limit is one that the stored times can express.
          const uint32_t limit = (time - 12 * kDay) / time_unit * time_unit;
          model->PruneNgramsOlderThan(limit);
          plain.Prune([limit](const auto& value) { return value.second < limit; });
        } else if (choice < 97) {
          what = "prune by count";
          model->PruneNgramsBelowCount(2);
          plain.Prune([](const auto& value) { return value.first < 2; });
        } else {
          what = "file";
          // After about half of the writes a new model is read from the file and has to match the
          // list from there on; otherwise the same object goes on.
          ASSERT_TRUE(below(2) == 0 ? model->Flush() : model->Save());
          if (below(2) == 0) {
            model = std::make_unique<DynamicLm>(descriptor, DynamicLm::Options());
            ASSERT_EQ(model->Load(), DynamicLm::LoadResult::kLoaded);
          }
        }
        const Content content = plain.content();
        ASSERT_EQ(ContentOf(*model), content) << "seed " << seed << " step " << step << ": " << what
                                              << " " << term << " after " << text;
        int num_terms = 0, total = 0;
        for (const auto& [ngram, value] : content) {
          if (ngram.find(' ') != std::string::npos) continue;
          total += value.first;
          if (ngram != "<S>") ++num_terms;
        }
        ASSERT_EQ(model->NumTerms(), num_terms);
        ASSERT_EQ(model->TotalUnigramCount(), total);
        ASSERT_EQ(model->NumNgrams(), static_cast<int>(content.size()));
      }
    }
  }
}

TEST(DynamicLmTest, TurnsCountsIntoProbabilities) {
  const fixtures::TemporaryDirectory directory;
  DynamicLm model(Descriptor(kMutable, directory.path() + "/model"), DynamicLm::Options());
  model.SetMinDenominators(100, 5);
  // "see" is unknown for now, so these eight count "you" alone. After the next lines "see" has 10,
  // "you" 10, "see you" 2 and "tonight" 1, which makes a total of 21 for the single words.
  for (int i = 0; i < 8; ++i) model.IncrementNgram("you", "see", {});
  model.IncrementNgram("see", "", {10});
  model.IncrementNgram("you", "see", {2});
  model.IncrementNgram("tonight", "see you", {});
  model.SetMinDenominators(0, 5);  // changes nothing
  ASSERT_TRUE(model.Flush());      // neither does this
  const float unknown = -std::numeric_limits<float>::infinity();
  // The divisor is the larger of the context's count and the minimum: "see you" gives 2 of 10,
  // "see you tonight" 1 of 5 because "see you" has just 2, and "you" 10 of 100 because the total
  // is 21. Each context word that could not be used costs 1.
  const struct {
    std::string words;
    float log_prob;
    int matched_order;
  } kCases[] = {
      {"see you", std::log(2 / 10.f), 2},
      {"you", std::log(10 / 100.f), 1},
      {"see you tonight", std::log(1 / 5.f), 3},
      {"you tonight", std::log(1 / 10.f), 2},
      {"see tonight", std::log(1 / 100.f) - 1, 1},  // without the context
      {"other you", std::log(10 / 100.f) - 1, 1},
      {"other see you", std::log(2 / 10.f) - 1, 2},
      {"see you other", unknown, 0},
      {"", unknown, 0},
  };
  for (const auto& c : kCases) {
    int matched_order = -1;
    const Words words = absl::StrSplit(c.words, ' ', absl::SkipEmpty());
    EXPECT_FLOAT_EQ(model.GetLogProb(words, &matched_order), c.log_prob) << c.words;
    EXPECT_EQ(matched_order, c.matched_order) << c.words;
    std::vector<int32_t> ids;
    for (const std::string& word : words) ids.push_back(model.GetTermId(word));
    EXPECT_FLOAT_EQ(model.GetLogProb(ids, &matched_order), c.log_prob) << c.words;
  }
  std::map<std::string, float> next = {{"you", -0.1f}, {"tonight", -9}};
  // "tonight" rises from -9 to log(0.2), about -1.6, while "you" does not follow "see you" and
  // keeps its value.
  model.PredictNextWords(Words{"see", "you"}, &next);
  EXPECT_THAT(next, testing::ElementsAre(testing::Pair("tonight", testing::FloatEq(std::log(0.2f))),
                                         testing::Pair("you", -0.1f)));
}

TEST(DynamicLmTest, ScorerKeepsItsContext) {
  DynamicLm model(Descriptor(kMutable), DynamicLm::Options());
  model.IncrementNgram("see", "", {5});
  model.IncrementNgram("you", "see", {4});
  model.IncrementNgram("tonight", "see you", {2});
  const auto scorer = model.CreateScorer("other see");
  int32_t matched_order;
  for (const Words& words : {Words{"you"}, Words{"you", "tonight"}, Words{}, Words{"other"}}) {
    Words all = {"other", "see"};
    all.insert(all.end(), words.begin(), words.end());
    EXPECT_EQ(scorer->Score(words), model.GetLogProb(all, &matched_order))
        << absl::StrJoin(words, " ");
  }
  EXPECT_EQ(scorer->Score(Words{"other"}), scorer->UnknownScore());
  std::map<std::string, float> next;
  // The scorer's whole context is "other see you", but at order 3 just the last two words are
  // used, so that "other" costs nothing here.
  model.PredictNextWords(Words{"see", "you"}, &next);
  EXPECT_THAT(scorer->Predict(Words{"you"}), testing::ElementsAreArray(next));
  EXPECT_THAT(scorer->Predict(Words{"other"}), testing::IsEmpty());
}

TEST(DynamicLmTest, PrunesTheRarestOrTheOldest) {
  for (const bool by_age : {false, true}) {
    DynamicLm model(Descriptor(kTrieMap), DynamicLm::Options());
    const char* const kWords[] = {"a", "b", "c", "d"};
    for (uint32_t i = 0; i < 4; ++i) {
      // The rarest word is the newest: "a" has 1 at time 1000, "d" has 4 at time 997. So the two
      // ways of pruning must leave different words.
      model.IncrementNgram(kWords[i], "<S>", {static_cast<int>(i + 1), 0, 1000 - i});
    }
    EXPECT_EQ(model.PruneLexicon(4, by_age), 0);
    EXPECT_EQ(model.PruneLexicon(2, by_age), 2);
    EXPECT_EQ(model.NumTerms(), 2);
    EXPECT_EQ(model.ContainsTerm("a"), by_age);
    EXPECT_EQ(model.ContainsTerm("d"), !by_age);
    EXPECT_EQ(model.GetPruneCount(), 1);
    EXPECT_EQ(model.GetStartTime(), by_age ? 997 : 0);
    // A negative target counts as 0, so the last two words go.
    EXPECT_EQ(model.PruneLexicon(-5, by_age), 2);
  }
}

TEST(DynamicLmTest, TakesNoWordsBeyondItsLimits) {
  DynamicLm model(Descriptor(kTrieMap), {/*max_ngram_order=*/100, /*max_terms=*/2});
  EXPECT_EQ(model.max_ngram_order(), 10);
  EXPECT_EQ(model.IncrementNgram("a", "", {}), 1);
  EXPECT_EQ(model.IncrementNgram("b", "", {}), 1);
  EXPECT_EQ(model.IncrementNgram("c", "", {}), 0);
  EXPECT_EQ(model.IncrementNgram("a", "", {}), 2);
  std::string letters;
  for (int i = 0; i < 100; ++i) letters += "ü";
  // No word at all, one letter too many, a byte that is not UTF-8, and a reserved word. None of
  // them may be added, nor may "new" come in when its context is refused. The empty word is
  // different as context: it vanishes when the text is split, and "new" follows "other".
  for (const std::string& word :
       {std::string(), letters + "ü", std::string("\xff"), std::string("<S>")}) {
    model.SetNgram(word, "", 1, 0);
    model.SetNgram("new", word + " other", 1, 0);
  }
  EXPECT_EQ(model.NumTerms(), 4);  // "new" and "other", of the empty word
  model.SetNgram(letters, "", 1, 0);
  EXPECT_TRUE(model.ContainsTerm(letters));
}

TEST(DynamicLmTest, SavesInTheKindThatIsAskedFor) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/model";
  fixtures::WriteFile(path, fixtures::ReadFile(TEST_DATA "/user-models/trie-map.lm"));
  DynamicLm model(Descriptor(kMutable, path), DynamicLm::Options());
  ASSERT_EQ(model.Load(), DynamicLm::LoadResult::kLoaded);
  Content content = ContentOf(model);
  ASSERT_TRUE(model.Save());
  DynamicLm converted(Descriptor(kMutable, path), DynamicLm::Options());
  ASSERT_EQ(converted.Load(), DynamicLm::LoadResult::kLoaded);
  // The written file is of the mutable kind, which keeps just the day, while the content read
  // before has seconds.
  for (auto& [text, value] : content) value.second -= value.second % kDay;
  EXPECT_EQ(ContentOf(converted), content);
  EXPECT_EQ(converted.GetTermId("你好"), 8);
}

// A model of a kind on a temporary file.
class DynamicLmFileTest : public testing::TestWithParam<Kind> {
 protected:
  DynamicLm Open() { return DynamicLm(descriptor_, DynamicLm::Options()); }
  std::string OldFile() const {
    return fixtures::ReadFile(GetParam() == kMutable ? TEST_DATA "/user-models/mutable.lm"
                                                     : TEST_DATA "/user-models/trie-map.lm");
  }

  const fixtures::TemporaryDirectory directory_;
  // `directory_`, `path_` and `descriptor_` build on each other, so their order of declaration
  // matters.
  const std::string path_ = directory_.path() + "/model";
  const LanguageModelDescriptor descriptor_ = Descriptor(GetParam(), path_);
};

INSTANTIATE_TEST_SUITE_P(Kinds, DynamicLmFileTest, testing::Values(kMutable, kTrieMap),
                         [](const auto& info) {
                           return std::string(info.param == kMutable ? "Mutable" : "TrieMap");
                         });

// Both were written by other programs.
TEST_P(DynamicLmFileTest, ReadsFilesThatUsersHave) {
  const struct {
    Content content;
    int num_terms, total, prune_count;
    int64_t start_time;
  } kExpected[] = {
      {{{"hello", {4, 20002 * kDay}},
        {"hello world", {2, 20001 * kDay}},
        {"world", {2, 20001 * kDay}},
        {"café", {1, 20002 * kDay}}},
       3,
       7,
       2,
       1700000000},
      {{{"hello", {3, 1700000000}},
        {"hell", {1, 1690000000}},
        {"café", {2, 1700000001}},
        {"你好", {1, 1700000002}},
        {"<S>", {1, 1700000000}},
        {"<S> hello", {1, 1700000000}},
        {"hello café", {2, 1700000001}}},
       4,
       8,
       0,
       0},
  };
  const auto& expected = kExpected[GetParam() == kMutable ? 0 : 1];
  std::vector<std::string> files = {OldFile()};
  if (GetParam() == kTrieMap) {
    // The last 8 bytes hold the checksums. The same maps must load alike with their own, with the
    // older ones, and without.
    const std::string maps = files[0].substr(0, files[0].size() - 8);
    files.push_back(maps + "\x9e\x82\xfa\x59\x88\xff\x9e\x4f");  // checksums of older versions
    files.push_back(maps);                                       // and none
  }
  for (const std::string& file : files) {
    fixtures::WriteFile(path_, file);
    DynamicLm model = Open();
    ASSERT_EQ(model.Load(), DynamicLm::LoadResult::kLoaded);
    EXPECT_EQ(ContentOf(model), expected.content);
    EXPECT_EQ(model.NumTerms(), expected.num_terms);
    EXPECT_EQ(model.TotalUnigramCount(), expected.total);
    EXPECT_EQ(model.GetPruneCount(), expected.prune_count);
    EXPECT_EQ(model.GetStartTime(), expected.start_time);
    EXPECT_EQ(model.IncrementNgram("new", "", {}), 1);
    EXPECT_EQ(model.GetTermId("new"), 7);  // the one that is free
  }
}

// What no checksum covers says nothing: the padding of the mutable kind.
TEST_P(DynamicLmFileTest, DamagedFilesAreRefusedOrStillRight) {
  const std::string file = OldFile();
  fixtures::WriteFile(path_, file);
  DynamicLm model = Open();
  ASSERT_EQ(model.Load(), DynamicLm::LoadResult::kLoaded);
  const Content content = ContentOf(model);
  // A damaged file has two allowed outcomes: it is refused and leaves the new model empty, or it
  // loads with the content of the good one. Loading something else is the failure looked for.
  const auto check = [&](const std::string& damaged, size_t place) {
    fixtures::WriteFile(path_, damaged);
    DynamicLm other = Open();
    const auto result = other.Load();
    if (result == DynamicLm::LoadResult::kLoaded) {
      ASSERT_EQ(ContentOf(other), content) << place;
    } else {
      ASSERT_EQ(result, DynamicLm::LoadResult::kRefused) << place;
      ASSERT_EQ(other.NumTerms(), 0) << place;
    }
    // A model that has something keeps it.
    ASSERT_EQ(model.Load(), result);
    ASSERT_EQ(ContentOf(model), content) << place;
  };
  // Cuts the file at every fifth length and flips one bit in each byte, the bit moving on with the
  // place: byte 10 gets bit 2.
  for (size_t place = 0; place < file.size(); ++place) {
    if (place % 5 == 0) check(file.substr(0, place), place);
    std::string damaged = file;
    damaged[place] ^= 1 << place % 8;
    check(damaged, place);
  }
  check(file + "x", file.size());
}

TEST_P(DynamicLmFileTest, WritingKeepsIds) {
  DynamicLm model = Open();
  model.IncrementNgram("before", "", {});
  // An unchanged version promises callers that their ids hold, so writing must not renumber the
  // words.
  const uint64_t version = model.lexicon_version();
  ASSERT_TRUE(model.Flush());
  EXPECT_EQ(model.lexicon_version(), version);
}

TEST_P(DynamicLmFileTest, WhatChangesDuringASaveIsWrittenNextTime) {
  const auto stored = [this](const char* word) {
    DynamicLm model = Open();
    return model.Load() == DynamicLm::LoadResult::kLoaded && model.ContainsTerm(word);
  };
  DynamicLm model = Open();
  ASSERT_TRUE(model.Flush());
  model.IncrementNgram("before", "", {});
  const auto write = model.BeginSave(GetParam());
  EXPECT_NE(model.Load(), DynamicLm::LoadResult::kLoaded) << "the file is older than the model";
  // Comes after BeginSave took the model as it was, so it must be missing from this file, yet
  // leave the model marked as changed for the next Flush.
  model.IncrementNgram("meanwhile", "", {});
  EXPECT_TRUE(write());
  model.EndSave(true);
  EXPECT_TRUE(stored("before"));
  EXPECT_FALSE(stored("meanwhile"));
  EXPECT_TRUE(model.Flush());
  EXPECT_TRUE(stored("before"));
  EXPECT_TRUE(stored("meanwhile"));
  model.IncrementNgram("lost", "", {});
  // The function is never run, as in a save that failed; after EndSave(false) the change must
  // still reach the file with the next Flush.
  model.BeginSave(GetParam());
  model.EndSave(false);
  EXPECT_TRUE(model.Flush());
  EXPECT_TRUE(stored("lost"));
}

TEST_P(DynamicLmFileTest, LeavesAloneWhatAnotherProcessIsWriting) {
  DynamicLm model = Open();
  // Stands for the other process: it holds the replacement of this path until Finish. The Flush
  // that fails meanwhile must not disturb it and must leave the model fit for the next one.
  FileReplacement other(path_);
  EXPECT_FALSE(model.Flush());
  EXPECT_EQ(other.Finish(), FileStep::kNone);
  EXPECT_TRUE(model.Flush());
}

TEST_P(DynamicLmFileTest, CountsWhatWentWrong) {
  metrics::MetricsManager* const manager = metrics::MetricsManager::GetInstance();
  manager->Enable();
  manager->GetAllPendingMetrics();
  const auto errors = [manager] {
    std::vector<int> codes;
    const auto info = manager->GetMetricsByClientId(metrics::MetricsManager::kNoClient);
    for (const auto& event : info.integer_histograms()) {
      if (event.name() == "Debug.dynamicLmError") codes.push_back(event.value());
    }
    return codes;
  };
  const bool is_mutable = GetParam() == kMutable;
  DynamicLm model = Open();
  // A directory with something in it, in the place of the temporary file, makes writing fail.
  std::filesystem::create_directories(path_ + ".tmp/full");
  EXPECT_FALSE(model.Flush());
  EXPECT_EQ(errors(), std::vector<int>{is_mutable ? 58 : 45});
  std::filesystem::remove(path_ + ".tmp/full");
  // Without the inner directory the next Flush fails once more and the one after it succeeds, and
  // neither adds an error code.
  EXPECT_FALSE(model.Flush());
  EXPECT_TRUE(model.Flush());
  EXPECT_EQ(errors(), std::vector<int>());

  std::string damaged = OldFile();
  damaged[0x90] ^= 0x40;
  fixtures::WriteFile(path_, damaged);
  EXPECT_EQ(model.Load(), DynamicLm::LoadResult::kRefused);
  EXPECT_EQ(errors(), is_mutable ? (std::vector{20, 60}) : (std::vector{46, 47}));
}

TEST(DynamicLmTest, WordsThatOlderVersionsRemovedLeaveNothing) {
  using namespace keyboard::lm::triemap;
  const fixtures::TemporaryDirectory directory;
  const auto descriptor = Descriptor(kTrieMap, directory.path() + "/model");
  // Puts together a file in which "gone" has left the lexicon but its n-grams are still stored, a
  // state that RemoveWords does not leave behind.
  MutableLexicon lexicon({});
  MutableLm lm(StoreKind::kTrieMap);
  for (const char* const word : {"hello", "gone", "world"}) {
    lm.IncrementNgram(lexicon.AddTerm(word), {lexicon.GetTermId("hello")}, {/*delta=*/3});
  }
  lexicon.RemoveTerm("gone");
  fixtures::WriteFile(descriptor.file_path(), std::string("\x9b\xc1\x3a\xfe\x05\x2f\xad\x3d") +
                                                  *WriteTrieMapLexicon(lexicon) +
                                                  *WriteTrieMapLm(lm));
  DynamicLm model(descriptor, DynamicLm::Options());
  ASSERT_EQ(model.Load(), DynamicLm::LoadResult::kLoaded);
  EXPECT_EQ(model.NextTerm("", 0), "hello");
  EXPECT_EQ(model.NextTerm("hello", 0), "world");
  EXPECT_EQ(model.NextTerm("world", 0), "");
  // The new word can get the id of "gone". Had the n-grams of that id stayed, "new" would start
  // from the 3 counted for "gone" and seem to follow "hello".
  EXPECT_EQ(model.IncrementNgram("new", "", {}), 1);
  EXPECT_EQ(model.GetNgramCount("new", "hello"), 0);
}

// Old files may lack their checksums: whatever such a file then seems to hold can be worked with.
TEST(DynamicLmTest, DamagedFilesWithoutChecksumsDoNoHarm) {
  const fixtures::TemporaryDirectory directory;
  const auto descriptor = Descriptor(kTrieMap, directory.path() + "/model");
  const std::string file = fixtures::ReadFile(TEST_DATA "/user-models/trie-map.lm");
  int num_loaded = 0;
  // Counts in bits over the part before the checksums. Steps of 5 bits reach each of the 8 bit
  // positions in turn: bits 0 and 5 of byte 0, then bit 2 of byte 1.
  for (size_t place = 0; place < (file.size() - 8) * 8; place += 5) {
    std::string damaged = file.substr(0, file.size() - 8);
    damaged[place / 8] ^= 1 << place % 8;
    fixtures::WriteFile(descriptor.file_path(), damaged);
    DynamicLm model(descriptor, DynamicLm::Options());
    if (model.Load() != DynamicLm::LoadResult::kLoaded) continue;
    ++num_loaded;
    ContentOf(model);
    std::map<std::string, float> next;
    model.PredictNextWords(Words{"hello"}, &next);
    model.RemoveTerm("hell");
    model.IncrementNgram("new", "hello", {});
    ASSERT_EQ(model.GetNgramCount("new", ""), 1) << place;
    ASSERT_TRUE(model.Flush()) << place;
    DynamicLm again(descriptor, DynamicLm::Options());
    ASSERT_EQ(again.Load(), DynamicLm::LoadResult::kLoaded) << place;
    ASSERT_EQ(ContentOf(again), ContentOf(model)) << place;
  }
  // Guards against a test that checks nothing because each damaged file was refused.
  EXPECT_GT(num_loaded, 0);
}

TEST_P(DynamicLmFileTest, ForgottenWordsLeaveNoTrace) {
  // Builds what to search for: the plain word in the mutable kind, and in the other its first
  // letter after three zero bytes. That letter is enough, as neither "z" nor "q" occurs in
  // "hello", the word that stays.
  const auto bytes_of = [](const std::string& word) {
    std::string bytes;
    for (const char character : word) {
      if (GetParam() == kTrieMap) bytes.append("\0\0\0", 3);
      bytes += character;
      if (GetParam() == kTrieMap) break;
    }
    return bytes;
  };
  DynamicLm model = Open();
  model.IncrementNgram("hello", "", {});
  model.IncrementNgram("zebra", "hello", {});
  ASSERT_TRUE(model.Flush());
  // Proves that the search finds a stored word; without it the checks below could pass for the
  // wrong reason.
  EXPECT_THAT(fixtures::ReadFile(path_), testing::HasSubstr(bytes_of("zebra")));
  model.IncrementNgram("zebra", "hello", {-1});
  model.IncrementNgram("quiz", "hello", {-1});  // was never learnt
  ASSERT_TRUE(model.Flush());
  EXPECT_THAT(fixtures::ReadFile(path_), testing::Not(testing::HasSubstr(bytes_of("zebra"))));
  EXPECT_THAT(fixtures::ReadFile(path_), testing::Not(testing::HasSubstr(bytes_of("quiz"))));
  EXPECT_EQ(model.NumNgrams(), 1);
}

}  // namespace
}  // namespace keyboard::decoder::lm
