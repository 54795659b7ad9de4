/*
 * Checks that a StatusOr gives back its value or its error, with a move-only type and a plain one.
 */
#include "util/task/statusor.h"

#include <gtest/gtest.h>

#include <memory>

namespace util {
namespace {

TEST(StatusOrTest, HoldsAValueOrAnError) {
  StatusOr<std::unique_ptr<int>> five(std::make_unique<int>(5));
  ASSERT_TRUE(five.ok());
  EXPECT_EQ(**five, 5);
  // The rvalue overload returns a reference, so this reads the number and leaves the pointer in
  // `five`.
  EXPECT_EQ(*std::move(five).value(), 5);

  const StatusOr<int> error = MakeStatus(kNotFound, "gone");
  EXPECT_EQ(error.status().code(), kNotFound);
  EXPECT_DEATH(error.value(),
               "Attempting to fetch value instead of handling error generic::not_found: gone");
}

TEST(StatusOrTest, TakesSuccessWithoutAValueForAnError) {
  EXPECT_EQ(StatusOr<int>(Status()).status().ToString(),
            "generic::internal: An OK status is not a valid constructor argument to StatusOr<T>");
}

}  // namespace
}  // namespace util
