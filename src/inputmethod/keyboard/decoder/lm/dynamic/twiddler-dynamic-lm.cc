/*
 * Feeds the host's phrases to a TwiddlerState and to an n-gram model side by side, and later
 * prunes both by the same time.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-dynamic-lm.h"

#include <vector>

#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-state.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-tokenizer.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"

namespace keyboard::decoder::lm {

void UpdateTwiddler(const google::protobuf::RepeatedPtrField<ContextualCandidate>& candidates,
                    bool append, int64_t timestamp, DynamicLm* model, TwiddlerState* state) {
  if (!append) {
    state->Clear();
    model->Reset();
  }
  std::vector<Ngram> ngrams;
  for (const ContextualCandidate& candidate : candidates) {
    state->Add(candidate, timestamp);
    twiddler::TwiddlerTokenizer().TokenizeCandidate(candidate.text(), timestamp,
                                                    model->max_ngram_order(), &ngrams);
    // These count even when the state turned the phrase down, as it does one of 81 bytes.
    for (const Ngram& ngram : ngrams) {
      const auto time = static_cast<uint32_t>(ngram.time());
      model->IncrementNgram(ngram.word(), ngram.context(), {/*delta=*/1, /*max_count=*/0, time});
    }
  }
}

void PruneTwiddler(int64_t timestamp, int32_t max_terms, int32_t target_terms, DynamicLm* model,
                   TwiddlerState* state) {
  // A time of 0 passes over the model, yet the state still drops entries stamped 0 or earlier.
  if (timestamp > 0) model->PruneNgramsOlderThan(static_cast<uint32_t>(timestamp));
  // Reaching the limit is enough: with a maximum of 1000 and a target of 800, 999 terms are left
  // alone and 1000 are pruned.
  if (model->NumTerms() >= max_terms) model->PruneLexicon(target_terms, /*by_age=*/false);
  state->PruneOlderThan(timestamp);
}

}  // namespace keyboard::decoder::lm
