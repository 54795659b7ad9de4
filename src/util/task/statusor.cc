/*
 * Holds the parts of StatusOr that don't depend on T: turning a success without a value into an
 * error, and ending the process when a missing value is read.
 */
#include "util/task/statusor.h"

#include "base/logging.h"

namespace util::internal {

Status RefuseOk(Status status) {
  if (!status.ok()) return status;
  constexpr char kMessage[] = "An OK status is not a valid constructor argument to StatusOr<T>";
  LOG(ERROR) << kMessage;
  return MakeInternalError(kMessage);
}

void FailWithoutValue(const Status& status) {
  LOG(FATAL) << "Attempting to fetch value instead of handling error " << status;
  abort();
}

}  // namespace util::internal
