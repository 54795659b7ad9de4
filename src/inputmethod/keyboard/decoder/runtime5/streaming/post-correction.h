#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_POST_CORRECTION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_POST_CORRECTION_H_

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"

namespace keyboard {
namespace decoder {

class LanguageDecoders;
class LanguageUtilsDelegator;

// Judges the candidates of a decode that covers several words: what each edit costs, which ones are
// worth showing, and whether the best one may correct words that were typed before.
//
// It decides by its inputs alone and keeps nothing; each decode makes its own.
class PostCorrection {
 public:
  // All of them must outlive the object.
  struct Inputs {
    const LanguageDecoders& decoders;
    const LanguageUtilsDelegator& language_utils;
    const DecoderExperimentParams& experiment_params;
    const std::set<int32_t>& near_key_codes;  // of the keys beside the shift key
    int active_locale_id = 0;                 // the language that the user writes in; 0 for none
    int run_start = 0;                        // the first span that the candidates cover
    bool keeps_letters = false;  // right before a gesture: the user wants no corrections
  };

  explicit PostCorrection(const Inputs& inputs) : in_(inputs) {}

  // Charges the candidates for what they change of the typed text.
  void PriceEdits(const InputContext& context, Candidates* candidates) const;

  // Sorts and thins out candidates that have been priced. Where the best one corrects earlier
  // words, the composing region grows over them; otherwise all are cut down to the last word, or to
  // letters and the gesture right behind them.
  void PostProcessCandidates(InputContext* context, Candidates* candidates) const;

  // Whether the best candidate for several words may take their place.
  bool MaybePostCorrect(const InputContext& context, const Candidates& candidates) const;

  // Whether the word is so clear that what follows need not look back on it.
  bool ResetStreamingOnNextSpan(const Candidates& candidates) const;

 private:
  // What was typed for a word, in the forms that candidates are compared with.
  struct TypedWord {
    std::string text;
    std::string lower_case;
    std::vector<int32_t> letters;  // in lower case, without accents
    bool is_guess = false;         // a gesture's
  };
  TypedWord MakeTypedWord(const TextSpan& span) const;

  struct Edit;  // a candidate's word for a typed one
  struct ScoreChange;

  void ApplyEditPenalties(const InputContext& context, const std::vector<TypedWord>& typed_words,
                          DecodedCandidate* candidate) const;
  // All prices: what is charged, and when.
  void PriceEdit(const Edit& edit, ScoreChange* change) const;
  // Whether the spaces between the parts may have slipped into the word: "r u" is not "you", nor
  // "Sid E" "side".
  static bool MayJoin(absl::Span<const TypedWord> parts, std::string_view word);

  // Whether the text may take the place of the typed word: not where the user means that.
  bool MayReplace(const TypedWord& typed, std::string_view text) const;
  // The same for text with the letters of the typed word. The user gets the capitals that he
  // usually writes, the first letter's at once.
  bool MayHaveCapitalsOf(std::string_view typed, std::string_view text) const;
  // Hardly a word has three equal letters in a row: who types "yesss" means it, unless one of them
  // came too often, as in "helllo", or stands for another, as in "theee". At the end of a word
  // people stretch more than they slip: "ohhh" is "oh", not "ohh", and another letter is put in for
  // a usual word only, never in the last place.
  bool IsStretched(const std::vector<int32_t>& typed, std::string_view text) const;
  // "Harry's", "first-aid", "l'arte" are right, but "hat's" means "that's", likelier than any hat.
  bool IsMadeOfLikelierWords(std::string_view typed, std::string_view text) const;
  // Whether the word has lost its last vowel before another: "dell" in "dell'arte".
  bool IsElided(std::string_view word) const;
  // Whether he has it in his dictionary, or wrote it often enough though no language has it.
  bool IsOwnWord(std::string_view word) const;
  int32_t TimesTyped(std::string_view word) const;
  // In the language where it is the likeliest; infinity when none has it.
  float CostOf(std::string_view word) const;
  float CostInAnyCase(std::string_view word) const;

  void SortAndPrune(const InputContext& context, Candidates* candidates) const;
  // Lets the best candidate correct earlier words, or cuts all down to the last one.
  void ReachBack(InputContext* context, Candidates* candidates) const;
  // Puts the best word that may correct the typed one before those that may not.
  void LetMeantWordLead(const InputContext& context, Candidates* candidates) const;
  void PruneCandidates(bool starts_sentence, std::string_view composing_text,
                       Candidates* candidates) const;
  bool MayCorrectSpan(const TextSpan& span, std::string_view text, bool needs_autocorrected) const;
  bool ContainsDigitOrSeparator(std::string_view text) const;

  const Inputs in_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_POST_CORRECTION_H_
