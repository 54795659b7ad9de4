/*
 * Writes a small keyboard model to a directory, loads it through FstModel and checks what comes
 * back, or that nothing does. The fixture's constructor lays down the files, Load reads the
 * directory, and FstModel::Write makes the single file that LoadFromFile reads. ExpectComplete
 * holds both forms to the same values, and Cost shows that the loaded lexicon and language model
 * work together. Other tests cut, damage or replace files, or change a loaded model through its
 * setters.
 */
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"
#include "inputmethod/keyboard/decoder/fst/words/word-filter.h"
#include "inputmethod/keyboard/lm/emoji/prefix-search-table.h"
#include "testing/files.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::StdArc;
using ::keyboard::lm::emoji::PrefixSearchTable;

// Built at the first call and never freed, so references to it stay good until the process ends.
const fixtures::KeyboardModel& SmallModel() {
  static const auto* const model = new fixtures::KeyboardModel(fixtures::BuildKeyboardModel(
      fixtures::SmallWordCounts(), fixtures::SmallPairCounts(), {true, true}));
  return *model;
}

void WriteFile(const std::string& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
}

// Words typed one after another without a slip, through lexicon and language model.
float Cost(const FstModel& model, const std::vector<std::string>& words) {
  ::fst::StdVectorFst keys;
  // The keys form a chain: add makes a new last state and an arc to it from the one before, so
  // three labels give states 0 to 3. State 0 must exist before the first call.
  keys.SetStart(keys.AddState());
  const auto add = [&keys](int32_t label) {
    const int next = keys.AddState();
    keys.AddArc(next - 1, StdArc(label, label, 0, next));
  };
  for (const int32_t label : fixtures::KeyPairLabels(words)) add(label);
  keys.SetFinal(keys.NumStates() - 1, 0);
  ::fst::StdVectorFst typed, scored;
  ::fst::Compose(keys, ::fst::StdVectorFst(*model.lexicon_fst()), &typed);
  ::fst::ArcSort(&typed, ::fst::OLabelCompare<StdArc>());
  ::fst::Compose(typed, *model.lm_fst(), &scored);
  // In the tropical semiring this is the cost of the cheapest path, or infinity if there is none.
  // The sort above orders the arcs by the labels that the second composition matches.
  return ::fst::ShortestDistance(scored).Value();
}

// A model with every component, in a directory of its own.
class FstModelTest : public testing::Test {
 protected:
  FstModelTest() {
    fixtures::WriteKeyboardModel(SmallModel(), directory_.path());
    const ::fst::SymbolTable& words = SmallModel().word_symbols;
    ::fst::StdVectorFst transform;
    transform.SetStart(transform.AddState());
    transform.Write(Path("result_transform.fst"));
    ::fst::StdVectorFst(*SmallModel().literals).Write(Path("supplemental_lm.fst"));
    words.WriteText(Path("word_prefix_filter.sym"));
    WeightDiscounter(0.5, {{"ab", 3}}).Write(Path("lm.wd"));

    auto keys = speech::MarisaTrie::NewKeyset();
    speech::MarisaTrie::AddKey(keys.get(), "smile", 1);
    // This stream and the one for bise.bin are flushed when the constructor ends, so nothing in
    // here may load the model yet.
    std::ofstream emoji(Path("emoji_prefix_search_table.bin"), std::ios::binary);
    Write(PrefixSearchTable(speech::MarisaTrie::Build(keys.get(), 0).value(), {{}, {0, 1}},
                            {"\xF0\x9F\x98\x80", ""}),
          emoji);
    std::ofstream bise(Path("bise.bin"), std::ios::binary);
    BiseSymbols(&words, FstModelParams::default_instance()).Write(bise);

    PrecomputedPredictionsData predictions;
    predictions.add_predictions_for_state()->add_prediction()->add_label(1);
    WriteFile(Path("predictor.pb"), predictions.SerializeAsString());
  }

  std::string Path(const std::string& file) const { return directory_.path() + "/" + file; }
  std::unique_ptr<FstModel> Load() const { return FstModel::LoadFromDirectory(directory_.path()); }

  // GoogleTest makes a new fixture for each test, so files damaged in one test do not reach the
  // next.
  const fixtures::TemporaryDirectory directory_;
};

void ExpectComplete(const FstModel& model) {
  EXPECT_NEAR(Cost(model, {"good", "morning"}), 0.992 + 0.553, 0.002);
  // With "a" at 11, as in the keys.sym that a test below writes, the 26th letter gets 11 + 25 =
  // 36.
  EXPECT_EQ(model.key_symbols()->Find("z"), 36);
  EXPECT_EQ(model.lm_symbols()->Find("hello"), SmallModel().Label("hello"));
  EXPECT_TRUE(::fst::Equal(*model.literals_fst(), *SmallModel().literals));
  EXPECT_TRUE(::fst::Equal(*model.supplemental_lm_fst(), *SmallModel().literals));
  EXPECT_NE(model.result_transform_fst(), nullptr);
  EXPECT_EQ(model.literal_symbols()->labels().size(), 26u);
  const WordFilter::Trie& filter = model.word_filter()->trie();
  EXPECT_GE(filter.TerminalIndex(filter.FindNode(std::string_view("hello"))), 0);
  EXPECT_LT(filter.TerminalIndex(filter.FindNode(std::string_view("hell"))), 0);
  EXPECT_EQ(model.weight_discounter()->Discount("abc"), 1.5);
  const PrefixSearchTable& emoji = *model.emoji_prefix_search_table();
  EXPECT_EQ(emoji.trie().Lookup("smile"), 0);
  EXPECT_EQ(emoji.metadata_id_to_entry_id_map(),
            (std::vector<PrefixSearchTable::EntryIds>{{}, {0, 1}}));
  EXPECT_EQ(emoji.entries(), (std::vector<std::string>{"\xF0\x9F\x98\x80", ""}));
  EXPECT_TRUE(model.bise_symbols()->IsValid());
  EXPECT_EQ(model.precomputed_predictions().predictions_for_state_size(), 1);
  EXPECT_EQ(model.params().lm_content_version(), 20200101);
  EXPECT_NE(model.lm_accumulator(), nullptr);
}

TEST_F(FstModelTest, LoadsWhatItWrites) {
  EXPECT_EQ(GetLmContentVersion(directory_.path()), 20200101);
  const auto from_directory = Load();
  ASSERT_NE(from_directory, nullptr);
  ExpectComplete(*from_directory);
  EXPECT_TRUE(std::filesystem::exists(Path("lm.acc")));

  const std::string file = Path("model");
  ASSERT_TRUE(from_directory->Write(file));
  EXPECT_EQ(GetLmContentVersion(file), 20200101);
  const auto from_file = FstModel::LoadFromFile(file, directory_.path());
  ASSERT_NE(from_file, nullptr);
  ExpectComplete(*from_file);
}

TEST_F(FstModelTest, RefusesCutFiles) {
  ASSERT_TRUE(Load()->Write(Path("model")));
  for (const char* name :
       {"lexicon.fst", "lm.fst", "literals.fst", "supplemental_lm.fst", "result_transform.fst",
        "lm.wd", "emoji_prefix_search_table.bin", "bise.bin", "model"}) {
    const std::string bytes = fixtures::ReadFile(Path(name));
    const bool is_model = std::string_view(name) == "model";
    // The step grows with the file, for at most 80 cuts: 1000 bytes are cut at 0, 13, 26 and so
    // on, a file under 80 bytes at each length.
    for (size_t size = 0; size < bytes.size(); size += 1 + bytes.size() / 80) {
      WriteFile(Path(name), bytes.substr(0, size));
      ASSERT_EQ(is_model ? FstModel::LoadFromFile(Path(name), directory_.path()) : Load(), nullptr)
          << name << " " << size;
    }
    WriteFile(Path(name), bytes);
  }
  // Shows that the files were put back whole, so the refusals came from the cuts.
  EXPECT_NE(Load(), nullptr);
  // At its end, a file says how long it is.
  const std::string bytes = fixtures::ReadFile(Path("model"));
  // The first case lacks the last byte. The second has the full size again but 1 as its last byte,
  // so the stored length has to be compared with the real one.
  const std::string most = bytes.substr(0, bytes.size() - 1);
  for (const std::string& wrong : {most, most + '\1'}) {
    WriteFile(Path("model"), wrong);
    EXPECT_EQ(FstModel::LoadFromFile(Path("model"), directory_.path()), nullptr) << wrong.size();
  }
}

TEST_F(FstModelTest, SurvivesDamage) {
  ASSERT_TRUE(Load()->Write(Path("model")));
  std::mt19937 random(1);
  for (const char* name : {"lexicon.fst", "lm.fst", "literals.fst", "keys.sym", "lm.sym",
                           "params.pb", "lm.wd", "lm.acc", "model"}) {
    const std::string bytes = fixtures::ReadFile(Path(name));
    const bool is_model = std::string_view(name) == "model";
    for (int i = 0; i < 40; ++i) {
      std::string damaged = bytes;
      // Flips one bit: % binds tighter than <<, so the mask is a power of two from 1 to 128. The
      // first 20 rounds stay within the first 200 bytes, where an FST has its header.
      damaged[i < 20 ? random() % std::min<size_t>(bytes.size(), 200) : random() % bytes.size()] ^=
          1 << random() % 8;
      WriteFile(Path(name), damaged);
      // Null and a model are both accepted, since a file may still be valid after the flip. What
      // counts is that loading and searching do not crash.
      const auto model = is_model ? FstModel::LoadFromFile(Path(name), "") : Load();
      if (model != nullptr) Cost(*model, {"good", "morning"});
    }
    WriteFile(Path(name), bytes);
  }
}

// A folder opens like a file, and fails where a broken disk does.
TEST_F(FstModelTest, SurvivesReadingErrors) {
  ASSERT_NE(Load(), nullptr);
  std::vector<std::filesystem::path> files;
  for (const auto& file : std::filesystem::directory_iterator(directory_.path())) {
    // Collected first because the loop below renames entries, and an iterator need not show
    // changes made while it runs.
    files.push_back(file.path());
  }
  for (const auto& file : files) {
    std::filesystem::rename(file, Path("away"));
    std::filesystem::create_directory(file);
    Load();
    GetLmContentVersion(directory_.path());
    // Takes away the empty directory, or the new file that loading may have put in its place for
    // lm.acc.
    std::filesystem::remove(file);
    std::filesystem::rename(Path("away"), file);
  }
}

TEST_F(FstModelTest, RefusesUnfitModels) {
  const auto model = Load();
  const auto rewrite = [&](const std::function<void(FstModelParams*)>& change) {
    // Starts from the parameters set last, so changes add up from one call to the next.
    FstModelParams params = model->params();
    change(&params);
    model->set_params(params);
    return model->IsFit();
  };
  EXPECT_TRUE(model->IsFit());
  EXPECT_FALSE(rewrite([](auto* params) { params->set_marker_characters("++"); }));
  EXPECT_FALSE(rewrite([](auto* params) {
    params->clear_marker_characters();
    params->set_lm_type(CHAR_LM);  // words would have no end
  }));
  EXPECT_FALSE(rewrite([](auto* params) {
    params->set_lm_type(BISE_LM);
    params->set_bise_end_prefix("E__");
  }));
  // The type is still BISE_LM, so it was the end prefix that did not fit.
  EXPECT_TRUE(rewrite([](auto* params) { params->clear_bise_end_prefix(); }));

  ::fst::StdVectorFst lm(*model->lm_fst());
  lm.AddArc(lm.Start(), StdArc(99999, 99999, 1, lm.Start()));  // a word without a symbol
  model->set_lm_fst(std::make_unique<::fst::StdConstFst>(lm));
  EXPECT_TRUE(model->IsFit());

  ::fst::StdVectorFst plain(*model->lexicon_fst());
  // The same states and arcs, but in a plain ConstFst: the kind of FST matters too.
  model->set_lexicon_fst(std::make_unique<::fst::StdConstFst>(plain));
  EXPECT_FALSE(model->IsFit());
  // Write does not ask whether the model is fit; the refusal comes when it is loaded.
  ASSERT_TRUE(model->Write(Path("model")));
  EXPECT_EQ(FstModel::LoadFromFile(Path("model"), ""), nullptr);
  model->set_lexicon_fst(nullptr);
  EXPECT_FALSE(model->IsFit());

  // The setters above changed the model in memory and not the files of the directory, so this load
  // fails because of the short symbol table.
  WriteFile(Path("keys.sym"), "<eps> 0\na 11\n");
  EXPECT_EQ(Load(), nullptr);
}

// The library ends the process when it finds out itself.
TEST_F(FstModelTest, RefusesALexiconWithWrongProperties) {
  std::string bytes = fixtures::ReadFile(Path("lexicon.fst"));
  const std::string arc_type = StdArc::Type();
  // Takes the last occurrence of the type name, so that of several nested headers the innermost is
  // changed. The 8 bytes skipped are two 4-byte numbers.
  const size_t offset = bytes.rfind(arc_type) + arc_type.size() + 8;  // after version and flags
  uint64_t properties;
  std::memcpy(&properties, &bytes[offset], sizeof properties);
  ASSERT_NE(properties & ::fst::kOLabelSorted, 0u);
  // Withdraws the claim of sorted output labels and flips both weight bits, so the header no
  // longer agrees with the arcs.
  properties ^= ::fst::kOLabelSorted | ::fst::kWeighted | ::fst::kUnweighted;
  std::memcpy(&bytes[offset], &properties, sizeof properties);
  WriteFile(Path("lexicon.fst"), bytes);
  EXPECT_EQ(Load(), nullptr);
}

TEST_F(FstModelTest, ReadsWhatItMustOnly) {
  // Parameters may be missing or damaged, symbols not.
  WriteFile(Path("params.pb"), "\xff");
  auto model = Load();
  ASSERT_NE(model, nullptr);
  // A repeated field has no default of its own in a protocol buffer, so these two characters are
  // put there during loading.
  EXPECT_EQ(model->params().oov_word_characters_size(), 2);
  std::filesystem::remove(Path("lm.sym"));
  EXPECT_EQ(Load(), nullptr);

  // Nobody could decode with it; who loads it says so.
  model->set_lm_fst(nullptr);
  model->set_lexicon_fst(nullptr);
  ASSERT_TRUE(model->Write(Path("model")));
  model = FstModel::LoadFromFile(Path("model"), "");
  ASSERT_NE(model, nullptr);
  EXPECT_EQ(model->lm_accumulator(), nullptr);
}

TEST_F(FstModelTest, AdoptsLegacyParams) {
  FstModelParams params;
  params.mutable_bikey_model_params()->set_lattice_literals_start_penalty(6);
  params.add_phrases()->add_label(7);
  params.add_phrases()->add_label(7);
  WriteFile(Path("params.pb"), params.SerializeAsString());
  const auto model = Load();
  ASSERT_NE(model, nullptr);
  // The old 6 comes back as 3, in the new field and in the old one.
  EXPECT_EQ(model->params().lattice_literals_start_penalty(), 3);
  EXPECT_EQ(model->params().bikey_model_params().lattice_literals_start_penalty(), 3);
  // The phrase was added twice, but the set holds it once.
  EXPECT_EQ(model->phrases(), FstModel::PhraseSet({{7}}));
  // The phrases are derived from the parameters, so new parameters without any must empty the set.
  model->set_params(FstModelParams());
  EXPECT_TRUE(model->phrases().empty());
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
