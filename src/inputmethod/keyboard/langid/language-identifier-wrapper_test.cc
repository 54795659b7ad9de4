/*
 * Trains models at run time and checks what the wrapper answers with them: how often it is right
 * on short passages, which part of a request it reads, what TensorFlow Lite says word by word, and
 * what happens with no usable model. The network's raw probabilities are held against those of
 * PlainLanguages, and the filter rule is tried on hand-made lists. Tests of the wrapper with a
 * trained model go through Load, which takes the model by way of a file as the host would; the
 * embedding network comes from TenLanguages.
 */
#include "inputmethod/keyboard/langid/language-identifier-wrapper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <map>
#include <thread>

#include "absl/strings/str_split.h"
#include "inputmethod/keyboard/langid/vask-language-identifier-wrapper.h"
#include "testing/files.h"
#include "testing/lang-id-model.h"
#include "testing/plain-lang-id.h"

namespace keyboard::langid {
namespace {

using decoder::LanguageIdentificationRequest;
using decoder::LanguageIdentificationResponse;
using testing::ElementsAre;
using testing::IsEmpty;

const char kData[] = TEST_DATA "/../../examples/data/languages";

// Ten languages, trained once.
const std::string& TenLanguages() {
  // Training runs on the first call only. The string is never deleted, so the reference stays
  // valid until the process ends.
  static const auto* const model =
      new std::string(fixtures::TrainLangIdModel(fixtures::ReadLanguages(kData)));
  return *model;
}

// The directory object is destroyed on return, after LoadModel is done, so the identifier must not
// count on the file any longer.
std::unique_ptr<LanguageIdentifierWrapper> Load(int32_t type, const std::string& model) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/model";
  fixtures::WriteFile(path, model);
  auto identifier = std::make_unique<LanguageIdentifierWrapper>(type);
  identifier->LoadModel(path);
  return identifier;
}

LanguageIdentificationRequest Text(const std::string& text) {
  LanguageIdentificationRequest request;
  request.set_text(text);
  return request;
}

// A line of passages.tsv: the language, a tab, the text. Each line must hold the tab, as both
// fields are read by index. num_words counts the pieces between single spaces and groups the
// passages by length.
struct Passage {
  std::string language, text;
  size_t num_words;
};
std::vector<Passage> ReadPassages() {
  std::vector<Passage> passages;
  std::ifstream file(std::string(kData) + "/passages.tsv");
  for (std::string line; std::getline(file, line);) {
    const std::vector<std::string> fields = absl::StrSplit(line, '\t');
    passages.push_back(
        {fields[0], fields[1], std::vector<std::string>(absl::StrSplit(fields[1], ' ')).size()});
  }
  return passages;
}

TEST(LanguageIdentifierWrapperTest, KnowsTenLanguages) {
  const auto identifier = Load(LanguageIdentifierWrapper::kVaskModel, TenLanguages());
  std::map<size_t, int> all, right;
  for (const Passage& passage : ReadPassages()) {
    const auto response = identifier->IdentifyLanguages(Text(passage.text));
    ++all[passage.num_words];
    // languages(0) may only be read once found() holds, as IdentifyLanguages sets it just when the
    // list has an entry.
    if (response.found() && response.languages(0) == passage.language) ++right[passage.num_words];
  }
  // Integer division rounds the bound down: of 130 passages with four words, 130 * 92 / 100 = 119
  // have to be right. Longer passages have to do better.
  EXPECT_GE(right[4], all[4] * 92 / 100);
  EXPECT_GE(right[8], all[8] * 98 / 100);
  // Without this, a passages file that could not be read would pass, since both checks above would
  // compare 0 with 0.
  EXPECT_GE(all[8], 100);
}

// Asks LangId directly, because the wrapper would cut the list and rescale it, and the raw
// probability of each language is what counts here.
TEST(LangIdTest, AgreesWithThePlainRules) {
  const nlp_vask::mobile::lang_id::LangId lang_id(
      nlp_vask::mobile::lang_id::ModelProvider::FromBytes(TenLanguages()));
  for (const Passage& passage : ReadPassages()) {
    const std::map<std::string, double> expected =
        fixtures::PlainLanguages(TenLanguages(), passage.text);
    const auto results = lang_id.FindLanguages(passage.text);
    ASSERT_EQ(results.size(), expected.size());
    for (const auto& [language, probability] : results) {
      // `at` throws for a language that the plain rules do not name, so an unexpected one fails
      // the test as well.
      const double plain = expected.at(language);
      // One percent of the expected value, plus a millionth so that values near zero keep some
      // room: 0.5 may be off by 0.005001, 0 by 0.000001.
      EXPECT_NEAR(probability, plain, 0.01 * plain + 1e-6) << language << ": " << passage.text;
    }
  }
}

TEST(LanguageIdentifierWrapperTest, ReadsWhatWasTypedInTheSession) {
  const auto identifier = Load(LanguageIdentifierWrapper::kVaskModel, TenLanguages());
  LanguageIdentificationRequest request = Text("the text of the request is not asked for");
  const auto add = [&request](const char* text, int segment_id) {
    auto* const span = request.mutable_input_context()->add_spans();
    span->set_text(text);
    span->set_segment_id(segment_id);
  };
  // There is no span yet, so the typed text is empty; the request's own text must not step in for
  // it.
  EXPECT_FALSE(identifier->IdentifyLanguage(request).found());
  add("where have all the flowers gone ", -1);  // was there before
  // The spans are joined with nothing between them, so the spaces have to be spans of their own.
  // The text becomes "ich weiß nicht was soll es bedeuten".
  for (const char* word : {"ich", " ", "weiß", " ", "nicht", " ", "was", " soll es bedeuten"}) {
    add(word, 1);
  }
  const auto response = identifier->IdentifyLanguage(request);
  EXPECT_TRUE(response.found());
  EXPECT_EQ(response.language(), "de");
  // Sizes are not negative, so a sum of 0 means that both lists are empty.
  EXPECT_EQ(response.languages_size() + response.scores_size(), 0);

  identifier->SetLanguageFilter({"en", "fr"});
  // German comes first and is not allowed, so the list is cut before its first entry. The answer
  // does not pass on to English or French, even if they follow.
  EXPECT_FALSE(identifier->IdentifyLanguage(request).found());
  identifier->SetLanguageFilter({"en", "de"});
  EXPECT_EQ(identifier->IdentifyLanguage(request).language(), "de");
  identifier->SetLanguageFilter({});
  EXPECT_TRUE(identifier->IdentifyLanguage(request).found());
}

TEST(LanguageIdentifierWrapperTest, TfliteModelNamesTheLanguageOfEachWord) {
  const fixtures::LanguageWords kLanguages[] = {
      {"el", absl::StrSplit("όλοι οι άνθρωποι γεννιούνται ελεύθεροι και ίσοι στην αξιοπρέπεια και "
                            "τα δικαιώματα είναι προικισμένοι με λογική και συνείδηση και "
                            "οφείλουν να συμπεριφέρονται μεταξύ τους με πνεύμα αδελφοσύνης",
                            ' ')},
      {"en", absl::StrSplit("all human beings are born free and equal in dignity and rights they "
                            "are endowed with reason and conscience and should act towards one "
                            "another in a spirit of brotherhood",
                            ' ')},
      {"ru", absl::StrSplit("все люди рождаются свободными и равными в своем достоинстве и правах "
                            "они наделены разумом и совестью и должны поступать в отношении друг "
                            "друга в духе братства",
                            ' ')},
  };
  const auto identifier =
      Load(LanguageIdentifierWrapper::kTfliteModel,
           fixtures::TrainTfliteLangIdModel({std::begin(kLanguages), std::end(kLanguages)}));
  // Two spaces hold an empty word: the model is asked about it, too.
  const auto response =
      identifier->IdentifyLanguage(Text("θάλασσα weather погода  спасибо people ψωμί"));
  EXPECT_TRUE(response.found());
  ASSERT_EQ(response.languages_size(), 7);
  ASSERT_EQ(response.scores_size(), 7);
  const std::vector<std::string> languages(response.languages().begin(),
                                           response.languages().end());
  // Six words and the empty one make seven answers. What the model says about the empty word, at
  // index 3, is left open.
  EXPECT_THAT(languages, ElementsAre("el", "en", "ru", testing::_, "ru", "en", "el"));
  EXPECT_GT(response.scores(0), 0.5f);

  // It knows neither lists nor filters.
  EXPECT_FALSE(identifier->IdentifyLanguages(Text("people")).found());
  identifier->SetLanguageFilter({"ru"});
  EXPECT_EQ(identifier->IdentifyLanguage(Text("people")).languages(0), "en");
}

// Types 0 and 3 name no kind of model and stay unloaded even after LoadModel; 1 and 2 count as
// loaded although the path holds no model. Every call, the filter's included, has to get through
// in all eight combinations.
TEST(LanguageIdentifierWrapperTest, FindsNothingWithoutAModel) {
  for (const int32_t type : {0, 1, 2, 3}) {
    LanguageIdentifierWrapper identifier(type);
    for (const bool loads : {false, true}) {
      if (loads) identifier.LoadModel("/nowhere");
      EXPECT_EQ(identifier.IsModelLoaded(), loads && (type == 1 || type == 2)) << type;
      EXPECT_FALSE(identifier.IdentifyLanguage(Text("hello")).found()) << type;
      EXPECT_FALSE(identifier.IdentifyLanguages(Text("hello")).found()) << type;
      identifier.SetLanguageFilter({"en"});
    }
  }
}

TEST(LanguageFilterTest, KeepsTheLikelyBeginningOfAList) {
  using Results = std::vector<std::pair<std::string, float>>;
  // In the third case "c" falls below 0.2 and the rest is divided by 0.5 + 0.25 = 0.75, which
  // gives 2/3 and 1/3. The fourth has the same two languages but cuts nothing, so its
  // probabilities stay although they sum up to 0.75 as well. In the fifth "b" is allowed and
  // likely enough, but is lost behind "a".
  const struct {
    std::set<std::string> allowed;
    float minimum;
    Results results, kept;
  } kCases[] = {
      {{}, 0.9f, {{"a", 0.95f}, {"b", 0.05f}}, {{"a", 1.0f}}},
      {{}, 0.9f, {{"a", 0.85f}, {"b", 0.15f}}, {}},
      {{}, 0.2f, {{"a", 0.5f}, {"b", 0.25f}, {"c", 0.125f}}, {{"a", 2 / 3.0f}, {"b", 1 / 3.0f}}},
      {{}, 0.2f, {{"a", 0.5f}, {"b", 0.25f}}, {{"a", 0.5f}, {"b", 0.25f}}},  // nothing cut
      {{"b"}, 0.2f, {{"a", 0.6f}, {"b", 0.3f}}, {}},
      {{"a"}, 0.2f, {{"a", 0.6f}, {"b", 0.3f}}, {{"a", 1.0f}}},
  };
  for (const auto& c : kCases) {
    std::vector<LanguageResult> results;
    for (const auto& [language, probability] : c.results)
      results.push_back({language, probability});
    ApplyLanguageFilter(c.allowed, c.minimum, &results);
    Results kept;
    for (const auto& result : results) kept.emplace_back(result.language, result.probability);
    // Floats may be compared exactly here: 0.5, 0.25 and 0.75 have exact binary forms, so 0.5 /
    // 0.75 rounds to the same float as 2 / 3.0f. The message is the index of the case.
    EXPECT_EQ(kept, c.kept) << &c - kCases;
  }
}

// ThreadSanitizer watches.
TEST(LanguageIdentifierWrapperTest, AnswersWhileItsFilterChanges) {
  const auto identifier = Load(LanguageIdentifierWrapper::kVaskModel, TenLanguages());
  std::atomic<bool> done = false;
  std::thread host([&] {
    while (!done) {
      identifier->SetLanguageFilter({"en", "de"});
      identifier->SetLanguageFilter({"en", "fr", "it"});
    }
  });
  // Both filters, and the empty one at the start, allow "en", so it has to come first whichever of
  // them an answer meets. Only what follows it may differ from round to round.
  for (int i = 0; i < 500; ++i) {
    const auto response = identifier->IdentifyLanguages(Text("all human beings are born free"));
    ASSERT_TRUE(response.found());
    EXPECT_EQ(response.languages(0), "en");
  }
  // Has to come before the join, as the other thread loops until it sees this.
  done = true;
  host.join();
}

}  // namespace
}  // namespace keyboard::langid
