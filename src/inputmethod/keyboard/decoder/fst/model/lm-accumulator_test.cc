/*
 * Calls GetOrCreateAccumulator and ReadAccumulatorFile in temporary directories and looks at both
 * the sums returned and the files left behind. A small shared language model with a known number
 * of weights tells computed sums from empty ones. The last test goes through FstModel, to see
 * which file name comes from the language parameters.
 */
#include "inputmethod/keyboard/decoder/fst/model/lm-accumulator.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using Sums = ::fst::FastLogAccumulatorData;

const FstModel::StdFst& Lm() {
  static const auto* const model = new fixtures::KeyboardModel(
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts()));
  return *model->lm;
}

// With sums for the state of all words.
FstModelParams Params() {
  FstModelParams params;
  // A period of 5 needs a limit of at least 5, or Compute returns empty sums.
  params.set_lm_accumulator_arc_limit(10);
  params.set_lm_accumulator_arc_period(5);
  return params;
}

// The content is no valid accumulator, which does for tests where the name or the mere presence of
// a file matters.
void Touch(const std::string& path) { std::ofstream(path) << "old"; }

TEST(LmAccumulatorTest, KeepsOneFileForEachModel) {
  const fixtures::TemporaryDirectory directory;
  const std::string prefix = directory.path() + "/";
  Touch(prefix + "de.5.lm.acc");
  Touch(prefix + "den.5.lm.acc");
  const auto created = GetOrCreateAccumulator(prefix + "de.7.lm.acc", Params(), &Lm());
  ASSERT_NE(created, nullptr);
  // One weight before the first arc and one after each full 5 of them: 1 + 18 / 5 = 4.
  EXPECT_EQ(created->NumWeights(), 4);  // 18 words
  EXPECT_FALSE(created->IsMutable());
  EXPECT_FALSE(std::filesystem::exists(prefix + "de.5.lm.acc"));
  EXPECT_TRUE(std::filesystem::exists(prefix + "den.5.lm.acc"));
  EXPECT_NE(ReadAccumulatorFile(prefix + "de.7.lm.acc", Lm()), nullptr);
}

TEST(LmAccumulatorTest, ReplacesFilesThatDoNotServe) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/lm.acc";
  GetOrCreateAccumulator(path, Params(), &Lm());
  const auto size = std::filesystem::file_size(path);
  // Tries each shorter length from 0 on and, in the last round, one byte too many.
  for (size_t i = 0; i <= size; ++i) {
    std::filesystem::resize_file(path, i < size ? i : size + 1);
    ASSERT_EQ(ReadAccumulatorFile(path, Lm()), nullptr) << i;
    // Writes the file anew, so the next round again starts from a whole one.
    const auto sums = GetOrCreateAccumulator(path, Params(), &Lm());
    ASSERT_EQ(sums->NumWeights(), 4) << i;
    ASSERT_EQ(std::filesystem::file_size(path), size) << i;
  }

  ::fst::StdVectorFst other;  // a state without arcs
  other.AddState();
  // A single state without arcs can have one weight at most, and the file has 4.
  EXPECT_EQ(ReadAccumulatorFile(path, other), nullptr);
}

TEST(LmAccumulatorTest, DoesWithoutAFile) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/none/en.1.lm.acc";
  EXPECT_EQ(GetOrCreateAccumulator(path, Params(), &Lm())->NumWeights(), 4);
  // A missing directory is not made for the sake of the file.
  EXPECT_FALSE(std::filesystem::exists(directory.path() + "/none"));
  EXPECT_EQ(GetOrCreateAccumulator(path, Params(), nullptr), nullptr);

  FstModelParams disabled = Params();
  disabled.set_use_lm_accumulator(false);
  const std::string old = directory.path() + "/lm.acc";
  Touch(old);
  const auto empty = GetOrCreateAccumulator(old, disabled, &Lm());
  EXPECT_EQ(empty->NumWeights(), 0);
  EXPECT_FALSE(empty->IsMutable());  // else the second decoder on it would fail
  EXPECT_TRUE(std::filesystem::exists(old));

  FstModelParams invalid = Params();
  // A period of 0 cannot be computed with, yet the result is empty sums and not null.
  invalid.set_lm_accumulator_arc_period(0);
  EXPECT_NE(GetOrCreateAccumulator("", invalid, &Lm()), nullptr);
}

TEST(LmAccumulatorTest, StaysInItsDirectory) {
  const fixtures::TemporaryDirectory directory;
  const std::string cache = directory.path() + "/cache", file = directory.path() + "/model";
  std::filesystem::create_directory(cache);
  const auto model = fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), {});
  ASSERT_TRUE(fixtures::WriteKeyboardModel(model, directory.path() + "/dir"));
  const auto writer = FstModel::LoadFromDirectory(directory.path() + "/dir");
  // A null file means that the cache must stay empty: language codes or variants with path parts,
  // and an empty language, give no file name.
  const struct {
    const char *language, *variant, *file;
  } kCases[] = {
      {"en", "US", "en_US.1234.lm.acc"},
      {"de", "", "de.1234.lm.acc"},
      {"../en", "", nullptr},
      {"en", "/../../x", nullptr},
      {"", "", nullptr},
  };
  for (const auto& c : kCases) {
    FstModelParams params;
    params.mutable_keyboard_language_params()->set_language_code(c.language);
    params.mutable_keyboard_language_params()->set_language_variant(c.variant);
    params.set_lm_content_version(1234);
    writer->set_params(params);
    ASSERT_TRUE(writer->Write(file));
    const auto loaded = FstModel::LoadFromFile(file, cache);
    ASSERT_NE(loaded, nullptr);
    // The sums are there in each case, whether or not a file could be named.
    EXPECT_NE(loaded->lm_accumulator(), nullptr);
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(cache)) {
      files.push_back(entry.path().filename());
      // Leaves the cache empty for the next case, whose list would otherwise contain this file as
      // well.
      std::filesystem::remove(entry);
    }
    EXPECT_EQ(files, c.file ? std::vector<std::string>{c.file} : std::vector<std::string>())
        << c.language;
    // This is where "../en" would lead from the cache directory.
    EXPECT_FALSE(std::filesystem::exists(directory.path() + "/en.1234.lm.acc"));
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
