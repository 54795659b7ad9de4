/*
 * Defines three initializers at namespace scope: one hands the list of VLOG levels to the logging
 * code, the other two stand for the phases of parsing a command line.
 */
#include "base/logging.h"
#include "base/talvexinit.h"

namespace {

// Nothing parses a command line inside the host's process, so the settings keep these values.
constexpr char kVLogModuleList[] = "";
// Both flags are constants, so either CHECK below fails whenever its initializer is run.
constexpr bool doing_command_line_flags_parsing = false;
constexpr bool after_command_line_flags_parsing = false;

const Initializer logging("module", "logging",
                          [] { base_logging::SetVLogLevels(kVLogModuleList); });

const Initializer parsing("module", "command_line_flags_parsing", [] {
  CHECK(doing_command_line_flags_parsing)
      << "Can't call REQUIRE_MODULE_INITIALIZED(command_line_flags_parsing): InitTalvex does it "
         "for you.";
});

const Initializer parsed("module", "command_line_flags_parsed", [] {
  CHECK(after_command_line_flags_parsing)
      << "Can't call REQUIRE_MODULE_INITIALIZED(command_line_flags_parsed): InitTalvex does it "
         "for you.";
});

}  // namespace
