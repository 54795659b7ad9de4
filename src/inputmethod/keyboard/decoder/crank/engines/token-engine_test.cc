// Next words and emoji, by the same small network.

#include "inputmethod/keyboard/decoder/crank/engines/token-engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "testing/files.h"
#include "testing/tflite-model.h"

namespace keyboard::decoder::crank {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;
using testing::Pair;

// Word and number on each line, and the number is the token that the network takes and the output
// that it gives. The words a to e have 3 to 7. The first three entries are marks that are never
// suggested.
constexpr char kWords[] = "<UNK> 0\n<S> 1\n</S> 2\na 3\nb 4\nc 5\nd 6\ne 7\n";
// Shares the outputs with the words: 3, 4 and 6 are a, b and d there. Outputs 5 and 7 have no
// emoji, so three is the most that can be suggested.
constexpr char kEmoji[] = "<UNK> 0\n😀 3\n🎂 4\n🐶 6\n";
// The lines differ on purpose: a blank before the count, a third column and an emoji that is
// listed twice must all be accepted.
constexpr char kEmojiCounts[] = "😀,12\n🎂, 1\n🐶,2,more\n😀,3\n";

auto Scored(const char* text, float score) { return Pair(text, FloatNear(score, 1e-4)); }

// Remembers what it was asked.
class BadWords : public bad_word::BadWordServiceInterface {
 public:
  // Only "d" is bad as a phrase and only "a" and the dog as candidates, so a test can tell which
  // of the two checks took effect.
  bool IsBadPhrase(std::string_view text, bool) override {
    preceding_texts.emplace(text);
    return text == "d";
  }
  bool IsBadCandidate(std::string_view text, std::string_view preceding_text, bool) override {
    preceding_texts.emplace(preceding_text);
    return text == "a" || text == "🐶";
  }

  // A set, so asking about several candidates after the same text leaves one entry.
  std::set<std::string> preceding_texts;
};

class TokenEngineTest : public testing::Test {
 protected:
  // The model must be added first. The engine finds its files by position: model 0, words 1, then
  // for emoji the table 2 and the counts 3.
  TokenEngineTest() { AddFile(fixtures::AsStoredModel(fixtures::NextTokenModel())); }

  void AddFile(const std::string& bytes) {
    // The count is read before the new entry is added, so the files are named 0, 1, 2 and so on,
    // like their positions.
    const std::string path = directory_.path() + "/" + std::to_string(engine_.model_files_size());
    fixtures::WriteFile(path, bytes);
    engine_.add_model_files()->set_file_path(path);
  }
  void AddWordFiles(const std::string& words = kWords) {
    engine_.set_type(TFLITE_NWP);
    AddFile(words);
    // Off here, so that tests see all that the network suggests; a test of the filter turns it on
    // afterwards.
    Param("nwp_filter_candidates").set_bool_value(false);
  }
  void AddEmojiFiles(const std::string& counts = kEmojiCounts) {
    engine_.set_type(TFLITE_EMOJI_PRED);
    AddFile(kWords);
    AddFile(kEmoji);
    AddFile(counts);
    Param("emoji_filter_candidates").set_bool_value(false);
  }
  KeyValueParam& Param(const std::string& name) {
    return (*engine_.mutable_params()->mutable_params())[name];
  }

  // What the engine suggests after a sentence, with the scores.
  std::vector<std::pair<std::string, float>> Suggest(const std::vector<std::string>& sentence) {
    // Each call creates a new engine, so parameters and files that a test changed since the last
    // call take effect. The response is kept for checks of its other fields, while `bad_words_`
    // gathers texts over all calls.
    EngineOperationContext context;
    context.mutable_prediction_context()->add_sentences()->add_words("c");  // an earlier one
    ContextSentence* const last = context.mutable_prediction_context()->add_sentences();
    for (const std::string& word : sentence) last->add_words(word);
    response_ = CreateEngine(engine_)->Handle(&bad_words_, context);
    std::vector<std::pair<std::string, float>> suggestions;
    for (const DecodedCandidate& c : response_.candidates()) {
      suggestions.emplace_back(c.text(), c.score());
    }
    return suggestions;
  }

  const fixtures::TemporaryDirectory directory_;
  EngineDefinition engine_;
  BadWords bad_words_;
  EngineOperationResponse response_;
};

TEST_F(TokenEngineTest, SuggestsNextWords) {
  AddWordFiles();
  Param("nwp_num_vocabulary_predictions").set_int_value(2);
  EXPECT_THAT(Suggest({}), ElementsAre(Scored("a", -1.5703), Scored("d", -1.8098)));
  EXPECT_NEAR(response_.unk_score(), -2.1165, 1e-4);
  EXPECT_FALSE(response_.has_unk_threshold());
  // One bit alone, 1 << 23. The rankers' `IsFrom` compares the whole mask with a single bit, so a
  // further bit would keep them from recognizing the engine.
  EXPECT_EQ(response_.candidates(0).lm_mask(), 0x800000);
  // Blanks are no words, and "A" is only known as "a".
  EXPECT_THAT(Suggest({"A", " ", "b", "\t"}),
              ElementsAre(Scored("a", -1.4446), Scored("e", -1.5080)));

  // All words that there are; nothing else stands in the table.
  Param("nwp_num_vocabulary_predictions").set_int_value(100);
  // Eight entries less the three marks make five. Unknown words in the sentence don't stop
  // next-word suggestions.
  EXPECT_EQ(Suggest({"nobody", "knows"}).size(), 5u);
  // A negative count gives no suggestions, but the score of the unknown is still reported.
  Param("nwp_num_vocabulary_predictions").set_int_value(-1);
  EXPECT_THAT(Suggest({"a"}), IsEmpty());
  EXPECT_TRUE(response_.has_unk_score());
}

TEST_F(TokenEngineTest, LeavesOutBadWords) {
  AddWordFiles();
  Suggest({"b"});
  // With the filter off the service is not asked at all.
  EXPECT_THAT(bad_words_.preceding_texts, IsEmpty());
  Param("nwp_filter_candidates").set_bool_value(true);
  const auto suggestions = Suggest({" b", " ", "new\t york"});
  // The five words less "a". "d" stays, as it is bad only as a phrase.
  EXPECT_EQ(suggestions.size(), 4u);
  for (const auto& [text, score] : suggestions) EXPECT_NE(text, "a");
  // The service sees the sentence tidied: blank words are dropped, and white space around and
  // inside words shrinks to single blanks.
  EXPECT_THAT(bad_words_.preceding_texts, ElementsAre("b new york"));
}

TEST_F(TokenEngineTest, LivesWithPoorVocabularies) {
  AddWordFiles("<S> 1\na 3\n");
  EXPECT_THAT(Suggest({"a"}), ElementsAre(Scored("a", -1.2212)));  // other outputs have no word
  EXPECT_FALSE(response_.has_unk_score());
  // Without an entry for <UNK>, "b" gets no token, and no token is left to predict from. In the
  // next check it is dropped in the same way, so that only "a" counts.
  EXPECT_THAT(Suggest({"b"}), IsEmpty());  // not even an unknown word
  EXPECT_EQ(Suggest({"b", "a"}), Suggest({"a"}));

  // This replaces the word table, and the next call reads it anew. An <UNK> number as high as 4000
  // costs the response its `unk_score`, but "a" is still suggested.
  fixtures::WriteFile(engine_.model_files(1).file_path(), "<UNK> 4000\n<S> 1\na 3\n");
  EXPECT_EQ(Suggest({"a"}).size(), 1u);
  EXPECT_FALSE(response_.has_unk_score());
}

TEST_F(TokenEngineTest, SuggestsEmojiThatFewPeopleUse) {
  AddEmojiFiles();
  EXPECT_THAT(Suggest({"a"}),
              ElementsAre(Scored("🎂", -.6848), Scored("🐶", -1.17), Scored("😀", -1.685)));
  EXPECT_NEAR(response_.unk_score(), -2.1283, 1e-4);
  // Only emoji responses carry a threshold; the next-word test expects none.
  EXPECT_EQ(response_.unk_threshold(), -6);
  EXPECT_EQ(response_.candidates(0).lm_mask(), 0x1000000);
  EXPECT_EQ(response_.candidates(0).kind(), DecodedCandidate::KIND_EMOJI);

  EXPECT_EQ(Suggest({"A", "🦄"}).size(), 3u);  // an emoji is no unknown word
  // Unlike next words, emoji are not suggested after a word that the table lacks, nor after a
  // sentence of emoji alone.
  EXPECT_THAT(Suggest({"a", "unicorn"}), IsEmpty());
  EXPECT_THAT(Suggest({"🦄"}), IsEmpty());
  // The phrase check applies although `emoji_filter_candidates` is false; that parameter governs
  // the candidates only.
  EXPECT_THAT(Suggest({"d"}), IsEmpty());  // a bad phrase
  EXPECT_FALSE(response_.has_unk_threshold());

  // Now the dog is left out, and the others keep their scores.
  Param("emoji_filter_candidates").set_bool_value(true);
  EXPECT_THAT(Suggest({"a"}), ElementsAre(Scored("🎂", -.6848), Scored("😀", -1.685)));
}

TEST_F(TokenEngineTest, CountsOfNoneAreNoScale) {
  AddEmojiFiles("🎂,0\n🐶,-5\n😀,12\n");
  Param("emoji_num_vocabulary_predictions").set_int_value(8);
  const auto suggestions = Suggest({"a"});
  ASSERT_EQ(suggestions.size(), 3u);
  EXPECT_EQ(suggestions[0].first, "😀");
  // The logarithm of 0 is minus infinity and that of -5 is no number; neither may reach a score.
  for (const auto& [text, score] : suggestions) EXPECT_TRUE(std::isfinite(score)) << text;
}

// The metrics tell what is wrong with an engine, 0 for nothing.
TEST_F(TokenEngineTest, IsReadyWhenItsFilesAre) {
  auto* const metrics = metrics::MetricsManager::GetInstance();
  metrics->Enable();
  metrics->GetAllPendingMetrics();  // of earlier tests
  // Sets up an engine and returns the outcome it reported. Exactly one histogram is expected each
  // time, so fetching the metrics must also take them away.
  const auto set_up = [&] {
    const bool is_ready = CreateEngine(engine_)->IsReady();
    const metrics::MetricsInfo info =
        metrics->GetMetricsByClientId(metrics::MetricsManager::kNoClient);
    EXPECT_EQ(info.integer_histograms_size(), 1);
    EXPECT_EQ(info.integer_histograms(0).name(), "Crank.Engine.Emoji.Setup");
    EXPECT_EQ(info.integer_histograms(0).value() == 0, is_ready);
    return info.integer_histograms(0).value();
  };
  AddEmojiFiles();
  EXPECT_EQ(set_up(), 0);
  // `file` is a position in `model_files`. Outcome 3 belongs to the word table, 4 to the emoji
  // table, 5 to the counts and 6 to the model. 4294967299 is 2^32 + 3 and would pass for 3 if cut
  // to 32 bits. Empty tables and a last line without a line break are accepted, an empty line
  // between counts is not.
  const struct {
    int file;
    std::string bytes;
    int outcome;
  } kCases[] = {
      {0, fixtures::NextTokenModel(), 6},  // not as it is stored
      {1, "a -3\n", 3},
      {1, "a 4294967299\n", 3},
      {1, "", 0},
      {2, "🎂 4 5\n", 4},
      {3, "😀,12\n\n🎂,1\n", 5},
      {3, "😀\n", 5},
      {3, "", 0},
      {3, "😀,12", 0},
  };
  // The usual bytes are put back after each case, so that no case depends on another.
  for (const auto& c : kCases) {
    const std::string& path = engine_.model_files(c.file).file_path();
    const std::string usual = fixtures::ReadFile(path);
    fixtures::WriteFile(path, c.bytes);
    EXPECT_EQ(set_up(), c.outcome) << c.file << c.bytes.substr(0, 20);
    fixtures::WriteFile(path, usual);
  }
  AddFile("");
  EXPECT_EQ(set_up(), 2);
  // The fifth file is still there, yet the outcome is 1 and not 2: missing parameters are reported
  // before a wrong number of files.
  engine_.clear_params();
  EXPECT_EQ(set_up(), 1);
}

}  // namespace
}  // namespace keyboard::decoder::crank
