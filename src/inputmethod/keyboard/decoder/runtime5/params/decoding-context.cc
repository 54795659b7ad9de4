/*
 * Answers questions about single runtime parameters from the message that the context holds. Every
 * getter takes its own snapshot through params(), so new parameters show at the next call, and two
 * getters called in a row may answer from different messages. Where one answer needs two looks at
 * the message, a single snapshot serves both. The getters at the end read the nested experiment
 * values.
 */
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"

namespace keyboard {
namespace decoder {

// The temporary pointer keeps the message alive until the end of the statement, and the value is
// copied out by then. A getter that returned a reference into the message could leave it dangling.
bool DecodingContext::auto_correction() const { return params()->auto_correction(); }
bool DecodingContext::user_history_learning() const { return params()->user_history_learning(); }
bool DecodingContext::user_pref_predictions() const { return params()->user_pref_predictions(); }
bool DecodingContext::double_space_period() const { return params()->double_space_period(); }
bool DecodingContext::auto_capitalization() const { return params()->auto_capitalization(); }

KeyboardRuntimeParams::CapsMode DecodingContext::caps_mode() const {
  // One snapshot for both fields, or a replacement in between could pair the old switch with the
  // new mode. "this->" is needed because the variable hides the method of the same name, even
  // within its own initializer.
  const auto params = this->params();
  return params->auto_capitalization() ? params->caps_mode() : KeyboardRuntimeParams::CAPS_MODE_OFF;
}

bool DecodingContext::hide_composing() const { return params()->hide_composing(); }
KeyboardRuntimeParams::CorrectionCasing DecodingContext::correction_casing() const {
  return params()->correction_casing();
}
bool DecodingContext::hold_typed_text_candidate_for_taps() const {
  return params()->hold_typed_text_candidate_for_taps();
}
bool DecodingContext::hold_typed_text_candidate_for_gestures() const {
  return params()->hold_typed_text_candidate_for_gestures();
}
KeyboardRuntimeParams::KeyboardMode DecodingContext::keyboard_mode() const {
  return params()->keyboard_mode();
}
bool DecodingContext::auto_space_after_suggestion() const {
  return params()->auto_space_after_suggestion();
}
bool DecodingContext::ltr_isolate_key() const { return params()->ltr_isolate_key(); }
int32_t DecodingContext::pruned_context_min_length() const {
  return params()->pruned_context_min_length();
}
KeyboardRuntimeParams::SuggestionFilterKind DecodingContext::suggestion_filter() const {
  return params()->suggestion_filter();
}
bool DecodingContext::word_delete_on_repeat() const { return params()->word_delete_on_repeat(); }
// True until the host sends parameters, as the test shows. Each message replaces the whole one
// before it, so a host that wants this off has to say so every time.
bool DecodingContext::suggest_in_modes_3_and_4() const {
  return params()->suggest_in_modes_3_and_4();
}
bool DecodingContext::autospace_after_punctuation() const {
  return params()->autospace_after_punctuation();
}
// Is -1 by default, so callers must be ready for a negative order.
int32_t DecodingContext::dynamic_lm_ngram_order() const {
  return params()->dynamic_lm_ngram_order();
}
bool DecodingContext::mark_unknown_words() const { return params()->mark_unknown_words(); }
bool DecodingContext::quotation_mark_spacing() const { return params()->quotation_mark_spacing(); }

std::optional<std::string> DecodingContext::double_space_period_text() const {
  const auto params = this->params();
  // Reading an unset field would give its default text, which a caller could not tell from a text
  // that was sent. The string is returned as a copy, since the snapshot is let go on return.
  if (!params->has_double_space_period_text()) return std::nullopt;
  return params->double_space_period_text();
}

bool DecodingContext::inline_multi_word_suggestions() const {
  return params()->inline_multi_word_suggestions();
}

// No check for presence is needed here or below: protobuf answers an unset nested message with its
// default instance, so each value then has its own default.
bool DecodingContext::revert_offers_typed_word() const {
  return params()->experiment_values().revert_offers_typed_word();
}
bool DecodingContext::emoji_suggestions() const {
  return params()->experiment_values().emoji_suggestions();
}
bool DecodingContext::greylist() const { return params()->experiment_values().greylist(); }
float DecodingContext::greylist_threshold() const {
  return params()->experiment_values().greylist_threshold();
}
int32_t DecodingContext::word_delete_start_repeat() const {
  return params()->experiment_values().word_delete_start_repeat();
}
int32_t DecodingContext::word_delete_repeat_period() const {
  return params()->experiment_values().word_delete_repeat_period();
}
int32_t DecodingContext::word_delete_every_repeat() const {
  return params()->experiment_values().word_delete_every_repeat();
}
bool DecodingContext::learn_email_addresses() const {
  return params()->experiment_values().learn_email_addresses();
}
bool DecodingContext::emoji_shortcuts_by_span_language() const {
  return params()->experiment_values().emoji_shortcuts_by_span_language();
}

}  // namespace decoder
}  // namespace keyboard
