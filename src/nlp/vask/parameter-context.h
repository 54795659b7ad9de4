#ifndef NLP_VASK_PARAMETER_CONTEXT_H_
#define NLP_VASK_PARAMETER_CONTEXT_H_

#include <cstdint>
#include <map>
#include <string>

namespace nlp_vask::mobile {

// Both take white space around the number and nothing else. Whole numbers are read as in C ("0x1F"
// is 31, "010" is 8); the largest and the smallest one are refused, as they stand for an overflow.
bool ParseInt32(const std::string& text, int32_t* value);
bool ParseFloat(const std::string& text, float* value);

// The named settings that a model brings.
class ParameterContext {
 public:
  void Set(const std::string& name, std::string value) { values_[name] = std::move(value); }

  // A setting that is not there or makes no sense has its default.
  std::string Get(const std::string& name, const std::string& default_value) const;
  int32_t GetInt(const std::string& name, int32_t default_value) const;
  float GetFloat(const std::string& name, float default_value) const;
  // Any text but "true" is false.
  bool GetBool(const std::string& name, bool default_value) const;

 private:
  std::map<std::string, std::string> values_;
};

}  // namespace nlp_vask::mobile

#endif  // NLP_VASK_PARAMETER_CONTEXT_H_
