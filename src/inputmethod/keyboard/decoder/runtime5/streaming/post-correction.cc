/*
 * Adjusts the scores of decoded candidates for what they change of the typed text, then orders
 * them and decides how much of the earlier text they may replace. PriceEdits has to come first,
 * because sorting and pruning go by the scores that it changes. PostProcessCandidates then sorts,
 * lets the composing span reach back over earlier words where MaybePostCorrect agrees, and brings
 * a word to the front that the user may have meant. ResetStreamingOnNextSpan expects the best
 * candidate in front. The judgements share a few questions put to all loaded decoders: what a word
 * costs, and how often the user typed it.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/post-correction.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <tuple>

#include "absl/algorithm/container.h"
#include "absl/container/flat_hash_set.h"
#include "absl/strings/match.h"
#include "absl/strings/str_split.h"
#include "absl/strings/strip.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/fst/model-words.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/language-decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-run.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
// The distance at which LetMeantWordLead puts overtaken candidates behind the new leader.
constexpr float kLittleLessLikely = 0.01f;
constexpr float kWrongLetterCost = 2;  // beside that of a letter too many, where three are equal
constexpr int kOften = 2;  // who wrote a word so many times means it, though no language has it

// How many apostrophes and hyphens the word has beside the typed letters: 1 in "don't" for "dont".
// Below 0 for any other word.
int CountInsertedConnectors(std::string_view word, const std::vector<int32_t>& typed_letters) {
  // Without this, a word made of nothing but connectors would pass as a match for no letters.
  if (typed_letters.empty()) return -1;
  size_t next = 0;
  int inserted = 0;
  while (!word.empty()) {
    int32_t letter;
    // At least one byte goes each time, so that the loop ends on malformed text, too.
    word.remove_prefix(std::max(1, DecodeUtf8Checked(word, &letter)));
    letter = ToLowerBaseForm(letter);
    // Typed letters are tried first, so an apostrophe that was typed is matched and not counted as
    // inserted. If it was typed and the word lacks it, the next letter fails to match and the
    // result is -1.
    if (next < typed_letters.size() && letter == typed_letters[next]) {
      ++next;
    } else if (letter == '\'' || letter == '-') {
      ++inserted;
    } else {
      return -1;
    }
  }
  // Letters left over mean another word, as with "do" for "dont".
  return next == typed_letters.size() ? inserted : -1;
}

int CountWords(const DecodedCandidate& candidate) {
  int words = 0;
  for (const auto& entry : candidate.alignment()) {
    if (entry.kind() == AlignmentEntry::ALIGNMENT_WORD) words += entry.count();
  }
  return words;
}

// Cuts off the leading words that are as typed before, or too far back to be changed.
void TrimToRecentSpans(const InputContext& context, int start, int window,
                       DecodedCandidate* candidate) {
  // `next` is the index behind the last span of the current unit. With end 5 and window 2, units
  // with `next` up to 2 are cut off even if they differ, those with 3 or 4 only if unchanged. The
  // unit that reaches `end` stays in any case.
  const int end = context.end_of_composing_span_index();
  CandidateAlignmentIterator it(*candidate, AlignmentEntry::ALIGNMENT_END);
  for (int next = start; !it.done(); it.Next()) {
    next += it.spans();
    if (next >= end) break;
    const bool is_recent = next > end - 1 - window;
    const bool is_unchanged = it.count(AlignmentEntry::ALIGNMENT_END) == 1 && it.spans() == 1 &&
                              it.text() == context.spans(next - 1).text();
    if (is_recent && !is_unchanged) break;
  }
  if (!it.done() && it.count_before(AlignmentEntry::ALIGNMENT_END) > 0) it.SliceFromUnit(candidate);
}

// Keeps the first of several equal ones, so the better candidates have to stand in front. Equal
// text does not suffice: a reading part or an unfinished word counts as different from the whole
// word.
void RemoveDuplicateCandidates(Candidates* candidates) {
  absl::flat_hash_set<std::tuple<std::string_view, bool, bool>> seen;
  EraseIf(candidates, [&](const DecodedCandidate& candidate) {
    return !seen.emplace(candidate.text(), candidate.kind() == DecodedCandidate::KIND_READING_PART,
                         candidate.ends_with_word_piece())
                .second;
  });
}

// Such a gesture finishes the word of the letters, too: no other one was shown yet.
bool IsGestureBehindLetters(const InputContext& context, int index) {
  return index > 0 && IsGestureSpan(context.spans(index)) &&
         !IsGestureSpan(context.spans(index - 1)) && !context.spans(index - 1).is_separator();
}

}  // namespace

// The order of the steps matters. ReachBack looks at the first candidate and so needs a sorted
// list. It also cuts the candidates to the spans they will replace, and LetMeantWordLead then
// judges those that are left with one span.
void PostCorrection::PostProcessCandidates(InputContext* context, Candidates* candidates) const {
  if (candidates->empty()) return;
  SortAndPrune(*context, candidates);
  const bool has_earlier_words = context->end_of_composing_span_index() - in_.run_start >= 2;
  if (has_earlier_words && !candidates->empty()) ReachBack(context, candidates);
  LetMeantWordLead(*context, candidates);
}

void PostCorrection::SortAndPrune(const InputContext& context, Candidates* candidates) const {
  const int window = in_.decoders.StreamingWindow();
  const std::string composing_text = JoinComposingTexts(context);
  for (DecodedCandidate& candidate : *candidates) {
    const std::string text = candidate.text();
    TrimToRecentSpans(context, in_.run_start, window, &candidate);
    // Trimming changes the text, so it is compared with the typed one both before and after.
    // Candidates that were not trimmed keep the flag they came with.
    if (candidate.text() != text &&
        (text == composing_text || candidate.text() == composing_text)) {
      candidate.set_matches_typed_text(true);
    }
  }
  // Has to happen before sorting: a NaN compares false with everything, which breaks the strict
  // ordering that std::stable_sort requires.
  const int num_replaced = ReplaceNanScores(candidates);
  if (num_replaced > 0) LOG(WARNING) << num_replaced << " Nan scores replaced";
  // Best first, and among equals what was typed.
  std::stable_sort(candidates->pointer_begin(), candidates->pointer_end(),
                   [&](const DecodedCandidate* a, const DecodedCandidate* b) {
                     if (a->score() != b->score()) return a->score() > b->score();
                     return a->text() == composing_text && b->text() != composing_text;
                   });
  RemoveDuplicateCandidates(candidates);
  if (candidates->size() < 2) return;
  PruneCandidates(context.spans(context.start_of_composing_span_index()).starts_sentence(),
                  composing_text, candidates);
}

// Chooses where the composing span starts and cuts the candidates to match. Unless a case below
// says otherwise, just the last span is replaced and one group is kept.
void PostCorrection::ReachBack(InputContext* context, Candidates* candidates) const {
  const int end = context->end_of_composing_span_index();
  int num_groups = 1;
  int start = end - 1;
  if (LeadsToNextWord(context->spans(end - 2))) {
    // It stays.
  } else if (MaybePostCorrect(*context, *candidates)) {
    num_groups = CountSpanGroups((*candidates)[0]);
    // The first candidate sets the reach for all: if it covers 3 spans and the end is 5, composing
    // starts at span 2.
    start = end - CountSpans((*candidates)[0]);
    for (int i = start; i < end - 1; ++i) {
      if (context->spans(i).is_separator()) context->mutable_spans(i)->set_segment_id(0);
    }
    // Unfinished words are dropped behind the first candidate, which has set the reach and stays.
    // The caller has made sure that there is one.
    const auto is_completion = std::mem_fn(&DecodedCandidate::ends_with_word_piece);
    candidates->erase(std::remove_if(candidates->begin() + 1, candidates->end(), is_completion),
                      candidates->end());
  } else if (!in_.keeps_letters && IsGestureBehindLetters(*context, end - 1)) {
    num_groups = 2;  // other words for both are offered all the same
  }
  context->set_start_of_composing_span_index(start);
  for (DecodedCandidate& candidate : *candidates) KeepLastSpanGroups(num_groups, &candidate);
  // Candidates that differed in earlier words may have become equal: "in the" and "on the" both
  // end up as "the" when one group is kept.
  RemoveDuplicateCandidates(candidates);
}

// The typed words are prepared once and shared by all candidates. Separators get an empty entry so
// that the word for span i stands at i - run_start.
void PostCorrection::PriceEdits(const InputContext& context, Candidates* candidates) const {
  std::vector<TypedWord> typed_words;  // one for each span of the run, empty for separators
  for (int i = in_.run_start; i < context.spans_size(); ++i) {
    typed_words.push_back(context.spans(i).is_separator() ? TypedWord()
                                                          : MakeTypedWord(context.spans(i)));
  }
  for (DecodedCandidate& candidate : *candidates) {
    ApplyEditPenalties(context, typed_words, &candidate);
  }
}

// Looks for the first candidate that may stand in for the typed word and moves it to the front.
// Those before it lose the right to autocorrect. If none qualifies, that holds for the whole list,
// and the order stays.
void PostCorrection::LetMeantWordLead(const InputContext& context, Candidates* candidates) const {
  const TextSpan& span = context.spans(context.end_of_composing_span_index() - 1);
  if (span.is_separator() || span.has_transliteration() || IsGestureSpan(span)) return;
  const TypedWord typed = MakeTypedWord(span);
  // Words of several spans have been judged, and Chinese ones are no corrections.
  const auto may_lead = [&](const DecodedCandidate& candidate) {
    return CountSpans(candidate) != 1 || StartsWithChineseOrJapanese(candidate.text()) ||
           MayReplace(typed, candidate.text());
  };
  const int leader = absl::c_find_if(*candidates, may_lead) - candidates->begin();
  for (int i = 0; i < leader; ++i) (*candidates)[i].set_no_autocorrect(true);
  if (leader == 0 || leader == candidates->size()) return;
  const auto begin = candidates->pointer_begin();
  // Moves one candidate and keeps the order of the others: with leader 2, A B C D becomes C A B D.
  // Scores of -1, -2 and -3 for A, B and C then become -3 for C and -3.01 for both A and B, so
  // that they agree with the new order.
  std::rotate(begin, begin + leader, begin + leader + 1);
  for (int i = 1; i <= leader; ++i) {
    (*candidates)[i].set_score((*candidates)[0].score() - kLittleLessLikely);
  }
}

// Decides whether `text` may replace the typed word unasked, both for the last word and, through
// MayCorrectSpan, for earlier ones. If the two differ in case alone, MayHaveCapitalsOf has the
// only say; otherwise a single objection below is enough to refuse.
bool PostCorrection::MayReplace(const TypedWord& typed, std::string_view text) const {
  const std::string lower_text = in_.language_utils.ToLowerCase(text);
  if (lower_text == typed.lower_case) return MayHaveCapitalsOf(typed.text, text);
  // What he wrote once may be a slip, too.
  if (TimesTyped(text) == 1 && CostInAnyCase(text) == kInfinity) return false;
  // Who types "then" has hit no letter too many behind "the". But "too" is soon typed for "to".
  const bool is_longer = !typed.is_guess && !text.empty() &&
                         absl::StartsWith(typed.lower_case, lower_text) &&
                         typed.lower_case.back() != lower_text.back();
  if (is_longer && CostOf(typed.lower_case) < kInfinity) return false;
  // Accents are left out everywhere: "c'e" is made of words and means "c'è".
  const bool has_its_letters = ToLowerBaseFormCodepoints(text) == typed.letters;
  // The possessive of a user's own word is kept like the word itself. Without the ending this is
  // just the typed text again.
  const std::string_view owner = StdSv(absl::StripSuffix(Sv(typed.text), "'s"));
  return !IsStretched(typed.letters, text) && !IsOwnWord(typed.text) && !IsOwnWord(owner) &&
         (has_its_letters || !IsMadeOfLikelierWords(typed.text, text));
}

// Chooses between spellings of one word that differ in capitals; the caller has compared the lower
// case. What the languages know is weighed against how often the user wrote each form.
bool PostCorrection::MayHaveCapitalsOf(std::string_view typed, std::string_view text) const {
  const std::string lower_text = in_.language_utils.ToLowerCase(text);
  const std::string name = in_.language_utils.ToTitleCase(lower_text);
  const int32_t times = TimesTyped(text);
  const int32_t times_typed = TimesTyped(typed);
  const bool is_word = CostOf(typed) < kInfinity;
  // What was typed may lead unless no language has it and the user writes it with one leading
  // capital more often: with "kitty" typed once and "Kitty" three times, "kitty" may not.
  if (text == typed) return is_word || TimesTyped(name) <= times;
  // A known spelling wins over an unknown one unless the user insists: if he typed his form twice
  // and the known one once, his stays.
  if (CostOf(text) < kInfinity) return is_word || times_typed < kOften || times_typed < times;
  // No language has this spelling, so it must have been typed at least as often as the other. One
  // that was seen a single time must also have plain capitals, since "kITty" is more likely a
  // slip.
  return times >= times_typed && (times != 1 || text == name || text == lower_text);
}

// Tells whether the user drew out a word on purpose, as in "sooo", so that `text` should not
// replace it. Letters are in base form. Without three equal letters in a row the answer is false;
// with them, `text` has to explain the third letter as a slip.
bool PostCorrection::IsStretched(const std::vector<int32_t>& typed, std::string_view text) const {
  // Searches from the back and leaves `end` just behind the three: 4 for both "sooo" and "sooon",
  // though only the first one ends with them.
  size_t end = typed.size();  // of the last three equal letters
  while (end > 2 && (typed[end - 1] != typed[end - 2] || typed[end - 1] != typed[end - 3])) --end;
  if (end <= 2) return false;
  const bool ends_word = end == typed.size();
  const float cost = CostInAnyCase(text);
  const auto cost_of = [this](const std::vector<int32_t>& letters) {
    return CostInAnyCase(CodepointsToUtf8(letters));
  };

  std::vector<int32_t> fewer = typed;
  fewer.erase(fewer.begin() + (end - 1));
  if (CountInsertedConnectors(text, fewer) >= 0) {
    // Inside a word the third letter is taken for a slip, so "helllo" may become "hello".
    if (!ends_word) return false;
    while (fewer.size() > 1 && fewer.back() == fewer.end()[-2]) fewer.pop_back();
    // At the end, the word with a single last letter is compared, too. For "sooo" and the text
    // "soo" that is "so": if it costs less, the user was stretching "so". For "alll" and "all" it
    // is "al", which would have to be cheaper than "all" to block the correction.
    return fewer.size() == 1 || cost_of(fewer) < cost;
  }

  const std::vector<int32_t> meant = ToLowerBaseFormCodepoints(text);
  // From here on, a slip means one wrong letter, not one too many, so the number of letters has to
  // agree.
  if (meant.size() != typed.size() || text.find(' ') != text.npos) return true;
  // Leaving out a letter is the simpler explanation; the wrong letter has to be cheaper by more
  // than kWrongLetterCost.
  if (cost_of(fewer) < cost + kWrongLetterCost) return true;
  if (ends_word && (meant.back() != typed.back() || cost >= kUsualWordCost)) return true;
  // Counts the places where the letters differ and allows one. "sttting" and "sitting" differ in
  // the second letter alone, so that correction passes if "stting" is no word.
  return std::inner_product(typed.begin(), typed.end(), meant.begin(), 0, std::plus<>(),
                            std::not_equal_to<>()) > 1;
}

// Protects typed compounds, possessives and elided forms whose parts are known words. Anything
// without "'s" at the end, an apostrophe or a hyphen is not its concern.
bool PostCorrection::IsMadeOfLikelierWords(std::string_view typed, std::string_view text) const {
  absl::string_view stem = Sv(typed);
  if (!absl::ConsumeSuffix(&stem, "'s") && stem.find_first_of("'-") == stem.npos) return false;
  float cost = 0;  // of the rarest one
  // Each part between hyphens is split at its first apostrophe, and what stands before that must
  // be an elided word. The dearest part counts: parts that cost 3 and 5 make 5, which keeps the
  // typed word against a text that costs 7.
  for (const absl::string_view part : absl::StrSplit(stem, '-')) {
    const std::vector<absl::string_view> words = absl::StrSplit(part, absl::MaxSplits('\'', 1));
    if (words.size() == 2 && !IsElided(StdSv(words[0]))) return false;
    cost = std::max(cost, CostInAnyCase(StdSv(words.back())));
  }
  // A part that no language knows makes the cost infinite, and the typed word gets no protection
  // here. On a tie it is kept.
  return cost < kInfinity && cost <= CostOf(text);
}

// Looks for a usual word that differs by one final vowel: "l" passes through "le" or "la", and
// "qu" through "que".
bool PostCorrection::IsElided(std::string_view word) const {
  return absl::c_any_of(std::string_view("aeio"), [&](char vowel) {
    return CostInAnyCase(std::string(word) + vowel) < kUsualWordCost;
  });
}

bool PostCorrection::IsOwnWord(std::string_view word) const {
  const std::string lower_case = in_.language_utils.ToLowerCase(word);
  const std::string name = in_.language_utils.ToTitleCase(lower_case);
  // The largest count of four spellings is taken, so kInDictionary is recognised only as long as
  // no count exceeds it.
  const int32_t times = std::max({TimesTyped(word), TimesTyped(lower_case), TimesTyped(name),
                                  TimesTyped(in_.language_utils.ToUpperCase(word))});
  // A frequent word counts as the user's own only if no language has it in lower case. Known words
  // have to stand on their cost.
  return times == lm::kInDictionary || (times >= kOften && CostOf(lower_case) == kInfinity);
}

// The highest count among the languages and not their sum; 0 without decoders.
int32_t PostCorrection::TimesTyped(std::string_view word) const {
  int32_t times = 0;
  for (const auto& decoder : in_.decoders) times = std::max(times, decoder->TimesTyped(word));
  return times;
}

// The price in the language where the word is cheapest, for exactly this spelling. Infinity means
// that no loaded language has it, which callers use as the test for an unknown word.
float PostCorrection::CostOf(std::string_view word) const {
  float cost = kInfinity;
  for (const auto& decoder : in_.decoders) {
    cost = std::min(cost, decoder->SegmentWord(word).value_or(kInfinity));
  }
  return cost;
}

// Finds words that a language lists with a capital although they were typed small, and the
// reverse. Spellings in capitals throughout are tried only if `word` is one.
float PostCorrection::CostInAnyCase(std::string_view word) const {
  const auto& utils = in_.language_utils;
  const std::string lower_case = utils.ToLowerCase(word);
  return std::min({CostOf(word), CostOf(lower_case), CostOf(utils.ToTitleCase(lower_case))});
}

// lower_case keeps accents while letters drops them, so "è" and "e" differ in the first and agree
// in the second. PriceEdit needs both to tell another form of a letter from another letter.
PostCorrection::TypedWord PostCorrection::MakeTypedWord(const TextSpan& span) const {
  const std::string& text = TextSpanLiteral(span);
  return {text, in_.language_utils.ToLowerCase(text), ToLowerBaseFormCodepoints(text),
          IsGestureSpan(span)};
}

// One word of a candidate beside the typed word at its first span. It refers to the latter without
// a copy, so it must not outlive the list that ApplyEditPenalties was given.
struct PostCorrection::Edit {
  const TypedWord& typed;
  std::string_view word;
  std::string lower_word;
  int locale_id;
};

struct PostCorrection::ScoreChange {
  void Charge(ScoreReason reason, double price) {
    // These are named even where a model asks nothing for them.
    constexpr int64_t kAlwaysNamed = kOtherCharacter | kOtherWord | kNearShiftKey;
    if (price == 0 && (reason & kAlwaysNamed) == 0) return;
    // A positive price lowers the score and a negative one raises it. Prices for the same reason
    // add up over the words of a candidate, while the reason is a bit that is set once.
    delta -= price;
    reasons |= reason;
  }

  float delta = 0;
  int64_t reasons = 0;
};

void PostCorrection::ApplyEditPenalties(const InputContext& context,
                                        const std::vector<TypedWord>& typed_words,
                                        DecodedCandidate* candidate) const {
  ScoreChange change;
  // A single group of Chinese or Japanese is not compared with the typed letters. It pays one
  // fixed price from the second character on.
  if (StartsWithChineseOrJapanese(candidate->text()) && CountSpanGroups(*candidate) == 1) {
    if (Utf8LengthInChars(candidate->text()) >= 2) {
      change.Charge(kCjkCandidate,
                    in_.decoders.Params(candidate->locale_id()).cjk_candidate_penalty());
    }
    AddScores(0, change.delta, change.reasons, candidate);
    return;
  }
  for (CandidateAlignmentIterator it(*candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
       it.Next()) {
    // The spans of the units before this one lead to its first span, so the candidate has to begin
    // at run_start.
    const int index = in_.run_start + it.count_before(AlignmentEntry::ALIGNMENT_SPANS);
    // Units without a word have nothing to price, and a candidate may count more spans than the
    // context has.
    if (it.words() == 0 || index >= context.spans_size()) continue;
    if (context.spans(index).is_separator()) continue;
    const Edit edit = {typed_words[index - in_.run_start], it.text(),
                       in_.language_utils.ToLowerCase(it.text()), candidate->locale_id()};
    PriceEdit(edit, &change);
    // subspan() shortens a length that goes beyond the end, and the check of `index` above keeps
    // the start inside. A unit over several spans is priced against the first, so whether it may
    // join them is asked separately.
    const auto parts = absl::MakeConstSpan(typed_words).subspan(index - in_.run_start, it.spans());
    if (parts.size() > 1 && !MayJoin(parts, it.text())) candidate->set_no_autocorrect(true);
  }
  if ((change.reasons & kNearShiftKey) != 0) candidate->set_skip_autocorrect_validation(true);
  AddScores(0, change.delta, change.reasons, candidate);
}

// Spans may be joined if their letters in a row give the word, apart from inserted connectors:
// "can" and "t" make "can't". Empty entries of separators add nothing.
bool PostCorrection::MayJoin(absl::Span<const TypedWord> parts, std::string_view word) {
  std::vector<int32_t> letters;
  for (const TypedWord& part : parts) {
    const bool is_small = part.text == part.lower_case;
    // A capital in a later part suggests a word of its own, so the part must appear in the result
    // as typed: "foo" and "Bar" may become "fooBar" but not "foobar". The first part is exempt.
    if (!letters.empty() && !is_small && word.find(part.text) == word.npos) return false;
    letters.insert(letters.end(), part.letters.begin(), part.letters.end());
  }
  return CountInsertedConnectors(word, letters) >= 0;
}

// Collects the prices of all differences between one word and what was typed. They are not
// exclusive: "Don't" for "dont" is charged for the inserted connector and for the capital.
void PostCorrection::PriceEdit(const Edit& edit, ScoreChange* change) const {
  const auto& [typed, word, lower_word, locale_id] = edit;
  PersonalizedDecoder& decoder = in_.decoders.Get(locale_id);
  const fst::FstModelParams& params = decoder.GetFstModelParams();
  const bool is_letter = typed.letters.size() == 1;
  // To better what a gesture typed changes nothing that the user typed.
  const int connectors = typed.is_guess ? 0 : CountInsertedConnectors(word, typed.letters);
  // For a single letter an added connector already makes it something else, while a longer word
  // pays the lower branch for connectors and counts as another word only at -1.
  const bool is_other = is_letter ? connectors != 0 : connectors < 0;
  const bool has_capitals = word != lower_word;

  if (is_letter && is_other) {
    change->Charge(kOtherCharacter, params.single_char_span_change_penalty());
  }
  // The base letters agree but the lower case does not, as with "è" for "e". The price is held at
  // 0 or above so that the parameter cannot turn it into a reward.
  if (is_letter && !is_other && lower_word != typed.lower_case) {
    change->Charge(kOtherFormOfCharacter,
                   std::max(0.f, in_.experiment_params.single_char_accent_penalty()));
  }
  if (!is_letter && is_other) {
    change->Charge(kOtherWord, decoder.GetWordFeatures(typed.text)
                                   ? params.featured_span_change_penalty()
                                   : params.span_change_penalty());
  }
  if (!is_letter && connectors > 0) {
    change->Charge(kInsertedConnectors, params.connector_insertion_penalty());
  }
  // Applies only where the user typed small letters throughout. A capital he typed himself is not
  // charged as a change of case.
  if (has_capitals && typed.text == typed.lower_case && !typed.text.empty() && !typed.is_guess) {
    change->Charge(kCaseChange, decoder.IsWordInMainLm(lower_word)
                                    ? params.case_change_penalty_in_vocab()
                                    : params.case_change_penalty_oov());
  }
  // "I" for "i" is as one writes it, and no shouting.
  const bool is_just_written_large = is_letter && lower_word == typed.lower_case &&
                                     decoder.IsWordInMainLm(word) &&
                                     !decoder.IsWordInMainLm(lower_word);
  if (has_capitals && !is_just_written_large && in_.language_utils.IsUpperCase(word)) {
    change->Charge(kAllCapitals, params.capitalized_word_penalty());
  }
  if (word.find('-') != std::string_view::npos) {
    change->Charge(kHyphenated, params.hyphenated_word_penalty());
  }
  if (typed.text != typed.lower_case &&
      in_.language_utils.MatchesMarkedCapitals(typed.text, word, in_.near_key_codes)) {
    // Charge() subtracts the price, so the negated omission_cost is added to the score as it
    // stands.
    change->Charge(kNearShiftKey, -params.bikey_model_params().omission_cost());
  }
}

// Drops candidates that are too far behind the best ordinary word. It relies on the sorted list,
// where the first ordinary candidate is also the best one, and removes nothing if there is none.
void PostCorrection::PruneCandidates(bool starts_sentence, std::string_view composing_text,
                                     Candidates* candidates) const {
  const auto is_ordinary = [](const DecodedCandidate& candidate) {
    return candidate.partial_selection_length() == 0 &&
           candidate.kind() == DecodedCandidate::KIND_WORD;
  };
  const auto best = std::find_if(candidates->begin(), candidates->end(), is_ordinary);
  if (best == candidates->end()) return;
  const fst::FstModelParams& params = in_.decoders.Params(in_.active_locale_id);
  // With a best score of -2 and a margin of 5, candidates below -7 are weak; one at exactly -7
  // stays.
  const float threshold = best->score() - params.result_prune_margin();
  float other_threshold = threshold;
  if (in_.decoders.size() > 1 && in_.active_locale_id != 0 && !starts_sentence &&
      in_.language_utils.IsLanguageLevelBelow3ForIndex(in_.active_locale_id)) {
    // Other languages can get a stricter limit but not a looser one: with a margin of 3 it is -5
    // in the same example, and with a margin of 8 it stays at -7.
    other_threshold = std::max(threshold, best->score() - params.other_language_prune_margin());
  }
  const std::string typed = in_.language_utils.ToLowerCase(composing_text);
  const auto is_weak = [&](const DecodedCandidate& candidate) {
    const bool is_active = candidate.locale_id() == in_.active_locale_id;
    // Partial selections and special kinds are exempt in the active language only.
    if (is_active && !is_ordinary(candidate)) return false;
    if (!(candidate.score() < (is_active ? threshold : other_threshold))) return false;
    // Short single words stay despite a low score.
    if (CountWords(candidate) == 1 &&
        Utf8LengthInChars(candidate.text()) < params.prune_exempt_length()) {
      return false;
    }
    // What was typed stays available, whatever its capitals.
    return in_.language_utils.ToLowerCase(candidate.text()) != typed;
  };
  EraseIf(candidates, is_weak);
}

// Earlier words

bool PostCorrection::MaybePostCorrect(const InputContext& context,
                                      const Candidates& candidates) const {
  const int end = context.end_of_composing_span_index();
  // Covers the last span and as many before it as the window has: with end 6 and window 2, spans 3
  // to 5. One span that the user edited or reverted rules out the whole correction.
  for (int i = std::max(0, end - in_.decoders.StreamingWindow() - 1); i < end; ++i) {
    const TextSpan& span = context.spans(i);
    // The space before a word remembers the correction that was deleted there.
    if (span.has_deleted_span() || GetDeletedSpanBefore(context, i) != nullptr ||
        span.source() == TextSpan::USER_EDIT || span.source() == TextSpan::REVERT) {
      VLOG(2) << "No post correction: user edited span";
      return false;
    }
  }
  if (!in_.language_utils.IsLowerCase(context.spans(end - 1).text())) {
    VLOG(2) << "No post correction: last span capitalized";
    return false;
  }
  // As the list is sorted, these are the best candidate with several words and the best with one.
  const auto several = std::find_if(candidates.begin(), candidates.end(), IsMultiWordCandidate);
  if (several == candidates.end()) return false;
  const auto single = std::find_if_not(candidates.begin(), candidates.end(), IsMultiWordCandidate);
  if (several->ends_with_word_piece()) {
    VLOG(2) << "No post correction: completion";
    return false;
  }
  bool is_small_gain = false;
  if (IsGestureBehindLetters(context, end - 1)) {
    // The gesture needs no score margin, but the candidate with several words has to be first
    // outright.
    if (in_.keeps_letters || several != candidates.begin()) return false;
  } else if (single != candidates.end()) {
    const double wanted =
        in_.decoders.Params(several->locale_id()).post_correction_min_improvement() +
        single->score();
    // With a single word at -5, a minimum improvement of 1 and an offset of 0.4, the limit is
    // -4.4. A score of -4.5 is refused. One of -4.2 passes, but as a small gain, which
    // MayCorrectSpan accepts only for spans that were autocorrected before.
    if (several->score() <
        wanted - in_.experiment_params.post_correction_min_improvement_offset()) {
      VLOG(2) << "No post correction: min_improvement " << several->score() << " "
              << single->score();
      return false;
    }
    // The scores of the language model are compared only if both candidates come from the same
    // decoder.
    if (several->locale_id() == single->locale_id() && several->lm_score() < single->lm_score()) {
      VLOG(2) << "No post correction: lm_score " << several->lm_score() << " "
              << single->lm_score();
      return false;
    }
    is_small_gain = several->score() < wanted;
  }
  int last = end - 1;  // span of the group
  // Walks from the back because trimming may have cut off leading words, so only the ends of
  // candidate and context are sure to line up. `last` has to move before the iterator, by the size
  // of the group just seen: after a group of 2 spans at span 4 comes span 2.
  for (CandidateAlignmentIterator it(*several, AlignmentEntry::ALIGNMENT_END,
                                     CandidateAlignmentIterator::kBackward);
       !it.done() && last >= 0; last -= it.spans(), it.Next()) {
    const TextSpan& span = context.spans(last);
    if (it.spans() < 1 || span.is_separator() || it.text() == span.text()) continue;
    if (!MayCorrectSpan(span, it.text(), is_small_gain)) return false;
  }
  return true;
}

// Each test can refuse alone, and they change nothing, so their order decides only which reason is
// logged. The caller passes just the spans whose text would change.
bool PostCorrection::MayCorrectSpan(const TextSpan& span, std::string_view text,
                                    bool needs_autocorrected) const {
  const auto refuse = [](std::string_view reason) {
    VLOG(2) << "No post correction: " << reason;
    return false;
  };
  // A span that was corrected once may change again, but not if its original had already replaced
  // another.
  if (span.original_span().has_original_span()) return refuse("multiple nested original spans");
  if (needs_autocorrected && span.source() != TextSpan::AUTO_CORRECTION) {
    return refuse("score gap required autocorrected original spans");
  }
  if (in_.experiment_params.post_correction_same_base_form() &&
      in_.language_utils.FoldForComparison(text) !=
          in_.language_utils.FoldForComparison(span.text())) {
    return refuse("spans are non equivalent under ToBaseFormNoConnectors");
  }
  if (!in_.language_utils.LanguageUtilsForIndex(span.locale_id())->IsLanguageLevelBelow1()) {
    return refuse("provisional decoder");
  }
  if (!MayReplace(MakeTypedWord(span), text)) return refuse("the user means it");
  if (ContainsDigitOrSeparator(span.text())) {
    return refuse("span contains digit or word separator");
  }
  // Capitals that the position does not explain are taken as meant. At a sentence start, a leading
  // one is allowed.
  if (!in_.language_utils.IsLowerCase(span.text()) &&
      !(span.starts_sentence() && in_.language_utils.IsTitleCase(span.text()))) {
    return refuse("non-positionally capitalized");
  }
  // The capital may come from the sentence start.
  const bool is_word =
      in_.decoders.IsInAnyMainLm(text) ||
      (span.starts_sentence() && in_.decoders.IsInAnyMainLm(in_.language_utils.ToLowerCase(text)));
  if (!is_word) VLOG(2) << "No post correction: !in_vocab " << text;
  return is_word;
}

// A single digit or separator anywhere is enough, as in "b4". The text is taken apart by code
// points because IsDigitString judges a whole string.
bool PostCorrection::ContainsDigitOrSeparator(std::string_view text) const {
  return absl::c_any_of(CodepointsFromUtf8(text), [&](int32_t codepoint) {
    return in_.language_utils.IsDigitString(CodepointsToUtf8({codepoint})) ||
           in_.language_utils.IsSeparator(codepoint);
  });
}

// Tells whether the first candidate is so far ahead that streaming can start anew with the next
// span. The first rival that counts decides; without one the answer is yes. An unfinished word or
// several words in front mean that the text is still open, hence no.
bool PostCorrection::ResetStreamingOnNextSpan(const Candidates& candidates) const {
  if (candidates.empty()) return true;
  const DecodedCandidate& top = candidates[0];
  if (top.ends_with_word_piece() || IsMultiWordCandidate(top)) return false;
  // With a top score of -2 and a margin of 3, the rival has to be below -5.
  const float score_to_beat =
      top.score() - in_.decoders.Params(in_.active_locale_id).reset_streaming_score_margin();
  const bool counts_completions = in_.experiment_params.override_skip_silence_cost();
  for (auto candidate = candidates.begin() + 1; candidate != candidates.end(); ++candidate) {
    const bool is_completion = candidate->ends_with_word_piece();
    // The same word again, perhaps from another language, is no rival. A completion with the same
    // text still is, since it may go on differently.
    if (candidate->text() == top.text() && is_completion == top.ends_with_word_piece()) continue;
    const fst::FstModelParams& params = in_.decoders.Params(candidate->locale_id());
    float score = candidate->score();
    if (top.locale_id() == in_.active_locale_id && candidate->locale_id() != in_.active_locale_id) {
      // A rival at -6 with a cost of 1.5 counts as -4.5, which is not below -5, so streaming goes
      // on.
      score += params.language_switch_cost();
    }
    if (is_completion) {
      // Completions are passed over unless the experiment counts them, in which case they get an
      // offset of their own.
      if (!counts_completions) continue;
      score += params.reset_streaming_completion_offset();
      VLOG(2) << "ResetStreamingOnNextSpan(completion): " << candidate->text()
              << " score: " << score << " < score_to_beat: " << score_to_beat;
      return score < score_to_beat;
    }
    if (IsMultiWordCandidate(*candidate)) continue;
    VLOG(2) << "ResetStreamingOnNextSpan: score: " << score
            << " < score_to_beat: " << score_to_beat;
    return score < score_to_beat;
  }
  VLOG(2) << "ResetStreamingOnNextSpan: no viable completion or correction";
  return true;
}

}  // namespace decoder
}  // namespace keyboard
