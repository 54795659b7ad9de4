/*
 * Tries the lists in memory, then with their file, then several of them behind a
 * `BlacklistAssembly`. The fixture gives a path in a temporary directory, where nothing exists
 * until a test saves or writes there. A second `Blacklist` on the same path plays the next
 * session: it knows only what the first one saved. Where times matter, the tests move `now_` by
 * hand.
 */
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <string>

#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/proto/blacklist.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "testing/files.h"

namespace keyboard {
namespace decoder {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BlacklistTest : public testing::Test {
 protected:
  // Declared before `path_`, which is built from it.
  const fixtures::TemporaryDirectory directory_;
  const std::string path_ = directory_.path() + "/list";
  int64_t now_ = 1700000000;
  // Reads `now_` at each call, so a list already made sees later changes.
  const Blacklist::Clock clock_ = [this] { return now_; };
};

TEST_F(BlacklistTest, KeepsTheTermsUsedLast) {
  Blacklist list(path_, 3, clock_);
  for (const char* term : {"a", "b", "c"}) {
    // A second for each term, so that no two times are equal and the order of use is clear.
    ++now_;
    EXPECT_TRUE(list.AddTerm(term));
  }
  // "a", "b" and "d" all get this time, "b" even though adding it returns false. "c" stays one
  // second behind and makes room for "d".
  ++now_;
  EXPECT_TRUE(list.ContainsTerm("a"));
  EXPECT_FALSE(list.AddTerm("b")) << "it is there";
  EXPECT_TRUE(list.AddTerm("d"));
  EXPECT_THAT(list.GetTerms(), ElementsAre("a", "b", "d"));
  EXPECT_TRUE(list.RemoveTerm("a"));
  EXPECT_FALSE(list.RemoveTerm("a"));
  // One byte over the limit, then exactly at it.
  EXPECT_FALSE(list.AddTerm(std::string(101, 'x')));
  EXPECT_TRUE(list.AddTerm(std::string(100, 'x')));
}

TEST_F(BlacklistTest, AFullGreylistLosesItsLowestWeights) {
  Blacklist list(path_, 10);
  // The greylist can't be listed, so this counts which of the names "0" to "11" have a weight.
  const auto size = [&] {
    int count = 0;
    for (int i = 0; i < 12; ++i) count += list.GetGreylistWeight(absl::StrCat(i)) > 0;
    return count;
  };
  EXPECT_FALSE(list.AddGreylistTerm("new", "en", -1));
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(list.AddGreylistTerm(absl::StrCat(i), "en", 1));
  // Raises "3" to 2 while the others stay at 1. When "11" meets the full list, the cut to 9 takes
  // one of the others.
  list.AddGreylistTerm("3", "en", 1);
  list.AddGreylistTerm("11", "en", 1);
  EXPECT_EQ(size(), 10) << "one made room";
  EXPECT_EQ(list.GetGreylistWeight("3"), 2);
  // The weight falls to 0 and the term leaves the list. False, because it wasn't new.
  EXPECT_FALSE(list.AddGreylistTerm("3", "en", -2));
  EXPECT_EQ(list.GetGreylistWeight("3"), 0);
}

TEST_F(BlacklistTest, SurvivesInItsFile) {
  Blacklist list(path_, 10, clock_);
  EXPECT_FALSE(list.Load());
  list.AddTerm("bad word");
  list.AddGreylistTerm("meh", "en", 1.5f);
  {
    // Lasts to the end of the block. The lists must survive the failed save, as the next one
    // writes them.
    const fixtures::FullDisk disk(10);
    EXPECT_FALSE(list.Save());
  }
  ASSERT_TRUE(list.Save());
  const std::string file = fixtures::ReadFile(path_);
  struct stat status;
  ASSERT_EQ(stat(path_.c_str(), &status), 0);
  // The mask leaves the permission bits: the owner may read and write, others nothing.
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  BlacklistData data;
  ASSERT_TRUE(data.ParseFromString(file));
  EXPECT_EQ(data.blacklist(0).time(), now_);

  Blacklist copy(path_, 10);
  EXPECT_TRUE(copy.Load());
  EXPECT_THAT(copy.GetTerms(), ElementsAre("bad word"));
  EXPECT_EQ(copy.GetGreylistWeight("meh"), 1.5f);

  // Damaged files give nothing, or the same.
  for (size_t i = 0; i < file.size(); ++i) {
    // Two kinds of damage at each byte: the file cut off before it, and one bit of it flipped.
    for (const std::string& damaged :
         {file.substr(0, i),
          file.substr(0, i) + static_cast<char>(file[i] ^ 4) + file.substr(i + 1)}) {
      fixtures::WriteFile(path_, damaged);
      // A new list each time, since `Load` adds to what a list already holds.
      Blacklist other(path_, 10);
      const bool loaded = other.Load();
      // The cut at 0 leaves an empty file, which protobuf parses as a message without fields.
      // Whether or not it loads, there must be no terms.
      if (loaded && !damaged.empty()) {
        EXPECT_EQ(other.GetTerms(), copy.GetTerms()) << i;
      } else {
        EXPECT_THAT(other.GetTerms(), IsEmpty()) << i;
      }
    }
  }
}

TEST_F(BlacklistTest, NeverWritesOverAFileThatCannotBeRead) {
  Blacklist old(path_, 10);
  old.AddTerm("old");
  ASSERT_TRUE(old.Save());
  // A folder in place of the file can be opened and not be read.
  const std::string aside = path_ + ".aside";
  ASSERT_EQ(rename(path_.c_str(), aside.c_str()), 0);
  ASSERT_EQ(mkdir(path_.c_str(), 0700), 0);
  Blacklist list(path_, 10);
  EXPECT_FALSE(list.Load());
  list.AddTerm("new");
  // Tries to read again, fails again and must not write.
  EXPECT_FALSE(list.Save());
  ASSERT_EQ(rmdir(path_.c_str()), 0);
  ASSERT_EQ(rename(aside.c_str(), path_.c_str()), 0);
  // With the file back in place, this first reads "old" and then writes it together with "new".
  EXPECT_TRUE(list.Save());
  Blacklist next(path_, 10);
  EXPECT_TRUE(next.Load());
  EXPECT_THAT(next.GetTerms(), ElementsAre("new", "old"));
}

TEST_F(BlacklistTest, SeveralListsAreAskedAsOne) {
  BlacklistAssembly lists;
  LanguageModelDescriptor english, german;
  for (LanguageModelDescriptor* d : {&english, &german}) {
    d->set_type(LanguageModelDescriptor::BLACKLIST);
    d->set_language_code(d == &english ? "en" : "de");
    d->set_file_path(path_ + d->language_code());
    // False, yet the empty list stays loaded; the terms below depend on that.
    EXPECT_FALSE(lists.LoadBlacklist(*d)) << "there is no file";
  }
  EXPECT_TRUE(lists.AddTerm("both"));
  EXPECT_TRUE(lists.AddGreylistTerm("meh", "de", 2));
  EXPECT_FALSE(lists.AddGreylistTerm("meh", "fr", 2));
  // Writes both files, so that the German list can come back after unloading.
  EXPECT_TRUE(lists.SaveAll());
  EXPECT_TRUE(lists.UnloadBlacklist(german));
  // The word was only in the German list and went with it.
  EXPECT_EQ(lists.GetGreylistWeight("meh"), 0);
  EXPECT_TRUE(lists.ContainsTerm("both"));
  EXPECT_TRUE(lists.LoadBlacklist(german));
  EXPECT_EQ(lists.GetGreylistWeight("meh"), 2);
  // Removes the term from the English list and from the German one, which got it back from its
  // file. If one kept it, `GetTerms` would show it.
  EXPECT_TRUE(lists.RemoveTerm("both"));
  EXPECT_THAT(lists.GetTerms(), IsEmpty());
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
