/*
 * Checks the autocorrection rules with tables of candidates, each beside a typed text or none. The
 * first test runs the length rule alone and through the full check, which must agree when there
 * are no criteria. The second sets margins and windows for several kinds and expects an answer for
 * the default and the transliteration mode in each case. `Make` turns the short table rows into
 * messages.
 */
#include "inputmethod/keyboard/decoder/base/autocorrection-criteria.h"

#include <gtest/gtest.h>

namespace keyboard {
namespace decoder {
namespace {

using C = DecodedCandidate;

// Scores left out of a row are 0, which for the spatial score means none. The flag at the end sets
// both properties that the rule against unfinished phrases asks for.
struct Candidate {
  C::Kind kind;
  const char* text;
  float score = 0;
  float spatial_score = 0;
  bool unfinished_multi_word = false;
};

DecodedCandidate Make(const Candidate& c) {
  DecodedCandidate candidate;
  candidate.set_kind(c.kind);
  candidate.set_text(c.text);
  candidate.set_score(c.score);
  if (c.spatial_score != 0) candidate.set_spatial_score(c.spatial_score);
  candidate.set_ends_with_word_piece(c.unfinished_multi_word);
  candidate.set_is_multi_word(c.unfinished_multi_word);
  return candidate;
}

// Masks in the form `HasKind` reads, with the bit at the position of the kind's number.
constexpr uint32_t kWords = 1 << C::KIND_WORD;
constexpr uint32_t kUnfinishedWords = 1 << C::KIND_UNFINISHED_WORD;

TEST(AutocorrectionCriteriaTest, LengthRule) {
  // "caféx" adds one character to "café", which passes below a bound of 2 but not below 1. A
  // finished word fails even with a bound of 9 once its kind is in the mask, and the last two rows
  // pass with a bound of 0 because the mask leaves their kind out.
  const struct {
    Candidate candidate;
    const char* reference;
    uint32_t kinds;
    int max_difference;
    bool meets;
  } kCases[] = {
      {{C::KIND_UNFINISHED_WORD, "caféx"}, "café", kUnfinishedWords, 2, true},
      {{C::KIND_UNFINISHED_WORD, "caféx"}, "café", kUnfinishedWords, 1, false},
      {{C::KIND_UNFINISHED_WORD, "café"}, "cafe", kUnfinishedWords, 9, false},  // longer in bytes
      {{C::KIND_UNFINISHED_WORD, "cafés"}, nullptr, kUnfinishedWords, 9, false},
      {{C::KIND_WORD, "cafés"}, "café", kWords, 9, false},
      {{C::KIND_WORD, "cafés"}, "café", kUnfinishedWords, 0, true},
      {{C::KIND_UNFINISHED_WORD, "caféx"}, "café", 0, 0, true},
  };
  for (const auto& c : kCases) {
    DecoderExperimentParams params;
    params.set_length_test_kinds(c.kinds);
    params.set_max_length_difference(c.max_difference);
    const DecodedCandidate candidate = Make(c.candidate);
    const DecodedCandidate reference =
        Make({C::KIND_TYPED_TEXT, c.reference == nullptr ? "" : c.reference});
    // A missing reference must arrive as a null pointer; a message with empty text would count as
    // a reference of length 0.
    const DecodedCandidate* given = c.reference == nullptr ? nullptr : &reference;
    EXPECT_EQ(MeetsAutocorrectionLengthRule(params, candidate, given), c.meets);
    // Null criteria exclude no kind and end the full check before windows and margins, so the
    // length rule alone decides the result.
    const auto options =
        AutocorrectionOptions::Make(nullptr, params, KeyboardRuntimeParams::KEYBOARD_MODE_DEFAULT);
    EXPECT_EQ(MeetsAutocorrectionCriteria(options, &candidate, given), c.meets);
  }
}

TEST(AutocorrectionCriteriaTest, ScoresAgainstTheTypedText) {
  fst::AutocorrectionCriteria criteria;
  criteria.set_min_score_gap_type_0(2);
  criteria.set_min_score_gap_type_7(4);
  criteria.set_min_score_gap_type_8(3);
  criteria.set_min_score_gap_type_13(1.5);
  // Margins for one, two, and three or more added characters. The general 1.5 above still holds
  // where it is greater, as it is for one character.
  for (const float margin : {1, 2, 5}) criteria.add_min_score_gap_by_length(margin);
  // Against the typed text's -4, gaps from -1 to 3 admit spatial scores from -3 down to -7.
  criteria.mutable_spatial_criteria_type_0()->set_min_spatial_gap(-1);
  criteria.mutable_spatial_criteria_type_0()->set_max_spatial_gap(3);
  criteria.mutable_spatial_criteria_type_5()->set_accept_without_spatial_score(true);
  criteria.set_excluded_length_check_types(kUnfinishedWords);
  DecoderExperimentParams params;
  // Were the bit not taken back, the row "no character more" would fail, since the length rule
  // wants at least one character added.
  params.set_length_test_kinds(kUnfinishedWords);  // taken back by the criteria
  params.set_reject_unfinished_multi_word(true);

  const Candidate kTyped = {C::KIND_TYPED_TEXT, "abc", -10, -4};
  // Has no spatial score, so a word fails its window, while a candidate with digits passes through
  // `accept_without_spatial_score`.
  const Candidate kUntouched = {C::KIND_TYPED_TEXT, "abc", -10};
  // Score gaps are measured from -10. A word at -8 has exactly the 2 it needs, and at -8.5 only
  // 1.5. The same -6.5 gives 3.5, too little for several spans, which need 4, but enough for
  // joined ones, which need 3. "abcdefgh" adds five characters and falls under the last entry, 5,
  // which its gap of 4.5 misses. The two expected answers differ only for "nothing typed", where
  // transliteration waives the reference.
  const struct {
    const char* what;
    Candidate candidate;
    const Candidate* reference;
    bool meets;
    bool meets_transliterated;
  } kCases[] = {
      {"exactly the margin", {C::KIND_WORD, "abd", -8, -4}, &kTyped, true, true},
      {"below the margin", {C::KIND_WORD, "abd", -8.5, -4}, &kTyped, false, false},
      {"lower end of the window", {C::KIND_WORD, "abd", -1, -3}, &kTyped, true, true},
      {"below the window", {C::KIND_WORD, "abd", -1, -2.5}, &kTyped, false, false},
      {"upper end of the window", {C::KIND_WORD, "abd", -1, -7}, &kTyped, true, true},
      {"above the window", {C::KIND_WORD, "abd", -1, -7.5}, &kTyped, false, false},
      {"no spatial score to compare", {C::KIND_WORD, "abd", -1, -4}, &kUntouched, false, false},
      {"none needed", {C::KIND_WITH_DIGITS, "ab3", -30, -4}, &kUntouched, true, true},
      {"nothing typed", {C::KIND_WORD, "abd", -1, -4}, nullptr, false, true},
      {"several spans", {C::KIND_SEVERAL_SPANS, "ab c", -6.5}, &kTyped, false, false},
      {"joined spans", {C::KIND_JOINED_SPANS, "abc", -6.5}, &kTyped, true, true},
      {"one character more", {C::KIND_UNFINISHED_WORD, "abcd", -8.5}, &kTyped, true, true},
      {"two characters more", {C::KIND_UNFINISHED_WORD, "abcde", -8.5}, &kTyped, false, false},
      {"two characters more, better", {C::KIND_UNFINISHED_WORD, "abcde", -8}, &kTyped, true, true},
      {"five characters more", {C::KIND_UNFINISHED_WORD, "abcdefgh", -5.5}, &kTyped, false, false},
      {"no character more", {C::KIND_UNFINISHED_WORD, "abd", -8.5}, &kTyped, true, true},
      {"an emoji", {C::KIND_EMOJI, "x", -90}, nullptr, true, true},
      {"unfinished words", {C::KIND_INLINE_PHRASE, "ab cd", 0, 0, true}, &kTyped, false, false},
  };
  for (const auto& c : kCases) {
    const DecodedCandidate candidate = Make(c.candidate);
    const DecodedCandidate reference = Make(c.reference == nullptr ? kTyped : *c.reference);
    const DecodedCandidate* given = c.reference == nullptr ? nullptr : &reference;
    const auto check = [&](const fst::AutocorrectionCriteria* used, auto mode) {
      return MeetsAutocorrectionCriteria(AutocorrectionOptions::Make(used, params, mode),
                                         &candidate, given);
    };
    EXPECT_EQ(check(&criteria, KeyboardRuntimeParams::KEYBOARD_MODE_DEFAULT), c.meets) << c.what;
    EXPECT_EQ(check(&criteria, KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION),
              c.meets_transliterated)
        << c.what;
  }
  // Passes despite its score and the missing reference: without criteria only the length mask and
  // the phrase rule remain, and neither concerns a single finished word.
  const DecodedCandidate poor = Make({C::KIND_WORD, "abd", -90});
  EXPECT_TRUE(MeetsAutocorrectionCriteria(
      AutocorrectionOptions::Make(nullptr, params, KeyboardRuntimeParams::KEYBOARD_MODE_DEFAULT),
      &poor, nullptr));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
