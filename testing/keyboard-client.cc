/*
 * Plays the host application against a decoder engine. An action on the keyboard becomes a request
 * that NextRequest() stamps with the clock, the shift mode and the last known sequence number;
 * Apply() then works the reply's diff into the local field, the candidates and that same state.
 * Parse() goes the other way: it sends the field's text to the session and takes over what the
 * session regards as being composed. Since a request builds on the reply before it, calls must
 * follow one another in order. A mismatch sets `lost_diff_`, which nothing here resets, so
 * Agrees() stays false from then on.
 */
#include "testing/keyboard-client.h"

#include <re2/re2.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "absl/strings/ascii.h"
#include "absl/strings/match.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/proto/plenquorix_transcription.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/typing.h"
#include "util/utf8/utf8.h"

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here

namespace {

constexpr int kNumSuggestions = 8;
constexpr int kMillisPerKey = 150;
constexpr int kBackspace = 8;
// Behind their full stop the sentence goes on.
constexpr const char* kAbbreviations[] = {"vs"};

// Whether the last word is one such as "IQ", also behind another one or "I". Who writes on and on
// in capitals writes words like others.
bool EndsInAbbreviation(const std::string& text) {
  // Two to four capitals, with digits or signs among them but no small letter, up to the very end
  // of the text. In front there must be the start of the text, or a space behind something other
  // than a capital, with at most one short word without small letters in between. So "my IQ" and
  // "so I IQ" match; "HELLO IQ" does not, nor does "IQ " once the space is typed.
  static const RE2* const pattern =
      new RE2(R"((^|[^A-Z]\s([^a-z\s]{1,5}\s)?)([^A-Za-z\s]*[A-Z]){2,4}[^A-Za-z\s]*\z)");
  return RE2::PartialMatch(text, *pattern);
}

}  // namespace

KeyboardDecoderParams SessionParams(const std::vector<std::string>& languages) {
  KeyboardDecoderParams params;
  for (const std::string& code : languages) {
    KeyboardLanguageParams* const language = params.add_language_params();
    language->set_language_code(code);
    language->set_separator_characters(" \n.,!?:;\"()[]");
    // Opening brackets and currency signs, not letters.
    language->set_word_characters("([{$£€¥₹");
    language->set_connector_characters(".,!?:;)]");
    language->set_sentence_end_characters(".!?");
    language->set_sentence_start_characters("\n");
    language->set_word_internal_characters("'-");
    language->set_punctuation_suggestions(".,?!");
    language->set_uses_word_separators(true);
    for (const char* word : kAbbreviations) language->add_abbreviations(word);
  }
  return params;
}

KeyboardRuntimeParams UsualRuntimeParams() {
  KeyboardRuntimeParams params;
  params.set_auto_correction(true);
  params.set_user_history_learning(true);
  params.mutable_experiment_values()->set_learn_email_addresses(true);
  params.set_user_pref_predictions(true);
  params.set_auto_space_after_suggestion(true);
  params.set_quotation_mark_spacing(true);
  params.set_prune_trigger_length(120);
  params.set_prune_trigger_depth(15);
  params.set_prune_kept_length(40);
  params.set_prune_kept_depth(2);
  params.set_pruned_context_min_length(20);
  return params;
}

// The engine is borrowed and must outlive the client. No field is opened here, so the sequence
// number stays 0 until the first Parse().
template <typename Engine>
BasicKeyboardClient<Engine>::BasicKeyboardClient(Engine* engine, const Params& params)
    : engine_(engine) {
  engine_->SetKeyboardLayout(QwertyLayout());
  DecoderExperimentParams experiments;
  experiments.set_single_char_accent_penalty(1);  // an Italian "e" is meant
  experiments.set_learner_knows_user_words(true);
  engine_->SetDecoderExperimentParams(experiments);
  SetParams(params);
}

template <typename Engine>
bool BasicKeyboardClient<Engine>::LoadModel(const std::string& language, const std::string& path) {
  LanguageModelDescriptor model;
  model.set_type(LanguageModelDescriptor::MAIN);
  model.set_language_code(language);
  model.set_file_path(path);
  return engine_->LoadLanguageModel(model);
}

// Differs from LoadModel() in more than the type: the history names its version and goes through
// the call for dynamic models.
template <typename Engine>
bool BasicKeyboardClient<Engine>::LoadUserHistory(const std::string& language,
                                                  const std::string& path) {
  LanguageModelDescriptor model;
  model.set_type(LanguageModelDescriptor::USER_HISTORY);
  model.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
  model.set_language_code(language);
  model.set_file_path(path);
  return engine_->LoadDynamicLanguageModel(model);
}

// Clears both overrides first, because SendParams() folds them in: the session gets exactly what
// the caller passed, until a later action sets an override again.
template <typename Engine>
void BasicKeyboardClient<Engine>::SetParams(const Params& params) {
  params_ = params;
  leaves_spaces_ = false;
  keeps_abbreviation_ = false;
  SendParams();
}

template <typename Engine>
void BasicKeyboardClient<Engine>::LeaveSpacesToKeyboard(bool leave) {
  // Runs with each typed letter, so an unchanged setting must not send the parameters again.
  if (leave == leaves_spaces_) return;
  leaves_spaces_ = leave;
  SendParams();
}

template <typename Engine>
void BasicKeyboardClient<Engine>::KeepAbbreviation(bool keep) {
  if (keep == keeps_abbreviation_) return;
  keeps_abbreviation_ = keep;
  SendParams();
}

// Starts from the caller's `params_` each time, never from what was sent last, so that dropping an
// override brings back the caller's own value. Overrides work in one direction: they can switch
// spacing on and correction off, not the reverse.
template <typename Engine>
void BasicKeyboardClient<Engine>::SendParams() {
  sent_params_ = params_;
  if (leaves_spaces_) sent_params_.set_autospace_after_punctuation(true);
  if (keeps_abbreviation_) sent_params_.set_auto_correction(false);
  engine_->SetRuntimeParams(sent_params_);
}

// As it is another field, the session is told not to use its stored context. Spacing is reset
// before Parse(), so that the new field is read with the right parameters.
template <typename Engine>
void BasicKeyboardClient<Engine>::OpenField(std::string_view text) {
  LeaveSpacesToKeyboard(false);
  field_ = TextField();
  field_.before = text;
  Parse(/*is_same_field=*/false);
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Select(size_t start, size_t end) {
  field_.Select(start, end);
  Parse(/*is_same_field=*/true);
}

// The fresh TextField drops the selection and the composing text. The session still treats it as
// the same field and may use its stored context.
template <typename Engine>
void BasicKeyboardClient<Engine>::ChangeText(std::string_view before, std::string_view after) {
  field_ = TextField();
  field_.before = before;
  field_.after = after;
  Parse(/*is_same_field=*/true);
}

// `start` and `end` are byte offsets into the whole text; `start` must not lie behind the cursor,
// nor `end` before the end of the selection.
template <typename Engine>
void BasicKeyboardClient<Engine>::Parse(bool is_same_field, size_t start, size_t end) {
  ParseInputContextRequest request;
  const std::string before = field_.text_before_cursor(), after = field_.text_after_cursor();
  // The cut is counted from the end of the text, so a selection does not disturb it. With "hello
  // world", the cursor at 5 and a window from 2 to 8, `cut_after` is 11 - 8 = 3, and "llo" and "
  // wo" are sent. The default `end` is clamped to the size and cuts nothing.
  const size_t size = field_.text().size(), cut_after = size - std::min(size, end);
  request.set_text_before_selection(before.substr(start));
  request.set_selected_text(field_.selected);
  request.set_text_after_selection(after.substr(0, after.size() - cut_after));
  request.set_text_before_cut(start > 0);
  request.set_text_after_cut(cut_after > 0);
  request.set_use_stored_context(is_same_field);
  *request.mutable_request_metadata() = NextRequest();
  const ParseInputContextResponse response = engine_->ParseInputContext(request);
  sequence_number_ = response.input_context_sequence_number();
  shift_mode_ = response.shift_mode();
  // What is being composed moves out of the plain text.
  TextField parsed = field_;
  parsed.before = field_.text_before_cursor();
  parsed.after = field_.text_after_cursor();
  parsed.composing_before = response.composing_text_before_cursor();
  parsed.composing_after = response.composing_text_after_cursor();
  // The composing text has to touch the cursor on both sides; otherwise the erasing below would
  // remove other text, or count below zero.
  lost_diff_ |= !absl::EndsWith(parsed.before, parsed.composing_before) ||
                !absl::StartsWith(parsed.after, parsed.composing_after);
  // Also taken when an earlier diff was lost: the field and the candidates then stay as they were,
  // though the sequence number and shift mode are already new.
  if (lost_diff_) return;
  parsed.before.erase(parsed.before.size() - parsed.composing_before.size());
  parsed.after.erase(0, parsed.composing_after.size());
  field_ = parsed;
  // The old candidates belong to the text before this parse. With suggestions switched off the
  // list stays empty, and Pick() finds nothing.
  candidates_.clear();
  if (suggests_) Suggest();
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Type(std::string_view text) {
  const KeyboardLayout layout = QwertyLayout();
  for (const int32_t code : CodepointsFromUtf8(text)) {
    TouchPoint touch;
    touch.set_x(-1);
    touch.set_y(-1);
    for (const Key& key : layout.keys()) {
      // The range check must come first: ascii_tolower() takes a single byte, and "š" (U+0161)
      // would be cut to 0x61 and land on the "a" key. Capitals get the place of their small letter
      // but keep their own code; what has no key stays at -1, -1.
      if (code < 128 && key.code() == absl::ascii_tolower(code)) {
        touch.set_x(key.x());
        touch.set_y(key.y());
      }
    }
    touch.set_tapped_code(code);
    Press(touch);
  }
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Press(const TouchPoint& touch) {
  // Must precede the key press, which depends on the parameters. Other keys leave the setting
  // alone, so a comma typed after a gesture still gets its space from the keyboard.
  if (u_isalpha(touch.tapped_code())) LeaveSpacesToKeyboard(false);
  KeyPressRequest request;
  *request.mutable_request_metadata() = NextRequest();
  *request.mutable_touch_data()->add_touch_points() = touch;
  // NextRequest() has just advanced `time_`, so the touch and its request carry the same time; one
  // set by the caller is overwritten.
  request.mutable_touch_data()->mutable_touch_points(0)->set_time(time_);
  const KeyPressResponse response = engine_->OnKeyPress(request);
  Apply(response.client_diff());
  // The session keeps the end of a long text only, and the user may delete more than that.
  if (response.metadata().needs_more_text()) {
    // Parse() asks for suggestions itself, hence the `else`: a key press leads to one such
    // request, not two.
    Parse(/*is_same_field=*/true);
  } else if (suggests_) {
    Suggest();
  }
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Backspace(int held) {
  TouchPoint touch;
  touch.set_x(-1);
  touch.set_y(-1);
  touch.set_tapped_code(kBackspace);
  touch.set_repeat_count(held);
  Press(touch);
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Gesture(std::string_view keys, int num_parts) {
  LeaveSpacesToKeyboard(true);
  // Qualified because the member of the same name hides the free function.
  TouchData gesture = fixtures::Gesture(keys);
  // The points carry times relative to the gesture's start. They are shifted once, before the
  // loop, so that all parts agree on when a point was touched.
  for (TouchPoint& point : *gesture.mutable_touch_points()) point.set_time(time_ + point.time());
  for (int part = 1; part <= num_parts; ++part) {
    KeyboardDecoderRequest request;
    *request.mutable_request_metadata() = NextRequest();
    request.set_num_candidates(kNumSuggestions);
    *request.mutable_touch_data() = gesture;
    // Each part is a prefix from the first point on, not just what is new. Ten points in three
    // parts give 3, 6 and 10; the last part is always the whole gesture. With more parts than
    // points the first ones are empty.
    const int length = gesture.touch_points_size() * part / num_parts;
    auto* const points = request.mutable_touch_data()->mutable_touch_points();
    points->DeleteSubrange(length, points->size() - length);
    Apply(engine_->Decode(request).client_diff());
  }
}

template <typename Engine>
bool BasicKeyboardClient<Engine>::Pick(std::string_view suggestion) {
  // Set before the search, so it stays on until the next letter even when there is no such
  // suggestion.
  LeaveSpacesToKeyboard(true);
  return PressSuggestion(suggestion, SuggestionPressRequest::SELECT);
}

template <typename Engine>
bool BasicKeyboardClient<Engine>::Forget(std::string_view suggestion) {
  return PressSuggestion(suggestion, SuggestionPressRequest::FORGET);
}

// Matches by text, and the first of several equal ones wins. `found` points into `candidates_`,
// which Apply() may replace, so its id is read before that.
template <typename Engine>
bool BasicKeyboardClient<Engine>::PressSuggestion(std::string_view suggestion, int action) {
  const auto found = std::find_if(candidates_.begin(), candidates_.end(),
                                  [=](const auto& c) { return c.text() == suggestion; });
  if (found == candidates_.end()) return false;
  SuggestionPressRequest request;
  *request.mutable_request_metadata() = NextRequest();
  request.set_action(static_cast<SuggestionPressRequest::Action>(action));
  request.set_candidate_id(found->candidate_id());
  Apply(engine_->OnSuggestionPress(request).client_diff());
  if (suggests_) Suggest();
  return true;
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Recapitalize() {
  RecapitalizeSelectionRequest request;
  *request.mutable_request_metadata() = NextRequest();
  const RecapitalizeSelectionResponse response = engine_->RecapitalizeSelection(request);
  // Zero means that nothing was applied, as in Apply(); this reply brings the old and new text
  // instead of a diff.
  if (response.sequence_number() == 0) return;
  sequence_number_ = response.sequence_number();
  lost_diff_ |= response.old_selected_text() != field_.selected;
  field_.selected = response.new_selected_text();
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Scrub(std::string_view text) {
  // `text` must be what stands right before the cursor, since only its length in bytes is used:
  // "two" at the end of "one two" selects from 4 to 7.
  const size_t cursor = field_.text_before_cursor().size();
  field_.Select(cursor - text.size(), cursor);  // the session learns of it with the request
  ScrubDeleteRequest request;
  *request.mutable_request_metadata() = NextRequest();
  request.set_text(std::string(text));
  const ScrubDeleteResponse response = engine_->OnScrubDelete(request);
  Apply(response.client_diff());
  if (response.metadata().needs_more_text()) Parse(/*is_same_field=*/true);
}

template <typename Engine>
void BasicKeyboardClient<Engine>::SendDictation(VoiceTranscriptionData::Event event,
                                                const std::string& streaming_context) {
  VoiceTranscriptionRequest request;
  *request.mutable_request_metadata() = NextRequest();
  request.mutable_data()->set_event(event);
  request.mutable_data()->set_streaming_context(streaming_context);
  Apply(engine_->OnVoiceTranscription(request).client_diff());
}

template <typename Engine>
void BasicKeyboardClient<Engine>::BeginDictation() {
  SendDictation(VoiceTranscriptionData::VOICE_EVENT_BEGIN, "");
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Dictate(std::string_view final_text,
                                          std::string_view pending_text) {
  plenquorix::transcription::StreamingInputContext transcription;
  for (const std::string_view text : {final_text, pending_text}) {
    if (text.empty()) continue;
    auto* const span = transcription.add_spans();
    span->set_text(std::string(text));
    // Told apart by address, not by content, so that a pending text which reads like the final one
    // is not marked final. Empty texts get no span, yet the event is sent even without any.
    span->set_is_final(text.data() == final_text.data());
  }
  SendDictation(VoiceTranscriptionData::VOICE_EVENT_TEXT, transcription.SerializeAsString());
}

template <typename Engine>
void BasicKeyboardClient<Engine>::EndDictation() {
  SendDictation(VoiceTranscriptionData::VOICE_EVENT_END, "");
}

template <typename Engine>
void BasicKeyboardClient<Engine>::AbortComposing() {
  AbortComposingRequest request;
  *request.mutable_request_metadata() = NextRequest();
  Apply(engine_->AbortComposing(request).client_diff());
  // Selects what is selected already. The point is the Parse() within, which reads the field anew
  // after the abort; the cursor is taken only now because the diff may have moved it.
  const size_t cursor = field_.text_before_cursor().size();
  Select(cursor, cursor + field_.selected.size());
}

template <typename Engine>
void BasicKeyboardClient<Engine>::Suggest() {
  // Looks at the text as it is before the next key. After "IQ" correction is off by the time the
  // space is pressed, and the suggestions after that space switch it on again.
  KeepAbbreviation(EndsInAbbreviation(field_.text_before_cursor()));
  KeyboardDecoderRequest request;
  *request.mutable_request_metadata() = NextRequest();
  request.set_num_candidates(kNumSuggestions);
  Apply(engine_->Decode(request).client_diff());
}

template <typename Engine>
void BasicKeyboardClient<Engine>::SuggestMore() {
  GetMoreSuggestionsRequest request;
  *request.mutable_request_metadata() = NextRequest();
  request.set_int_1(kNumSuggestions);
  request.set_int_2(kNumSuggestions);
  // Apply() replaces the list by the one in the reply, so the earlier candidates are saved and put
  // back in front: "a", "b" and then "c" give "a", "b", "c".
  const std::vector<DecodedCandidate> first = candidates_;
  Apply(engine_->GetMoreSuggestions(request).client_diff());
  candidates_.insert(candidates_.begin(), first.begin(), first.end());
}

// Call it right before the request it is for, once the previous reply has been applied: the
// metadata is a snapshot, and each call moves the clock on by 150 ms.
template <typename Engine>
DecoderRequestMetadata BasicKeyboardClient<Engine>::NextRequest() {
  time_ += kMillisPerKey;
  DecoderRequestMetadata metadata;
  metadata.set_shift_mode(shift_mode_);
  metadata.set_input_context_sequence_number(sequence_number_);
  metadata.set_input_context_timestamp(time_);
  return metadata;
}

// Takes over just the parts that the diff has. Without a suggestion diff the candidates stay; an
// empty one clears them.
template <typename Engine>
void BasicKeyboardClient<Engine>::Apply(const ClientDiff& diff) {
  if (diff.sequence_number() == 0) return;  // the request was stale
  sequence_number_ = diff.sequence_number();
  lost_diff_ |= !field_.Apply(diff);
  if (diff.has_suggestion_diff()) {
    const auto& candidates = diff.suggestion_diff().candidates();
    candidates_.assign(candidates.begin(), candidates.end());
  }
  if (diff.has_keyboard_diff()) shift_mode_ = diff.keyboard_diff().shift_mode();
}

template <typename Engine>
std::vector<std::string> BasicKeyboardClient<Engine>::suggestions() const {
  std::vector<std::string> texts;
  for (const DecodedCandidate& candidate : candidates_) texts.push_back(candidate.text());
  return texts;
}

template <typename Engine>
InputContext BasicKeyboardClient<Engine>::context() const {
  return engine_->GetInputContext(GetInputContextRequest()).input_context();
}

// The session may hold no more than the end of a long text, so containment is enough; where in the
// field the text lies is not checked.
template <typename Engine>
bool BasicKeyboardClient<Engine>::Agrees() const {
  std::string text;
  const InputContext stored = context();
  for (const TextSpan& span : stored.spans()) text += span.text();
  return !lost_diff_ && absl::StrContains(field_.text(), text);
}

// The members are defined in this source file, so another engine type needs its own line here, or
// its users will not link.
template class BasicKeyboardClient<Decoders>;
template class BasicKeyboardClient<crank::DispatcherInterface>;

}  // namespace fixtures
