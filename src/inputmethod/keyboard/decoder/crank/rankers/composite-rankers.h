#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_COMPOSITE_RANKERS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_COMPOSITE_RANKERS_H_

#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/rankers/ranker-interface.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::crank {

// Rankers that leave to a network the candidates of the decoder and of the engines that it was
// trained with, and to rules all others.
class CompositeRanker : public RankerInterface {
 public:
  RankerResponse Rank(const std::vector<EngineOperationResponse>& responses) const override;
  std::string GetDump(bool flag) const override;

 protected:
  using Source = LanguageModelDescriptor::LanguageModelType;

  // The network ranks candidates from `sources`.
  CompositeRanker(std::unique_ptr<RankerInterface> network, std::unique_ptr<RankerInterface> rules,
                  std::vector<Source> sources);

 private:
  const std::unique_ptr<RankerInterface> network_;
  const std::unique_ptr<RankerInterface> rules_;
  const std::vector<Source> sources_;
};

// With the next-word engine.
class DuetRanker : public CompositeRanker {
 public:
  // Null without a network that fits, or without a definition of the rules.
  static std::unique_ptr<DuetRanker> Create(const RankerDefinition& definition);

 private:
  using CompositeRanker::CompositeRanker;
};

// With the next-word engine and the emoji engine.
class TrioRanker : public CompositeRanker {
 public:
  // Null without a network that fits, or without a definition of the rules.
  static std::unique_ptr<TrioRanker> Create(const RankerDefinition& definition);

 private:
  using CompositeRanker::CompositeRanker;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_COMPOSITE_RANKERS_H_
