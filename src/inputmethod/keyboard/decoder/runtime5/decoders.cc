/*
 * Keeps a list of decoder sessions and passes each call on to the current one. A Call, made
 * directly or by Forward, finds that session under mutex_ and pins it with a shared lock on its
 * `calls`. CreateOrResetDecoder swaps current_ first, then has Retire drain, write and remove the
 * old session, on the caller's thread or a detached one. So sessions_ holds the current session
 * and those still retiring, and retired_ wakes whoever waits for the list to shrink. Neither
 * decoding nor writing happens under mutex_, so a slow session holds up neither new calls nor the
 * swap.
 */
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"

#include <algorithm>
#include <system_error>
#include <thread>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/personal-file.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/context-excerpts.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard {
namespace decoder {

// Lives behind a unique_ptr in sessions_, so its address stays the same when the vector grows;
// current_ and Call hold plain pointers to it.
struct Decoders::Session {
  std::vector<std::string> language_keys;
  std::unique_ptr<AndroidDecoderWrapper> wrapper;
  Mutex calls;  // each call holds it shared
};

// One call into the current session, which stays as long as the call does.
class Decoders::Call {
 public:
  // The shared lock on `calls` is taken before mutex_ is released. In a gap between the two,
  // another thread could replace the session, and Retire would find nobody in it and free it.
  explicit Call(Decoders* decoders) {
    ReaderMutexLock lock(&decoders->mutex_);
    session_ = decoders->current_;
    if (session_ != nullptr) session_->calls.ReaderLock();
  }
  // session_ is still there, for Retire cannot get past its exclusive lock before this unlock.
  ~Call() {
    if (session_ != nullptr) session_->calls.ReaderUnlock();
  }
  Call(const Call&) = delete;
  Call& operator=(const Call&) = delete;

  // Null until a first session was created, so callers have to check.
  AndroidDecoderWrapper* wrapper() const {
    return session_ == nullptr ? nullptr : session_->wrapper.get();
  }

 private:
  Session* session_;
};

Decoders::Decoders() = default;

// Detached threads still use this object, so it stays until the current session, if any, is the
// only one left.
Decoders::~Decoders() {
  MutexLock lock(&mutex_);
  while (sessions_.size() > 1) retired_.Wait(&mutex_);
}

void Decoders::CreateOrResetDecoder(std::vector<std::string> language_keys,
                                    std::unique_ptr<AndroidDecoderWrapper> wrapper) {
  VLOG(1) << "Create Decoder";
  auto session = std::make_unique<Session>();
  // Copied, not moved: the keys are compared again below, after the session has gone into the
  // list.
  session->language_keys = language_keys;
  session->wrapper = std::move(wrapper);

  Session* old;
  bool shares_language;
  {
    MutexLock lock(&mutex_);
    old = std::exchange(current_, session.get());
    // current_ is already the new session, which is not yet in the list. What gets compared is the
    // old session and any that are still retiring.
    shares_language = SharesLanguage(language_keys);
    sessions_.push_back(std::move(session));
  }
  if (old == nullptr) return;
  if (!shares_language) {
    VLOG(1) << "Cleanup in background";
    // std::thread throws when the system has no thread to give. The old session must be retired
    // all the same, so control then falls through to the cleanup below.
    try {
      std::thread([this, old] {
        crash::ScopedCrashMark mark;
        Retire(old);
      }).detach();
      return;
    } catch (const std::system_error&) {
      LOG(WARNING) << "No thread for the cleanup of a decoder";
    }
  }
  VLOG(1) << "Cleanup in main thread";
  // This ends the replaced session only. When en, de and en follow each other quickly, the old one
  // here is de, while the first en may still be writing in the background; the loop below waits
  // for that one.
  Retire(old);
  // The new session may read what an earlier one is still writing in the background.
  MutexLock lock(&mutex_);
  while (SharesLanguage(language_keys)) retired_.Wait(&mutex_);
}

// One key in common is enough: {"en", "de"} and {"de"} share a language.
bool Decoders::SharesLanguage(const std::vector<std::string>& language_keys) const {
  return std::any_of(sessions_.begin(), sessions_.end(), [&, current = current_](auto& session) {
    return session.get() != current &&
           std::find_first_of(session->language_keys.begin(), session->language_keys.end(),
                              language_keys.begin(),
                              language_keys.end()) != session->language_keys.end();
  });
}

// current_ must already point elsewhere, or new calls could still enter. The calling thread must
// not be inside a Call on this session, or the exclusive lock would wait for itself.
void Decoders::Retire(Session* session) {
  // Nobody finds the session any more: wait for those who are still in it, for they may learn.
  session->calls.Lock();
  // Released at once, because the mutex is destroyed along with the session.
  session->calls.Unlock();
  {
    // Covers the end of the wrapper as well as the writing, so the next session to retire starts
    // after both.
    MutexLock lock(&retire_mutex_);
    VLOG(1) << "FlushPersonalizedDataToDisk";
    session->wrapper->FinishLearning();
    session->wrapper.reset();
  }
  MutexLock lock(&mutex_);
  // Comes last: whoever finds the session missing from the list may rely on its wrapper being
  // finished and gone.
  sessions_.erase(std::find_if(sessions_.begin(), sessions_.end(),
                               [=](const auto& other) { return other.get() == session; }));
  // Signalled with mutex_ held. Otherwise the destructor could see the shorter list and destroy
  // retired_ before the signal.
  retired_.SignalAll();
}

// Runs the operation on the current wrapper, with the session pinned until it returns. The result
// type is taken from the operation itself.
template <typename Operation>
auto Decoders::Forward(Operation operation) {
  using Result = decltype(operation(std::declval<AndroidDecoderWrapper&>()));
  const Call call(this);
  if (call.wrapper() != nullptr) return operation(*call.wrapper());
  VLOG(1) << "Invalid decoder pointer";
  // A value-initialized answer: false, zero, an empty string or message, and for void simply a
  // return.
  return Result();
}

void Decoders::SetKeyboardLayout(const KeyboardLayout& layout) {
  Forward([&](auto& wrapper) { wrapper.SetKeyboardLayout(layout); });
}

KeyboardLayout Decoders::GetKeyboardLayout() {
  return Forward([](auto& wrapper) { return wrapper.GetKeyboardLayout(); });
}

void Decoders::SetRuntimeParams(const KeyboardRuntimeParams& params) {
  Forward([&](auto& wrapper) { wrapper.SetRuntimeParams(params); });
}

void Decoders::SetDecoderExperimentParams(const DecoderExperimentParams& params) {
  Forward([&](auto& wrapper) { wrapper.SetDecoderExperimentParams(params); });
}

void Decoders::LoadShortcutMap(const ShortcutMap& map) {
  Forward([&](auto& wrapper) { wrapper.LoadShortcutMap(map); });
}

void Decoders::LoadEmojiShortcutMap(const ShortcutMapCollection& maps) {
  Forward([&](auto& wrapper) { wrapper.LoadEmojiShortcutMap(maps); });
}

// Does not use Forward, since a missing session is logged here as an error with the path of the
// model.
bool Decoders::LoadLanguageModel(const LanguageModelDescriptor& descriptor) {
  const Call call(this);
  if (call.wrapper() != nullptr) return call.wrapper()->LoadLanguageModel(descriptor);
  LOG(ERROR) << "No decoder for the language model " << descriptor.file_path();
  return false;
}

bool Decoders::LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor) {
  const Call call(this);
  if (call.wrapper() != nullptr) return call.wrapper()->LoadDynamicLanguageModel(descriptor);
  LOG(ERROR) << "No decoder for the dynamic language model " << descriptor.file_path();
  return false;
}

void Decoders::UnloadLanguageModel(const LanguageModelDescriptor& descriptor) {
  Forward([&](auto& wrapper) { wrapper.UnloadLanguageModel(descriptor); });
}

// The call on the current session ends before the wait. If it lasted, a session replaced meanwhile
// could not retire, and the list would never shrink.
bool Decoders::FlushPersonalizedDataToDisk() {
  const bool ok = Forward([](auto& wrapper) { return wrapper.FlushPersonalizedDataToDisk(); });
  {
    // Earlier sessions may still be writing in the background.
    MutexLock lock(&mutex_);
    while (sessions_.size() > 1) retired_.Wait(&mutex_);
  }
  // Stands before `ok` so that it runs even when the flush above has failed.
  return WriteUnwrittenFiles() && ok;
}

ParseInputContextResponse Decoders::ParseInputContext(const ParseInputContextRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.ParseInputContext(request); });
}

KeyPressResponse Decoders::OnKeyPress(const KeyPressRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.OnKeyPress(request); });
}

ScrubDeleteResponse Decoders::OnScrubDelete(const ScrubDeleteRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.OnScrubDelete(request); });
}

KeyboardDecoderResponse Decoders::Decode(const KeyboardDecoderRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.Decode(request); });
}

GetMoreSuggestionsResponse Decoders::GetMoreSuggestions(const GetMoreSuggestionsRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.GetMoreSuggestions(request); });
}

OverrideDecodedCandidatesResponse Decoders::OverrideDecodedCandidates(
    const OverrideDecodedCandidatesRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.OverrideDecodedCandidates(request); });
}

SuggestionPressResponse Decoders::OnSuggestionPress(const SuggestionPressRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.OnSuggestionPress(request); });
}

VoiceTranscriptionResponse Decoders::OnVoiceTranscription(
    const VoiceTranscriptionRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.OnVoiceTranscription(request); });
}

RecapitalizeSelectionResponse Decoders::RecapitalizeSelection(
    const RecapitalizeSelectionRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.RecapitalizeSelection(request); });
}

AbortComposingResponse Decoders::AbortComposing(const AbortComposingRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.AbortComposing(request); });
}

void Decoders::FinishSession() {
  Forward([](auto& wrapper) { wrapper.FinishSession(); });
}

GetInputContextResponse Decoders::GetInputContext(const GetInputContextRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.GetInputContext(request); });
}

GetDebugInputContextResponse Decoders::GetDebugInputContext() {
  return Forward([](auto& wrapper) { return wrapper.GetDebugInputContext(); });
}

CheckSpellingResponse Decoders::CheckSpelling(const CheckSpellingRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.CheckSpelling(request); });
}

std::vector<std::string> Decoders::GetLanguageModelsContainingTerms(std::string_view term) {
  return Forward([=](auto& wrapper) { return wrapper.GetLanguageModelsContainingTerms(term); });
}

GetBlacklistedWordsResponse Decoders::GetBlacklistedWords() {
  return Forward([](auto& wrapper) { return wrapper.GetBlacklistedWords(); });
}

KeyCorrectionResponse Decoders::PerformKeyCorrection(const KeyCorrectionRequest& request) {
  return Forward([&](auto& wrapper) { return wrapper.PerformKeyCorrection(request); });
}

GetDebugStateResponse Decoders::GetDebugState() {
  return Forward([](auto& wrapper) { return wrapper.GetDebugState(); });
}

SuggestionMode Decoders::GetSuggestionMode() {
  return Forward([](auto& wrapper) { return wrapper.GetSuggestionMode(); });
}

std::string Decoders::GetSpatialModelVersion() {
  return Forward([](auto& wrapper) { return wrapper.GetSpatialModelVersion(); });
}

TrainingContext Decoders::GetTrainingContext() {
  return MakeTrainingContext(GetInputContext({}).input_context());
}

// Without a session the response is empty, and the context goes back without a locale from here.
PredictionContext Decoders::GetPredictionContext() {
  const GetInputContextResponse response = GetInputContext({});
  PredictionContext prediction = MakePredictionContext(response.input_context());
  if (!prediction.has_cursor_sentence_index()) return prediction;  // nothing to predict from
  const int locale_id = DominantLanguage(response.input_context());
  const std::string code =
      Forward([=](auto& wrapper) { return wrapper.GetLanguageCode(locale_id); });
  // A language code with "en" in it, such as "en-GB", gives "en_US"; for others the locale stays
  // as it was.
  if (code.find("en") != std::string::npos) prediction.set_locale("en_US");
  return prediction;
}

// The client is moved inside the operation, so without a session it is not handed over; it is
// destroyed with the parameter, and the answer is false.
bool Decoders::SetHalvorenClient(std::unique_ptr<Halvoren> halvoren) {
  return Forward([&](auto& wrapper) {
    wrapper.SetHalvorenClient(std::move(halvoren));
    return true;
  });
}

void Decoders::SetHalvorenFactory(const HalvorenClientFactory& factory) {
  Forward([&](auto& wrapper) { wrapper.SetHalvorenClientFactory(factory); });
}

}  // namespace decoder
}  // namespace keyboard
