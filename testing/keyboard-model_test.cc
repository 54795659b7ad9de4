/*
 * Checks built keyboard models by walking their transducers directly, without a decoder. Costs
 * come from composing a string of key pairs with the lexicon and then with the language model,
 * where the cheapest path counts. Other tests follow arcs by hand to see which outputs a key
 * sequence can have, or what a text costs among the literals. The rest look at labels, arc counts
 * and building time.
 */
#include "testing/keyboard-model.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <chrono>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace fixtures {
namespace {

// The cost of words typed without a slip, by composing with the whole model.
std::optional<float> Cost(const KeyboardModel& model, const std::vector<std::string>& words) {
  // A chain with one arc for each key pair, so composing keeps just the lexicon paths that read
  // exactly these keys.
  fst::StdVectorFst keys;
  keys.AddState();
  keys.SetStart(0);
  // States are numbered from 0 in the order they are added, so `next - 1` is the end of the chain
  // so far.
  const auto add = [&keys](int32_t label) {
    const int next = keys.AddState();
    keys.AddArc(next - 1, fst::StdArc(label, label, 0, next));
  };
  for (const int32_t label : KeyPairLabels(words)) add(label);
  keys.SetFinal(keys.NumStates() - 1, 0);

  // Compose needs one side sorted by the labels it matches on. The first result comes in no such
  // order, so it is sorted by output before it meets the language model.
  fst::StdVectorFst typed, scored;
  fst::Compose(keys, fst::StdVectorFst(*model.lexicon), &typed);
  fst::ArcSort(&typed, fst::OLabelCompare<fst::StdArc>());
  fst::Compose(typed, *model.lm, &scored);
  const float cost = fst::ShortestDistance(scored).Value();
  // Without a path the shortest distance is infinite. The negated test also catches NaN, which
  // compares false with everything.
  if (!(cost < 1e20f)) return std::nullopt;
  return cost;
}

TEST(KeyboardModelTest, CostsFollowTheCounts) {
  const KeyboardModel model = BuildKeyboardModel(SmallWordCounts(), SmallPairCounts());
  const struct {
    std::vector<std::string> words;
    float cost;
  } kCases[] = {
      {{"hello"}, 1.183f},  // after the start of a sentence
      {{"the"}, 4.255f},    // backs off
      {{"good", "morning"}, 0.992f + 0.553f},
      {{"good", "night"}, 0.992f + 0.981f},
      {{"hello", "the"}, 1.183f + 4.518f},
  };
  for (const auto& c : kCases) {
    // A phrase without a path becomes -1, too far from the positive costs to pass.
    EXPECT_NEAR(Cost(model, c.words).value_or(-1), c.cost, 0.002) << c.words[0];
  }
  EXPECT_EQ(Cost(model, {"helo"}), std::nullopt);
  EXPECT_EQ(model.Word(model.Label("hello")), "hello");
}

TEST(KeyboardModelTest, TakesWordsOfLetters) {
  const std::pair<std::string, bool> kCases[] = {
      {"Über-Ich", true}, {"l'œil", true}, {"привет", true}, {"नमस्ते", true},    {"ısı", true},
      {"h2o", false},     {"'", false},    {"東京", false},  {"caf\xe9", false}};
  // Equal counts leave the spelling as the one thing that can keep a word out.
  std::vector<WordCount> words;
  for (const auto& [word, is_taken] : kCases) words.push_back({word, 1});
  const KeyboardModel model = BuildKeyboardModel(words, {}, {true, true});
  for (const auto& [word, is_taken] : kCases) EXPECT_EQ(model.Label(word) >= 0, is_taken) << word;
}

TEST(KeyboardModelTest, SpellsWordsAsTheyAreTyped) {
  const KeyboardModel model = BuildKeyboardModel({{"l’eau", 1}, {"l'eau", 1}, {"cafe\u0301", 1}},
                                                 {{"<S>", "l’eau", 1}, {"<S>", "cafe\u0301", 1}});
  // Asked for in the plain spelling, though the counts also had a curly apostrophe and a combining
  // accent.
  EXPECT_GE(model.Label("l'eau"), 0);
  EXPECT_GE(model.Label("caf\u00e9"), 0);
  // Three entries make two words, as both spellings of "l'eau" share one label.
  EXPECT_EQ(model.lm->NumArcs(0), 2);
  EXPECT_EQ(model.lm->NumArcs(1), 3);  // both, and one that backs off
}

TEST(KeyboardModelTest, KeepsTextAsTypedAndSpellsUserWords) {
  const KeyboardModel model =
      BuildKeyboardModel(SmallWordCounts(), SmallPairCounts(), {true, true});
  // All that "ok" can stand for, ended without a key and by the space key.
  const int32_t o = KeysOfWord("o")[0], k = KeysOfWord("k")[0];
  const struct {
    std::vector<int32_t> keys;
    std::set<std::string> outputs;
  } kCases[] = {
      {{KeyPairLabel(0, o), KeyPairLabel(o, k), kWordEnd}, {"ok", "\x99o\x99k\x99[[closure]]"}},
      {{KeyPairLabel(0, o), KeyPairLabel(o, k), KeyPairLabel(k, kSilence)},
       {"ok", "\x99o\x99k\x99sil"}},
      {{3, KeyPairLabel(3, o), KeyPairLabel(2, k), kWordEnd}, {"\x86\x9ao\x9ak\x87"}},
  };
  // A plain copy, whose arcs can be iterated state by state.
  const fst::StdVectorFst lexicon(*model.lexicon);
  for (const auto& c : kCases) {
    // All partial paths are followed at once, each as its output so far and the state it reached.
    // A path that has no arc for the next key drops out.
    std::vector<std::pair<std::string, int>> ends = {{"", lexicon.Start()}};
    for (const int32_t key : c.keys) {
      std::vector<std::pair<std::string, int>> next;
      for (const auto& [output, state] : ends) {
        for (fst::ArcIterator<fst::StdVectorFst> arcs(lexicon, state); !arcs.Done(); arcs.Next()) {
          const fst::StdArc& arc = arcs.Value();
          if (arc.ilabel != key) continue;
          next.emplace_back(output + (arc.olabel == 0 ? "" : model.Word(arc.olabel)),
                            arc.nextstate);
        }
      }
      ends = next;
    }
    // A set, since neither the order of the paths nor two paths with the same output matter.
    std::set<std::string> outputs;
    for (const auto& [output, state] : ends) outputs.insert(output);
    EXPECT_EQ(outputs, c.outputs);
  }
}

TEST(KeyboardModelTest, KeepsTextThatLooksLikeAWordAtLessCost) {
  const KeyboardModel model =
      BuildKeyboardModel(SmallWordCounts(), SmallPairCounts(), {/*literals=*/true});
  // Adds up the arc weights along the text's path, with one opening and one closing symbol around
  // its letters.
  const auto cost = [&model](std::string_view text) {
    std::vector<std::string> symbols = {"\x86"};
    for (const char c : text) symbols.push_back(std::string("\x9a") + c);
    symbols.push_back("\x87");
    float sum = 0;
    int state = model.literals->Start();
    for (const std::string& symbol : symbols) {
      // Finds arcs by binary search, which relies on the literals being sorted by input label.
      fst::SortedMatcher<fst::StdConstFst> matcher(*model.literals, fst::MATCH_INPUT);
      matcher.SetState(state);
      EXPECT_TRUE(matcher.Find(model.Label(symbol))) << text;
      sum += matcher.Value().weight.Value();
      state = matcher.Value().nextstate;
    }
    return sum;
  };
  // Both texts have five letters and so seven arcs each, which leaves the choice of letters to
  // make the difference.
  EXPECT_LT(cost("helld"), cost("hlqze") - 5);
}

TEST(KeyboardModelTest, BuildsFiftyThousandWordsWithinSeconds) {
  std::vector<WordCount> words;
  std::vector<PairCount> pairs;
  GenerateCounts(50000, 100000, &words, &pairs);
  // Started after the counts are generated, so that the limit covers building alone.
  const auto start = std::chrono::steady_clock::now();
  const KeyboardModel model = BuildKeyboardModel(words, pairs);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  // Without history each word has an arc of its own.
  EXPECT_EQ(model.lm->NumArcs(0), 50000);
  EXPECT_GE(model.Label(words.back().word), 1);
}

}  // namespace
}  // namespace fixtures
