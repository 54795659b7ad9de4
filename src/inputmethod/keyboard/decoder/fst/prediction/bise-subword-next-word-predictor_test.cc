/*
 * Checks the search over word segments on a tiny language model whose costs can be added up by
 * hand, and on a random one against an exhaustive search. Model holds the segment table and the
 * language model, where state 0 is the unigram state and state 1 the sentence start. MakePredictor
 * passes pointers to both, so the arcs must be added before it is called and the Model must
 * outlive its predictors.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/bise-subword-next-word-predictor.h"

#include <fst/arcsort.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>

#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"
#include "testing/keyboard-model.h"
#include "testing/user-model.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::StdArc;

struct Model {
  // Segment i gets label i + 1, as <epsilon> takes 0; FindsTheCheapestWords relies on it.
  Model(const std::vector<std::string>& segments) {
    symbols.AddSymbol("<epsilon>", 0);
    for (const std::string& segment : segments) symbols.AddSymbol(segment);
    lm.AddStates(2);
    lm.SetStart(1);
  }

  void AddArc(int32_t state, const std::string& segment, float cost, int32_t next_state) {
    while (lm.NumStates() <= std::max(state, next_state)) lm.AddState();
    const int32_t label = segment.empty() ? 0 : symbols.Find(segment);
    lm.AddArc(state, StdArc(label, label, cost, next_state));
  }

  // Each call replaces `bise_symbols`, to which a predictor keeps a reference, so one made earlier
  // must not be used after the next call.
  std::unique_ptr<NextWordPredictorInterface> MakePredictor(
      speech_decoder::keyboard::RescoringModel* user_words = nullptr,
      const fst::PrecomputedPredictionsData& data = {}) {
    ::fst::ArcSort(&lm, ::fst::ILabelCompare<StdArc>());
    params.set_lm_type(fst::BISE_LM);
    bise_symbols = std::make_unique<fst::BiseSymbols>(&symbols, params);
    NextWordPredictorParts parts;
    parts.main_lm = &lm;
    parts.word_symbols = &symbols;
    parts.rescoring_model = user_words;
    parts.bise_symbols = bise_symbols.get();
    return MakeNextWordPredictor(parts, params, data);
  }

  ::fst::SymbolTable symbols;
  ::fst::StdVectorFst lm;
  fst::FstModelParams params;
  std::unique_ptr<fst::BiseSymbols> bise_symbols;
};

// "to", "today" in two ways, "day"; after "to" rather "day", after "B___to" rather "E___day".
Model MakeSmallModel() {
  Model model({"S___to", "B___to", "E___day", "S___day", "S___today", "<UNK>", "I___d", "</S>"});
  model.AddArc(1, "", 0.5, 0);
  model.AddArc(0, "S___to", 1, 2);
  model.AddArc(0, "B___to", 2, 3);
  // An E segment cannot begin a word, so this arc must not yield "day" at 3; S___day at 4 does.
  model.AddArc(0, "E___day", 3, 0);
  model.AddArc(0, "S___day", 4, 0);
  model.AddArc(0, "S___today", 5, 0);
  model.AddArc(0, "<UNK>", 0.1, 0);
  model.AddArc(0, "</S>", 0.1, 0);
  model.AddArc(2, "", 0.25, 0);
  model.AddArc(2, "S___day", 0.5, 0);
  model.AddArc(3, "", 0.25, 0);
  model.AddArc(3, "E___day", 0.5, 0);
  return model;
}

TEST(BiseSubwordNextWordPredictorTest, PredictsWholeWords) {
  Model model = MakeSmallModel();
  const auto predictor = model.MakePredictor();
  fst::BiseSubwordContext context(fst::BiseSubwordContext::Mode::kContext, &model.symbols,
                                  &model.lm, model.params, nullptr);
  // For "", "today" costs 2 + 0.5 as B___to E___day, not 5 as S___today. At "<S>" the back-off
  // from state 1 adds 0.5 + 10 to each word. After "to", which itself costs 1, "day" adds the 0.5
  // of state 2, while "to" has to back off: 1 + 0.25 + 10 + 1 = 12.25. After "<S> day" each word
  // carries 0.5 + 4, the arcs of the context without the extra 10.
  const struct {
    std::string text;
    WordPredictions predictions;
  } kCases[] = {
      {"", {{"to", 1}, {"today", 2.5f}, {"day", 4}}},  // "today" once, at the lower cost
      {"<S>", {{"to", 11.5f}, {"today", 13}, {"day", 14.5f}}},
      // The context has a cost of its own.
      {"to", {{"day", 1.5f}, {"to", 12.25f}, {"today", 13.75f}}},
      {"<S> day", {{"to", 5.5f}, {"today", 7}, {"day", 8.5f}}},
  };
  // The second round can be answered from what the first left in the caches, and must give the
  // same costs.
  for (int repetition = 0; repetition < 2; ++repetition) {
    for (const auto& c : kCases) {
      context.SetText(c.text);
      for (const int32_t count : {9, 3}) {
        const WordPredictions predictions = predictor->Predict(&context, count);
        ASSERT_GE(predictions.size(), 2u) << c.text;
        for (size_t i = 0; i < predictions.size(); ++i) {
          EXPECT_EQ(predictions[i], c.predictions[i]) << c.text;
        }
      }
    }
  }
  EXPECT_EQ(predictor->Predict({"<S>", "to"}, 1).front().first, "day");

  fst::PrecomputedPredictionsData data = predictor->GetPrecomputedPredictionsData();
  EXPECT_EQ(data.predictions_for_state(0).state(), 1);
  ASSERT_EQ(data.predictions_for_state(1).state(), 0);
  // A search would give 1 for "to", so 0.5 can only come from the loaded data.
  data.mutable_predictions_for_state(1)->mutable_prediction(0)->set_cost(0.5);
  model.params.set_lm_content_version(20200101);
  context.SetText("");
  EXPECT_EQ(model.MakePredictor(nullptr, data)->Predict(&context, 3).front().second, 0.5);

  // With one segment to a word, "today" is left with S___today at 5 and falls behind "day" at 4.
  model.params.set_max_predicted_pieces(1);
  EXPECT_EQ(model.MakePredictor()->Predict(&context, 3),
            (WordPredictions{{"to", 1}, {"day", 4}, {"today", 5}}));
}

TEST(BiseSubwordNextWordPredictorTest, MixesInTheUsersOwnWords) {
  Model model = MakeSmallModel();
  // The user's models know whole words, so these join the segments in one table. "Wichita" has no
  // arc in the language model and can only come from what was learned.
  for (const char* word : {"day", "Wichita", "to"}) model.symbols.AddSymbol(word);
  fst::FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::BISE_LM);
  fixtures::UserModel user_words(model.symbols, model.lm, params);
  const auto predictor = model.MakePredictor(user_words.rescoring());
  const WordPredictions before = predictor->Predict({"to"}, 3);
  user_words.Learn("to day", 7);
  user_words.Learn("to Wichita", 3);
  const WordPredictions boosted = predictor->Predict({"to"}, 3);
  EXPECT_EQ(boosted[0].first, "day");
  // Learned 7 and 3 times after "to", the words should cost the negative logarithms of 0.7 and
  // 0.3, about 0.357 and 1.204.
  EXPECT_NEAR(boosted[0].second, -std::log(0.7), 0.001);
  EXPECT_EQ(boosted[1].first, "Wichita");
  EXPECT_NEAR(boosted[1].second, -std::log(0.3), 0.001);
  EXPECT_EQ(predictor->Predict({"to"}, 3), boosted);
  // Forgetting must bring back the first list exactly, so rescored costs may not linger in the
  // predictor's caches.
  for (const char* word : {"day", "Wichita", "to"}) user_words.Forget(word);
  EXPECT_EQ(predictor->Predict({"to"}, 3), before);
}

TEST(BiseSubwordNextWordPredictorTest, CompletesWords) {
  Model model = MakeSmallModel();
  const auto owned = model.MakePredictor();
  auto* const predictor = dynamic_cast<BiseSubwordNextWordPredictor*>(owned.get());
  ASSERT_NE(predictor, nullptr);
  const int32_t to = model.symbols.Find("B___to"), day = model.symbols.Find("E___day");
  BiseSubwordNextWordPredictor::Nbest nbest(9);
  // State 3 follows B___to, so E___day goes on from here. Its 0.5 is added to both the cost 7 and
  // the graph cost 2, and the token index 5 is passed through.
  predictor->AddPredictionsFromState(3, {7, 2, 5, -1}, false, 0, {{}, false}, &nbest);
  ASSERT_EQ(nbest.Size(), 1);
  EXPECT_EQ(nbest.Top().first, std::vector<int32_t>{day});
  EXPECT_EQ(nbest.Top().second.cost, 7.5);
  EXPECT_EQ(nbest.Top().second.graph_cost, 2.5);
  EXPECT_EQ(nbest.Top().second.token_index, 5);

  BiseSubwordNextWordPredictor::Nbest with_prefix(9);
  // The given arc stands in for a search for the first segment: 7 + 1 + 0.5 = 8.5, with the arc's
  // own cost 1 and not the 2 in the model.
  predictor->AddPredictionsFromState(0, {7, 2, 5, -1}, false, 0, {{StdArc(to, to, 1, 3)}, false},
                                     &with_prefix);
  ASSERT_EQ(with_prefix.Size(), 1);
  EXPECT_EQ(with_prefix.Top().first, (std::vector<int32_t>{to, day}));
  EXPECT_EQ(with_prefix.Top().second.cost, 8.5);
}

// The search against trying out every word of up to three segments.
TEST(BiseSubwordNextWordPredictorTest, FindsTheCheapestWords) {
  std::mt19937 random(7);
  std::vector<std::string> segments;
  for (const char* prefix : {"B___", "I___", "E___", "S___"}) {
    for (const char* text : {"a", "b", "c", "ab", "bc"}) {
      segments.push_back(std::string(prefix) + text);
    }
  }
  Model model(segments);
  // From 0 to 9.9975, below the back-off cost of 10: where a segment has an arc of its own,
  // backing off to the same segment is dearer.
  const auto random_cost = [&random] { return (random() % 4000) / 400.0f; };
  model.AddArc(1, "", random_cost(), 0);
  for (size_t i = 0; i < segments.size(); ++i) {
    // The state after segment i is i + 2, which is its label plus 1; the arcs between segments
    // below use that.
    model.AddArc(0, segments[i], random_cost(), i + 2);
    model.AddArc(i + 2, "", random_cost(), 0);
    for (const std::string& next : segments) {
      if (random() % 3 == 0) model.AddArc(i + 2, next, random_cost(), model.symbols.Find(next) + 1);
    }
  }
  model.params.set_max_predicted_pieces(3);
  const auto predictor = model.MakePredictor();

  std::map<std::string, float> words;
  // Tries every path from a state. `length` is the number of segments in `text`; backing off adds
  // 10 and the arc's weight, but no segment. It ends because state 0 has no back-off arc and a
  // word still unfinished after three segments is dropped.
  const std::function<void(int32_t, float, const std::string&, int)> spell =
      [&](int32_t state, float cost, const std::string& text, int length) {
        for (::fst::ArcIterator<::fst::StdVectorFst> it(model.lm, state); !it.Done(); it.Next()) {
          const StdArc& arc = it.Value();
          const float next_cost = cost + arc.weight.Value();
          if (arc.ilabel == 0) {
            spell(arc.nextstate, next_cost + 10, text, length);
            continue;
          }
          const std::string segment = model.symbols.Find(arc.ilabel);
          const bool begins = segment[0] == 'B' || segment[0] == 'S';
          if (begins != text.empty()) continue;
          const std::string next_text = text + segment.substr(4);
          if (segment[0] == 'E' || segment[0] == 'S') {
            // One text can have several spellings, as "abc" from B___a E___bc or B___ab E___c; the
            // lowest cost stays.
            const auto [word, inserted] = words.emplace(next_text, next_cost);
            if (!inserted) word->second = std::min(word->second, next_cost);
          } else if (length < 2) {
            spell(arc.nextstate, next_cost, next_text, length + 1);
          }
        }
      };
  spell(0, 0, "", 0);
  std::vector<std::pair<float, std::string>> expected;
  for (const auto& [word, cost] : words) expected.emplace_back(cost, word);
  std::sort(expected.begin(), expected.end());

  fst::BiseSubwordContext context(fst::BiseSubwordContext::Mode::kContext, &model.symbols,
                                  &model.lm, model.params, nullptr);
  for (const int32_t count : {5, 25}) {
    const WordPredictions predictions = predictor->Predict(&context, count);
    ASSERT_GE(predictions.size(), 3u);
    // Fewer words than asked for are accepted, but those given must be the head of the full list,
    // in order.
    for (size_t i = 0; i < predictions.size(); ++i) {
      EXPECT_NEAR(predictions[i].second, expected[i].first, 0.001) << i;
      EXPECT_EQ(predictions[i].first, expected[i].second) << i;
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
