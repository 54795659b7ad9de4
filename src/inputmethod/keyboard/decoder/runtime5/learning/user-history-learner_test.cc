/*
 * Checks how a learner turns successive states of a text into changes of n-gram counts, and when
 * phrases leave the blacklist or new words go on the greylist. A scripted decoder takes the
 * learner's changes, applies them to one model in memory and logs them. Change() hands the learner
 * the old and the new text, and Apply() has it send what is pending and boils the log down to
 * strings that the tests compare. Learner, model, blacklist and last text live through a whole
 * test, so later steps build on the counts that earlier ones left.
 */
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "absl/strings/strip.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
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

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// Languages that know a few words, and count what they are taught.
class Languages : public fixtures::ScriptedDecoder {
 public:
  // The set at index i belongs to the language with id i + 1, as GetDecodersContainingWord()
  // reports it.
  std::vector<std::set<std::string, std::less<>>> words;  // of each language
  std::map<std::string, float, std::less<>> scores;
  struct Learnt {
    std::string word, context, note;  // the count unless it is 1, the model unless it is the first
  };
  std::vector<Learnt> learnt;                                                // in order
  // The highest order a test sets is 5, so 10 leaves room for every n-gram that is sent.
  lm::DynamicLm model{LanguageModelDescriptor(), {/*max_ngram_order=*/10}};  // of all languages

  void AddOrIncrementTerm(std::string_view path, std::string_view word, std::string_view context,
                          int32_t delta, int64_t, int) override {
    // The path goes only into the note. Counts for all languages land in one model, so a word
    // learnt for language 2 has a count in language 1 too.
    model.IncrementNgram(word, context, {delta, /*max_count=*/0, /*time=*/0, /*alone=*/true});
    std::string note;
    if (delta != 1) absl::StrAppend(&note, " ", delta);
    if (path != "1") absl::StrAppend(&note, " in ", Sv(path));
    learnt.push_back({std::string(word), std::string(context), note});
  }
  bool RemoveTerm(std::string_view, std::string_view word) override {
    return model.RemoveTerm(word);
  }
  int32_t GetTermCount(std::string_view, std::string_view word, std::string_view) override {
    return model.GetNgramCount(word, "");
  }
  // With main_lm_only false, a positive learnt count puts a word into every language, because the
  // model is shared: once "zorblax" is learnt, each id is returned for it.
  std::vector<int> GetDecodersContainingWord(std::string_view word, bool main_lm_only) override {
    std::vector<int> ids;
    for (size_t i = 0; i < words.size(); ++i) {
      if (words[i].count(word) > 0 || (!main_lm_only && GetTermCount("", word, "") > 0)) {
        ids.push_back(i + 1);
      }
    }
    return ids;
  }
  // Learnt words do not count here. "zorblax" gets an empty answer even after it was typed, while
  // "see" gets "main".
  std::vector<std::string> GetLanguageModelsContainingTerm(std::string_view term) override {
    if (GetDecodersContainingWord(term, /*main_lm_only=*/true).empty()) return {};
    return {"main"};
  }
  LmScores ScoreWithLanguageModels(std::string_view,
                                   const std::vector<LmScoreRequest>& requests) override {
    LmScores answer;
    // Answers come in the order of the requests. A text without a scripted score gets 0, which is
    // above the -1 and -2 that the test of capitals sets.
    for (const LmScoreRequest& request : requests) answer.push_back({scores[request.text]});
    return answer;
  }
};

class UserHistoryLearnerTest : public testing::Test {
 protected:
  // Order 3 means a word with up to two before it. The rate 2 shows up as the -2 with which
  // n-grams of new words are taken back, where known words lose 1.
  UserHistoryLearnerTest()
      : language_utils_(MakeLanguageUtils(&decoding_context_, LanguageParams("en"))),
        learner_({/*ngram_order=*/3, /*unlearning_rate=*/2}, language_utils_.get(),
                 &decoding_context_, &blacklist_) {
    // "may" stands here in both forms and "Paris" only with its capital. The tests of capitals and
    // of the blacklist rest on that difference.
    languages_.words = {{"see", "you", "at", "tonight", "eight", "may", "May", "Paris"}};
    AddLanguage(1, "en");
    LanguageModelDescriptor list;
    list.set_type(LanguageModelDescriptor::BLACKLIST);
    list.set_language_code("en");
    list.set_file_path(directory_.path() + "/list");
    blacklist_.LoadBlacklist(list);
  }

  // The path is the id as text, so language 1 gets "1", the path that the log leaves out of its
  // notes.
  void AddLanguage(int id, const std::string& code) { AddLanguage(id, code, absl::StrCat(id)); }
  void AddLanguage(int id, const std::string& code, const std::string& path) {
    LanguageModelDescriptor history;
    history.set_language_code(code);
    history.set_file_path(path);
    learner_.SetUserHistoryDescriptor(&languages_, history, id);
  }

  // Words and separators as typing makes them.
  InputContext Parse(std::string_view text) const {
    InputContext context;
    for (const char c : text) {
      // Each separator gets a span of its own, while letters, digits and apostrophes gather in
      // one. "see you at" gives five spans with the words at 0, 2 and 4, which is how the tests
      // find the index of a word.
      const bool separates = !isalnum(c) && c != '\'';
      const int last = context.spans_size() - 1;
      if (last < 0 || separates || context.spans(last).is_separator()) {
        context.add_spans()->set_is_separator(separates);
      }
      context.mutable_spans(context.spans_size() - 1)->mutable_text()->push_back(c);
    }
    // This must come before FindSentenceStarts(), which is given the context with the flag in it.
    // The loop then writes its answers over the flags.
    if (!text.empty()) context.mutable_spans(0)->set_starts_sentence(true);
    const std::vector<bool> starts = language_utils_->FindSentenceStarts(context);
    for (size_t i = 0; i < starts.size(); ++i) {
      context.mutable_spans(i)->set_starts_sentence(starts[i]);
    }
    return context;
  }

  void Change(std::string_view text) {
    const InputContext next = Parse(text);
    // The learner compares two whole texts, so text_ may move on only after the call. A test that
    // sets text_ itself starts from a text that the learner was never told about.
    learner_.LearnFromContextChange(text_, next);
    text_ = next;
  }
  void TypeKeyByKey(std::string_view text) {
    for (size_t length = 1; length <= text.size(); ++length) Change(text.substr(0, length));
  }
  // What was learnt as "word|context", without the n-grams that a longer one ends with.
  std::vector<std::string> Apply() {
    // Only the log is emptied. The counts in the model stay and add up from one Apply() to the
    // next.
    languages_.learnt.clear();
    released_ = learner_.ApplyPending(&languages_, /*release_blacklisted=*/true);
    std::vector<std::string> longest;
    for (const auto& ngram : languages_.learnt) {
      // "tonight" after "see you" is logged with the contexts "see you", "you" and none, and only
      // the first is kept. The notes must match too: "see|<S> zorblax -2" does not hide "see| -1",
      // so a differing count stays visible.
      const bool is_end = std::any_of(
          languages_.learnt.begin(), languages_.learnt.end(), [&ngram](const auto& other) {
            return other.word == ngram.word && other.note == ngram.note &&
                   other.context.size() > ngram.context.size() &&
                   absl::EndsWith(other.context, ngram.context);
          });
      if (!is_end) longest.push_back(absl::StrCat(ngram.word, "|", ngram.context, ngram.note));
    }
    return longest;
  }
  std::vector<std::string> Learn(std::string_view text) {
    // The old text is dropped without a Change(), as if it had been sent, so what it taught is not
    // taken back.
    text_ = Parse("");
    Change(text);
    return Apply();
  }

  // Members are destroyed in reverse order. The learner holds pointers to the context, the
  // language utilities and the blacklist, so it has to be declared after them.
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
  // The sentence start counts as a word of the context: "you" has "<S> see" before it, but for
  // "tonight" the two places are taken by "see you".
  const std::vector<std::string> ngrams = {"see|<S>", "you|<S> see", "tonight|see you",
                                           "at|you tonight", "eight|tonight at"};
  // The learner sees every beginning, such as "s" and "se". These must cancel out before Apply(),
  // or they would show up among the five n-grams.
  TypeKeyByKey("see you tonight at eight ");
  EXPECT_EQ(Apply(), ngrams);
  EXPECT_EQ(Learn("see you tonight at eight"), ngrams) << "all at once";

  // An edit in the middle changes what follows, as far as an n-gram reaches.
  Change("see you at eight");
  // Without "tonight", the two words before "at" change from "you tonight" to "see you", and those
  // before "eight" from "tonight at" to "you at". The old n-grams are withdrawn and the new ones
  // added.
  EXPECT_THAT(Apply(), ElementsAre("tonight|see you -1", "at|you tonight -1", "eight|tonight at -1",
                                   "at|see you", "eight|you at"));
  Change("see them");
  Change("see you at eight");
  EXPECT_THAT(Apply(), IsEmpty()) << "what cancels out is not learnt";
  Learn("see you tonight at");
  text_.add_spans();  // where the cursor is: it ends no word
  InputContext joined = text_;
  // No separator stands between "at" and "e" yet. Once the space is there, "at" is what it was
  // before and only "e" is new.
  joined.add_spans()->set_text("e");
  learner_.LearnFromContextChange(text_, joined);
  text_ = joined;
  Change("see you tonight at e");
  EXPECT_THAT(Apply(), ElementsAre("e|tonight at"));
  for (const char* text : {"see you. at", "see you\nat"}) {
    EXPECT_THAT(Learn(text), ElementsAre("see|<S>", "at|<S>", "you|<S> see"));
  }

  // With order 1 no context is left, not even the sentence start.
  learner_.SetNgramOrder(1);
  EXPECT_THAT(Learn("see you"), ElementsAre("see|", "you|"));
}

// Whatever edits led to a text, and whenever they were learnt, its n-grams are counted once.
TEST_F(UserHistoryLearnerTest, ManyEditsTeachWhatTheirResultTeaches) {
  // The fixed seed makes each run go through the same edits, so a failing step can be reached
  // again.
  std::mt19937 random(7);
  const std::vector<std::string> pieces = {"see", "you", "at", "tonight", "eight."};
  using Counts = std::map<std::string, int>;
  for (int order : {1, 2, 3, 5}) {
    // Sends what the previous order left waiting, so that it cannot reach the model after the
    // Reset() below.
    Apply();
    learner_.SetNgramOrder(order);
    languages_.model.Reset();
    text_ = Parse("");
    // N-grams of the texts that were left. They stay counted whatever is typed later.
    Counts sent;
    std::vector<std::string> text;
    const auto add_ngrams = [&](Counts* counts) {
      std::vector<std::string> sentence = {"<S>"};
      for (const std::string& piece : text) {
        sentence.emplace_back(absl::StripSuffix(piece, "."));
        const int size = sentence.size();
        // For order 3, "see you" counts "see", "<S> see", "you", "see you" and "<S> see you". A
        // lone "<S>" is not counted, as the loop runs only after a word was added.
        for (int n = 1; n <= std::min(order, size); ++n) {
          ++(*counts)[absl::StrJoin(sentence.end() - n, sentence.end(), " ")];
        }
        if (absl::EndsWith(piece, ".")) sentence = {"<S>"};
      }
    };
    for (int step = 0; step < 500; ++step) {
      if (random() % 20 == 0) {
        Apply();
        // Has to run before text is cleared, since add_ngrams() reads the text that is being left.
        add_ngrams(&sent);
        text.clear();
        text_ = Parse("");
      }
      // Takes out up to three pieces and puts up to three in at the same place. begin may be the
      // end of the text, which then simply grows.
      const size_t begin = random() % (text.size() + 1);
      const size_t end = std::min(begin + random() % 4, text.size());
      text.erase(text.begin() + begin, text.begin() + end);
      for (int i = random() % 4; i > 0; --i) {
        text.insert(text.begin() + begin, pieces[random() % pieces.size()]);
      }
      Change(absl::StrJoin(text, " "));
      // Half of the edits stay pending, so that the next ones pile up on them.
      if (random() % 2 == 0) continue;
      Apply();
      Counts typed = sent, learnt;
      add_ngrams(&typed);
      for (const char* word : {"<S>", "see", "you", "at", "tonight", "eight"}) {
        for (const auto& ngram : languages_.model.GetNgramsOfTerm(word, /*since=*/0)) {
          // Assigned and not added, so an n-gram that is found under two of its words still counts
          // once.
          if (ngram.text != "<S>") learnt[ngram.text] = ngram.count;
        }
      }
      ASSERT_EQ(learnt, typed) << order << " words, step " << step;
    }
  }
}

TEST_F(UserHistoryLearnerTest, LeavesOutWhatIsNoWord) {
  InputContext text = Parse("see you at eight");
  // Spans 0 and 4 are "see" and "at". Neither is learnt, and no context reaches across them: "you"
  // and "eight" get only their bare counts, without even a sentence start.
  text.mutable_spans(0)->set_at_cut_edge(true);  // "...rosee"
  text.mutable_spans(4)->set_not_decodable(true);
  learner_.LearnFromContextChange(Parse(""), text);
  EXPECT_THAT(Apply(), ElementsAre("you|", "eight|"));
  EXPECT_THAT(Learn("you pa55word at"), ElementsAre("at|", "you|<S>"));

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
                {"Paris's", "Paris's|<S>"},   // which shows how this one is written
                {"May", "may|<S>"},           // both: the likelier one
                {"zorBlax", "zorBlax|<S>"}};  // but this one was meant
  for (const auto& c : kCases) EXPECT_THAT(Learn(c.text), ElementsAre(std::string(c.word)));
  // Amid a sentence the capital stays, although "zorblax" was learnt in small letters above. The
  // contexts hold the form that was learnt, "see" and not "See".
  EXPECT_THAT(Learn("See Zorblax at"), ElementsAre("see|<S>", "Zorblax|<S> see", "at|see Zorblax"));
  EXPECT_THAT(Learn("see Mr. Zorblax at"), Contains("Zorblax|")) << "a name, whoever typed it";
}

TEST_F(UserHistoryLearnerTest, CountsAWordInTheLanguageItIsIn) {
  languages_.words.push_back({"wir", "at", "see"});
  AddLanguage(2, "de");
  // Only the second language knows "wir", and it draws "see", which both know, along with it.
  EXPECT_THAT(Learn("wir see"), ElementsAre("wir|<S> in 2", "see|<S> wir in 2"));
  EXPECT_THAT(Learn("you see"), ElementsAre("you|<S>", "see|<S> you"));
  EXPECT_THAT(Learn("see"), IsEmpty()) << "it might be either";
  EXPECT_THAT(Learn("zorblax"), ElementsAre("zorblax|<S>", "zorblax|<S> in 2"));
  // Language 2 now has the path of language 1. A word that neither knows would go to both, but
  // must be counted only once in the shared model.
  AddLanguage(2, "de", "1");
  EXPECT_THAT(Learn("zorblax"), ElementsAre("zorblax|<S>")) << "both share a model";
}

TEST_F(UserHistoryLearnerTest, UnlearnsNewWordsFaster) {
  KeyboardRuntimeParams params;
  params.mutable_experiment_values()->set_greylist(true);
  decoding_context_.SetRuntimeParams(params);
  Learn("zorblax see");
  Change("");
  // Each n-gram with the unknown "zorblax" loses 2, while the bare count of the known "see" loses
  // 1.
  EXPECT_THAT(Apply(), ElementsAre("see|<S> zorblax -2", "zorblax|<S> -2", "see| -1"));
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 1);
  Learn("zorblax");
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 1);
  decoding_context_.SetRuntimeParams({});
  Learn("zorblax");
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 1) << "nobody keeps a greylist now";
  decoding_context_.SetRuntimeParams(params);
  Learn("zorblax");
  EXPECT_EQ(blacklist_.GetGreylistWeight("zorblax"), 0) << "typed again and again";

  for (int i = 0; i < 2; ++i) Learn("see vexplor");
  // "vexplor" itself stays in the text, so its n-gram with "see" loses only 1 of its 2.
  Change("at vexplor");
  Apply();
  EXPECT_EQ(blacklist_.GetGreylistWeight("vexplor"), 0) << "the word before it was changed";
  EXPECT_EQ(languages_.model.GetNgramCount("vexplor", "see"), 1);
  // The word is put in place without being learnt, so taking it out must not count against it.
  text_ = Parse("jumbolo");
  Change("");
  Apply();
  EXPECT_EQ(blacklist_.GetGreylistWeight("jumbolo"), 0) << "somebody else's word";

  // What follows it in other texts stays as far as it may.
  for (int i = 0; i < 4; ++i) Learn("quixotic see");
  // "quixotic" now has 5 and "quixotic see" 4. Taking the last one back leaves 5 - 2 = 3 for the
  // word, and the phrase comes down to 3 as well, since it cannot be more frequent than its first
  // word.
  Learn("quixotic");
  Change("");
  Apply();
  EXPECT_EQ(languages_.model.GetNgramCount("quixotic", ""), 3);
  EXPECT_EQ(languages_.model.GetNgramCount("see", "quixotic"), 3);
}

TEST_F(UserHistoryLearnerTest, PhrasesTypedAgainLeaveTheBlacklist) {
  for (const char* phrase : {"you", "see you", "at you", "See you tonight", "may you"}) {
    blacklist_.AddTerm(phrase);
  }
  Learn("See you tonight");
  // "See you tonight" stays listed: at a sentence start the small form is what is learnt, and that
  // one is not on the list. "at you" was not typed.
  EXPECT_THAT(released_, ElementsAre("you", "see you"));
  // "May" may be the month: neither form is released unless both are listed.
  Learn("May you");
  EXPECT_THAT(released_, IsEmpty());
  blacklist_.AddTerm("May you");
  Learn("May you");
  EXPECT_THAT(released_, ElementsAre("May you", "may you"));

  Learn("see you");
  // Listed only after "see you" was learnt, so the change below finds "you" already standing in
  // the text and only "at you" is new.
  for (const char* phrase : {"you", "at you"}) blacklist_.AddTerm(phrase);
  Change("at you");
  Apply();
  EXPECT_THAT(released_, ElementsAre("at you")) << "the other was there before";
  Learn("see May");
  for (const char* word : {"May", "may"}) blacklist_.AddTerm(word);
  Change("May");
  Apply();
  EXPECT_THAT(released_, IsEmpty()) << "so was this one";
}

TEST_F(UserHistoryLearnerTest, ForgetsWordsThatWait) {
  Learn("zorblax");
  text_ = Parse("");
  Change("see zorblax");
  // One count is in the model and another is still pending. Both must go, or the next Apply()
  // would bring the word back.
  learner_.RemoveWord(&languages_, "zorblax");
  EXPECT_THAT(Apply(), ElementsAre("see|<S>"));
  EXPECT_EQ(learner_.GetUserHistoryCount(&languages_, "zorblax"), 0);

  text_ = Parse("");
  Change("see you you");
  // Span 4 is the second "you". ClearPending() drops what begins there and keeps the words before
  // it.
  text_.set_start_of_composing_span_index(4);
  learner_.ClearPending(text_);
  EXPECT_THAT(Apply(), ElementsAre("see|<S>", "you|<S> see")) << "the last one is not finished";
  Learn("see you");
  // This time the word was applied before it is called unfinished, and nothing is withdrawn.
  text_.set_start_of_composing_span_index(2);
  learner_.ClearPending(text_);
  EXPECT_THAT(Apply(), IsEmpty()) << "a finished word stays";
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
