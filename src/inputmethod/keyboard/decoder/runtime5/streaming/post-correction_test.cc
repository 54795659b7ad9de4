/*
 * Checks how PostCorrection treats candidates for several typed words, with small scripted
 * dictionaries as its languages. The fixture sets up English and German with round margins, so
 * that a score can be placed just inside or just outside a limit. The tests are tables: a loop
 * builds fresh inputs for a case, calls one public method and compares the outcome. One test
 * covers the permission to correct earlier words, one the clearness of a word, and two the
 * thinning and cutting of the list, the last of them also what becomes of the context.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/post-correction.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/language-decoders.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/scripted-language.h"
#include "testing/span-groups.h"

namespace keyboard {
namespace decoder {
namespace {

// Higher scores are better, and locale 1 is the language in use. A group stands for one typed span
// unless it gives a number: {"the", 3} takes the place of three spans, and {" ", 0} is a space
// that has none.
DecodedCandidate Phrase(const std::vector<SpanGroup>& groups, float score) {
  DecodedCandidate candidate = CandidateOf(groups);
  candidate.set_score(score);
  candidate.set_locale_id(1);
  return candidate;
}

// "on teh mat" was typed, and "on the mat" is by just enough better than "mat" alone.
struct Typed {
  // Separators are spans too: "on" is 0, "teh" 2 and "mat" 4. The context must be declared before
  // the two pointers, since members are initialized in that order.
  InputContext context = ContextOf("on| |teh| |[mat^]");
  // Points into this object's own context, so a copy of Typed would still change the one it was
  // copied from. The cases get it by reference.
  TextSpan* teh = context.mutable_spans(2);
  TextSpan* mat = context.mutable_spans(4);
  // The phrase leads the word by 2, which is enough; at -1.5 the lead of 1.5 is refused below.
  DecodedCandidate phrase = Phrase({"on", " ", "the", " ", "mat"}, -1);
  DecodedCandidate word = Phrase({"mat"}, -3);
  DecoderExperimentParams switches;

  // Makes "mat" a gesture right behind the letters "teh". Without the space "mat" moves to 3, and
  // the end of the region, one past its last span, becomes 4. The phrase is built again because
  // its last space now stands for no span.
  void SpellWithGesture() {
    context.mutable_spans()->DeleteSubrange(3, 1);
    context.set_end_of_composing_span_index(4);
    context.mutable_spans(3)->set_source(TextSpan::GESTURE);
    phrase = Phrase({"on", " ", "the", {" ", 0}, "mat"}, -1);
  }
  void CorrectTo(const char* text) { phrase = Phrase({"on", " ", text, " ", "mat"}, -1); }
};

// English, with German on trial beside it.
class PostCorrectionTest : public ::testing::Test {
 protected:
  // The members are declared in the order they need: decoding_context_ exists before languages_
  // takes its address, and outlives it. The cases name English by locale id 1 and German by 2.
  PostCorrectionTest() : languages_(MakeLanguageUtils(&decoding_context_, LanguageParams("en"))) {
    KeyboardLanguageParams on_trial = LanguageParams("de");
    on_trial.mutable_provisional_decoding_rules()->set_mode(ProvisionalDecodingRules::LEVEL_1);
    languages_.AddDelegate(MakeLanguageUtils(&decoding_context_, on_trial));
    languages_.AddLanguage("en");
    languages_.AddLanguage("de");
    // Each of the two words is known to one decoder only, so "der" is a word of the other language
    // and "thx" a word of none. Both know "téh", which differs from the typed "teh" by its accent
    // alone.
    for (const std::string_view known : {"the", "der"}) {
      auto decoder = std::make_unique<fixtures::ScriptedLanguage>();
      decoder->words = {{std::string(known), 1}, {"t\u00e9h", 1}};
      // A lead of 1.9 over the next word is too close, one of 2.1 is clear.
      decoder->params.set_reset_streaming_score_margin(2);
      // Given back to a rival in the other language before the comparison: "der" at -4.9 counts as
      // -2.9, only 1.9 behind "the" at -1.
      decoder->params.set_language_switch_cost(2);
      // Added to the score of a completion where completions count: -0.5 becomes -2.5, which is
      // 1.5 behind -1 and too close.
      decoder->params.set_reset_streaming_completion_offset(-2);
      decoder->params.set_span_change_penalty(0);
      // Measured from the best whole word: when that has -1, -5.9 stays and -6.1 goes.
      decoder->params.set_result_prune_margin(5);
      // The narrower limit for the other language within a sentence: -2.9 stays and -3.1 goes.
      decoder->params.set_other_language_prune_margin(2);
      // Single words shorter than this stay at any score: "he" does, "then" with its four letters
      // does not.
      decoder->params.set_prune_exempt_length(4);
      decoders_.Add(std::move(decoder));
    }
  }

  // The result refers to the switches and to the fixture's members without owning them. After
  // Make({}) the switches last only to the end of that expression, so the call on the result has
  // to be part of it.
  PostCorrection Make(const DecoderExperimentParams& switches) const {
    return PostCorrection({decoders_, languages_, switches, no_keys_, /*active_locale_id=*/1, 0});
  }

  DecodingContext decoding_context_;
  LanguageUtilsDelegator languages_;
  LanguageDecoders decoders_;
  const std::set<int32_t> no_keys_;
};

TEST_F(PostCorrectionTest, CorrectsEarlierWordsUnlessSomethingSpeaksAgainstIt) {
  const struct {
    std::string_view name;
    // Calling a mutable_ accessor is enough to make a message field present, so some cases set a
    // mark without filling it in.
    std::function<void(Typed&)> change;
    bool corrects;
  } kCases[] = {
      {"nothing", [](Typed&) {}, true},

      // What the user did himself stays, as far back as corrections reach.
      {"edited", [](Typed& t) { t.teh->set_source(TextSpan::USER_EDIT); }, false},
      {"reverted", [](Typed& t) { t.teh->set_source(TextSpan::REVERT); }, false},
      {"deleted from", [](Typed& t) { t.teh->mutable_deleted_span(); }, false},
      {"deleted and typed again",
       [](Typed& t) { t.context.mutable_spans(1)->mutable_deleted_span(); }, false},
      {"the last word edited", [](Typed& t) { t.mat->set_source(TextSpan::USER_EDIT); }, false},
      {"edited before", [](Typed& t) { t.context.mutable_spans(1)->set_source(TextSpan::REVERT); },
       true},
      {"a capital in the last word",
       [](Typed& t) {
         t.mat->set_text("Mat");
         t.phrase = Phrase({"on", " ", "the", " ", "Mat"}, -1);
       },
       false},

      // The phrase has to be complete, and better than the word alone.
      {"no phrase", [](Typed& t) { t.phrase = t.word; }, false},
      {"no word", [](Typed& t) { t.word = t.phrase; }, true},
      {"unfinished", [](Typed& t) { t.phrase.set_ends_with_word_piece(true); }, false},
      {"hardly better",
       [](Typed& t) {
         // The source is set so that only the switch tells this case from "hardly better,
         // corrected before".
         t.phrase.set_score(-1.5);
         t.teh->set_source(TextSpan::AUTO_CORRECTION);
       },
       false},
      {"unlikely words", [](Typed& t) { t.phrase.set_lm_score(-1); }, false},
      {"unlikely words of another language",
       [](Typed& t) {
         // The lm_score counts only against a word of the same language, so the same -1 does no
         // harm here.
         t.phrase.set_lm_score(-1);
         t.word.set_locale_id(2);
       },
       true},

      // Letters right before a gesture are read together with it for the first time.
      {"a little better, before a gesture",
       [](Typed& t) {
         // Between typed words the lead of 0.1 would be too small, and the lm_score would rule the
         // phrase out as well.
         t.SpellWithGesture();
         t.phrase.set_score(-2.9);
         t.phrase.set_lm_score(-1);
       },
       true},
      {"worse, before a gesture",
       [](Typed& t) {
         // The scores move along with the candidates: "mat" now leads with -3, and the phrase
         // follows with -1. The leading one covers no earlier word, so there is nothing to
         // correct.
         t.SpellWithGesture();
         std::swap(t.phrase, t.word);
       },
       false},

      // With the switch less will do, but only to correct a correction.
      {"hardly better, as typed",
       [](Typed& t) {
         // The offset makes a lead of 1.5 enough, but "teh" is not an AUTO_CORRECTION here and
         // still needs the full one.
         t.switches.set_post_correction_min_improvement_offset(1);
         t.phrase.set_score(-1.5);
       },
       false},
      {"hardly better, corrected before",
       [](Typed& t) {
         t.switches.set_post_correction_min_improvement_offset(1);
         t.phrase.set_score(-1.5);
         t.teh->set_source(TextSpan::AUTO_CORRECTION);
       },
       true},
      {"much better, as typed",
       [](Typed& t) { t.switches.set_post_correction_min_improvement_offset(1); }, true},

      // Each word that changes must be one that may.
      {"corrected once", [](Typed& t) { t.teh->mutable_original_span(); }, true},
      {"corrected twice", [](Typed& t) { t.teh->mutable_original_span()->mutable_original_span(); },
       false},
      {"other letters", [](Typed& t) { t.switches.set_post_correction_same_base_form(true); },
       false},
      {"other accents",
       [](Typed& t) {
         t.switches.set_post_correction_same_base_form(true);
         t.CorrectTo("t\u00e9h");
       },
       true},
      {"a language on trial", [](Typed& t) { t.teh->set_locale_id(2); }, false},
      {"a digit", [](Typed& t) { t.teh->set_text("te4"); }, false},
      {"letters that are meant", [](Typed& t) { t.teh->set_text("thhhe"); }, false},
      {"a separator inside", [](Typed& t) { t.teh->set_text("te.h"); }, false},
      {"a capital", [](Typed& t) { t.teh->set_text("Teh"); }, false},
      {"the capital of a sentence",
       [](Typed& t) {
         t.teh->set_text("Teh");
         t.teh->set_starts_sentence(true);
       },
       true},
      {"capitals in a sentence's first word",
       [](Typed& t) {
         // The start of a sentence excuses the first capital only; the last one still counts as
         // meant.
         t.teh->set_text("TeH");
         t.teh->set_starts_sentence(true);
       },
       false},
      {"no word of any language", [](Typed& t) { t.CorrectTo("thx"); }, false},
      {"a word of another language", [](Typed& t) { t.CorrectTo("der"); }, true},
      {"no word with this capital", [](Typed& t) { t.CorrectTo("The"); }, false},
      {"a word with the capital of a sentence",
       [](Typed& t) {
         t.CorrectTo("The");
         t.teh->set_starts_sentence(true);
       },
       true},

      // What stays as it is need not be a word, nor what stands between words.
      {"an unknown word that stays",
       [](Typed& t) {
         // The digit would forbid changing this word, but the phrase repeats it, so it is not
         // judged.
         t.context.mutable_spans(0)->set_text("x4");
         t.phrase = Phrase({"x4", " ", "the", " ", "mat"}, -1);
       },
       true},
      {"another separator", [](Typed& t) { t.context.mutable_spans(3)->set_text("-"); }, true},
      {"a space that nobody typed",
       [](Typed& t) {
         t.context.mutable_spans()->DeleteSubrange(3, 1);
         t.context.set_end_of_composing_span_index(4);
         t.phrase = Phrase({"on", " ", "the", {" ", 0}, "mat"}, -1);
       },
       true},
  };

  for (const auto& c : kCases) {
    Typed typed;
    c.change(typed);
    // The order matters: the first candidate is taken as the best one, and the list is const, so
    // it is not sorted on the way.
    Candidates candidates;
    *candidates.Add() = typed.phrase;
    *candidates.Add() = typed.word;
    EXPECT_EQ(Make(typed.switches).MaybePostCorrect(typed.context, candidates), c.corrects)
        << c.name;
  }
}

TEST_F(PostCorrectionTest, ClearWordsAreNotLookedBackOn) {
  const auto word = [](const char* text, float score) { return Phrase({text}, score); };
  const auto unfinished = [](const char* text, float score) {
    DecodedCandidate candidate = Phrase({text}, score);
    candidate.set_ends_with_word_piece(true);
    return candidate;
  };
  const auto german = [](const char* text, float score) {
    DecodedCandidate candidate = Phrase({text}, score);
    candidate.set_locale_id(2);
    return candidate;
  };
  // Being more than one word, it is no rival to "the", though only 1 behind. In the lead it is
  // never clear, not even 7 ahead of "tea".
  const DecodedCandidate phrase = Phrase({"on", " ", "the"}, -2);
  const struct {
    std::string_view name;
    std::vector<DecodedCandidate> candidates;  // a margin of 2 is clear
    // Without counts_completions unfinished words are passed over, even one at 0 that beats the
    // best word at -1.
    bool counts_completions, is_clear;
  } kCases[] = {
      {"nothing", {}, false, true},
      {"alone", {word("the", -1)}, false, true},
      {"close", {word("the", -1), word("tea", -2.9)}, false, false},
      {"clear", {word("the", -1), word("tea", -3.1)}, false, true},
      {"clear of the next one", {word("the", -1), word("tea", -4), word("he", -2)}, false, true},
      {"close to itself", {word("the", -1), word("the", -2), word("tea", -4)}, false, true},
      {"close to a phrase", {word("the", -1), phrase, word("tea", -4)}, false, true},
      {"a phrase", {phrase, word("tea", -9)}, false, false},

      {"unfinished", {unfinished("the", -1), word("tea", -9)}, false, false},
      {"close to a completion",
       {word("the", -1), unfinished("then", 0), word("tea", -4)},
       false,
       true},
      {"a completion counts",
       {word("the", -1), unfinished("then", -0.5), word("tea", -9)},
       true,
       false},
      {"and costs", {word("the", -1), unfinished("then", -2), word("tea", -1)}, true, true},
      {"it may say the same",
       {word("the", -1), unfinished("the", -0.5), word("tea", -9)},
       true,
       false},

      {"what switching cost is no gain", {word("the", -1), german("der", -4.9)}, false, false},
      {"back to the language in use", {german("der", -1), word("the", -4)}, false, true},
      {"in the other language", {german("der", -1), german("die", -4)}, false, true},
  };
  for (const auto& c : kCases) {
    DecoderExperimentParams switches;
    switches.set_override_skip_silence_cost(c.counts_completions);
    // The first rival that counts decides: "he" at -2 is not reached behind "tea" at -4. Between
    // two German words no switching cost is given back, or "die" at -4 would count as -2 and be
    // too close to "der" at -1.
    EXPECT_EQ(Make(switches).ResetStreamingOnNextSpan({c.candidates.begin(), c.candidates.end()}),
              c.is_clear)
        << c.name;
  }
}

TEST_F(PostCorrectionTest, DropsWhatIsFarWorseThanTheBestWord) {
  const struct {
    std::vector<SpanGroup> groups;
    float score;  // that of the best word is -1
    int language;
    bool starts_sentence, stays;
  } kCases[] = {
      {{"then"}, -5.9, 1, false, true},
      {{"then"}, -6.1, 1, false, false},
      {{"tehn"}, -99, 1, false, true},  // as typed
      {{"he"}, -99, 1, false, true},    // short
      {{"a", " ", "b"}, -99, 1, false, false},
      {{"dies"}, -2.9, 2, false, true},
      {{"dies"}, -3.1, 2, false, false},
      {{"dies"}, -3.1, 2, true, true},  // any language may begin
      {{"dies"}, -6.1, 2, true, false},
  };
  for (const auto& c : kCases) {
    InputContext context = ContextOf("[tehn^]");
    context.mutable_spans(0)->set_starts_sentence(c.starts_sentence);
    Candidates candidates;
    *candidates.Add() = Phrase(c.groups, c.score);
    *candidates.Add() = Phrase({"the"}, -1);
    *candidates.Add() = Phrase({"te"}, 9);
    *candidates.Add() = Phrase({"t"}, 9);
    *candidates.Add() = Phrase({"then or"}, -99);
    // Done by index before the call, which may reorder the list.
    candidates[0].set_locale_id(c.language);
    // These stand for the beginning alone: they neither count as words nor go.
    candidates[2].set_partial_selection_length(2);
    // If the 9 counted as the best score, the limit would be 4 and even "the" at -1 would go.
    candidates[3].set_kind(DecodedCandidate::KIND_READING_PART);
    candidates[4].set_partial_selection_length(4);
    Make({}).PostProcessCandidates(&context, &candidates);
    // The other four stay in each case, so the size alone tells what became of the first one.
    EXPECT_EQ(candidates.size(), c.stays ? 5u : 4u) << c.groups[0].text << " " << c.score;
  }
}

TEST_F(PostCorrectionTest, AllCandidatesStandForWhatTheBestOneCorrects) {
  const auto unfinished = [](const std::vector<SpanGroup>& groups, float score) {
    DecodedCandidate candidate = Phrase(groups, score);
    candidate.set_ends_with_word_piece(true);
    return candidate;
  };
  const struct {
    const char* typed;
    std::vector<DecodedCandidate> candidates;
    // It is 2 where "on" stays as it was, even though the phrase covers it, and 4 where only the
    // last word is left.
    int start;  // of the composing region
    // "in the mat" differs from the best phrase only in front of the region, so "the mat" is
    // listed once.
    std::vector<std::string> texts;
  } kCases[] = {
      {"on| |teh| |[mat^]",
       {Phrase({"on", " ", "the", " ", "mat"}, -1), Phrase({"in", " ", "the", " ", "mat"}, -2),
        unfinished({"on", " ", "the", " ", "matt"}, -2), Phrase({"mat"}, -4)},
       2,
       {"the mat", "mat"}},
      {"on| |th| |he| |[mat^]",  // one word for three spans
       {Phrase({"on", " ", {"the", 3}, " ", "mat"}, -1), Phrase({"mat"}, -4)},
       2,
       {"the mat", "mat"}},
      {"on| |teh| |[mat^]",  // the gain is too small
       {Phrase({"on", " ", "the", " ", "mat"}, -1), Phrase({"mat"}, -2),
        unfinished({"on", " ", "the", " ", "mat"}, -3)},
       4,
       {"mat", "mat"}},
  };
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.typed);
    // Any value but 0 would do; it shows which spans have been reset.
    for (TextSpan& span : *context.mutable_spans()) span.set_segment_id(7);
    Candidates candidates(c.candidates.begin(), c.candidates.end());
    // The lead over "mat" alone decides: it is 3 in the first two cases and 1 in the last, where
    // the phrases are cut down to "mat".
    Make({}).PostProcessCandidates(&context, &candidates);
    EXPECT_EQ(context.start_of_composing_span_index(), c.start);
    std::vector<std::string> texts;
    for (const DecodedCandidate& candidate : candidates) texts.push_back(candidate.text());
    EXPECT_EQ(texts, c.texts);
    for (int i = 0; i < context.spans_size(); ++i) {
      // Only separators inside the grown region lose their segment: span 3 in the first case, 3
      // and 5 in the second, none in the last. The words keep theirs.
      const bool is_rewritten = i >= c.start && context.spans(i).is_separator();
      EXPECT_EQ(context.spans(i).segment_id(), is_rewritten ? 0 : 7) << i;
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
