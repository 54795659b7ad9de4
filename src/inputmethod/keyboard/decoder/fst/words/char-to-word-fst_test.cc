#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"

#include <fst/compose.h>
#include <fst/verify.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "speech/portable/fst/sequence_fst.h"

namespace keyboard {
namespace decoder {
namespace {

using Arc = ::fst::StdArc;

// The outputs of all paths that read the input, epsilons left out, with their costs.
std::multimap<std::vector<int32_t>, float> Outputs(const ::fst::StdVectorFst& fst,
                                                   const std::vector<int32_t>& input) {
  const speech::SequenceFst<Arc> sequence(input.begin(), input.end());
  const ::fst::StdVectorFst paths(::fst::ComposeFst<Arc>(sequence, fst));
  std::multimap<std::vector<int32_t>, float> outputs;
  const std::function<void(int32_t, std::vector<int32_t>, float)> walk =
      [&](int32_t state, std::vector<int32_t> output, float cost) {
        if (paths.Final(state) != Arc::Weight::Zero()) outputs.emplace(output, cost);
        for (::fst::ArcIterator<::fst::StdVectorFst> arcs(paths, state); !arcs.Done();
             arcs.Next()) {
          const Arc& arc = arcs.Value();
          std::vector<int32_t> next = output;
          if (arc.olabel != 0) next.push_back(arc.olabel);
          walk(arc.nextstate, next, cost + arc.weight.Value());
        }
      };
  if (paths.Start() != ::fst::kNoStateId) walk(paths.Start(), {}, 0);
  return outputs;
}

bool IsSorted(const ::fst::StdVectorFst& fst) {
  for (int32_t state = 0; state < fst.NumStates(); ++state) {
    int32_t last = 0;
    for (::fst::ArcIterator<::fst::StdVectorFst> arcs(fst, state); !arcs.Done(); arcs.Next()) {
      if (arcs.Value().ilabel < last) return false;
      last = arcs.Value().ilabel;
    }
  }
  return true;
}

// The words "ab", "a-b", ... over few letters, so that many share their beginnings.
class CharToWordFstTest : public testing::Test {
 protected:
  CharToWordFstTest() {
    symbols_.AddSymbol("<epsilon>", 0);
    for (const char* text : {"a", "b", "-", "sil", "[[closure]]", "中"}) {
      symbols_.AddSymbol(CharSymbols::MakeCharSymbol(text));
    }
  }

  std::vector<int32_t> Spell(const std::vector<std::string>& chars) const {
    std::vector<int32_t> labels;
    for (const std::string& text : chars) {
      labels.push_back(symbols_.Find(CharSymbols::MakeCharSymbol(text)));
    }
    return labels;
  }

  ::fst::SymbolTable symbols_;
};

TEST_F(CharToWordFstTest, AcceptsExactlyTheWordsThatAreIn) {
  const std::string kLetters = "ab-";
  std::vector<std::string> words;
  for (int i = 0; i < 27; ++i) {
    const std::string word = {kLetters[i % 3], kLetters[i / 3 % 3], kLetters[i / 9]};
    for (size_t length = 1; length <= 3; ++length) words.push_back(word.substr(0, length));
  }
  std::vector<int32_t> labels;
  for (const std::string& word : words) labels.push_back(symbols_.AddSymbol(word));

  CharToWordFst fst(&symbols_, nullptr, nullptr, 2.5, {"-"});
  std::multiset<int32_t> present;
  std::minstd_rand random(1);
  size_t max_states = 0;
  for (int step = 0; step < 600; ++step) {
    const size_t i = random() % words.size();
    // Grows, then shrinks to nothing.
    const bool add = step < 300 && random() % 3 != 0;
    if (add) {
      const bool only_optional = words[i].find_first_not_of('-') == std::string::npos;
      EXPECT_EQ(fst.AddWord(labels[i]), !only_optional);
      if (!only_optional) present.insert(labels[i]);
    } else {
      const int32_t label = step < 300 || present.empty() ? labels[i] : *present.begin();
      const auto place = present.find(label);
      EXPECT_EQ(fst.RemoveWord(label), place != present.end());
      if (place != present.end()) present.erase(place);
    }
    ASSERT_TRUE(::fst::Verify(fst.fst()));
    ASSERT_TRUE(IsSorted(fst.fst()));
    max_states = std::max<size_t>(max_states, fst.fst().NumStates());
    if (step % 10 != 0) continue;

    for (const std::string& typed : words) {
      std::multiset<int32_t> expected;
      for (const int32_t label : present) {
        // Every "-" but the first character may be left out.
        const std::string word = symbols_.Find(label);
        size_t at = 0;
        for (size_t k = 0; k < word.size(); ++k) {
          if (at < typed.size() && word[k] == typed[at]) {
            ++at;
          } else if (k == 0 || word[k] != '-') {
            at = std::string::npos;
            break;
          }
        }
        if (at == typed.size()) expected.insert(label);
      }
      std::vector<std::string> chars;
      for (const char c : typed) chars.push_back(std::string(1, c));
      chars.push_back("sil");
      std::set<int32_t> found;  // a word with two equal letters left out has two paths
      for (const auto& [output, cost] : Outputs(fst.fst(), Spell(chars))) {
        ASSERT_EQ(output.size(), 1u);
        EXPECT_EQ(cost, 0);
        found.insert(output[0]);
      }
      EXPECT_EQ(found, std::set<int32_t>(expected.begin(), expected.end())) << typed;
    }
  }
  EXPECT_TRUE(present.empty());
  EXPECT_EQ(fst.fst().NumArcs(0), 0u);
  EXPECT_LE(max_states, 3 + 3 + 9 + 27u);  // freed states are used again
}

TEST_F(CharToWordFstTest, FoldsSpellings) {
  const int32_t accented = symbols_.AddSymbol("Áb");
  const int32_t chinese = symbols_.AddSymbol("中A");
  const int32_t unknown = symbols_.AddSymbol("xyz");
  const auto lookup = [](std::string_view text) -> std::set<std::string> {
    return text == "中A" ? std::set<std::string>{"ab", "AB", "中"}
                         : std::set<std::string>{std::string(text)};
  };
  CharToWordFst fst(&symbols_, nullptr, lookup, 0, {"?"});
  EXPECT_TRUE(fst.AddWord(accented));
  EXPECT_TRUE(fst.AddWord(chinese));
  EXPECT_FALSE(fst.AddWord(unknown));
  using testing::Key;
  EXPECT_THAT(Outputs(fst.fst(), Spell({"a", "b", "[[closure]]"})),
              testing::UnorderedElementsAre(Key(std::vector<int32_t>{accented}),
                                            Key(std::vector<int32_t>{chinese})));
  EXPECT_THAT(Outputs(fst.fst(), Spell({"中", "sil"})),
              testing::ElementsAre(Key(std::vector<int32_t>{chinese})));
}

TEST(CharToSubwordsFstTest, WritesWordsAsTheyAreSpelled) {
  ::fst::SymbolTable symbols;
  symbols.AddSymbol("<epsilon>", 0);
  const int32_t a = symbols.AddSymbol("a"), b = symbols.AddSymbol("b"), B = symbols.AddSymbol("B"),
                end = symbols.AddSymbol("_");
  CharToSubwordsFst fst(&symbols, end, 2, 0.5, {});
  EXPECT_TRUE(fst.AddWord("aB"));
  EXPECT_TRUE(fst.AddWord("ab"));
  EXPECT_FALSE(fst.AddWord("Ab"));  // "A" can be typed, but not written
  EXPECT_THAT(Outputs(fst.fst(), {a, b, end}),
              testing::UnorderedElementsAre(testing::Pair(std::vector<int32_t>{a, B, end}, 0.5),
                                            testing::Pair(std::vector<int32_t>{a, b, end}, 0.5)));
  EXPECT_TRUE(fst.RemoveWord("aB"));
  EXPECT_FALSE(fst.RemoveWord("aB"));
  EXPECT_THAT(Outputs(fst.fst(), {a, b, end}),
              testing::ElementsAre(testing::Key(std::vector<int32_t>{a, b, end})));
}

TEST(CharSymbolsTest, FallsBackToTheFirstByte) {
  ::fst::SymbolTable words, keys;
  words.AddSymbol("<epsilon>", 0);
  const int32_t a = words.AddSymbol(
                    "\x99"
                    "a"),
                z = words.AddSymbol("\x99z"), closure = words.AddSymbol("\x99[[closure]]"),
                word = words.AddSymbol("word");
  keys.AddSymbol("a", 10);
  const CharSymbols exact(&words, &keys);
  EXPECT_TRUE(exact.IsCharSymbol(a));
  EXPECT_TRUE(exact.IsCharSymbol(closure));
  EXPECT_FALSE(exact.IsCharSymbol(z));
  keys.AddSymbol("b", 11);  // no word symbol
  const CharSymbols by_prefix(&words, &keys);
  EXPECT_TRUE(by_prefix.IsCharSymbol(z));
  EXPECT_FALSE(by_prefix.IsCharSymbol(word));
  EXPECT_EQ(by_prefix.CharText(z), "z");
  EXPECT_EQ(by_prefix.SilLabel(), -1);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
