#ifndef TESTING_PLAIN_LANG_ID_H_
#define TESTING_PLAIN_LANG_ID_H_

#include <map>
#include <string>

namespace fixtures {

// How likely each language is for a text in small letters or capitals, by a model that
// `TrainLangIdModel` made: the rules written down once more, without the engine's classes, in
// double precision.
std::map<std::string, double> PlainLanguages(const std::string& model, const std::string& text);

}  // namespace fixtures

#endif  // TESTING_PLAIN_LANG_ID_H_
