/*
 * Provokes both checks of the Initializer constructor, in child processes.
 */
#include "base/talvexinit.h"

#include <gtest/gtest.h>

#include <new>

namespace {

void Nothing() {}

TEST(InitializerTest, RefusesTwoOfOneName) {
  Initializer other_type("test", "logging", Nothing);
  EXPECT_DEATH(
      Initializer("module", "logging", Nothing),
      "idata->initializer_obj == init \\(.*\\) There is more than one initializer with name "
      "'logging'");
  // Placement new keeps the address, so the pointers agree and the constructed flag has to stop
  // it.
  EXPECT_DEATH(
      new (&other_type) Initializer("test", "logging", Nothing),
      "!idata->initializer_obj_constructed : Multiple occurrences of initializer 'logging'");
}

}  // namespace
