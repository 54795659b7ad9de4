/*
 * Checks the file format of ProtoStore and what becomes of a state that could not be written. The
 * first test damages a good file byte by byte. The others let Save fail on a full disk, change the
 * file or its folder, and then see whether Load and WriteUnwrittenFiles still hold on to the
 * state. The table of waiting files belongs to the process, so each case has to leave nothing
 * behind in it.
 */
#include "inputmethod/keyboard/decoder/base/proto-store.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <string>

#include "inputmethod/keyboard/decoder/base/personal-file.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "testing/files.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(ProtoStoreTest, TakesNoFileButItsOwnWhole) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/state";
  const ProtoStore store(0xd77ecd89);
  AdaptationState state, loaded;
  EXPECT_EQ(store.Load(path, &loaded), FileReading::kMissing);
  ASSERT_TRUE(store.Save(path, state));
  // Four bytes of magic number, none of content, four of checksum.
  EXPECT_EQ(fixtures::ReadFile(path).size(), 8u) << "an empty message";
  EXPECT_EQ(store.Load(path, &loaded), FileReading::kDone);

  state.mutable_autocorrection()->set_literal_start_penalty(12.5f);
  state.set_params_version("v1");
  ASSERT_TRUE(store.Save(path, state));
  ASSERT_EQ(store.Load(path, &loaded), FileReading::kDone);
  EXPECT_EQ(loaded.SerializeAsString(), state.SerializeAsString());
  // The same good file, read with another magic number, counts as missing.
  EXPECT_EQ(ProtoStore(1).Load(path, &loaded), FileReading::kMissing);

  const std::string file = fixtures::ReadFile(path);
  EXPECT_EQ(file.substr(0, 4), "\xD7\x7E\xCD\x89");
  EXPECT_EQ(file.substr(4, file.size() - 8), state.SerializeAsString());
  for (size_t i = 0; i < file.size(); ++i) {
    std::string flipped = file;
    flipped[i] ^= 1;
    // Cut to i bytes, or with one bit changed in byte i. Cuts below 8 bytes fail on the size,
    // changes in the first four bytes on the magic number, the rest on the checksum.
    for (const std::string& damaged : {file.substr(0, i), flipped}) {
      fixtures::WriteFile(path, damaged);
      EXPECT_EQ(store.Load(path, &loaded), FileReading::kMissing) << i;
      EXPECT_EQ(loaded.ByteSizeLong(), 0u);
    }
  }
}

TEST(ProtoStoreTest, WhatCannotBeWrittenWaitsUntilSomebodyElseTouchesTheFile) {
  const ProtoStore store(1);
  AdaptationState old_state, state, loaded;
  old_state.set_params_version("old");
  state.set_params_version("new");
  const auto nothing = [](const std::string&) {};
  const auto remove = [](const std::string& path) { std::filesystem::remove(path); };
  // The new folder lacks the file just as the old one did, so only the folder's number tells them
  // apart.
  const auto remake_folder = [](const std::string& path) {
    const std::filesystem::path folder = std::filesystem::path(path).parent_path();
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
  };
  const auto hide_folder = [&](const std::string& path) {
    const std::filesystem::path folder = std::filesystem::path(path).parent_path();
    std::filesystem::rename(folder, folder.string() + "x");
    // stat follows the link in circles and fails with ELOOP, not ENOENT. The version then cannot
    // be told, and the bytes must be kept.
    std::filesystem::create_symlink(folder, folder);  // leads nowhere: that is no missing folder
    store.Load(path, &loaded);
    EXPECT_FALSE(WriteUnwrittenFiles());
    // Removes the link, not the folder. The rename then brings the old folder back under its old
    // number, so the versions match again.
    remove(folder);
    std::filesystem::rename(folder.string() + "x", folder);
  };
  const struct {
    const char* name;
    bool was_there;
    std::function<void(const std::string& path)> meanwhile;
    // The version that Load finds in the end. It is empty where the waiting state was given up,
    // also when "other" is in the file, since those 5 bytes are too few for a stored message.
    std::string left;
  } kCases[] = {
      {"new", false, nothing, "new"},
      {"changed", true, nothing, "new"},
      {"removed", true, remove, ""},
      {"replaced", true, [&](auto& path) { fixtures::WriteFile(path, "other"); }, ""},
      {"came from elsewhere", false, [&](auto& path) { fixtures::WriteFile(path, "other"); }, ""},
      {"came and went", false,
       [&](auto& path) {
         fixtures::WriteFile(path, "other");
         store.Load(path, &loaded);
         remove(path);
       },
       ""},
      {"folder made anew", false, remake_folder, ""},
      {"folder out of reach", true, hide_folder, "new"},
      {"removed behind that", true,
       [&](auto& path) {
         hide_folder(path);
         remove(path);
       },
       ""},
  };
  for (const auto& c : kCases) {
    const fixtures::TemporaryDirectory directory;
    const std::string path = directory.path() + "/state";
    ASSERT_TRUE(!c.was_there || store.Save(path, old_state));
    {
      // The disk is full only within this block, so the changes in meanwhile and the later
      // attempts can write. The second failure shows that a retry keeps the bytes waiting.
      const fixtures::FullDisk disk(10);
      EXPECT_FALSE(store.Save(path, state)) << c.name;
      EXPECT_FALSE(WriteUnwrittenFiles()) << c.name;
    }
    c.meanwhile(path);
    // Where the state still waits, the first round loads it from memory and then writes it, and
    // the second loads it from the file.
    for (const bool written : {false, true}) {
      store.Load(path, &loaded);
      EXPECT_EQ(loaded.params_version(), c.left) << c.name << written;
      EXPECT_TRUE(WriteUnwrittenFiles()) << c.name;
    }
    remove(path);
    // The entry must have left memory once it was written, or the removed file would seem to come
    // back.
    EXPECT_EQ(store.Load(path, &loaded), FileReading::kMissing) << c.name;
  }
}

TEST(ProtoStoreTest, NothingWaitsForAFolderThatIsGone) {
  AdaptationState state;
  const ProtoStore store(1);
  for (const bool was_there : {false, true}) {
    const fixtures::TemporaryDirectory directory;
    const std::string folder = directory.path() + "/user";
    std::filesystem::create_directory(folder);
    if (!was_there) std::filesystem::remove(folder);
    const fixtures::FullDisk disk(1);
    EXPECT_FALSE(store.Save(folder + "/state", state));
    // With the folder gone before Save nothing was kept, so there is nothing left to fail. With
    // the folder there, the state waits and the retry fails.
    EXPECT_EQ(WriteUnwrittenFiles(), !was_there);
    // This throws if the folder is not empty, so the failed attempts must not leave a temporary
    // file in it.
    std::filesystem::remove(folder);
    EXPECT_TRUE(WriteUnwrittenFiles());
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
