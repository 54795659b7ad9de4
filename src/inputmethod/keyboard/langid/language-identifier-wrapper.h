#ifndef INPUTMETHOD_KEYBOARD_LANGID_LANGUAGE_IDENTIFIER_WRAPPER_H_
#define INPUTMETHOD_KEYBOARD_LANGID_LANGUAGE_IDENTIFIER_WRAPPER_H_

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/langid/language-identifier-interface.h"
#include "learning/ravelin/pod/lang-id-api.h"

namespace keyboard::langid {

// The host's language identifier: one model file, of either kind.
//
// Load first. Then any thread may ask, also while another changes the filter.
class LanguageIdentifierWrapper {
 public:
  // The host's numbers. With any other there is never a model.
  static constexpr int32_t kVaskModel = 1;    // an embedding network; reads whole texts
  static constexpr int32_t kTfliteModel = 2;  // TensorFlow Lite; reads word by word

  explicit LanguageIdentifierWrapper(int32_t model_type) : model_type_(model_type) {}

  // A file that is missing or damaged counts as loaded, and finds no language.
  void LoadModel(const std::string& path);
  bool IsModelLoaded() const;

  // With an embedding network: the language of what was typed in the request's input context. With
  // TensorFlow Lite: the likeliest language of each word of the request's text.
  decoder::LanguageIdentificationResponse IdentifyLanguage(
      const decoder::LanguageIdentificationRequest& request) const;

  // The languages that the request's text may be in, likeliest first. Embedding networks only.
  decoder::LanguageIdentificationResponse IdentifyLanguages(
      const decoder::LanguageIdentificationRequest& request) const;

  // Only these languages are answered from now on; all of them when the set is empty. Embedding
  // networks only.
  void SetLanguageFilter(std::set<std::string> languages);

 private:
  decoder::LanguageIdentificationResponse IdentifyWithTfliteModel(
      const decoder::LanguageIdentificationRequest& request) const;

  const int32_t model_type_;
  std::unique_ptr<LanguageIdentifierInterface> vask_identifier_;
  std::unique_ptr<ravelin::predictondevice::lang_id::LangIdApi> tflite_identifier_;
};

}  // namespace keyboard::langid

#endif  // INPUTMETHOD_KEYBOARD_LANGID_LANGUAGE_IDENTIFIER_WRAPPER_H_
