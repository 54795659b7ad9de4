#include "inputmethod/keyboard/decoder/base/proto-store.h"

#include <gtest/gtest.h>

#include <string>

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
  EXPECT_EQ(fixtures::ReadFile(path).size(), 8u) << "an empty message";
  EXPECT_EQ(store.Load(path, &loaded), FileReading::kDone);

  state.mutable_autocorrection()->set_literal_start_penalty(12.5f);
  state.set_params_version("v1");
  ASSERT_TRUE(store.Save(path, state));
  ASSERT_EQ(store.Load(path, &loaded), FileReading::kDone);
  EXPECT_EQ(loaded.SerializeAsString(), state.SerializeAsString());
  EXPECT_EQ(ProtoStore(1).Load(path, &loaded), FileReading::kMissing);

  const std::string file = fixtures::ReadFile(path);
  EXPECT_EQ(file.substr(0, 4), "\xD7\x7E\xCD\x89");
  EXPECT_EQ(file.substr(4, file.size() - 8), state.SerializeAsString());
  for (size_t i = 0; i < file.size(); ++i) {
    std::string flipped = file;
    flipped[i] ^= 1;
    for (const std::string& damaged : {file.substr(0, i), flipped}) {
      fixtures::WriteFile(path, damaged);
      EXPECT_EQ(store.Load(path, &loaded), FileReading::kMissing) << i;
      EXPECT_EQ(loaded.ByteSizeLong(), 0u);
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
