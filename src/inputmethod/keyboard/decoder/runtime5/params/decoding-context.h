#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_PARAMS_DECODING_CONTEXT_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_PARAMS_DECODING_CONTEXT_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/latest.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// The runtime parameters that the host sent last, which everything in a session obeys at once.
//
// Each session has one, made first and outliving all that hold a pointer to it. Before the host
// sends any, every parameter has its default. Thread-safe: parameters may be replaced while others
// read them.
class DecodingContext {
 public:
  void SetRuntimeParams(const KeyboardRuntimeParams& params) { params_.Set(params); }

  // The whole message, never null. It stays as it is while the caller holds it: the way to read
  // several parameters that belong together, or one of them many times.
  std::shared_ptr<const KeyboardRuntimeParams> params() const { return params_.Get(); }

  // One parameter each, by the name of its field.
  bool auto_correction() const;
  bool user_history_learning() const;
  bool user_pref_predictions() const;
  bool double_space_period() const;
  bool auto_capitalization() const;
  // Off unless `auto_capitalization` is set.
  KeyboardRuntimeParams::CapsMode caps_mode() const;
  bool hide_composing() const;
  KeyboardRuntimeParams::CorrectionCasing correction_casing() const;
  bool hold_typed_text_candidate_for_taps() const;
  bool hold_typed_text_candidate_for_gestures() const;
  KeyboardRuntimeParams::KeyboardMode keyboard_mode() const;
  bool auto_space_after_suggestion() const;
  bool ltr_isolate_key() const;
  int32_t pruned_context_min_length() const;
  KeyboardRuntimeParams::SuggestionFilterKind suggestion_filter() const;
  bool word_delete_on_repeat() const;
  bool suggest_in_modes_3_and_4() const;
  bool autospace_after_punctuation() const;
  int32_t dynamic_lm_ngram_order() const;
  bool mark_unknown_words() const;
  bool quotation_mark_spacing() const;
  // Nothing when the language decides; an empty text is an answer, too.
  std::optional<std::string> double_space_period_text() const;
  bool inline_multi_word_suggestions() const;

  // One of the experiment values each.
  bool revert_offers_typed_word() const;
  bool emoji_suggestions() const;
  bool greylist() const;
  float greylist_threshold() const;
  int32_t word_delete_start_repeat() const;
  int32_t word_delete_repeat_period() const;
  int32_t word_delete_every_repeat() const;
  bool learn_email_addresses() const;
  bool emoji_shortcuts_by_span_language() const;

 private:
  Latest<KeyboardRuntimeParams> params_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_PARAMS_DECODING_CONTEXT_H_
