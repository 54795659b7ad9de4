#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "testing/files.h"

namespace keyboard::decoder::lm {
namespace {

using Words = std::vector<std::string>;
using Kind = LanguageModelDescriptor::VersionCode;

constexpr uint32_t kDay = 86400;
constexpr Kind kKinds[] = {LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP};

LanguageModelDescriptor Descriptor(Kind kind, const std::string& path = "") {
  LanguageModelDescriptor descriptor;
  descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
  descriptor.set_file_path(path);
  descriptor.set_version_code(kind);
  return descriptor;
}

// Count and time of every n-gram, by its text.
using Content = std::map<std::string, std::pair<int, uint32_t>>;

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
  void Increment(const std::string& term, const Words& context, int delta, int max_count,
                 uint32_t time) {
    if (!Knows(term) && delta < 1) return;
    Words words = {term};
    for (size_t i = context.size(); i-- > 0 && words.size() < kOrder;) {
      if (!Knows(context[i]) && context[i] != term) break;
      words.insert(words.begin(), context[i]);
    }
    for (size_t begin = words.size(); begin-- > 0;) {
      const Words ngram(words.begin() + begin, words.end());
      if (delta > 0) {
        Complete(ngram, delta, time);
      } else if (ngram.size() > 1 && ngrams_.count({ngram.begin(), ngram.end() - 1}) == 0) {
        continue;
      }
      const int count = Count(ngram) + delta;
      Put(ngram, max_count > 0 ? std::min(count, max_count) : count, time);
      if (delta > 0) Raise(ngram);
    }
    if (Count({term}) == 0) Forget(term);
  }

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
    if (count < 1 || Sum(ngram) > count) Drop(ngram);
    if (count > 0) ngrams_[ngram] = {count, time / kDay * kDay};
  }
  void Complete(const Words& ngram, int count, uint32_t time) {
    for (size_t size = 1; size < ngram.size(); ++size) {
      ngrams_.try_emplace({ngram.begin(), ngram.begin() + size}, count, time / kDay * kDay);
    }
  }
  void Raise(const Words& ngram) {
    for (size_t size = ngram.size() - 1; size > 0; --size) {
      const Words beginning(ngram.begin(), ngram.begin() + size);
      ngrams_[beginning].first = std::max(Count(beginning), Sum(beginning));
    }
  }

  std::map<Words, std::pair<int, uint32_t>> ngrams_;
};

// Every changing operation in any order, with the file written and read now and then: what is
// stored stays what a plain list of n-grams holds.
TEST(DynamicLmTest, CountsAsAPlainListDoes) {
  const fixtures::TemporaryDirectory directory;
  for (const Kind kind : kKinds) {
    for (int seed = 0; seed < 20; ++seed) {
      const auto descriptor =
          Descriptor(kind, directory.path() + "/" + std::to_string(kind) + std::to_string(seed));
      auto model = std::make_unique<DynamicLm>(descriptor, DynamicLm::Options());
      PlainModel plain;
      std::mt19937 random(seed);
      const auto below = [&random](int n) { return static_cast<int>(random() % n); };
      const auto word = [&] { return std::string(1 + below(2), 'a' + below(5)); };
      for (int step = 0; step < 300; ++step) {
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
        } else if (choice < 90) {
          what = "remove";
          model->RemoveTerm(term);
          plain.Forget(term);
        } else if (choice < 92) {
          what = "prune by time";
          const uint32_t limit = time - 12 * kDay;
          model->PruneNgramsOlderThan(limit);
          plain.Prune([limit](const auto& value) { return value.second < limit / kDay * kDay; });
        } else if (choice < 93) {
          what = "prune by count";
          model->PruneNgramsBelowCount(2);
          plain.Prune([](const auto& value) { return value.first < 2; });
        } else {
          what = "file";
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

}  // namespace
}  // namespace keyboard::decoder::lm
