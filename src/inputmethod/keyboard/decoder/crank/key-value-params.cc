/*
 * Typed lookups in a parameter map, all by way of `Find`, which tells a missing key from a stored
 * value.
 */
#include "inputmethod/keyboard/decoder/crank/key-value-params.h"

namespace keyboard::decoder::crank {
namespace {

// The result points into `params` and lasts no longer than that entry; null means that the key is
// missing.
const KeyValueParam* Find(const KeyValueParams& params, const std::string& key) {
  const auto found = params.params().find(key);
  return found == params.params().end() ? nullptr : &found->second;
}

}  // namespace

bool GetBoolParam(const KeyValueParams& params, const std::string& key, bool missing) {
  const KeyValueParam* const param = Find(params, key);
  return param == nullptr ? missing : param->bool_value();
}

int32_t GetIntParam(const KeyValueParams& params, const std::string& key, int32_t missing) {
  const KeyValueParam* const param = Find(params, key);
  // A stored 0 wins over `missing`, which counts only when the key is absent.
  return param == nullptr ? missing : param->int_value();
}

float GetFloatParam(const KeyValueParams& params, const std::string& key, float missing) {
  const KeyValueParam* const param = Find(params, key);
  return param == nullptr ? missing : param->float_value();
}

}  // namespace keyboard::decoder::crank
