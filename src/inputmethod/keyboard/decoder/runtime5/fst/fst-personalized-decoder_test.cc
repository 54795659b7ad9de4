/*
 * The tests write a small keyboard model to a temporary directory, load it into a personalized
 * decoder and check what comes back for taps, gestures, literal text and contexts. The fixture
 * holds the model parameters and the decoder options, which count only if they are set before the
 * decoder is loaded. The user's models are opened in the same directory afterwards, so a later
 * decoder of the same test can find the words that an earlier one has flushed. Several checks use
 * GetLastResult(): it is null after a change that costs the decoder its state, and stays after one
 * that does not.
 */
#include "inputmethod/keyboard/decoder/runtime5/fst/fst-personalized-decoder.h"

#include <fst/vector-fst.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"
#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"
#include "testing/keyboard-model.h"
#include "testing/network-maker.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::Taps;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::Pair;

// The time given with each count, fixed so that no test depends on the clock.
constexpr int64_t kNow = 1'700'000'000;

// The small model, decoded with as in a session.
class PersonalizedDecoderTest : public testing::Test {
 protected:
  // Tests adjust these parameters before Load(), which writes them out with the model; a change
  // made later reaches no decoder that is already loaded.
  PersonalizedDecoderTest() : model_params_(fixtures::SmallModelParams()) {
    options_.locale = "en";
  }

  // The path is also the name by which the decoder reports the main model and by which scores are
  // asked of it.
  std::string ModelPath() const { return directory_.path() + "/model"; }
  std::string Path(const std::string& name) const { return directory_.path() + "/" + name; }

  // The model is built with literals and with room for the user's words; tests that expect words
  // such as "zorp" to be decoded depend on the second.
  std::unique_ptr<PersonalizedDecoder> Load() {
    return Load(fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(),
                                             fixtures::SmallPairCounts(),
                                             {/*literals=*/true, /*user_words=*/true}));
  }
  // Each call overwrites the model at ModelPath() with the current parameters, so a test can load,
  // change a parameter and load again to compare the two.
  std::unique_ptr<PersonalizedDecoder> Load(const fixtures::KeyboardModel& model) {
    EXPECT_TRUE(fixtures::WriteKeyboardModel(model, model_params_, ModelPath()));
    auto decoder = MakePersonalizedDecoder(options_);
    decoder->SetKeyboardLayout(fixtures::QwertyLayout());
    EXPECT_TRUE(decoder->LoadModel(ModelPath(), directory_.path(), nullptr));
    return decoder;
  }

  // A new model of the user's; its path is its name.
  std::string OpenUserModel(PersonalizedDecoder* decoder, const std::string& name,
                            LanguageModelDescriptor::LanguageModelType type =
                                LanguageModelDescriptor::USER_HISTORY) const {
    LanguageModelDescriptor descriptor;
    descriptor.set_type(type);
    descriptor.set_file_path(Path(name));
    descriptor.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
    // A model that is already at the path is opened with its words, so tests that want an empty
    // one need a new name.
    EXPECT_TRUE(decoder->LoadDynamicLm(descriptor, /*create=*/true));
    return Path(name);
  }

  // Best first.
  static std::vector<std::string> Texts(fst::FstDecoderResultInterface* result) {
    // A missing result becomes a text of its own, so that callers can compare it or take front()
    // without a check for null.
    if (result == nullptr) return {"no result"};
    const TouchData none;
    fst::FstDecoderHypothesisList list;
    result->GetResults({}, TouchPointRange(&none), &list);
    // The list is put in order here; reading it earlier would not give the best hypothesis first.
    list.Finalize();
    std::vector<std::string> texts;
    for (const auto& hypothesis : list.hypotheses()) texts.push_back(hypothesis.text);
    return texts;
  }
  static std::string Best(PersonalizedDecoder* decoder, const std::string& typed) {
    return Texts(decoder->DecodeTouchData(Taps(typed), "<S>", {})).front();
  }
  // Whether the word is proposed for the slip.
  static bool Corrects(PersonalizedDecoder* decoder, const std::string& typed,
                       const std::string& word) {
    // The whole list is searched, not only its head, so a word counts as proposed even when
    // another one beats it. Without any result the answer is false.
    const auto texts = Texts(decoder->DecodeTouchData(Taps(typed), "<S>", {}));
    return std::find(texts.begin(), texts.end(), word) != texts.end();
  }
  static std::vector<std::string> NextWords(PersonalizedDecoder* decoder,
                                            const std::string& context) {
    // An empty literal leaves nothing to correct, so the decoder predicts what follows the
    // context.
    return Texts(decoder->DecodeLiteral("", context, {}));
  }

  const fixtures::TemporaryDirectory directory_;
  fst::FstModelParams model_params_;
  PersonalizedDecoderOptions options_;
};

TEST_F(PersonalizedDecoderTest, DecodesAndPredicts) {
  const auto decoder = Load();
  const struct {
    std::string typed, context, best;
  } kCases[] = {
      {"gello", "<S>", "hello"},
      {"wrold", "<S> hello", "world"},
      {"nighz", "good", "night"},
  };
  // Each slip is decoded twice, as taps on the keys and as literal text, and both ways must agree
  // on the best word.
  for (const auto& c : kCases) {
    EXPECT_EQ(Texts(decoder->DecodeTouchData(Taps(c.typed), c.context, {})).front(), c.best);
    EXPECT_EQ(Texts(decoder->DecodeLiteral(c.typed, c.context, {})).front(), c.best);
  }
  EXPECT_EQ(NextWords(decoder.get(), "<S> hello").front(), "world");
  // A character without a key is no obstacle.
  EXPECT_NE(decoder->DecodeLiteral("hel\xC3\xA9", "<S>", {}), nullptr);
  KeyboardLayout layout = fixtures::QwertyLayout();
  // An equal layout is no change: the result of the last decoding is still there.
  decoder->SetKeyboardLayout(layout);
  EXPECT_NE(decoder->GetLastResult(), nullptr);
  // Moving one key by a single unit is enough for a new layout, which drops the last result. The
  // next decoding builds what it needs from the model that is still loaded.
  layout.mutable_keys(0)->set_x(layout.keys(0).x() + 1);
  decoder->SetKeyboardLayout(layout);
  EXPECT_EQ(decoder->GetLastResult(), nullptr);
  EXPECT_EQ(Best(decoder.get(), "gello"), "hello");
  layout.mutable_keys(0)->set_x(layout.keys(0).x() + 1);
  // The name matters as well as the keys: under this one the slip from "h" to "g" is no longer
  // corrected, though the key positions have hardly changed.
  layout.set_name("9key");
  decoder->SetKeyboardLayout(layout);
  EXPECT_FALSE(Corrects(decoder.get(), "gello", "hello")) << "nobody misses keys so large";
  const TouchData none;
  // Touch data without points gives null, and the last result is then null, too, instead of that
  // of an earlier decoding.
  EXPECT_EQ(decoder->DecodeTouchData(none, "<S>", {}), nullptr);
  EXPECT_EQ(decoder->GetLastResult(), nullptr);
}

// What a gesture may still become is asked for before its last point.
TEST_F(PersonalizedDecoderTest, CompletesGestures) {
  TouchData gesture = fixtures::Gesture("hel");
  ASSERT_EQ(gesture.touch_points().rbegin()->action(), ACTION_UP);
  // The zero-width space at the end marks a word completed beyond what was entered. The decoder is
  // a temporary that owns the result; it lives until the whole expression ends, so Texts() can
  // still read it.
  EXPECT_THAT(Texts(Load()->DecodeTouchData(gesture, "<S>", {})), Not(Contains("hello\u200B")));
  // The cost turns completions of gestures on. It is part of the model's parameters, so it takes a
  // second Load() to have an effect.
  model_params_.set_gesture_completion_cost(1);
  const auto decoder = Load();
  EXPECT_THAT(Texts(decoder->DecodeTouchData(gesture, "<S>", {})), Contains("hello\u200B"));
  // Only the final ACTION_UP is left. There is no earlier point at which to ask for completions,
  // and decoding must still give a result.
  gesture.mutable_touch_points()->DeleteSubrange(0, gesture.touch_points_size() - 1);
  EXPECT_NE(decoder->DecodeTouchData(gesture, "<S>", {}), nullptr);
}

TEST_F(PersonalizedDecoderTest, ModelsThatDontServeLeaveNone) {
  const auto decoder = Load();
  fst::FstModelParams unfit;
  unfit.set_lm_type(fst::CHAR_LM);  // words would have no end
  // A failed load also takes away the model that was there before: the checks below find neither
  // predictions nor words of the main model.
  EXPECT_FALSE(decoder->LoadModel(ModelPath(), "", &unfit));
  EXPECT_EQ(NextWords(decoder.get(), ""), std::vector<std::string>{"no result"});
  EXPECT_FALSE(decoder->IsWordInMainLm("hello"));
  // The layout outlives the failed load, so a usable model is all that is needed to decode again.
  EXPECT_TRUE(decoder->LoadModel(ModelPath(), "", nullptr));
  EXPECT_EQ(Best(decoder.get(), "gello"), "hello");
  EXPECT_FALSE(decoder->LoadModel(Path("nothing"), "", nullptr));
  EXPECT_EQ(decoder->DecodeTouchData(Taps("gello"), "<S>", {}), nullptr);

  // A decoder that cannot be made takes what was made for it along.
  auto model = fst::FstModel::LoadFromDirectory(ModelPath());
  // The lexicon keeps its content but becomes a plain vector FST. SetModel() still accepts the
  // model; the failure comes only when a decoder is to be made from it.
  model->set_lexicon_fst(std::make_unique<const ::fst::StdVectorFst>(*model->lexicon_fst()));
  FstPersonalizedDecoder refused(options_);
  refused.SetKeyboardLayout(fixtures::QwertyLayout());
  OpenUserModel(&refused, "history");
  EXPECT_TRUE(refused.SetModel(ModelPath(), std::move(model)));
  // The second round starts from whatever the failed first attempt has left behind, and must fail
  // just as quietly.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(refused.DecodeTouchData(Taps("gello"), "<S>", {}), nullptr);
    EXPECT_EQ(refused.DecodeLiteral("", "<S>", {}), nullptr);
  }
}

// A forgotten word that is typed again comes back, and goes again.
TEST_F(PersonalizedDecoderTest, WordsOfTheUserComeAndGo) {
  const auto decoder = Load();
  const std::string history = OpenUserModel(decoder.get(), "history");
  // Counts the word both alone and after "good", since correcting a slip and predicting the next
  // word are checked separately. The refresh then makes the new words available to the decoder.
  const auto count = [&](int delta) {
    for (const char* context : {"", "good"}) {
      decoder->IncrementTerm(history, "zorp", context, delta, kNow);
    }
    decoder->RefreshDynamicWords();
  };
  decoder->IncrementTerm(history, "good", "", 2, kNow);
  EXPECT_FALSE(Corrects(decoder.get(), "zotp", "zorp"));
  for (int i = 0; i < 3; ++i) {
    count(2);
    EXPECT_TRUE(Corrects(decoder.get(), "zotp", "zorp"));
    EXPECT_THAT(NextWords(decoder.get(), "good"), Contains("zorp"));
    EXPECT_TRUE(decoder->IsWordInVocabulary("zorp"));
    EXPECT_FALSE(decoder->IsWordInMainLm("zorp"));
    // The count is 2 in each round, which shows that nothing is left over from the round before,
    // neither after counting down nor after RemoveTerm().
    EXPECT_EQ(decoder->GetTermCount(history, "zorp", "good"), 2);
    if (i == 0) {
      // From 2 the count falls to 1, and the word is still proposed; the next step takes it to 0,
      // and the word is gone.
      count(-1);
      EXPECT_TRUE(Corrects(decoder.get(), "zotp", "zorp"));
      count(-1);
    } else {
      // No refresh follows here: a removed word must vanish from decoding and from the vocabulary
      // at once.
      EXPECT_TRUE(decoder->RemoveTerm(history, "zorp"));
    }
    EXPECT_FALSE(Corrects(decoder.get(), "zotp", "zorp"));
    EXPECT_FALSE(decoder->IsWordInVocabulary("zorp"));
  }
}

TEST_F(PersonalizedDecoderTest, AWordIsLikelierWhileTheUserHasIt) {
  // These two give the model room to make the user's words likelier; they have to be set before
  // Load() writes the parameters.
  model_params_.mutable_unigram_updater_params()->set_max_unigram_cost(1);
  model_params_.mutable_unigram_updater_params()->set_max_updated_unigrams(5);
  const auto decoder = Load();
  const std::string history = OpenUserModel(decoder.get(), "history");
  const std::string contacts = OpenUserModel(decoder.get(), "contacts");
  const auto score = [&] {
    Best(decoder.get(), "gello");  // else the last search goes on
    const TouchData none;
    fst::FstDecoderHypothesisList list;
    // The slip "wirld" is scored for "world". A higher score is better, so a word the user has
    // must gain more than 1.
    decoder->DecodeTouchData(Taps("wirld"), "<S>", {})
        ->GetResults({}, TouchPointRange(&none), &list);
    list.Finalize();
    return list.Best()->score();
  };
  const float unknown = score();
  decoder->IncrementTerm(contacts, "world", "", 1, kNow);
  const float known = score();
  EXPECT_GT(known, unknown + 1);
  EXPECT_TRUE(decoder->RemoveTerm(contacts, "world"));
  // Removal takes back the whole gain, not just a part of it.
  EXPECT_FLOAT_EQ(score(), unknown);

  decoder->IncrementTerm(contacts, "world", "", 1, kNow);
  // One model gains and loses the word while the other keeps it. The loss in "history" must not
  // end the advantage, because "contacts" still has the word.
  for (const int delta : {1, -1}) decoder->IncrementTerm(history, "world", "", delta, kNow);
  EXPECT_FLOAT_EQ(score(), known);
}

// The host clears a model without telling the decoder, which has its own copy.
TEST_F(PersonalizedDecoderTest, ClearedWordsAreProposedNoMore) {
  const auto decoder = Load();
  LanguageModelDescriptor descriptor;
  descriptor.set_file_path(OpenUserModel(decoder.get(), "history"));
  // The reference points into the descriptor, which therefore must stay alive and keep its path
  // while the test runs.
  const std::string& history = descriptor.file_path();
  lm::DynamicLmWrapper host;
  for (int i = 0; i < 2; ++i) {
    decoder->IncrementTerm(history, "good", "", 1, kNow);
    for (const char* context : {"", "good"}) {
      decoder->IncrementTerm(history, "zorp", context, 2, kNow);
    }
    decoder->RefreshDynamicWords();
    EXPECT_TRUE(Corrects(decoder.get(), "zotp", "zorp"));
    EXPECT_THAT(NextWords(decoder.get(), "good"), Contains("zorp"));
    // This clears the model through a second wrapper on the same path, so the decoder has to
    // notice the change by itself at the next call.
    host.Clear(descriptor);
    // In the second round the decoder writes to the model right after the clearing. Its own write
    // must not bring the cleared words back or hide that they are gone.
    if (i == 1) decoder->IncrementTerm(history, "other", "", 1, kNow);
    EXPECT_THAT(NextWords(decoder.get(), "good"), Not(Contains("zorp")));
    EXPECT_FALSE(Corrects(decoder.get(), "zotp", "zorp"));
    EXPECT_FALSE(decoder->IsWordInVocabulary("zorp"));
  }
}

TEST_F(PersonalizedDecoderTest, WordsOfTheUserWaitForTheirTurn) {
  auto decoder = Load();
  for (const char* name : {"history", "contacts"}) {
    const std::string path = OpenUserModel(decoder.get(), name);
    // The first letter of the model's name ends the word: "zorph" is in "history" and "zorpc" in
    // "contacts". Each word thus tells which model it came from.
    decoder->IncrementTerm(path, std::string("zorp") + name[0], "", 1, kNow);
    EXPECT_EQ(decoder->FlushDynamicLm(path), true);
  }
  // With a budget of 0 ms, opening a model adds none of its words to the decoder; they wait for
  // RefreshDynamicWords().
  options_.decoder_params.set_new_vocabulary_budget_ms(0);
  decoder = Load();
  OpenUserModel(decoder.get(), "history");
  EXPECT_FALSE(Corrects(decoder.get(), "zotph", "zorph"));
  OpenUserModel(decoder.get(), "contacts");
  EXPECT_FALSE(Corrects(decoder.get(), "zotpc", "zorpc"));
  decoder->RefreshDynamicWords();
  EXPECT_TRUE(Corrects(decoder.get(), "zotph", "zorph"));
  EXPECT_TRUE(Corrects(decoder.get(), "zotpc", "zorpc"));

  // Unloading a model that is not open answers false and leaves the last result alone, while
  // unloading an open one drops it.
  EXPECT_FALSE(decoder->UnloadDynamicLm(Path("others")));
  EXPECT_NE(decoder->GetLastResult(), nullptr);
  EXPECT_TRUE(decoder->UnloadDynamicLm(Path("history")));
  EXPECT_EQ(decoder->GetLastResult(), nullptr);
  EXPECT_FALSE(Corrects(decoder.get(), "zotph", "zorph"));
  // The words of the remaining model have to wait again after the unloading, so another refresh
  // comes before the check.
  decoder->RefreshDynamicWords();
  EXPECT_TRUE(Corrects(decoder.get(), "zotpc", "zorpc"));
}

TEST_F(PersonalizedDecoderTest, KnowsWhoKnowsAWord) {
  const auto decoder = Load();
  const std::string history = OpenUserModel(decoder.get(), "history");
  for (const char* word : {"zorp", "world"}) decoder->IncrementTerm(history, word, "", 1, kNow);
  const auto names = [&](std::string_view word, bool only_when_decoding = false) {
    std::vector<std::string> found;
    decoder->GetLanguageModelsContainingTerm(word, only_when_decoding, &found);
    return found;
  };
  // With the flag, "world" names no model although "history" has it, whereas "zorp", which the
  // main model lacks, names "history". Without the flag the main model comes first, then the
  // user's.
  EXPECT_THAT(names("world", /*only_when_decoding=*/true), IsEmpty());
  EXPECT_THAT(names("world"), ElementsAre(ModelPath(), history));
  EXPECT_THAT(names("zorp", /*only_when_decoding=*/true), ElementsAre(history));
  EXPECT_THAT(names("hello"), ElementsAre(ModelPath()));

  // A word that never begins a sentence has a cost, too.
  for (const char* word : {"hello", "world", "night"}) {
    // The fallback of -1 makes a missing cost fail the comparison.
    EXPECT_GT(decoder->SegmentWord(word).value_or(-1), 0) << word;
  }
  // The word is in the user's history, but that does not give it a cost here.
  EXPECT_FALSE(decoder->SegmentWord("zorp").has_value());
}

TEST_F(PersonalizedDecoderTest, ScoresWordsInEachModel) {
  const auto decoder = Load();
  const std::string history = OpenUserModel(decoder.get(), "history");
  for (const char* word : {"zorp", "world"}) {
    decoder->IncrementTerm(history, word, "", 1, kNow);
  }
  decoder->RefreshDynamicWords();
  Best(decoder.get(), "hello");  // until then nobody needs the user's models
  const auto score = [&](const std::string& context, const std::string& word) {
    // The outer index of the scores is the request and the inner one the model, in the order
    // asked: the user's history, the main model, and "x", which no model has as its name and which
    // therefore scores infinity.
    const LmScores scores = decoder->ScoreWithLm(context, {{word, {history, ModelPath(), "x"}}});
    EXPECT_TRUE(std::isinf(scores.at(0).at(2)));
    return std::make_pair(std::isfinite(scores[0][0]), scores[0][1]);
  };
  // The counts of the fixture: "world" follows "hello" in most cases.
  EXPECT_GT(score("<S> hello", "world").second, score("<S> good", "world").second + 1);
  // The last word of the context decides: an unknown word before "hello" does little harm, but one
  // after it costs "world" its advantage.
  EXPECT_GT(score("<S> zorp hello", "world").second, score("<S> hello zorp", "world").second + 1);
  // The history has counted "world" only without a context, and still gives it a finite score
  // after "hello".
  EXPECT_TRUE(score("hello", "world").first);
  EXPECT_THAT(score("hello", "zorp"), Pair(true, -INFINITY));
  EXPECT_FALSE(score("hello", "night").first);
  // Two words in one request, with a space or a zero-width space between them, score no better
  // than an unknown word: no model has them as one term.
  for (const char* text : {"hello world", "hello\u200Bworld", "unheard"}) {
    EXPECT_THAT(score("", text), Pair(false, -INFINITY)) << text;
  }
}

TEST_F(PersonalizedDecoderTest, FindsBadPhrases) {
  // Supplies the labels for the phrases. They match only if the model that Load() builds later
  // gives its words the same labels.
  const fixtures::KeyboardModel words =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(), {});
  for (const auto& phrase : {std::vector{"good", "night"}, {"hello"}}) {
    fst::Phrase* const labels = model_params_.add_phrases();
    for (const char* word : phrase) labels->add_label(words.Label(word));
  }
  const auto decoder = Load();
  const auto contains = [&](const std::vector<std::string>& text, bool allow_user_words = false) {
    return decoder->ContainsBadPhrase(text, allow_user_words, nullptr);
  };
  EXPECT_TRUE(contains({"a", "good", "night"}));
  // The words of a phrase must be adjacent; "zorp" in between breaks "good night".
  EXPECT_FALSE(contains({"good", "zorp", "night"}));
  EXPECT_FALSE(contains({}));

  // Known elsewhere; in a phrase; known here; unknown.
  std::vector<bool> is_known = {true, false, false, false, false};
  EXPECT_TRUE(
      decoder->ContainsBadPhrase({"hello", "good", "night", "world", "zorp"}, false, &is_known));
  // An entry that was true stays so, even for "hello", which is a listed phrase itself. Of the
  // others only "world" turns true: "good" and "night" form a phrase and "zorp" is unknown.
  EXPECT_EQ(is_known, (std::vector<bool>{true, false, false, true, false}));

  decoder->IncrementTerm(OpenUserModel(decoder.get(), "history"), "hello", "", 1, kNow);
  // A word from the typing history is still bad unless user words are allowed; one from the
  // personal dictionary is accepted even without that permission.
  EXPECT_TRUE(contains({"hello"}));
  EXPECT_FALSE(contains({"hello"}, /*allow_user_words=*/true));
  decoder->IncrementTerm(
      OpenUserModel(decoder.get(), "personal", LanguageModelDescriptor::PERSONAL_DICTIONARY),
      "hello", "", 1, kNow);
  EXPECT_FALSE(contains({"hello"}));
}

TEST_F(PersonalizedDecoderTest, FollowsAdaptation) {
  // The two penalties add up to the one that adaptation reports: 6 + 2 = 8.
  model_params_.set_lattice_literals_start_penalty(6);
  model_params_.mutable_bikey_model_params()->set_lattice_literals_start_penalty(2);
  const auto decoder = Load();
  OpenUserModel(decoder.get(), "history");
  DecoderAdaptationParams params = decoder->GetAdaptationParams();
  EXPECT_EQ(params.literal_start_penalty(), 8);
  // The weight is 0 until the first decoding, because nothing has been built yet that could have
  // one.
  EXPECT_EQ(decoder->GetTotalWeight(), 0);
  Best(decoder.get(), "hello");
  EXPECT_EQ(decoder->GetTotalWeight(), 8);
  params.set_literal_start_penalty(12);
  // A cost this high rules completions out; clearing the field further down brings them back.
  params.set_tap_completion_cost(1e20);
  decoder->UpdateAdaptationParams(params);
  EXPECT_NE(decoder->GetLastResult(), nullptr);  // the decoder has stayed
  Best(decoder.get(), "hel");
  EXPECT_EQ(decoder->GetTotalWeight(), 12);
  EXPECT_THAT(Texts(decoder->GetLastResult()), Not(Contains("hello\u200B")));
  params.clear_tap_completion_cost();
  decoder->UpdateAdaptationParams(params);
  Best(decoder.get(), "hel");
  EXPECT_THAT(Texts(decoder->GetLastResult()), Contains("hello\u200B"));
  ASSERT_EQ(params.lm_params_size(), 1);
  // Unlike the two costs above, a change to the parameters of a language model costs the decoder
  // its last result. The new value must survive the rebuilding.
  params.mutable_lm_params(0)->set_oov_cost(3);
  decoder->UpdateAdaptationParams(params);
  EXPECT_EQ(decoder->GetLastResult(), nullptr);
  Best(decoder.get(), "hel");
  EXPECT_EQ(decoder->GetAdaptationParams().lm_params(0).oov_cost(), 3);
}

// Models that spell their words, or build them of segments, know fewer labels and more words.
TEST_F(PersonalizedDecoderTest, BuildsWordsOfPieces) {
  const auto phrase_of = [](const fixtures::KeyboardModel& model,
                            const std::vector<std::string>& pieces) {
    fst::Phrase phrase;
    for (const std::string& piece : pieces) phrase.add_label(model.Label(piece));
    return phrase;
  };
  for (const fst::LmType type : {fst::CHAR_LM, fst::BISE_LM}) {
    SCOPED_TRACE(fst::LmType_Name(type));
    const bool spells = type == fst::CHAR_LM;
    const fixtures::KeyboardModel model =
        spells ? fixtures::BuildCharacterModel(fixtures::SmallWordCounts())
               : fixtures::BuildSegmentModel(
                     {{{"hel", "lo"}, 20}, {{"wor", "ld"}, 10}, {{"you"}, 10}, {{"good"}, 5}});
    // Starts afresh for each type, or the phrase added for the character model would remain, with
    // labels that mean something else among the segments.
    model_params_ = fixtures::SmallModelParams();
    model_params_.set_lm_type(type);
    model_params_.set_word_terminator_symbol(fixtures::kWordTerminator);
    *model_params_.add_phrases() =
        spells ? phrase_of(model, {"y", "o", "u", fixtures::kWordTerminator})
               : phrase_of(model, {"S___you"});
    const auto decoder = Load(model);

    EXPECT_TRUE(Corrects(decoder.get(), "hrllo", "hello"));
    EXPECT_THAT(NextWords(decoder.get(), "<S>"), Contains("hello"));
    EXPECT_GT(decoder->SegmentWord("world").value_or(-1), 0);
    // The model has no piece for the accented letter, so the word cannot be put together and has
    // no cost.
    EXPECT_FALSE(decoder->SegmentWord("w\xC3\xA9").has_value());
    std::vector<std::string> names;
    decoder->GetLanguageModelsContainingTerm("world", false, &names);
    EXPECT_THAT(names, ElementsAre(ModelPath()));
    EXPECT_TRUE(decoder->ContainsBadPhrase({"hello", "you"}, false, nullptr));
    EXPECT_FALSE(decoder->ContainsBadPhrase({"hello", "world"}, false, nullptr));
    EXPECT_TRUE(std::isinf(decoder->ScoreWithLm("", {{"world", {ModelPath()}}}).at(0).at(0)));

    // Each type gets a file of its own, so the second model does not start with what the first has
    // left.
    const std::string history =
        OpenUserModel(decoder.get(), absl::StrCat("history", static_cast<int>(type)));
    for (int i = 0; i < 2; ++i) {
      decoder->IncrementTerm(history, "hoyd", "", 1, kNow);
      // The vocabulary includes the user's word for both types, even where the decoder has no room
      // to propose it.
      EXPECT_TRUE(decoder->IsWordInVocabulary("hoyd"));
      decoder->RefreshDynamicWords();
      EXPECT_EQ(Corrects(decoder.get(), "hoyf", "hoyd"), spells);  // no room for it in the other
      EXPECT_TRUE(decoder->RemoveTerm(history, "hoyd"));
      EXPECT_FALSE(decoder->IsWordInVocabulary("hoyd"));
      EXPECT_FALSE(Corrects(decoder.get(), "hoyf", "hoyd"));
    }
  }
}

// A single file brings three networks: for touches, for the length of phrases and for punctuation.
TEST_F(PersonalizedDecoderTest, UsesTheNetworksOfItsModel) {
  // Called for the model files that it writes; the decoder itself is dropped, and the next line
  // reads the files back.
  Load();
  const auto model = fst::FstModel::LoadFromDirectory(ModelPath());
  model->set_neural_spatial_model(
      fixtures::MakeNeuralSpatialModel(*model->key_symbols(), /*has_memory=*/true));
  fixtures::NetworkMaker lengths(/*n_inputs=*/2);
  fixtures::NetworkMaker::Weights longer_is_better(1, 2);
  // The weight lies on the second input, so the output grows with it.
  longer_is_better(0, 1) = 1;
  lengths.AddDense(/*activation=*/0, longer_is_better, {});
  model->set_neural_char_lm(std::make_unique<neural::BasicNeuralModelSerializer>(lengths.Finish()));
  fixtures::NetworkMaker marks(/*n_inputs=*/1);
  marks.AddDense(/*activation=*/2, fixtures::NetworkMaker::Weights(2, 1), {0, 5});
  auto letters = std::make_unique<::fst::SymbolTable>();
  letters->AddSymbol("o");
  auto outputs = std::make_unique<::fst::SymbolTable>();
  // The order matters: "?" is the second output and so belongs to the 5 in the layer above, which
  // favours it over "o".
  for (const char* mark : {"o", "?"}) outputs->AddSymbol(mark);
  model->set_neural_char_prediction_model(
      std::make_unique<::keyboard::lm::NeuralCharPredModelSerializer>(
          std::make_unique<neural::BasicNeuralSymbolModelSerializer>(
              marks.Finish(), std::move(letters), std::move(outputs)),
          std::vector<::keyboard::lm::CharThreshold>{{'?', 1, 1}}));
  ASSERT_TRUE(model->Write(Path("single")));

  // A reference into the options, so each change below is seen by the next load(), and settings
  // stay on until they are switched off.
  DecoderExperimentParams& experiments = options_.experiment_params;
  // The fixture's Load() would write the small model without networks, so this one reads the file
  // written above.
  const auto load = [&] {
    auto decoder = MakePersonalizedDecoder(options_);
    decoder->SetKeyboardLayout(fixtures::QwertyLayout());
    EXPECT_TRUE(decoder->LoadModel(Path("single"), directory_.path(), nullptr));
    EXPECT_TRUE(Corrects(decoder.get(), "gello", "hello"));
    return decoder;
  };
  auto decoder = load();
  // The networks are in the file, but without the experiments neither the spatial model nor the
  // punctuation uses them.
  EXPECT_EQ(decoder->GetSpatialModelVersion(), "Bikey_0");
  EXPECT_THAT(NextWords(decoder.get(), "<S> hello"), Not(Contains("?")));
  EXPECT_FALSE(decoder->PredictPunctuation("hello?"));

  experiments.set_use_neural_spatial_model(true);
  experiments.set_enable_punctuation_prediction(true);
  decoder = load();
  EXPECT_EQ(decoder->GetSpatialModelVersion(), "NSM_");
  EXPECT_EQ(decoder->GetAdaptationParams().params_version(), "NSM_");
  EXPECT_EQ(NextWords(decoder.get(), "<S> hello").front(), "?");
  // Once the context ends in a mark, the words before it no longer affect the best prediction.
  EXPECT_EQ(NextWords(decoder.get(), "<S> hello ?").front(), NextWords(decoder.get(), "?").front());
  EXPECT_TRUE(decoder->PredictPunctuation("hello?"));
  EXPECT_FALSE(decoder->PredictPunctuation("hello"));

  experiments.set_mix_spatial_models(true);
  experiments.set_enable_punctuation_prediction(false);
  experiments.set_enable_multi_word_prediction(true);
  experiments.set_enable_graph_rescoring(true);
  // From one to two words are allowed, so "hello world" can be proposed as a single prediction.
  experiments.set_multi_word_min_words(1);
  experiments.set_multi_word_max_words(2);
  decoder = load();
  EXPECT_TRUE(decoder->IsMixedSpatialModel());
  EXPECT_THAT(Texts(decoder->DecodeTouchData(fixtures::Gesture("helo"), "<S>", {})),
              Contains("hello"));
  EXPECT_THAT(NextWords(decoder.get(), "<S>"), Contains("hello world"));
}

TEST_F(PersonalizedDecoderTest, DecodesWithWhatWasMadeElsewhere) {
  Load();
  const auto model = fst::FstModel::LoadFromDirectory(ModelPath());
  const KeyboardLayout layout = fixtures::QwertyLayout();
  // The parts refer to the model, the layout and the spatial model by bare pointers. All three are
  // declared before the decoder and so are destroyed after it.
  fst::BikeyModel spatial_model(layout, fst::BikeyModelParams(), *model->key_symbols());
  fst::FstKeyboardDecoderParts parts;
  parts.model = model.get();
  parts.search_params = model->params().search_params();
  parts.word_symbols = model->lm_symbols();
  parts.layout = &layout;
  parts.spatial_model = &spatial_model;
  parts.completion_factory = speech_decoder::keyboard::MakeWordCompletionPredictor;
  FstPersonalizedDecoder decoder(options_);
  decoder.SetFstKeyboardDecoder(fst::FstKeyboardDecoder::Create(std::move(parts)),
                                *model->lm_symbols());
  EXPECT_TRUE(Corrects(&decoder, "gello", "hello"));
  EXPECT_TRUE(decoder.IsWordInVocabulary("hello"));
  // The decoder from elsewhere serves touches, but there is no model here to predict next words
  // with.
  EXPECT_EQ(decoder.DecodeLiteral("", "hello", {}), nullptr);
  // The layout equals the one the decoder was made with, but it is the first that this object
  // receives and so counts as a change. The decoder is dropped, and without a model no other can
  // be built.
  decoder.SetKeyboardLayout(layout);
  EXPECT_EQ(decoder.DecodeTouchData(Taps("gello"), "<S>", {}), nullptr);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
