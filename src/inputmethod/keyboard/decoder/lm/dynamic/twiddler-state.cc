/*
 * Keeps the host's phrases in a map by their text and finds those that continue a given context.
 * Add fills the map within fixed limits, and pruning or clearing makes room again. Lookups take
 * the lock as readers and answer with copies, so results stay valid after the map changes.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-state.h"

#include <algorithm>

#include "absl/strings/str_join.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-tokenizer.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"

namespace keyboard::decoder::lm {
namespace {

// Counted in bytes, not letters: 40 letters of two bytes each fill it.
constexpr size_t kMaxTextBytes = 80;
constexpr size_t kMaxCandidates = 500;

}  // namespace

void TwiddlerState::Add(const ContextualCandidate& candidate, int64_t timestamp) {
  const std::string& text = candidate.text();
  if (text.size() > kMaxTextBytes) {
    VLOG(2) << "Attempt to add overly long candidate: " << text;
    return;
  }
  MutexLock lock(&mutex_);
  // Checked before the text is looked up, so a full map does not refresh a phrase it already has
  // either.
  if (candidates_.size() >= kMaxCandidates) {
    VLOG(2) << "Candidate cache full.  Dropping: " << text;
    return;
  }
  if (text.empty()) return;
  // A text that is already kept gets the new description, time and flag.
  candidates_[text] = {text, candidate.ui_description(), timestamp, candidate.flag_3()};
  VLOG(2) << "TwiddlerState: add: " << text << ", " << candidate.ui_description() << ", "
          << timestamp;
}

int32_t TwiddlerState::PruneOlderThan(int64_t timestamp) {
  MutexLock lock(&mutex_);
  const size_t size = candidates_.size();
  // An equal time goes too: pruning at 100 removes 100 and keeps 101.
  absl::erase_if(candidates_,
                 [timestamp](const auto& entry) { return entry.second.timestamp <= timestamp; });
  return size - candidates_.size();
}

void TwiddlerState::Clear() {
  MutexLock lock(&mutex_);
  candidates_.clear();
}

int32_t TwiddlerState::NumCandidates() const {
  ReaderMutexLock lock(&mutex_);
  return candidates_.size();
}

std::optional<TwiddlerState::Candidate> TwiddlerState::GetCandidate(std::string_view text) const {
  ReaderMutexLock lock(&mutex_);
  const auto candidate = candidates_.find(text);
  if (candidate == candidates_.end()) return std::nullopt;
  return candidate->second;
}

std::vector<TwiddlerState::Completion> TwiddlerState::GetCompletions(
    std::string_view context) const {
  const twiddler::TwiddlerTokenizer tokenizer{};
  const std::vector<std::string_view> before = tokenizer.Tokenize(context);
  std::vector<Completion> completions;
  if (before.empty()) return completions;
  ReaderMutexLock lock(&mutex_);
  for (const auto& [text, candidate] : candidates_) {
    // Any match ends with the last token of the context, so a text without it is passed over
    // before the costlier tokenizing.
    if (text.find(before.back()) == std::string::npos) continue;
    const std::vector<std::string_view> tokens = tokenizer.Tokenize(text);
    const auto append = [](std::string* text, std::string_view token) { text->append(token); };
    // The candidate begins with the end of the context, `size` tokens of it.
    for (size_t size = std::min(tokens.size(), before.size() + 1); size-- > 1;) {
      // `size` runs down from the longest overlap that still leaves a token to suggest. Candidate
      // tokens a, a, b after context a, a match with size 2, giving "b", and with size 1, giving
      // "a b".
      if (!std::equal(tokens.begin(), tokens.begin() + size, before.end() - size)) continue;
      completions.push_back(
          {text, absl::StrJoin(tokens.begin() + size, tokens.end(), " ", append)});
    }
  }
  return completions;
}

TwiddlerState* GetGlobalTwiddlerState() {
  // The first call builds it; calls that race with that one wait until it is done.
  static TwiddlerState* const state = new TwiddlerState;
  return state;
}

}  // namespace keyboard::decoder::lm
