/*
 * Makes a decoder session that needs no model: `MakeGuessingSession` puts a `GuessingDecoder`
 * where the real decoder would be in the pipeline. Its guesses follow from the context alone:
 * `Guess` looks at the last composing span and takes the path for a gesture, for transliterated
 * keys or for plain text. Literals skip that choice and go to `GuessFor`. The random generator has
 * the default seed, so the same calls in the same order give the same guesses.
 */
#include "testing/guessing-session.h"

#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/hypothesis-candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"
#include "testing/languages.h"
#include "util/utf8/utf8.h"

namespace keyboard::decoder {
namespace {

// Offers the typed text, now and then a correction that adds a letter, and some next words. Writes
// what was chosen into the text as ever.
class GuessingDecoder : public StreamingDecoder {
 public:
  // Keeps a reference to the language utilities in `options`, which must outlive the decoder.
  GuessingDecoder(const Options& options, std::string_view extra_letter)
      : StreamingDecoder(options),
        language_(*options.language_utils),
        has_spaces_(language_.UsesWordSeparators()),
        extra_letter_(extra_letter) {}

  // The candidates may be null, and then no random number is drawn either. The key predictions are
  // left as they are.
  bool Decode(InputContext* context, Candidates* candidates, fst::KeyPredictions*) override {
    if (candidates != nullptr) *candidates = Guess(*context);
    return true;
  }
  void UpdateStreamingState(int, InputContext* context, Candidates* candidates) override {
    if (candidates != nullptr) *candidates = Guess(*context);
  }
  bool DecodeLiteral(std::string_view literal, std::string_view, bool, int,
                     Candidates* candidates) override {
    // For a literal with a part of an emoji the candidates stay as the caller passed them, and the
    // call still succeeds.
    if (!ContainsEmojiPart(literal)) *candidates = GuessFor(std::string(literal));
    return true;
  }

 private:
  Candidates Guess(const InputContext& context) {
    // The context must have a last composing span; an empty one is enough and leads to the guesses
    // for empty text.
    const TextSpan& last = context.spans(LastComposingSpanIndex(context));
    if (last.touch_data().is_gesture()) return GuessWithGesture(context);
    const std::string& keys = last.transliteration();
    if (keys.empty()) return GuessFor(last.text());
    Candidates candidates = GuessFor(keys);
    // Comes after the candidates for all keys, as one more choice that uses up only some of them.
    if (keys.size() > 1) *candidates.Add() = FirstSyllable(keys);
    return candidates;
  }

  // Whoever draws means "hello", also behind words that are still being composed.
  Candidates GuessWithGesture(const InputContext& context) {
    // Word number n runs from n to n + 1 in the alignment, and each span records the number of
    // words up to its end, or -1 if it is no word. For `good`, a space and a gesture the words are
    // good (0 to 1) and hello (1 to 2), and the span ends are 1, -1 and 2.
    const int start = context.start_of_composing_span_index();
    const int last = LastComposingSpanIndex(context);
    std::vector<fst::HypothesisAlignment> words;
    std::vector<int> span_ends;
    for (int i = start; i <= last; ++i) {
      const TextSpan& span = context.spans(i);
      // The last span counts as a word even without text, since it is the one that was drawn. That
      // also keeps `words.back()` below valid.
      const bool is_word = i == last || (!span.is_separator() && !span.text().empty());
      if (is_word) {
        fst::HypothesisAlignment& word = words.emplace_back();
        word.text = i == last ? "hello" : span.text();
        word.start = words.size() - 1;
        word.end = words.size();
      }
      span_ends.push_back(is_word ? words.size() : -1);
    }
    Candidates candidates;
    // Only the last word changes between the two candidates; the words before it stay as they were
    // typed.
    for (const std::string& drawn : {std::string("hello"), "hello" + extra_letter_}) {
      words.back().text = drawn;
      DecodedCandidate* const candidate = candidates.Add();
      StreamingSpanCandidate(words, context, start, span_ends, has_spaces_ ? " " : "", language_,
                             candidate);
      // The size already includes this candidate, so the scores are -1 and -2.
      candidate->set_score(-static_cast<float>(candidates.size()));
      candidate->set_skip_autocorrect_validation(true);
    }
    return candidates;
  }

  Candidates GuessFor(const std::string& text) {
    Candidates candidates;
    const auto add = [&](const std::string& guess) {
      // Taken before the candidate is added, so the first guess gets -1, the second -2 and so on;
      // the order of the calls below is the ranking.
      const float score = -1.0f - candidates.size();
      DecodedCandidate* const candidate = candidates.Add();
      candidate->set_text(guess);
      candidate->set_score(score);
      candidate->set_skip_autocorrect_validation(true);
    };
    // Without text there is nothing to correct, so fixed words stand in for next-word predictions.
    if (text.empty()) {
      add("hello");
      add("aa");
      return candidates;
    }
    if (!has_spaces_ && random_() % 3 == 0) *candidates.Add() = Cut(text);
    // A correction goes ahead of the typed text and so scores better. "hello" never gets one, but
    // the random number is drawn all the same.
    if (random_() % 3 == 0 && text != "hello") add(text + extra_letter_);
    add(text);
    // Offered each time and always ranked below the typed text, unlike the correction with a
    // single extra letter.
    add(text + extra_letter_ + extra_letter_);
    if (text != "hello" && random_() % 3 == 0) add("😀");
    return candidates;
  }

  // A candidate for the first keys; the user goes on with the rest.
  DecodedCandidate FirstSyllable(const std::string& keys) {
    DecodedCandidate candidate;
    // Between one and all of the code points; `keys` must not be empty, or the remainder would
    // divide by zero.
    const int length = 1 + random_() % Utf8CodepointCount(keys);
    // The length counts code points but `substr` wants bytes, so the pointer difference converts
    // it: one letter of "äb" is two bytes.
    candidate.set_input_text(keys.substr(0, Utf8SkipChars(keys.data(), length) - keys.data()));
    candidate.set_partial_selection_length(length);
    // Three extra letters, where `GuessFor` adds at most two to the same text.
    candidate.set_text(candidate.input_text() + extra_letter_ + extra_letter_ + extra_letter_);
    candidate.set_score(-5);
    return candidate;
  }

  // The same letters as several words.
  DecodedCandidate Cut(const std::string& text) {
    std::vector<fst::HypothesisAlignment> words(1);
    for (const int32_t letter : CodepointsFromUtf8(text)) {
      // Before each letter but the first a new word starts one time in three, so no word is empty
      // and "abcd" may become "ab" and "cd", or stay whole.
      if (!words.back().text.empty() && random_() % 3 == 0) words.emplace_back();
      AppendUtf8(letter, &words.back().text);
    }
    DecodedCandidate candidate;
    // The empty separator makes the text of the candidate the typed letters again, with only the
    // word boundaries added.
    AlignmentToCandidate(words, /*separator=*/"", &candidate);
    candidate.set_score(-1);
    candidate.set_skip_autocorrect_validation(true);
    return candidate;
  }

  // Must stay declared before `has_spaces_`, whose initializer calls it.
  const LanguageUtilsInterface& language_;
  const bool has_spaces_;
  const std::string extra_letter_;
  std::mt19937 random_;
};

}  // namespace
}  // namespace keyboard::decoder

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here

// Uses only the first of the typist's languages, so there must be at least one.
std::unique_ptr<Decoders> MakeGuessingSession(const TypistOptions& typist) {
  KeyboardDecoderParams params;
  *params.add_language_params() = LanguageParams(typist.languages[0]);
  AndroidDecoderWrapper::Parts parts;
  // Made first because the language utilities take a pointer to it. The pointers in `options` stay
  // good when `parts` is moved, since that moves the owners and not the objects.
  parts.decoding_context = std::make_unique<DecodingContext>();
  parts.language_utils = std::make_unique<LanguageUtilsDelegator>(
      MakeLanguageUtils(parts.decoding_context.get(), params.language_params(0)));
  StreamingDecoder::Options options;
  options.decoding_context = parts.decoding_context.get();
  options.language_utils = parts.language_utils.get();
  parts.decoder = std::make_unique<GuessingDecoder>(options, ExtraLetter(typist.languages[0]));
  auto decoders = std::make_unique<Decoders>();
  decoders->CreateOrResetDecoder({typist.languages[0]},
                                 AssembleDecoderPipeline(params, std::move(parts)));
  DecoderExperimentParams experiment_params;
  // Segmentation is on just for languages without word separators.
  experiment_params.set_enable_segmentation(!params.language_params(0).uses_word_separators());
  decoders->SetDecoderExperimentParams(experiment_params);
  return decoders;
}

}  // namespace fixtures
