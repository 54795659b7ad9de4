/*
 * Drives Decoders from the outside, as a keyboard does, and checks the text and the suggestions
 * that come out. A KeyboardClient sends taps, gestures, picks and cursor moves to the session and
 * applies the diffs that come back to a text field of its own; Agrees then compares the two sides.
 * Most tests call Open, which creates a session and loads small models into it, and then run a
 * table of short lines through Type. Some create a session without a model, or none at all, to see
 * what is left then. Expected words depend on the counts in the models, so a change there may
 * change many results.
 */
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/strings/str_join.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-benchmark.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::KeyboardClient;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

// The parameters that models get by default. A test that needs others changes the copy in its own
// Model.
fst::FstModelParams ModelParams() {
  fst::FstModelParams params = fixtures::SmallModelParams();
  params.mutable_bikey_model_params()->set_lattice_literals_start_penalty(8);
  return params;
}

// A keyboard with a session of its own. Models are written once for all tests.
class DecodersTest : public testing::Test {
 protected:
  // The defaults make a small English model; a test overrides what it cares about. An empty pair
  // of braces is therefore a complete model.
  struct Model {
    std::string language = "en";
    std::vector<fixtures::WordCount> words = fixtures::SmallWordCounts();
    std::vector<fixtures::PairCount> pairs = fixtures::SmallPairCounts();
    fst::FstModelParams params = ModelParams();
  };

  // The session has to exist before the client can load anything into it, and the languages of all
  // models are announced up front. The ASSERTs leave this function only, not the test that called
  // it.
  void Open(const std::vector<Model>& models) {
    std::vector<std::string> languages;
    for (const Model& model : models) languages.push_back(model.language);
    CreateDecoderSession(fixtures::SessionParams(languages), &decoders_, &bad_words_);
    client_ = std::make_unique<KeyboardClient>(&decoders_);
    for (const Model& model : models) {
      // One directory for each model, in the order of the models; directories_[0] belongs to the
      // first.
      directories_.push_back(std::make_unique<fixtures::TemporaryDirectory>());
      const std::string& path = directories_.back()->path();
      ASSERT_TRUE(fixtures::WriteKeyboardModel(
          fixtures::BuildKeyboardModel(model.words, model.pairs,
                                       {/*literals=*/false, /*user_words=*/true}),
          model.params, path));
      ASSERT_TRUE(client_->LoadModel(model.language, path));
    }
    client_->OpenField();
  }

  // Types into a new text field. Words between braces are gestures, those between brackets picks,
  // "<" is a backspace.
  std::string Type(std::string_view line) {
    // Every line starts in a new field, so cases in a table don't see each other's text.
    client_->OpenField();
    for (size_t i = 0; i < line.size(); ++i) {
      if (line[i] == '{') {
        // A closing sign is required. Without one `end` would be npos, and the ++i of the loop
        // would wrap to 0 and begin the line again.
        const size_t end = line.find('}', i);
        client_->Gesture(line.substr(i + 1, end - i - 1));
        i = end;
      } else if (line[i] == '[') {
        const size_t end = line.find(']', i);
        EXPECT_TRUE(client_->Pick(line.substr(i + 1, end - i - 1))) << line;
        i = end;
      } else if (line[i] == '<') {
        client_->Backspace();
      } else {
        // Goes byte by byte, so lines for this helper must be ASCII. Tests with other letters give
        // the whole string to the client instead.
        client_->Type(line.substr(i, 1));
      }
      // Checked after each step and not just at the end, so that a failure names the key with
      // which client and session parted.
      EXPECT_TRUE(client_->Agrees()) << line << " after " << line.substr(0, i + 1);
    }
    return client_->text();
  }

  // Shows how the session has divided the text, which the text alone does not tell.
  std::string SpanSources() const {
    const InputContext context = client_->context();
    return absl::StrJoin(context.spans(), " ", [](std::string* out, const TextSpan& span) {
      out->append(SpanSourceName(span.source()));
    });
  }

  // Declared before decoders_ and so destroyed after it: a session may still use its files while
  // it goes. For the same reason client_, which points to decoders_, comes last.
  std::vector<std::unique_ptr<fixtures::TemporaryDirectory>> directories_;
  Decoders decoders_;
  bad_word::BadWordServiceDelegator bad_words_;
  std::unique_ptr<KeyboardClient> client_;
};

TEST_F(DecodersTest, TypesWords) {
  Open({Model()});
  // An empty first_suggestion means that it is not checked. "gello " becomes "hello " because the
  // blank accepts the correction, and "gello <" ends as "gello" because the backspace removes the
  // blank and takes the correction back. Gestures get the blank between words by themselves, and a
  // pick brings one behind it.
  const struct {
    std::string_view typed, text;
    std::string_view first_suggestion = "";
  } kCases[] = {
      {"gello ", "hello ", "world"},
      {"hello wrold ", "hello world "},
      {"gooe n ", "good n "},  // a word of one tap
      {"hwo a ", "how a "},
      {"gold night ", "gold night "},
      {"hel ", "hello "},
      {"the helLo ", "the helLo "},  // a capital inside a word is meant
      {"gello <", "gello"},
      {"{hello}", "hello"},
      {"{hello}{world}", "hello world", "world"},
      {"hello{world}", "hello world"},
      {"held \"good ", "held \"good ", "morning"},  // the mark hides no word from the next one
      {"help?", "help?", "good"},                   // begins a sentence
      {"help? ", "help? ", "good"},
      {"help  ", "help  "},
      {"he<<", "", "good"},
      {"good [night]", "good night ", "the"},  // a picked word ends no sentence
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Type(c.typed), c.text) << c.typed;
    if (!c.first_suggestion.empty()) {
      ASSERT_THAT(client_->suggestions(), Not(IsEmpty())) << c.typed;
      EXPECT_EQ(client_->suggestions()[0], c.first_suggestion) << c.typed;
    }
  }
  // The blank that nobody typed has a span of its own between the tapped and the glided word.
  Type("hello{world}");
  EXPECT_EQ(SpanSources(), "TAP AUTO_GENERATED GESTURE");
}

// A letter typed in front of "see you" and deleted again leaves the cursor at the beginning of a
// sentence, once at the start of the field and once behind "help. ". Both times "good" must come
// first, as it does in an empty field.
TEST_F(DecodersTest, ASentenceMayGetANewBeginning) {
  Open({Model()});
  for (const std::string begin : {"", "help. "}) {
    client_->OpenField(begin + "see you");
    client_->Select(begin.size(), begin.size());
    client_->Type("h");
    client_->Backspace();
    ASSERT_THAT(client_->suggestions(), Not(IsEmpty())) << begin;
    EXPECT_EQ(client_->suggestions()[0], "good") << begin;
  }
}

TEST_F(DecodersTest, FollowsTheSettings) {
  Open({Model()});
  using Params = KeyboardRuntimeParams;
  const auto capitalize = [](Params* p) {
    p->set_auto_capitalization(true);
    p->set_caps_mode(Params::CAPS_MODE_SENTENCES);
  };
  const auto no_next_words = [](Params* p) { p->set_user_pref_predictions(false); };
  // The blank is then not part of the pick but comes with the next letter, so "good [morning]a"
  // still gives "good morning a".
  const auto no_space_after_picks = [](Params* p) { p->set_auto_space_after_suggestion(false); };
  // A backspace after "gello!" takes away just the blank that came by itself, and the correction
  // stays. Two full stops end no sentence, three do, which shows in the next word: "the" or
  // "good".
  const auto space_after_punctuation = [](Params* p) { p->set_autospace_after_punctuation(true); };
  // Neither case may gain a full stop: "help h" has one blank only, and "help.  " has its full
  // stop already.
  const auto full_stop_for_two_spaces = [](Params* p) { p->set_double_space_period(true); };
  // The text remains "gello" as typed, but the first suggestion is "hello".
  const auto no_typed_text = [](Params* p) { p->set_hold_typed_text_candidate_for_taps(true); };
  // With this setting "gello <" keeps "hello", while "gello!<" goes back to "gello!" and keeps the
  // mark.
  const auto keep_taken_back_correction = [](Params* p) {
    p->mutable_experiment_values()->set_revert_offers_typed_word(true);
  };
  const struct {
    std::function<void(Params*)> change;
    std::string_view typed, text, first_suggestion;
  } kCases[] = {
      {no_next_words, "good ", "good ", "."},
      {no_space_after_picks, "good m[morning]a", "good morning a", "a"},
      {no_space_after_picks, "good [morning]a", "good morning a", "a"},
      {space_after_punctuation, "gello!<", "hello!", "good"},
      {space_after_punctuation, "gello <", "gello", "gello"},
      {space_after_punctuation, "how..", "how.. ", "the"},  // no sentence ends here
      {space_after_punctuation, "how...", "how... ", "good"},
      {full_stop_for_two_spaces, "help h", "help h", "h"},
      {full_stop_for_two_spaces, "help.  ", "help.  ", "good"},
      {capitalize, "help. ", "help. ", "Good"},
      {capitalize, "help. {good}{night}", "help. Good night", "night"},
      {capitalize, "help\n{good}{night}", "help\nGood night", "night"},
      {capitalize, "help: {good}{night}", "help: good night", "night"},
      {no_typed_text, "gello", "gello", "hello"},
      {keep_taken_back_correction, "gello <", "hello", "hello"},
      {keep_taken_back_correction, "gello!<", "gello!", "good"},
  };
  for (const auto& c : kCases) {
    // Starts from the usual parameters each time, so no setting lasts into the next case.
    Params params = fixtures::UsualRuntimeParams();
    c.change(&params);
    client_->SetParams(params);
    EXPECT_EQ(Type(c.typed), c.text) << c.typed;
    ASSERT_THAT(client_->suggestions(), Not(IsEmpty())) << c.typed;
    EXPECT_EQ(client_->suggestions()[0], c.first_suggestion) << c.typed;
  }
}

TEST_F(DecodersTest, ChangesWithinTheText) {
  Open({Model()});
  // Offsets count from the start of the text. In "the good he" 3 to 9 covers " good " with both
  // blanks, so typing "a" leaves "theahe". In the expected lines the bar is the cursor, and angle
  // brackets enclose a selection. An empty first_suggestion here means that nothing may be
  // offered.
  const struct {
    std::string_view typed;
    size_t start, end;  // what is selected then
    std::string_view keys, field, first_suggestion;
  } kCases[] = {
      {"the you", 3, 3, "\b", "[th|] you", "th"},
      {"good {hold} you", 9, 9, "s", "good [holds|] you", "holds"},
      {"wrld", 1, 1, "o", "wo[|]rld", ""},
      {"hello good you", 5, 13, "", "hello< good yo>u", ""},
      {"the good he", 3, 9, "a", "thea[|]he", ""},
      {"me@mail.com", 8, 11, "a", "[me@mail.a|]", "me@mail.a"},
  };
  for (const auto& c : kCases) {
    Type(c.typed);
    client_->Select(c.start, c.end);
    client_->Type(c.keys);
    EXPECT_EQ(client_->field().line(), c.field) << c.typed;
    EXPECT_TRUE(client_->Agrees()) << c.typed;
    const std::vector<std::string> suggestions = client_->suggestions();
    EXPECT_EQ(suggestions.empty() ? "" : suggestions[0], c.first_suggestion) << c.typed;
  }

  Type("good you");
  // The three steps build on each other: "yo" out of "you" becomes "Yo", then "You" becomes "YOU",
  // and at last the "O" alone becomes "o".
  client_->Select(5, 7);
  client_->Recapitalize();
  client_->Suggest();
  EXPECT_EQ(client_->text(), "good You");
  client_->Select(5, 8);  // more than that
  client_->Recapitalize();
  EXPECT_EQ(client_->text(), "good YOU");
  client_->Select(6, 7);  // a part of it
  client_->Recapitalize();
  EXPECT_EQ(client_->text(), "good YoU");

  // A part of a glided word gets no blank behind it, nor does a word of which a part was typed.
  TouchPoint emoji;
  emoji.set_text("😀");
  // In the second case the gesture in front of "night" makes "good night", and 6 lies behind the
  // "n". The emoji has to land right there, with no blank added on either side.
  const struct {
    std::string_view typed;
    size_t cursor;
    std::string_view text;
  } kParts[] = {{"", 3, "goo😀d"}, {"night", 6, "good n😀ight"}};
  for (const auto& c : kParts) {
    Type(c.typed);
    client_->Select(0, 0);
    client_->Gesture("good");
    client_->Select(c.cursor, c.cursor);
    client_->Press(emoji);
    EXPECT_EQ(client_->text(), c.text);
  }

  // A letter that was missed counts where it stands.
  Type("world");
  // Taken from "world" typed in order. "wrld" with the "o" put in afterwards must give the same
  // list once the cursor is at the end again.
  const std::vector<std::string> suggestions = client_->suggestions();
  Type("wrld");
  client_->Select(1, 1);
  client_->Type("o");
  client_->Select(5, 5);
  EXPECT_EQ(client_->suggestions(), suggestions);
}

// "İ" is one byte longer than "i".
TEST_F(DecodersTest, APickedWordKeepsAllLettersBehindAnotherCapital) {
  // The model holds "izmir", five bytes, while the typed form has six. A length taken from one and
  // used on the other would lose the last letter.
  Model turkish;
  turkish.language = "tr";
  turkish.words = {{"izmir", 100}, {"iyi", 50}};
  Open({turkish});
  client_->Type("İzmir");
  ASSERT_TRUE(client_->Pick("İzmir"));
  EXPECT_EQ(client_->text(), "İzmir ");

  // The host may send the candidates back in another order.
  client_->OpenField();
  client_->Type("İz");
  OverrideDecodedCandidatesRequest request;
  *request.mutable_request_metadata() = client_->NextRequest();
  DecodedCandidate* const candidate = request.add_candidates();
  // Offered in lower case on purpose: the list must show it with the capital that was typed, or
  // the pick below finds nothing.
  candidate->set_text("izmir");
  candidate->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
  RebuildAlignment(candidate);
  client_->Apply(decoders_.OverrideDecodedCandidates(request).client_diff());
  client_->set_suggests(false);
  ASSERT_TRUE(client_->Pick("İzmir"));
  EXPECT_EQ(client_->text(), "İzmir ");
}

// A sign from a popup has a span of its own.
TEST_F(DecodersTest, WhatOthersOfferTakesThePlaceOfAWordWithItsSigns) {
  Open({Model()});
  client_->set_suggests(false);
  // Typed are a word and a sign, and the offered text must replace both: "good hello!" becomes
  // "good 😀". Words get a blank behind them, an emoji gets none. In the last case there is only
  // the sign to replace.
  const struct {
    std::string_view word, sign, offered, text;
  } kCases[] = {{"hello", "!", "😀", "good 😀"},
                {"we", ",", "outside words", "good outside words "},
                {"", "!", "😀", "good 😀"}};
  for (const auto& c : kCases) {
    client_->OpenField("good ");
    client_->Type(c.word);
    TouchPoint sign;
    sign.set_text(std::string(c.sign));
    client_->Press(sign);
    // This stands for a candidate from another engine, not from the decoder's own list.
    OverrideDecodedCandidatesRequest request;
    *request.mutable_request_metadata() = client_->NextRequest();
    request.add_candidates()->set_text(std::string(c.offered));
    request.mutable_candidates(0)->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
    client_->Apply(decoders_.OverrideDecodedCandidates(request).client_diff());
    ASSERT_TRUE(client_->Pick(c.offered));
    EXPECT_EQ(client_->text(), c.text);
  }
}

// The slash comes in by its text and not as a typed key, so the shortcut is spread over more than
// one span. It must be found all the same, and the pick must replace all three characters.
TEST_F(DecodersTest, AShortcutMayHoldASignFromAPopup) {
  Open({Model()});
  ShortcutMap shortcuts;
  shortcuts.add_shortcuts("w/o");
  shortcuts.add_expansions("without");
  decoders_.LoadShortcutMap(shortcuts);
  TouchPoint sign;
  sign.set_text("/");
  client_->Type("w");
  client_->Press(sign);
  client_->Type("o");
  ASSERT_TRUE(client_->Pick("without"));
  EXPECT_EQ(client_->text(), "without ");
}

TEST_F(DecodersTest, TheCursorBackInAWordFindsItsCandidates) {
  Open({Model()});
  // The beginning, the inside and the end of "hello", which was typed as "gello". The typed form
  // must still be on offer, and picking it must not add a second blank before "good". The line is
  // typed anew each time because the pick changes it.
  for (const size_t cursor : {0, 2, 5}) {
    Type("gello good ");
    ASSERT_EQ(client_->text(), "hello good ");
    client_->Select(cursor, cursor);
    EXPECT_THAT(client_->suggestions(), testing::Contains("gello")) << cursor;
    ASSERT_TRUE(client_->Pick("gello")) << cursor;
    EXPECT_EQ(client_->text(), "gello good ") << cursor;
  }
}

TEST_F(DecodersTest, ALineInTwoLanguagesKeepsItsWords) {
  Model german;
  german.language = "de";
  german.words = {{"die", 100},  {"ich", 60},  {"gut", 30},   {"gute", 25},
                  {"hallo", 20}, {"welt", 18}, {"nacht", 15}, {"morgen", 15},
                  {"wie", 14},   {"wort", 10}, {"held", 5}};
  // "<S>" stands for the beginning of a sentence, and the number is how often the pair occurs.
  german.pairs = {
      {"<S>", "hallo", 10}, {"<S>", "gute", 12}, {"hallo", "welt", 12}, {"gute", "nacht", 8}};
  Open({Model(), german});
  EXPECT_EQ(Type("hallo welt good night "), "hallo welt good night ");
  std::vector<int> languages;
  const InputContext context = client_->context();
  // Blanks and empty spans are left out, so four words give four numbers.
  for (const TextSpan& span : context.spans()) {
    if (!span.is_separator() && !span.text().empty()) languages.push_back(span.locale_id());
  }
  // The numbers follow the order given to Open: English is 1, German is 2.
  EXPECT_THAT(languages, ElementsAre(2, 2, 1, 1));

  // A pair in the model decides after "hallo ". No pair begins with "welt", so there the most
  // frequent German word, "die", comes first.
  const struct {
    std::string_view typed, next;
  } kCases[] = {{"hallo ", "welt"}, {"hallo welt ", "die"}, {"good ", "morning"}};
  for (const auto& c : kCases) {
    Type(c.typed);
    ASSERT_THAT(client_->suggestions(), Not(IsEmpty())) << c.typed;
    EXPECT_EQ(client_->suggestions()[0], c.next) << c.typed;
  }
}

// One history may serve two languages.
TEST_F(DecodersTest, AWordOfAnotherLanguageIsNotNewWhenItWasTypedOnce) {
  Model german;
  german.language = "de";
  // With a count of 1 against 10000 the word is so rare that the model alone says little for it.
  german.words = {{"die", 10000}, {"vielleicht", 1}};
  german.pairs = {};
  Open({Model(), german});
  // The history is loaded for English only, though the word to be learnt is German.
  ASSERT_TRUE(client_->LoadUserHistory("en", directories_[0]->path() + "/history"));
  // Typing the word correctly puts it into the history. The second line then relies on that to
  // mend "vielleichr", so the order matters.
  EXPECT_EQ(Type("good vielleicht "), "good vielleicht ");
  EXPECT_EQ(Type("good vielleichr "), "good vielleicht ");
}

TEST_F(DecodersTest, JoinsWordsThatBelongTogether) {
  Model model;
  // "key" is missing from the words, and the strong pairs around "keyboard" speak for the joined
  // word.
  model.words = {{"keyboard", 200}, {"is", 300},   {"the", 500}, {"keys", 20},
                 {"boat", 10},      {"this", 100}, {"here", 80}, {"king", 10}};
  model.pairs = {
      {"<S>", "the", 50}, {"the", "keyboard", 100}, {"keyboard", "is", 100}, {"is", "here", 50}};
  model.params.mutable_bikey_model_params()->set_separator_cost(5);
  model.params.mutable_autocorrection_criteria()->set_min_score_gap_type_13(50);
  Open({model});
  EXPECT_EQ(Type("this is key board "), "this is keyboard ");
  // One backspace takes the whole join back: the blank behind goes, and the one between "key" and
  // "board" returns.
  EXPECT_EQ(Type("this is key board <"), "this is key board");
  Type("this is key board");
  EXPECT_THAT(client_->suggestions(), testing::Contains("keyboard"));
  // Joining must not bring the word before the two into the list.
  EXPECT_THAT(client_->suggestions(), Not(testing::Contains("is")));

  // The session forgets the text before them between the decode and the space.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  // "this is key board" has 17 characters, more than 10, so the session cuts its copy down. The
  // last 9 are "key board", which are three spans: two words and the blank between them. The
  // client's field keeps the whole text.
  params.set_prune_trigger_length(10);
  params.set_prune_trigger_depth(1);
  params.set_prune_kept_length(9);
  client_->SetParams(params);
  client_->Suggest();
  EXPECT_EQ(client_->context().spans_size(), 3);
  client_->Type(" ");
  EXPECT_EQ(client_->text(), "this is keyboard ");
  client_->Backspace();
  EXPECT_EQ(client_->text(), "this is key board");
}

TEST_F(DecodersTest, AnEarlierWordIsMendedWithALaterOne) {
  Model model;
  // With the default of this parameter "gold night " stays as typed, as TypesWords shows.
  model.params.set_post_correction_min_improvement(1);
  Open({model});
  EXPECT_EQ(Type("gold night "), "good night ");
  const InputContext context = client_->context();
  // Spans 0 and 2 are the words, span 1 is the blank. "night" counts as corrected too although it
  // reads the same, and both keep what was typed.
  for (const int word : {0, 2}) {
    EXPECT_EQ(context.spans(word).source(), TextSpan::AUTO_CORRECTION);
    EXPECT_TRUE(context.spans(word).has_original_span());
  }
  // A single backspace gives back the earlier word as well, not just the last one.
  EXPECT_EQ(Type("gold night <"), "gold night");

  // Where corrections stay until the typed word is picked, nobody would offer the earlier one.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.mutable_experiment_values()->set_revert_offers_typed_word(true);
  client_->SetParams(params);
  // So this differs from a correction of one word, which stays under this setting: see
  // FollowsTheSettings.
  EXPECT_EQ(Type("gold night <"), "gold night");
}

// The session exists, but its model fails to load. Typing and deleting must still work, without
// any correction.
TEST_F(DecodersTest, WithoutAModelLettersAppear) {
  CreateDecoderSession(fixtures::SessionParams({"en", "de"}), &decoders_, &bad_words_);
  client_ = std::make_unique<KeyboardClient>(&decoders_);
  EXPECT_FALSE(client_->LoadModel("en", "/nowhere"));
  EXPECT_EQ(Type("hello world <"), "hello world");
}

// The space bar ends each letter, and must not be taken for where the letter lies.
TEST_F(DecodersTest, MorseSignsFindWords) {
  Open({{}});
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_MORSE);
  client_->SetParams(params);
  // Four letters, each ended by a blank: h, e, l, l. None of the blanks may show up in the text.
  client_->Type(".... . .-.. .-.. ");
  EXPECT_EQ(client_->text(), "hell");
  EXPECT_THAT(client_->suggestions(), testing::Contains("hello"));
  // The sign for "o" completes the word, which must then lead the list.
  client_->Type("--- ");
  EXPECT_EQ(client_->suggestions().front(), "hello");

  // They are no text themselves, nor do full stops follow a word.
  client_->Pick("hello");
  client_->Type(".");
  EXPECT_EQ(client_->text(), "hello ");
  // The same at the start of a field that holds other text: the sign must not appear before the
  // cursor.
  client_->OpenField("😀");
  client_->Select(0, 0);
  client_->Type(".");
  EXPECT_EQ(client_->field().text_before_cursor(), "");
}

TEST_F(DecodersTest, TheCursorFindsAWordThatGoesOnWithFullStops) {
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders_, &bad_words_);
  client_ = std::make_unique<KeyboardClient>(&decoders_);
  client_->OpenField();
  client_->BeginDictation();
  // The "e" is dictated and the rest typed, so "e.g." comes from two sources. Offset 5 is right
  // behind that "e", in the middle of the word, and the "x" has to go in there without disturbing
  // what follows.
  client_->Dictate("see e", "");
  client_->EndDictation();
  client_->Type(".g. ");
  client_->Select(5, 5);
  client_->Type("x");
  EXPECT_EQ(client_->text(), "see ex.g. ");
}

TEST_F(DecodersTest, AHeldBackspaceDeletesWords) {
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders_, &bad_words_);
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_word_delete_on_repeat(true);
  // Words start to go after repeat 5, at every second one, and from 15 on at each. Repeat 5 itself
  // deletes nothing, 6 takes "world", and below 5 a single character goes.
  params.mutable_experiment_values()->set_word_delete_start_repeat(5);
  params.mutable_experiment_values()->set_word_delete_repeat_period(2);
  params.mutable_experiment_values()->set_word_delete_every_repeat(15);
  client_ = std::make_unique<KeyboardClient>(&decoders_, params);
  // Each case is one backspace that reports this repeat count, not a series of them.
  // "extraordinary" loses ten of its thirteen letters, the emoji goes together with its skin tone,
  // and the Thai word loses its last code point only.
  const struct {
    std::string_view text;
    int repeats;
    std::string_view left;
  } kCases[] = {
      {"hello world", 4, "hello worl"},
      {"hello world", 5, "hello world"},  // words go at every second repeat
      {"hello world", 6, "hello "},
      {"hello world", 15, "hello "},                    // and at every repeat in the end
      {"extraordinary", 6, "ext"},                      // never too much at once
      {"ශ්\u200Dරී ලංකා ශ්\u200Dරී", 6, "ශ්\u200Dරී ලංකා "},  // joiners belong to words
      {"good 👍🏽👍🏽", 6, "good 👍🏽"},
      {"สวัสดี", 6, "สวัสด"},  // no spaces between words
  };
  for (const auto& c : kCases) {
    client_->OpenField(c.text);
    client_->Backspace(c.repeats);
    EXPECT_EQ(client_->text(), c.left) << c.text << " " << c.repeats;
  }

  params.clear_experiment_values();  // words go at every repeat, which the first press is not
  client_->SetParams(params);
  client_->OpenField("hello world");
  client_->Backspace();
  EXPECT_EQ(client_->text(), "hello worl");
}

// The word may be longer or shorter than the keys that it was made from.
TEST_F(DecodersTest, AHeldBackspaceDeletesTransliteratedWords) {
  Open({Model()});
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  params.set_word_delete_on_repeat(true);
  client_->SetParams(params);
  // Both stand for "hello", one with a key too few and one with a key too many. Deleting as many
  // characters as there were keys would leave a letter behind or eat into "good ".
  for (const std::string keys : {"helo", "helllo"}) {
    for (const bool suggests : {true, false}) {
      client_->OpenField("good ");
      client_->set_suggests(suggests);
      client_->Type(keys);
      client_->Backspace(/*held=*/1);
      EXPECT_EQ(client_->text(), "good ") << keys << suggests;
    }
  }
}

// The session does not ask for the text that it has forgotten before the keys are text again.
TEST_F(DecodersTest, ABackspaceAmongTransliteratedKeysCounts) {
  Open({Model()});
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  // The field has 14 characters, so the session keeps just a part of it and has to work at offset
  // 11 with the rest forgotten.
  params.set_prune_trigger_length(10);
  params.set_prune_kept_length(5);
  client_->SetParams(params);
  client_->OpenField("good night you");
  client_->Select(11, 11);
  client_->Type("worl");
  // The keys "worl" appear as "world", right before "you".
  ASSERT_EQ(client_->text(), "good night worldyou");
  client_->Type("\b");
  // The backspace takes back the last key, not the last letter on the screen: "wor" is left, which
  // appears as "word".
  EXPECT_EQ(client_->text(), "good night wordyou");
}

TEST_F(DecodersTest, AModelThatCannotBeLoadedLeavesTheOthersAlone) {
  Open({Model()});
  // The failed load must leave the English model in place and in use.
  EXPECT_FALSE(client_->LoadModel("de", "/nowhere"));
  EXPECT_EQ(Type("gello wrold "), "hello world ");
}

// The client goes on as if nothing had happened.
TEST_F(DecodersTest, WrongRequestsDoNoHarm) {
  Open({Model()});
  // Builds a key press with any number of touches, of which exactly one is valid. An "x" that got
  // into the text would show in the final "hello ".
  const auto key_press = [&](int num_touches) {
    KeyPressRequest request;
    *request.mutable_request_metadata() = client_->NextRequest();
    for (int i = 0; i < num_touches; ++i) {
      request.mutable_touch_data()->add_touch_points()->set_tapped_code('x');
    }
    return request;
  };
  // The requests are built when they are sent, since their metadata must belong to the moment
  // after "hel" was typed.
  const struct {
    std::string_view name;
    std::function<ClientDiff()> send;
  } kCases[] = {
      {"no touch point", [&] { return decoders_.OnKeyPress(key_press(0)).client_diff(); }},
      {"two touch points", [&] { return decoders_.OnKeyPress(key_press(2)).client_diff(); }},
      {"stale",
       [&] {
         KeyPressRequest request = key_press(1);
         // Everything else is valid, so the old timestamp alone has to get the press rejected.
         request.mutable_request_metadata()->set_input_context_timestamp(0);
         return decoders_.OnKeyPress(request).client_diff();
       }},
      {"an unknown candidate",
       [&] {
         SuggestionPressRequest request;
         *request.mutable_request_metadata() = client_->NextRequest();
         request.set_action(SuggestionPressRequest::SELECT);
         request.set_candidate_id(12345);
         return decoders_.OnSuggestionPress(request).client_diff();
       }},
      {"an unknown candidate to forget",
       [&] {
         SuggestionPressRequest request;
         *request.mutable_request_metadata() = client_->NextRequest();
         request.set_action(SuggestionPressRequest::FORGET);
         // No candidate id is set at all here.
         return decoders_.OnSuggestionPress(request).client_diff();
       }},
      {"a text that is no UTF-8",
       [&] {
         ScrubDeleteRequest request;
         *request.mutable_request_metadata() = client_->NextRequest();
         // The byte 0xff occurs nowhere in UTF-8, and the text is also longer than what is in the
         // field.
         request.set_text("far too much text to be there \xff");
         const ScrubDeleteResponse response = decoders_.OnScrubDelete(request);
         EXPECT_EQ(response.input_context_error(), 1);
         return response.client_diff();
       }},
      {"a dictated text that is no message",
       [&] {
         VoiceTranscriptionRequest request;
         *request.mutable_request_metadata() = client_->NextRequest();
         request.mutable_data()->set_streaming_context("\xff");
         return decoders_.OnVoiceTranscription(request).client_diff();
       }},
      {"a reply that never arrived",
       [&] {
         // The session may now hold an "x" of which the client knows nothing, as its answer is
         // dropped. The next request must bring the two together again, in favour of the client.
         decoders_.OnKeyPress(key_press(1));
         return ClientDiff();
       }},
  };
  for (const auto& c : kCases) {
    // Half a word before the wrong request and half after it: "hello " comes out only if both the
    // text and the word in progress survive.
    Type("hel");
    client_->Apply(c.send());
    client_->Type("lo ");
    EXPECT_EQ(client_->text(), "hello ") << c.name;
    EXPECT_TRUE(client_->Agrees()) << c.name;
  }

  KeyboardDecoderRequest no_points;
  *no_points.mutable_request_metadata() = client_->NextRequest();
  // A gesture that has no points at all.
  no_points.mutable_touch_data()->set_is_gesture(true);
  client_->Apply(decoders_.Decode(no_points).client_diff());
  EXPECT_TRUE(client_->Agrees());
}

TEST_F(DecodersTest, MeasuresTheLatencyOfDecodes) {
  // No phrases, and no session yet either.
  EXPECT_TRUE(std::isnan(RunLatencyBenchmark(&decoders_, 0)));
  Open({Model()});
  EXPECT_GT(RunLatencyBenchmark(&decoders_, 1), 0);
  // The phrases went through the session itself, so they leave text in its context.
  EXPECT_FALSE(client_->context().spans().empty());
}

// Forward answers with a value-initialized result when there is no session. A size of 0 bytes
// shows that no field of a message was set.
TEST_F(DecodersTest, WithoutASessionEveryAnswerIsEmpty) {
  EXPECT_FALSE(decoders_.LoadLanguageModel({}));
  EXPECT_FALSE(decoders_.LoadDynamicLanguageModel({}));
  EXPECT_FALSE(decoders_.FlushPersonalizedDataToDisk());
  // False here speaks of the missing session, not of the null pointer.
  EXPECT_FALSE(decoders_.SetHalvorenClient(nullptr));
  decoders_.SetRuntimeParams({});
  decoders_.FinishSession();
  EXPECT_EQ(decoders_.GetKeyboardLayout().ByteSizeLong(), 0);
  EXPECT_EQ(decoders_.ParseInputContext({}).ByteSizeLong(), 0);
  EXPECT_EQ(decoders_.OnKeyPress({}).ByteSizeLong(), 0);
  EXPECT_EQ(decoders_.Decode({}).ByteSizeLong(), 0);
  EXPECT_EQ(decoders_.GetInputContext({}).ByteSizeLong(), 0);
  EXPECT_EQ(decoders_.GetPredictionContext().ByteSizeLong(), 0);
  EXPECT_EQ(decoders_.GetTrainingContext().ByteSizeLong(), 0);
  // Holds because this mode is the zero value of its type.
  EXPECT_EQ(decoders_.GetSuggestionMode(), SUGGESTION_MODE_NONE);
  EXPECT_THAT(decoders_.GetLanguageModelsContainingTerms("a"), IsEmpty());

  // Nor is there one without a language, or with one that has no name.
  CreateDecoderSession({}, &decoders_, &bad_words_);
  KeyboardDecoderParams params = fixtures::SessionParams({"en", "de"});
  // One nameless language is enough to refuse the whole session, although "en" is in order.
  params.mutable_language_params(1)->clear_language_code();
  CreateDecoderSession(params, &decoders_, &bad_words_);
  EXPECT_EQ(decoders_.GetDebugState().ByteSizeLong(), 0);
  EXPECT_FALSE(bad_words_.IsBadPhrase("word", false));
}

// Models of the user come in any order. One that is given up before its language has a model must
// not learn later on.
TEST_F(DecodersTest, ModelsOfTheUserWaitForTheirLanguage) {
  const fixtures::TemporaryDirectory model, user;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(),
                                   {/*literals=*/false, /*user_words=*/true}),
      ModelParams(), model.path()));
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders_, &bad_words_);
  client_ = std::make_unique<KeyboardClient>(&decoders_);
  const std::string kept = user.path() + "/kept", given_up = user.path() + "/given-up";
  // Loading succeeds before the language has its model; the history has to wait for it.
  EXPECT_TRUE(client_->LoadUserHistory("en", kept));
  EXPECT_TRUE(client_->LoadUserHistory("en", given_up));
  // Both histories have the same type and language, so the path is what tells them apart.
  LanguageModelDescriptor descriptor;
  descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
  descriptor.set_language_code("en");
  descriptor.set_file_path(given_up);
  decoders_.UnloadLanguageModel(descriptor);
  EXPECT_TRUE(client_->LoadModel("en", model.path()));
  // An invented word that the model cannot know, so the answer below names files of the user only.
  for (int i = 0; i < 2; ++i) Type("zorblax zorblax ");
  EXPECT_THAT(decoders_.GetLanguageModelsContainingTerms("zorblax"), ElementsAre(kept));
}

// They are for scripts whose characters are words.
TEST_F(DecodersTest, MoreSuggestionsAreSingleCharacters) {
  Model model;
  // Counts below one put these two behind the ordinary words, so they are missing from the usual
  // list.
  model.words.insert(model.words.end(), {{"x", 0.5}, {"y", 0.4}});
  Open({model});
  Type("hello ");
  const std::vector<DecodedCandidate> shown = client_->candidates();
  EXPECT_THAT(client_->suggestions(), Not(testing::Contains("x")));
  GetMoreSuggestionsRequest request;
  *request.mutable_request_metadata() = client_->NextRequest();
  // The number of candidates that are on show already.
  request.set_int_1(shown.size());
  request.set_int_2(100);
  const ClientDiff diff = decoders_.GetMoreSuggestions(request).client_diff();
  EXPECT_TRUE(diff.suggestion_diff().more_suggestions());
  client_->Apply(diff);
  // The new candidates take the place of the old ones, the more frequent first: 0.5 comes before
  // 0.4.
  EXPECT_THAT(client_->suggestions(), ElementsAre("x", "y"));
  EXPECT_TRUE(client_->Pick("y"));
  EXPECT_EQ(client_->text(), "hello y ");
  EXPECT_TRUE(client_->Agrees());
}

TEST_F(DecodersTest, OffersShortcuts) {
  Open({Model()});
  ShortcutMap shortcuts;
  shortcuts.add_shortcuts("gn");
  shortcuts.add_expansions("good night");
  decoders_.LoadShortcutMap(shortcuts);
  // A blank does not expand a shortcut; it has to be picked.
  EXPECT_EQ(Type("gn "), "gn ");
  Type("Gn");
  // The capital of "Gn" carries over to the expansion.
  EXPECT_TRUE(client_->Pick("Good night"));
  EXPECT_EQ(client_->text(), "Good night ");

  // Held long enough, a backspace deletes words, not phrases.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_word_delete_on_repeat(true);
  client_->SetParams(params);
  client_->Backspace(/*held=*/1);
  // The phrase came in with one pick, yet just "night" and the blank behind it go.
  EXPECT_EQ(client_->text(), "Good ");
}

TEST_F(DecodersTest, ChecksSpelling) {
  Model model;
  // Names with capitals at the start, inside, and behind an apostrophe.
  model.words.insert(model.words.end(), {{"Paris", 10}, {"McDonald", 10}, {"O'Neill", 10}});
  Open({model});
  // "paris" passes without its first capital, but "mcdonald" also lacks the inner one and fails. A
  // suggestion follows the capital of the typed word, so "Gello" gives "Hello", while "PARSI"
  // gives "Paris" as the model has it.
  const struct {
    const char* word;
    bool is_correct;
    const char* suggestion = "";
  } kCases[] = {
      {"hello", true},           {"Hello", true},           {"HELLO", true},
      {"Paris", true},           {"paris", true},           {"PARIS", true},
      {"MCDONALD", true},        {"O'NEILL", true},         {"mcdonald", false, "McDonald"},
      {"gello", false, "hello"}, {"Gello", false, "Hello"}, {"PARSI", false, "Paris"}};
  // With 0 the verdict must be the same, just without suggestions.
  for (const int max_suggestions : {0, 3}) {
    for (const auto& c : kCases) {
      CheckSpellingRequest request;
      request.set_word(c.word);
      request.set_max_suggestions(max_suggestions);
      const CheckSpellingResponse response = decoders_.CheckSpelling(request);
      EXPECT_EQ(response.correct(), c.is_correct) << c.word;
      EXPECT_EQ(response.suggestions_size() > 0 ? response.suggestions(0) : "",
                max_suggestions > 0 ? c.suggestion : "")
          << c.word;
    }
  }
}

TEST_F(DecodersTest, MovesATapToTheKeyThatCompletesTheWord) {
  Open({Model()});
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.mutable_experiment_values()->mutable_key_correction_params()->set_enable_key_correction(
      true);
  client_->SetParams(params);
  Type("worl");
  KeyCorrectionRequest tap;
  // The tap is 2 units inside "f", but after "worl" the neighbour "d" makes a word, so the answer
  // moves over the border.
  tap.set_x(352);  // "f" begins at 350, where "d" ends
  tap.set_y(225);
  tap.set_event_time(100'000);
  EXPECT_EQ(decoders_.PerformKeyCorrection(tap).key_code(), 'd');
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
