#ifndef TESTING_SOAK_RESTLESS_HOST_H_
#define TESTING_SOAK_RESTLESS_HOST_H_

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::crank {
class DispatcherInterface;
}

namespace fixtures {

// The words that the models of `MakeModels` know.
const std::vector<std::string>& WordsOfModels();
// Writes a keyboard model of each kind: "plain", "literals" and "networks".
void MakeModels(const std::string& folder);

// A host that never leaves the keyboard alone. It only looks at `models`; what the user teaches the
// keyboard is kept in `user`.
class RestlessHost {
 public:
  RestlessHost(std::string models, std::string user,
               keyboard::decoder::crank::DispatcherInterface* engine);

  // With one or two languages, and mostly with models for them.
  void BeginSession(uint32_t seed) const;
  // A session, a model, an engine; or it only asks. Tells what it did. Any thread may call.
  std::string DoSomething(uint32_t seed) const;

 private:
  using Random = std::mt19937;

  keyboard::decoder::LanguageModelDescriptor UserModel(
      keyboard::decoder::LanguageModelDescriptor::LanguageModelType type,
      const std::string& language) const;
  std::string LoadModel(const std::string& language, Random* random) const;
  void ChangeExperiment(Random* random) const;
  void ChangeEngines(Random* random) const;
  void AskEverything(Random* random) const;

  const std::string models_;
  const std::string user_;
  keyboard::decoder::crank::DispatcherInterface& engine_;
};

}  // namespace fixtures

#endif  // TESTING_SOAK_RESTLESS_HOST_H_
