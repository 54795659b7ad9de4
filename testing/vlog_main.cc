// Belongs to every program that the engine is linked into. `VLOG` in the environment says which
// verbose lines it writes, as a list like "commit-transformer=3,*decoder*=2". The library itself
// never looks: they hold typed text.
#include <cstdlib>

#include "base/logging.h"

namespace {

[[maybe_unused]] const bool levels_are_set = [] {
  if (const char* const levels = std::getenv("VLOG")) base_logging::SetVLogLevels(levels);
  return true;
}();

}  // namespace
