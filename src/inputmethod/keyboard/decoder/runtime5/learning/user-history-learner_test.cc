#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cctype>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/files.h"
#include "testing/languages.h"
#include "testing/scripted-decoder.h"

namespace keyboard {
namespace decoder {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Languages that know a few words, and count what they are taught.
class Languages : public fixtures::ScriptedDecoder {
 public:
  std::vector<std::set<std::string, std::less<>>> words;  // of each language
  std::map<std::string, float, std::less<>> scores;
  std::vector<std::string> learnt;  // "word|context", in order, with the count unless it is 1
  std::map<std::string, int, std::less<>> counts;

  void AddOrIncrementTerm(std::string_view path, std::string_view word, std::string_view context,
                          int32_t delta, int64_t, int) override {
    std::string line = absl::StrCat(Sv(word), "|", Sv(context));
    if (delta != 1) absl::StrAppend(&line, " ", delta);
    if (path != "1") absl::StrAppend(&line, " in ", Sv(path));
    learnt.push_back(line);
    int& count = counts[std::string(word)];
    count = std::max(count + delta, 0);
  }
  bool RemoveTerm(std::string_view, std::string_view word) override {
    return counts.erase(std::string(word)) > 0;
  }
  int32_t GetTermCount(std::string_view, std::string_view word, std::string_view) override {
    const auto found = counts.find(word);
    return found == counts.end() ? 0 : found->second;
  }
  std::vector<int> GetDecodersContainingWord(std::string_view word, bool main_lm_only) override {
    std::vector<int> ids;
    for (size_t i = 0; i < words.size(); ++i) {
      if (words[i].count(word) > 0 || (!main_lm_only && GetTermCount("", word, "") > 0)) {
        ids.push_back(i + 1);
      }
    }
    return ids;
  }
  std::vector<std::string> GetLanguageModelsContainingTerm(std::string_view) override {
    return {"main"};
  }
  LmScores ScoreWithLanguageModels(std::string_view,
                                   const std::vector<LmScoreRequest>& requests) override {
    LmScores answer;
    for (const LmScoreRequest& request : requests) answer.push_back({scores[request.text]});
    return answer;
  }
};

class UserHistoryLearnerTest : public testing::Test {
 protected:
  UserHistoryLearnerTest()
      : language_utils_(MakeLanguageUtils(&decoding_context_, LanguageParams("en"))),
        learner_({/*ngram_order=*/3, /*unlearning_rate=*/2}, language_utils_.get(),
                 &decoding_context_, &blacklist_) {
    languages_.words = {{"see", "you", "at", "tonight", "eight", "may", "May", "Paris"}};
    AddLanguage(1, "en");
    LanguageModelDescriptor list;
    list.set_type(LanguageModelDescriptor::BLACKLIST);
    list.set_language_code("en");
    list.set_file_path(directory_.path() + "/list");
    blacklist_.LoadBlacklist(list);
  }

  void AddLanguage(int id, const std::string& code) { AddLanguage(id, code, absl::StrCat(id)); }
  void AddLanguage(int id, const std::string& code, const std::string& path) {
    LanguageModelDescriptor history;
    history.set_language_code(code);
    history.set_file_path(path);
    learner_.SetUserHistoryDescriptor(history, id);
  }

  // Words and separators as typing makes them.
  InputContext Parse(std::string_view text) const {
    InputContext context;
    for (const char c : text) {
      const bool separates = !isalnum(c);
      const int last = context.spans_size() - 1;
      if (last < 0 || separates || context.spans(last).is_separator()) {
        context.add_spans()->set_is_separator(separates);
      }
      context.mutable_spans(context.spans_size() - 1)->mutable_text()->push_back(c);
    }
    if (!text.empty()) context.mutable_spans(0)->set_starts_sentence(true);
    const std::vector<bool> starts = language_utils_->FindSentenceStarts(context);
    for (size_t i = 0; i < starts.size(); ++i) {
      context.mutable_spans(i)->set_starts_sentence(starts[i]);
    }
    return context;
  }

  void Change(std::string_view text) {
    const InputContext next = Parse(text);
    learner_.LearnFromContextChange(text_, next);
    text_ = next;
  }
  void TypeKeyByKey(std::string_view text) {
    for (size_t length = 1; length <= text.size(); ++length) Change(text.substr(0, length));
  }
  std::vector<std::string> Apply() {
    languages_.learnt.clear();
    released_ = learner_.ApplyPending(&languages_, /*release_blacklisted=*/true);
    return languages_.learnt;
  }
  std::vector<std::string> Learn(std::string_view text) {
    text_ = Parse("");
    Change(text);
    return Apply();
  }

  const fixtures::TemporaryDirectory directory_;
  DecodingContext decoding_context_;
  const std::unique_ptr<LanguageUtilsInterface> language_utils_;
  BlacklistAssembly blacklist_;
  UserHistoryLearner learner_;
  Languages languages_;
  InputContext text_;
  std::vector<std::string> released_;
};

TEST_F(UserHistoryLearnerTest, CountsWordsWithThoseBefore) {
  const std::vector<std::string> ngrams = {"see|<S>", "you|<S> see", "tonight|see you",
                                           "at|you tonight", "eight|tonight at"};
  TypeKeyByKey("see you tonight at eight ");
  EXPECT_EQ(Apply(), ngrams);
  EXPECT_EQ(Learn("see you tonight at eight"), ngrams) << "all at once";

  // An edit in the middle changes what follows, as far as an n-gram reaches. "at eight" stays: it
  // is counted once more meanwhile.
  Change("see you at eight");
  EXPECT_THAT(Apply(), ElementsAre("at|", "eight|at", "at|", "eight|tonight at -1",
                                   "at|you tonight -1", "tonight|see you -1", "at|see you",
                                   "eight|you at", "at| -1", "eight|at -1", "at| -1"));
  Change("see them");
  Change("see you at eight");
  EXPECT_THAT(Apply(), IsEmpty()) << "what cancels out is not learnt";
  EXPECT_THAT(Learn("see you. at"), ElementsAre("see|<S>", "you|<S> see", "at|<S>"));

  learner_.SetNgramOrder(1);
  EXPECT_THAT(Learn("see you"), ElementsAre("see|", "you|"));
}

// Whatever edits led to a text, its n-grams are counted once.
TEST_F(UserHistoryLearnerTest, ManyEditsTeachWhatTheirResultTeaches) {
  std::mt19937 random(7);
  const std::vector<std::string> pieces = {"see", "you", "at", " ", " ", " ", ". ", ", "};
  for (int order : {1, 2, 3, 5}) {
    learner_.SetNgramOrder(order);
    std::vector<std::string> text;
    Learn("");
    languages_.counts.clear();
    for (int step = 0; step < 300; ++step) {
      const size_t begin = random() % (text.size() + 1);
      const size_t end = std::min(begin + random() % 4, text.size());
      text.erase(text.begin() + begin, text.begin() + end);
      for (int i = random() % 4; i > 0; --i) {
        text.insert(text.begin() + begin, pieces[random() % pieces.size()]);
      }
      Change(absl::StrJoin(text, ""));
    }
    const auto all_steps = Apply();
    const auto at_once = Learn(absl::StrJoin(text, ""));
    EXPECT_THAT(all_steps, testing::UnorderedElementsAreArray(at_once)) << order;
  }
}

TEST_F(UserHistoryLearnerTest, LeavesOutWhatIsNoWord) {
  InputContext text = Parse("see you at eight");
  text.mutable_spans(0)->set_at_cut_edge(true);  // "...rosee"
  text.mutable_spans(4)->set_not_decodable(true);
  learner_.LearnFromContextChange(Parse(""), text);
  EXPECT_THAT(Apply(), ElementsAre("you|", "eight|"));
  EXPECT_THAT(Learn("you pa55word at"), ElementsAre("you|<S>", "at|"));

  text = Parse("at 5");
  text.mutable_spans(2)->set_not_decodable(true);  // but short numbers are learnt
  learner_.LearnFromContextChange(Parse(""), text);
  EXPECT_THAT(Apply(), ElementsAre("at|<S>", "5|<S> at"));
}

TEST_F(UserHistoryLearnerTest, ACapitalAtASentenceStartSaysNothing) {
  languages_.scores = {{"may", -1}, {"May", -2}};
  const struct {
    std::string_view text, word;
  } kCases[] = {{"See", "see|<S>"},           // only the small form is a word
                {"Zorblax", "zorblax|<S>"},   // neither
                {"Paris", "Paris|<S>"},       // only the capitalised one
                {"May", "may|<S>"},           // both: the likelier one
                {"zorBlax", "zorBlax|<S>"}};  // but this one was meant
  for (const auto& c : kCases) EXPECT_THAT(Learn(c.text), ElementsAre(std::string(c.word)));
  EXPECT_THAT(Learn("See Zorblax at"), ElementsAre("see|<S>", "Zorblax|<S> see", "at|see Zorblax"));
}

TEST_F(UserHistoryLearnerTest, CountsAWordInTheLanguageItIsIn) {
  languages_.words.push_back({"wir", "at", "see"});
  AddLanguage(2, "de");
  EXPECT_THAT(Learn("wir see"), ElementsAre("wir|<S> in 2", "see|<S> wir in 2"));
  EXPECT_THAT(Learn("you see"), ElementsAre("you|<S>", "see|<S> you"));
  EXPECT_THAT(Learn("see"), IsEmpty()) << "it might be either";
  EXPECT_THAT(Learn("zorblax"), ElementsAre("zorblax|<S>", "zorblax|<S> in 2"));
  AddLanguage(2, "de", "1");
  EXPECT_THAT(Learn("zorblax"), ElementsAre("zorblax|<S>")) << "both share a model";
}

TEST_F(UserHistoryLearnerTest, UnlearnsNewWordsFaster) {
  KeyboardRuntimeParams params;
  params.mutable_experiment_values()->set_greylist(true);
  decoding_context_.SetRuntimeParams(params);
  Learn("zorblax see");
  Change("");
  EXPECT_THAT(Apply(), ElementsAre("see|<S> zorblax -1", "zorblax|<S> -2"));
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 1);
  Learn("zorblax");
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 1);
  decoding_context_.SetRuntimeParams({});
  Learn("zorblax");
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 1) << "nobody keeps a greylist now";
  decoding_context_.SetRuntimeParams(params);
  Learn("zorblax");
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 0) << "typed again and again";

  Learn("see vexplor");
  Change("at vexplor");
  Apply();
  EXPECT_EQ(blacklist_.GetGreylistWeight("vexplor"), 0) << "the word before it was changed";
}

TEST_F(UserHistoryLearnerTest, PhrasesTypedAgainLeaveTheBlacklist) {
  for (const char* phrase : {"you", "see you", "at you", "See you tonight", "may you"}) {
    blacklist_.AddTerm(phrase);
  }
  Learn("See you tonight");
  EXPECT_THAT(released_, ElementsAre("you", "see you"));
  // "May" may be the month: neither form is released unless both are listed.
  Learn("May you");
  EXPECT_THAT(released_, IsEmpty());
  blacklist_.AddTerm("May you");
  Learn("May you");
  EXPECT_THAT(released_, ElementsAre("May you", "may you"));
}

TEST_F(UserHistoryLearnerTest, ForgetsWordsThatWait) {
  Learn("zorblax");
  text_ = Parse("");
  Change("see zorblax");
  learner_.RemoveWord(&languages_, "zorblax");
  EXPECT_THAT(Apply(), ElementsAre("see|<S>"));
  EXPECT_EQ(learner_.GetUserHistoryCount(&languages_, "zorblax"), 0);
  Change("see you");
  learner_.ClearPending();
  EXPECT_THAT(Apply(), IsEmpty());
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
