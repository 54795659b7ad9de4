// The decoder under a small keyboard: taps and gestures go through the classes of a session in its
// order, suggestions are asked for after every key.

#include "testing/typing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <list>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/make-personalized-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/decoder-results-response-updater.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"
#include "testing/keyboard-model.h"
#include "testing/languages.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::Not;

KeyboardRuntimeParams RuntimeParams() {
  KeyboardRuntimeParams params;
  params.set_auto_correction(true);
  params.set_user_pref_predictions(true);
  return params;
}

// All words are known to the model and none is blacklisted.
class NoUserData : public DecoderResultsResponseUpdater::DecoderUtils {
 public:
  int32_t GetVocabularySources(std::string_view) const override { return 0; }
  bool IsBlacklisted(std::string_view) const override { return false; }
  bool IsBlacklistedCandidate(const DecodedCandidate&) const override { return false; }
  LmScores ScoreWithLanguageModels(std::string_view,
                                   const std::vector<LmScoreRequest>&) const override {
    return {};
  }
  float GetGreylistScore(std::string_view) const override { return 0; }
  std::vector<std::string> GetLanguageModelsForSource(int) const override { return {}; }
};

// Holds one typing session. Press changes the context as a key does, Suggest decodes it and fills
// in the candidates, and Type and Glide combine the two with the commit step. All of them work on
// context_, which the tests read back through text() and Strip(). A test has to call AddLanguage
// before it types.
class TypingTest : public ::testing::Test {
 protected:
  // The parts are wired together by plain pointers to members, so the order in which the members
  // are declared matters. English is there from the start; further languages are added as
  // delegates.
  TypingTest()
      : languages_(MakeLanguageUtils(&decoding_context_, LanguageParams("en"))),
        key_press_(&languages_, &decoding_context_, &log_),
        key_correction_(&languages_, &log_) {
    decoding_context_.SetRuntimeParams(RuntimeParams());
    key_press_.SetKeyboardLayout(fixtures::QwertyLayout());
    StreamingDecoder::Options options;
    options.decoding_context = &decoding_context_;
    options.language_utils = &languages_;
    options.decoder_factory = MakePersonalizedDecoder;
    decoder_ = std::make_unique<StreamingDecoder>(options);
    // The same layout as key_press_ has, so that a tap means the same key to both.
    decoder_->SetKeyboardLayout(fixtures::QwertyLayout());
    commit_ = std::make_unique<CommitTransformer>(&languages_, &decoding_context_, decoder_.get(),
                                                  nullptr);
    Clear();
  }

  // The base for all models here. Tests that need other thresholds take a copy, change it and hand
  // it to AddLanguage.
  static fst::FstModelParams Params() {
    fst::FstModelParams params = fixtures::SmallModelParams();
    params.mutable_bikey_model_params()->set_lattice_literals_start_penalty(8);
    return params;
  }

  void AddLanguage(std::string_view code, const std::vector<fixtures::WordCount>& words,
                   const std::vector<fixtures::PairCount>& pairs,
                   const fst::FstModelParams& params = Params()) {
    // Each language gets a directory of its own. The reference stays good when more are added,
    // since a list does not move its elements.
    const fixtures::TemporaryDirectory& directory = directories_.emplace_back();
    ASSERT_TRUE(fixtures::WriteKeyboardModel(fixtures::BuildKeyboardModel(words, pairs), params,
                                             directory.path()));
    // The constructor has already registered English, so a delegate is added only for other codes.
    if (code != "en") {
      languages_.AddDelegate(MakeLanguageUtils(&decoding_context_, LanguageParams(code)));
    }
    // A failed ASSERT leaves only this function; the test that called it goes on.
    ASSERT_TRUE(decoder_->LoadLanguageModel(directory.path(), code, ""));
  }

  // Leaves a single empty span with the cursor at the start of a sentence. Only the context is
  // reset: decoder_ keeps its models and is not told that the text is gone.
  void Clear() {
    context_.Clear();
    InsertCursorSpan(0, &context_);
    context_.mutable_spans(0)->set_starts_sentence(true);
    context_.set_revertible_span_index(-1);
  }

  // Handles one tap without asking for suggestions, so that a test can choose when Suggest runs.
  // The key press has to change the context before commit_ looks at it.
  void Press(const TouchPoint& point) {
    TouchData touch_data;
    *touch_data.add_touch_points() = point;
    context_.set_revertible_span_index(-1);
    key_press_.Transform(touch_data, &context_);
    commit_->Transform(&context_);
  }

  void Suggest() {
    const int start = context_.start_of_composing_span_index();
    // Taken before decoding, which gets the context to change. It covers the text before the first
    // composing span.
    const std::string context_text = GetTextWithSentenceMarkers(context_, start);
    std::vector<DecodedCandidate> results;
    DecoderResultsResponseUpdater::Input input;
    // A gesture that has no text yet still has touch points, so the text alone does not tell
    // whether there is something to decode.
    if (!JoinComposingTexts(context_).empty() ||
        !context_.spans(LastComposingSpanIndex(context_)).touch_data().touch_points().empty()) {
      input.may_autocorrect = decoder_->Decode(&context_, &results, &input.next_keys);
    } else {
      // Nothing is being composed, but the space just typed still belongs to the decoder's input.
      // Null results mean that only the effect on the context and the decoder counts here; the
      // next words come from DecodeLiteral below. The check of `start` keeps the index from
      // becoming -1.
      if (start > 0 && context_.spans(start - 1).text() == " ") {
        decoder_->Decode(&context_, nullptr, nullptr);
      }
      input.may_autocorrect = decoder_->DecodeLiteral("", context_text, false, 0, &results);
    }
    // Read after decoding, so it agrees with the context that the updater gets.
    input.typed_text = JoinComposingTexts(context_);
    DecoderResultsResponseUpdater::Dependencies dependencies;
    dependencies.decoder = decoder_.get();
    dependencies.decoding_context = &decoding_context_;
    dependencies.experiment_params = &experiment_params_;
    dependencies.language_utils = &languages_;
    dependencies.decoder_utils = &utils_;
    dependencies.shortcuts = &shortcuts_;
    dependencies.emoji_shortcuts = &emoji_shortcuts_;
    dependencies.key_correction_manager = &key_correction_;
    DecoderResponseMetadata metadata;
    KeyboardDecoderRequest request;
    request.set_num_candidates(20);
    // The updater works on context_ itself, where Strip() finds the candidates afterwards.
    DecoderResultsResponseUpdater updater(dependencies, request, context_text, &context_,
                                          &metadata);
    updater.Update(results, input);
  }

  // Suggestions are renewed between any two taps: "gello " makes six presses and six calls of
  // Suggest, and each press finds the candidates of the text before it.
  void Type(std::string_view text) {
    const TouchData taps = fixtures::Taps(text);
    for (const TouchPoint& point : taps.touch_points()) {
      Press(point);
      Suggest();
    }
  }

  void Glide(std::string_view word) {
    AttachTouchDataToComposing(fixtures::Gesture(word), &context_);
    // The index is looked up only after the touches are attached, so it holds even where that
    // changes the spans.
    context_.mutable_spans(LastComposingSpanIndex(context_))->set_source(TextSpan::GESTURE);
    commit_->Transform(&context_);
    Suggest();
    // The commit step runs twice: first on the context with the raw gesture, then on what decoding
    // has made of it.
    commit_->Transform(&context_);
  }

  // Spaces are spans of their own, so the texts are joined with nothing between them.
  std::string text() const {
    std::string text;
    for (const TextSpan& span : context_.spans()) text += span.text();
    return text;
  }

  // The candidates in their order, so [0] is the first one offered. They are those of the latest
  // Suggest.
  std::vector<std::string> Strip() const {
    std::vector<std::string> texts;
    for (const auto& c : context_.spans(LastComposingSpanIndex(context_)).candidates()) {
      texts.push_back(c.text());
    }
    return texts;
  }

  // Members are built in this order and destroyed in reverse. The context and languages come
  // before the transformers that point to them, directories_ before decoder_, so that the model
  // files outlast the decoder, and decoder_ before commit_, which holds its raw pointer.
  DecodingContext decoding_context_;
  LanguageUtilsDelegator languages_;
  fixtures::UsageLog log_;
  KeyPressTransformer key_press_;
  KeyCorrectionManager key_correction_;
  DecoderExperimentParams experiment_params_;
  NoUserData utils_;
  ShortcutMapping shortcuts_;
  EmojiShortcutMapping emoji_shortcuts_;
  std::list<fixtures::TemporaryDirectory> directories_;
  std::unique_ptr<StreamingDecoder> decoder_;
  std::unique_ptr<CommitTransformer> commit_;
  InputContext context_;
};

TEST_F(TypingTest, Lines) {
  // Each line ends with a space, because a word is corrected when the space commits it. "gold
  // night " stays as it is under the default parameters; ALaterWordMendsAnEarlierOne lowers a
  // threshold to get "good night " from the same keys.
  const struct {
    std::string_view typed, text;
  } kCases[] = {
      {"hello wrold ", "hello world "}, {"gello ", "hello "},
      {"gooe n ", "good n "},           {"hwo a ", "how a "},
      {"gold night ", "gold night "},   {"hel ", "hello "},
  };
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  for (const auto& c : kCases) {
    // All lines use the one decoder, so this also checks that nothing of the line before leaks
    // into the next.
    Clear();
    Type(c.typed);
    EXPECT_EQ(text(), c.text) << c.typed;
  }
}

// Neither "key" nor "board" is in the list, only the longer "keys" and the similar "boat". The
// typed halves are therefore no known words, while "keyboard" is a common one with a count of 200.
std::vector<fixtures::WordCount> JoinableWords() {
  return {{"keyboard", 200}, {"is", 300},   {"the", 500}, {"keys", 20},
          {"boat", 10},      {"this", 100}, {"here", 80}, {"king", 10}};
}
// The pairs form one chain, the, keyboard, is, here, which lets "is" be offered behind "keyboard".
std::vector<fixtures::PairCount> JoinablePairs() {
  return {
      {"<S>", "the", 50}, {"the", "keyboard", 100}, {"keyboard", "is", 100}, {"is", "here", 50}};
}

TEST_F(TypingTest, CompletionsCorrectOnlyByAMargin) {
  fst::FstModelParams params = Params();
  // The only change from the parameters in Lines, where the same "hel " becomes "hello ". With
  // this gap the completion no longer replaces what was typed.
  params.mutable_autocorrection_criteria()->set_min_score_gap_type_13(50);
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts(), params);
  Type("hel ");
  EXPECT_EQ(text(), "hel ");
}

TEST_F(TypingTest, NextWords) {
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  Type("gello ");
  // Guards the access to [0] below, which would be undefined on an empty strip.
  ASSERT_FALSE(Strip().empty());
  EXPECT_EQ(Strip()[0], "world");
}

TEST_F(TypingTest, ALaterWordMendsAnEarlierOne) {
  fst::FstModelParams params = Params();
  // With this low threshold the second word is enough to change the first, which was left alone
  // when its own space came.
  params.set_post_correction_min_improvement(1);
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts(), params);
  Type("gold night ");
  EXPECT_EQ(text(), "good night ");
  // Spans 0 and 2 are the words and 1 is the space. "night" counts as corrected too although its
  // text is the same. The original span has to be kept, since GetSpanTouchData goes to it when a
  // correction has no touches.
  for (const int i : {0, 2}) {
    EXPECT_EQ(context_.spans(i).source(), TextSpan::AUTO_CORRECTION) << i;
    EXPECT_TRUE(context_.spans(i).has_original_span()) << i;
  }
}

TEST_F(TypingTest, Gestures) {
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  // No space is typed, so the one expected in span 1 must have been put in when the gesture came.
  // The tapped word keeps its source TAP.
  Type("hello");
  Glide("world");
  EXPECT_EQ(text(), "hello world");
  ASSERT_EQ(context_.spans_size(), 3);
  EXPECT_EQ(context_.spans(0).source(), TextSpan::TAP);
  EXPECT_EQ(context_.spans(1).source(), TextSpan::AUTO_GENERATED);
  EXPECT_EQ(context_.spans(2).source(), TextSpan::GESTURE);

  Clear();
  // The same text from two gestures, with no tapped letters before the second.
  Glide("hello");
  Glide("world");
  EXPECT_EQ(text(), "hello world");
}

TEST_F(TypingTest, JoinsWords) {
  fst::FstModelParams params = Params();
  params.mutable_bikey_model_params()->set_separator_cost(5);
  params.mutable_autocorrection_criteria()->set_min_score_gap_type_13(50);
  AddLanguage("en", JoinableWords(), JoinablePairs(), params);
  Type("this is key board");
  // Only this space may join the words: the typed " " between "key" and "board" disappears and the
  // two become one.
  Type(" ");
  EXPECT_EQ(text(), "this is keyboard ");

  Clear();
  Type("key board");
  // A suggestion that runs past the joined word has to show all of it: "keyboard is", not the bare
  // "is".
  EXPECT_THAT(Strip(), AllOf(Contains("keyboard"), Contains("keyboard is"), Not(Contains("is"))));

  // The store may cut the text between the last suggestions and the space.
  Clear();
  Type("this is key board");
  // Four words and three spaces make seven spans. The first four go and "key", " " and "board"
  // stay, so every index shifts by 4 without the decoder being told. The words still have to be
  // joined at the next space.
  DeleteSpans(0, context_.spans_size() - 3, {}, &context_);
  EXPECT_EQ(text(), "key board");
  Type(" ");
  EXPECT_EQ(text(), "keyboard ");
}

TEST_F(TypingTest, TwoLanguages) {
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  AddLanguage(
      "de",
      {{"die", 100},
       {"ich", 60},
       {"gut", 30},
       {"gute", 25},
       {"hallo", 20},
       {"welt", 18},
       {"nacht", 15},
       {"morgen", 15},
       {"wie", 14},
       {"wort", 10},
       {"held", 5}},
      {{"<S>", "hallo", 10}, {"<S>", "gute", 12}, {"hallo", "welt", 12}, {"gute", "nacht", 8}});
  // There is no Clear between the cases: they build up one text that changes language halfway. No
  // pair begins with "welt", so "die", the German word with the highest count, comes first after
  // it. An empty `next` leaves the strip unchecked.
  const struct {
    std::string_view typed, next;
  } kCases[] = {{"hallo ", "welt"}, {"welt ", "die"}, {"good ", "morning"}, {"night ", ""}};
  for (const auto& c : kCases) {
    Type(c.typed);
    if (!c.next.empty()) {
      ASSERT_FALSE(Strip().empty()) << c.typed;
      EXPECT_EQ(Strip()[0], c.next);
    }
  }
  EXPECT_EQ(text(), "hallo welt good night ");
  std::vector<int> languages;
  for (const TextSpan& span : context_.spans()) {
    // Leaves out the spaces and the empty span at the cursor, so four words remain.
    if (!span.is_separator() && !span.text().empty()) languages.push_back(span.locale_id());
  }
  // German was added second and has the id 2 here, English has 1.
  EXPECT_EQ(languages, (std::vector<int>{2, 2, 1, 1}));
}

// The touches of a run, its restarts and the way back onto the spans have a witness: what comes out
// must not depend on how often suggestions were asked for.
TEST_F(TypingTest, SuggestionsDontChangeTheText) {
  AddLanguage("en", fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  // The fixed seed repeats the same words on every run. The slips may still differ between
  // standard libraries, as the algorithm of normal_distribution is not prescribed, so nothing here
  // may rest on particular typos.
  std::mt19937 random(1);
  std::normal_distribution<float> slip(0, 30);
  for (int line = 0; line < 40; ++line) {
    std::string typed;
    for (int word = 0; word < 5; ++word) {
      // Every word is followed by a space, so the line ends with one. The check for ends_word
      // below relies on this.
      typed +=
          fixtures::SmallWordCounts()[random() % fixtures::SmallWordCounts().size()].word + " ";
    }
    fixtures::Places places;
    const TouchData exact = fixtures::Taps(typed);
    for (const TouchPoint& point : exact.touch_points()) {
      // Letters land off their keys, but spaces are hit exactly, so that the line keeps its word
      // ends and its last tap is a space.
      const bool is_space = point.tapped_code() == ' ';
      places.emplace_back(point.x() + (is_space ? 0 : slip(random)),
                          point.y() + (is_space ? 0 : slip(random)));
    }
    const TouchData taps = fixtures::TapsAt(places);
    std::string texts[2];
    // The same taps are typed twice, first with suggestions only around the word ends, then after
    // every key. The flag is also the index into `texts`.
    for (const bool after_every_key : {false, true}) {
      Clear();
      for (int i = 0; i < taps.touch_points_size(); ++i) {
        Press(taps.touch_points(i));
        // True for a space and for the tap right before one: in "hi " for "i" and the space, but
        // not for "h". Both passes thus have fresh suggestions for the whole word when the space
        // commits it. The last tap is a space, so the first test already holds and the second does
        // not read past the end.
        const bool ends_word = taps.touch_points(i).tapped_code() == ' ' ||
                               taps.touch_points(i + 1).tapped_code() == ' ';
        if (after_every_key || ends_word) Suggest();
      }
      texts[after_every_key] = text();
    }
    // Compares the passes with each other and not with the words meant, since a slip may rightly
    // lead to another word.
    EXPECT_EQ(texts[0], texts[1]) << typed;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
