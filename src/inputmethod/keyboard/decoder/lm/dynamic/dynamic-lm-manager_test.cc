/*
 * Drives a DynamicLmManager through its public calls: models are loaded under a path, counted up
 * and down under that path, flushed and unloaded. The second argument of Load decides whether a
 * model may be made where no usable one is found. The lines of a test build on the state that
 * earlier ones left in the manager, so they cannot be swapped freely. An edit names one model by
 * its path, while a lookup such as ContainsTerm goes over the loaded models.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "testing/files.h"

namespace keyboard::decoder::lm {
namespace {

using testing::ElementsAre;

LanguageModelDescriptor UserHistory(const std::string& path) {
  LanguageModelDescriptor descriptor;
  descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
  descriptor.set_file_path(path);
  return descriptor;
}

TEST(DynamicLmManagerTest, OpensModelsAndNeverWritesOverWhatItCouldNotRead) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/history", damaged = directory.path() + "/damaged";
  DynamicLmManager manager({});
  EXPECT_FALSE(manager.Load(UserHistory(""), true));
  EXPECT_FALSE(manager.Load(UserHistory(path), false));
  EXPECT_TRUE(manager.Load(UserHistory(path), true));
  EXPECT_TRUE(manager.IncrementNgram(path, "word", "", {}));
  // A context that the model does not know makes the increment fail, and the count below stays 1.
  EXPECT_FALSE(manager.IncrementNgram(path, "word", "unknown", {}));
  EXPECT_EQ(manager.GetTermCount(path, "word", ""), 1);
  EXPECT_FALSE(manager.Load(UserHistory(path), true));
  // Another spelling of the same path is refused too, so a file is not loaded twice under two
  // names.
  EXPECT_FALSE(manager.Load(UserHistory(directory.path() + "/./history"), true));
  EXPECT_TRUE(manager.ContainsTerm("word"));
  EXPECT_FALSE(manager.Load(UserHistory(directory.path()), true));  // there, but cannot be read
  fixtures::WriteFile(damaged, "no language model");
  EXPECT_FALSE(manager.Load(UserHistory(damaged), false));
  // A damaged file gives way to a new model once creation is allowed; the directory above does
  // not.
  EXPECT_TRUE(manager.Load(UserHistory(damaged), true));
  EXPECT_EQ(manager.GetAllLms().size(), 2u);
  EXPECT_TRUE(manager.Unload(path));
  EXPECT_FALSE(manager.Unload(path));
  EXPECT_FALSE(manager.Flush(path));
}

TEST(DynamicLmManagerTest, SaysWhenWordsComeAndGo) {
  DynamicLmManager manager({});
  ASSERT_TRUE(manager.Load(UserHistory("history"), true));
  ASSERT_TRUE(manager.Load(UserHistory("another"), true));
  const struct {
    int delta;
    bool came_or_went;
    int count;
  } kCases[] = {{2, true, 2}, {1, false, 3}, {-1, false, 2}, {-2, true, 0}, {1, true, 1}};
  // The rows share one model, so their order matters: the count runs 0, 2, 3, 2, 0, 1. The
  // increment answers true when the count leaves or reaches zero, not at other changes.
  for (const auto& c : kCases) {
    EXPECT_EQ(manager.IncrementNgram("history", "word", "", {c.delta}), c.came_or_went) << c.delta;
    EXPECT_EQ(manager.GetTermCount("history", "word", ""), c.count) << c.delta;
    EXPECT_EQ(manager.TimesTyped("word"), c.count) << c.delta;
  }
  EXPECT_FALSE(manager.IncrementNgram("none", "word", "", {}));
  EXPECT_THAT(manager.GetLmsContainingTerm("word"), ElementsAre("history"));
  EXPECT_TRUE(manager.ContainsTerm("word", LanguageModelDescriptor::USER_HISTORY));
  EXPECT_FALSE(manager.ContainsTerm("word", LanguageModelDescriptor::CONTACTS));
  EXPECT_TRUE(manager.IncrementNgram("another", "word", "", {2}));
  // One model holds 1 and the other 2: the answer 2 shows that counts are not added up over
  // models.
  EXPECT_EQ(manager.TimesTyped("word"), 2);
  LanguageModelDescriptor dictionary = UserHistory("dictionary");
  dictionary.set_type(LanguageModelDescriptor::PERSONAL_DICTIONARY);
  ASSERT_TRUE(manager.Load(dictionary, true));
  manager.IncrementNgram("dictionary", "word", "", {});
  EXPECT_EQ(manager.TimesTyped("word"), kInDictionary);
  EXPECT_TRUE(manager.RemoveTerm("history", "word"));
  EXPECT_FALSE(manager.RemoveTerm("history", "word"));
}

TEST(DynamicLmManagerTest, KeepsTheUsersWordsOnAFullDisk) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/history";
  DynamicLmManager manager({});
  ASSERT_TRUE(manager.Load(UserHistory(path), true));
  manager.IncrementNgram(path, "old", "", {});
  ASSERT_TRUE(manager.Flush(path));
  const std::string old_file = fixtures::ReadFile(path);
  // The first round makes "new" known by itself, the second counts it after "old", so the model
  // now holds more than the file.
  for (const char* context : {"", "old"}) manager.IncrementNgram(path, "new", context, {});
  {
    const fixtures::FullDisk disk(old_file.size());
    EXPECT_FALSE(manager.Flush(path));
  }
  EXPECT_EQ(fixtures::ReadFile(path), old_file);
  EXPECT_EQ(manager.GetTermCount(path, "new", "old"), 1);
  // The failed write left the counts in memory, so a second try succeeds once the disk has room
  // again.
  EXPECT_TRUE(manager.Flush(path));
  DynamicLmManager next_day({});
  ASSERT_TRUE(next_day.Load(UserHistory(path), false));
  EXPECT_EQ(next_day.GetTermCount(path, "new", "old"), 1);
}

TEST(DynamicLmManagerTest, NamesModelsForTheLog) {
  EXPECT_EQ(DynamicLmManager::DescribeLms({}), "");
  EXPECT_EQ(DynamicLmManager::DescribeLms({""}), "");
  EXPECT_EQ(DynamicLmManager::DescribeLms({"a", "", "b"}), "a,b");
}

}  // namespace
}  // namespace keyboard::decoder::lm
