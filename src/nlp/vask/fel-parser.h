#ifndef NLP_VASK_FEL_PARSER_H_
#define NLP_VASK_FEL_PARSER_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace nlp_vask::mobile {

// A feature as a model asks for it: `type(5,size=3,mode="a,b"):name`, maybe with features inside,
// written `outer.inner` for one and `outer { first second }` for several.
struct FeatureDescriptor {
  std::string type;
  std::string name;
  int32_t argument = 0;
  std::vector<std::pair<std::string, std::string>> parameters;  // in the order written
  std::vector<FeatureDescriptor> nested;
};

// Appends the features that the text asks for, one after the other. False, with an ERROR line that
// names the place, when the text has a mistake.
bool ParseFel(std::string_view source, std::vector<FeatureDescriptor>* features);

// Writes a feature so that it can be parsed again, but for names.
std::string FelToString(const FeatureDescriptor& feature);

}  // namespace nlp_vask::mobile

#endif  // NLP_VASK_FEL_PARSER_H_
