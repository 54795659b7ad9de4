#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_LANGUAGE_DECODERS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_LANGUAGE_DECODERS_H_

#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/personalized-decoder.h"

namespace keyboard {
namespace decoder {
namespace concurrent {
class SingleThreadBackgroundWorker;
}  // namespace concurrent

// The decoders of all loaded languages. Each has a number, the `locale_id` of its candidates and
// spans, which counts from 1 in the order of loading.
class LanguageDecoders {
 public:
  LanguageDecoders();
  ~LanguageDecoders();

  void Add(std::unique_ptr<PersonalizedDecoder> decoder) {
    decoders_.push_back(std::move(decoder));
  }

  int size() const { return decoders_.size(); }
  bool empty() const { return decoders_.empty(); }
  auto begin() const { return decoders_.begin(); }
  auto end() const { return decoders_.end(); }

  // The first one for an unknown number; there must be one.
  PersonalizedDecoder& Get(int locale_id) const;
  // Defaults without any decoder.
  const fst::FstModelParams& Params(int locale_id) const;

  // Calls `work` for each language, at the same time as far as there are free cores.
  void RunInParallel(const std::function<void(int locale_id)>& work);

  // The smallest window of all models, in spans; 0 switches streaming off.
  int StreamingWindow() const;
  bool IsInAnyMainLm(std::string_view word) const;

 private:
  std::vector<std::unique_ptr<PersonalizedDecoder>> decoders_;
  // Help the thread that calls, each for one more language. They begin with its priority.
  std::vector<std::unique_ptr<concurrent::SingleThreadBackgroundWorker>> workers_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_LANGUAGE_DECODERS_H_
