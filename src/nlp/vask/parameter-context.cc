/*
 * Parses numbers from text and looks up a model's settings, which are kept as text. The typed
 * getters go through Get with an empty default, so a missing setting and an empty one both end in
 * the caller's default.
 */
#include "nlp/vask/parameter-context.h"

#include <cstdlib>
#include <limits>

#include "absl/strings/ascii.h"
#include "absl/strings/numbers.h"

namespace nlp_vask::mobile {

bool ParseInt32(const std::string& text, int32_t* value) {
  char* end = nullptr;
  const long result = std::strtol(text.c_str(), &end, 0);  // NOLINT: as wide as the library has it
  if (end == text.c_str() || !absl::StripAsciiWhitespace(end).empty()) return false;
  // Where long has 64 bits, numbers beyond the range arrive as they are, hence the inequalities:
  // 2147483646 is the largest number taken.
  if (result >= std::numeric_limits<int32_t>::max() ||
      result <= std::numeric_limits<int32_t>::min()) {
    return false;
  }
  *value = static_cast<int32_t>(result);
  return true;
}

bool ParseFloat(const std::string& text, float* value) {
  // Unlike the C library's, this one does not ask the host's locale for the decimal point.
  return absl::SimpleAtof(text, value);
}

std::string ParameterContext::Get(const std::string& name, const std::string& default_value) const {
  const auto found = values_.find(name);
  return found == values_.end() ? default_value : found->second;
}

int32_t ParameterContext::GetInt(const std::string& name, int32_t default_value) const {
  // Left unset, as it is read only after parsing succeeded.
  int32_t value;
  return ParseInt32(Get(name, ""), &value) ? value : default_value;
}

float ParameterContext::GetFloat(const std::string& name, float default_value) const {
  float value;
  return ParseFloat(Get(name, ""), &value) ? value : default_value;
}

bool ParameterContext::GetBool(const std::string& name, bool default_value) const {
  const std::string value = Get(name, "");
  return value.empty() ? default_value : value == "true";
}

}  // namespace nlp_vask::mobile
