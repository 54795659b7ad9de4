/*
 * Writes a small keyboard model to a temporary directory, loads it back and checks what arrives.
 * Besides looking at single parts, the test composes typed keys with the lexicon and the language
 * model, so that a cost comes out right only if both fit together.
 */
#include "inputmethod/keyboard/decoder/fst/fst-model.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "inputmethod/keyboard/decoder/fst/literal-symbols.h"
#include "inputmethod/keyboard/decoder/fst/lm-accumulator.h"
#include "inputmethod/keyboard/decoder/fst/weight-discounter.h"
#include "inputmethod/keyboard/decoder/fst/word-filter.h"
#include "inputmethod/keyboard/lm/emoji/prefix-search-table.h"
#include "speech/decoder2/contrib/keyboard/matcher_factory.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::StdArc;

// Built on the first call and shared from then on; it is never deleted, so no destructor runs at
// exit.
const fixtures::KeyboardModel& SmallModel() {
  static const auto* const model = new fixtures::KeyboardModel(fixtures::BuildKeyboardModel(
      fixtures::SmallWordCounts(), fixtures::SmallPairCounts(), {true, true}));
  return *model;
}

// Words typed one after another without a slip, through lexicon and language model.
float Cost(const FstModel& model, const std::vector<std::string>& words) {
  ::fst::StdVectorFst keys;
  keys.SetStart(keys.AddState());
  const auto add = [&keys](int32_t label) {
    const int next = keys.AddState();
    // States are numbered from 0 without gaps, so next - 1 is the state added just before, and the
    // arcs form one chain. The first label leads from state 0 to state 1.
    keys.AddArc(next - 1, StdArc(label, label, 0, next));
  };
  for (const std::string& word : words) {
    for (int32_t label : fixtures::KeyPairLabels(word)) add(label);
    add(fixtures::kWordEnd);
  }
  keys.SetFinal(keys.NumStates() - 1, 0);
  ::fst::StdVectorFst typed, scored;
  ::fst::Compose(keys, ::fst::StdVectorFst(*model.lexicon_fst()), &typed);
  ::fst::ArcSort(&typed, ::fst::OLabelCompare<StdArc>());
  ::fst::Compose(typed, *model.lm_fst(), &scored);
  // In the tropical semiring this is the cost of the cheapest path, so other readings of the same
  // keys do not add to it.
  return ::fst::ShortestDistance(scored).Value();
}

TEST(FstModelTest, LoadsADirectory) {
  const fixtures::TemporaryDirectory directory;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(SmallModel(), directory.path()));
  EXPECT_EQ(GetLmContentVersion(directory.path()), 20200101);
  const auto model = FstModel::LoadFromDirectory(directory.path());
  ASSERT_NE(model, nullptr);
  // The two words cost 1.545 together, one term for each.
  EXPECT_NEAR(Cost(*model, {"good", "morning"}), 0.992 + 0.553, 0.002);
  EXPECT_NE(model->literals_fst(), nullptr);
  EXPECT_EQ(model->literal_symbols()->labels().size(), 26u);
  EXPECT_EQ(model->params().oov_word_characters_size(), 2);
  EXPECT_TRUE(std::filesystem::exists(directory.path() + "/lm.acc"));
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
