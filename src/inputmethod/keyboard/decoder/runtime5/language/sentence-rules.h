#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_SENTENCE_RULES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_SENTENCE_RULES_H_

#include <optional>
#include <string>
#include <vector>

#include "base/strings.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {

// Where sentences start and end in a text made of spans, and which full stops belong to a word, by
// the characters of one language.
//
// Made for a single pass over a text: it keeps what it would ask for at every span.
class SentenceRules {
 public:
  // `language` and `abbreviations`, which are lower case and without full stop, must outlive it.
  SentenceRules(const LanguageUtilsInterface* language, const StringSet* abbreviations);

  // As in `LanguageUtilsInterface`.
  bool EndsSentence(const TextSpan& span) const;
  bool IsStartOfSentence(const InputContext& context, int index) const;
  bool IsSentenceEndingPeriod(const InputContext& context, int index) const;
  std::vector<bool> FindSentenceStarts(const InputContext& context) const;
  void UpdateSentenceStarts(InputContext* context, int index) const;
  bool FixPeriodsAndAbbreviations(InputContext* context) const;

 private:
  // Whether a word behind some first spans of a text starts a sentence.
  struct SentenceStart {
    bool spaced = false;  // with a space between
    bool unspaced = false;
  };

  enum class Repair { kNone, kJoined, kJoinedAcrossPeriod, kSplit };

  // What span `index` says about a word behind it; nothing when the spans before it decide. Notes a
  // space on the way.
  std::optional<bool> StartsBehind(const InputContext& context, int index, bool* spaced) const;
  // The answer for the spans before `index`.
  SentenceStart LookBack(const InputContext& context, int index) const;
  // The answer for the spans up to and including `index`, from that for those before it.
  SentenceStart Extend(const InputContext& context, int index, SentenceStart before) const;
  bool IsStart(const InputContext& context, int index, SentenceStart before) const;

  bool IsAbbreviation(const TextSpan& span) const;
  Repair RepairPeriod(InputContext* context, int index) const;

  const LanguageUtilsInterface* const language_;
  const StringSet* const abbreviations_;
  const std::string double_space_period_;
  const std::string abbreviation_marker_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_SENTENCE_RULES_H_
