/*
 * Pins the text a Status prints (space, text of the code, then message) and what a move leaves
 * behind.
 */
#include "util/task/status.h"

#include <gtest/gtest.h>

#include <fst/fstlib.h>

#include "base/logging.h"
#include "base/mutex.h"
#include "base/strings.h"

namespace util {
namespace {

TEST(StatusTest, PrintsSpaceCodeAndMessage) {
  // Code 0 means success whatever the message, so "ignored" is lost. An empty message still leaves
  // the colon and the space.
  const struct {
    Status status;
    const char* text;
  } kCases[] = {
      {Status(), "OK"},
      {MakeStatus(0, "ignored"), "OK"},
      {MakeStatus(kInvalidArgument, "bad header"), "generic::invalid_argument: bad header"},
      {MakeStatus(kNotFound, ""), "generic::not_found: "},
      {MakeStatus(20, ""), "generic::unknown: "},
      {MakeStatus(17, ""), "generic::17: "},
      {MakeStatus(SpeechErrorSpace(), -77001, "unknown inspector class"),
       "SpeechErrorSpace::SpeechError(-77001): unknown inspector class"},
  };
  for (const auto& c : kCases) EXPECT_EQ(c.status.ToString(), c.text);
}

TEST(StatusTest, AMovedFromStatusIsAnError) {
  Status status;
  Status other = std::move(status);
  EXPECT_TRUE(other.ok());
  // The source turns into an error, so reading it by mistake can't pass for success.
  EXPECT_EQ(status.ToString(), "generic::internal: Status accessed after move.");
}

}  // namespace
}  // namespace util
