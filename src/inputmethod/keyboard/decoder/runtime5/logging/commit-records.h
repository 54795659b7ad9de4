#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_COMMIT_RECORDS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_COMMIT_RECORDS_H_

#include <cstdint>
#include <string>

#include "google/protobuf/repeated_ptr_field.h"

namespace wireless_android_brev_dunmerk {
class AutocorrectMetadata;
class BackspaceMetadata;
class CandidateMetadata;
class KeyboardSuggestionMetadata;
class TalvexKeyboard;
class WordCommitMetadata;
}  // namespace wireless_android_brev_dunmerk

namespace keyboard {
namespace decoder {

class DecodedCandidate;
class KeyNeighbourhood;
class LanguageUtilsInterface;
class TextSpan;

// Fills the records of the usage log that tell how a word came about: its length, its language,
// what was typed for it, which candidates were offered. No text goes into them.
//
// A word that took the place of a typed or corrected one has that one as its original span.
class CommitRecords {
 public:
  // The values that the client sent along with the press of a suggestion.
  struct EchoedValues {
    int32_t value_1 = 0;
    int32_t value_2 = 0;
  };

  // Both must outlive this object. With `logs_user_edits`, a word that the user put in the place of
  // another one is compared with it.
  CommitRecords(const LanguageUtilsInterface* language_utils, const KeyNeighbourhood* keys,
                bool logs_user_edits)
      : utils_(language_utils), keys_(keys), logs_user_edits_(logs_user_edits) {}

  // `deleted` is what stood in the place of the word before, or null.
  void FillTypedCommitRecord(const TextSpan& span, bool unblacklisted, const TextSpan* deleted,
                             wireless_android_brev_dunmerk::TalvexKeyboard* record) const;
  void FillSuggestionCommitRecord(const TextSpan& span, EchoedValues echoed,
                                  const TextSpan* deleted,
                                  wireless_android_brev_dunmerk::TalvexKeyboard* record) const;
  void FillAutocorrectionRecord(const TextSpan& span, const TextSpan* deleted,
                                wireless_android_brev_dunmerk::TalvexKeyboard* record) const;
  void FillUserEditRecord(const TextSpan& span, bool unblacklisted,
                          wireless_android_brev_dunmerk::TalvexKeyboard* record) const;
  void FillBackspaceMetadata(const TextSpan& span,
                             wireless_android_brev_dunmerk::BackspaceMetadata* backspace) const;
  // Only dictated words have any.
  static void FillVoiceMetadata(const TextSpan& span,
                                wireless_android_brev_dunmerk::TalvexKeyboard* record);

 private:
  using CandidateMetadata = wireless_android_brev_dunmerk::CandidateMetadata;
  using CandidateList = google::protobuf::RepeatedPtrField<CandidateMetadata>;

  CandidateMetadata MakeCandidateMetadata(const DecodedCandidate& candidate) const;
  void AddCandidateMetadata(const std::string& text, const DecodedCandidate& candidate,
                            CandidateList* others, CandidateMetadata* selected) const;
  void FillWordCommitMetadata(const TextSpan& span, bool unblacklisted, EchoedValues echoed,
                              wireless_android_brev_dunmerk::WordCommitMetadata* commit) const;
  void DescribeTypedSpan(const TextSpan& typed, const std::string& text,
                         wireless_android_brev_dunmerk::WordCommitMetadata* commit) const;
  void FillSuggestionMetadata(
      const TextSpan& span, EchoedValues echoed,
      wireless_android_brev_dunmerk::KeyboardSuggestionMetadata* suggestion) const;
  void FillCorrectedCandidates(
      const TextSpan& span, wireless_android_brev_dunmerk::AutocorrectMetadata* autocorrect) const;
  void FillLanguage(const TextSpan& span,
                    wireless_android_brev_dunmerk::TalvexKeyboard* record) const;
  void FillReplacedWord(const TextSpan& span, const TextSpan* deleted,
                        wireless_android_brev_dunmerk::TalvexKeyboard* record) const;
  void FillUserEditMetadata(const TextSpan& span, const TextSpan& reference, bool from_deleted,
                            wireless_android_brev_dunmerk::TalvexKeyboard* record) const;

  const LanguageUtilsInterface* const utils_;
  const KeyNeighbourhood* const keys_;
  const bool logs_user_edits_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_COMMIT_RECORDS_H_
