/*
 * Feeds hand-built spans to a PelltraxLogger and reads back what arrived in the process-wide
 * MetricsManager. Nearly all checks go through Record, which runs an action for one client id and
 * returns that client's metrics; Text then flattens these into a short string of event codes, the
 * fields present and the histograms. The fixture registers English before French, so the spans
 * name them by the locale ids 1 and 2. The last test drives a whole decoder session instead, and
 * checks the order of its events and that no typed word shows up in the serialized metrics.
 */
#include "inputmethod/keyboard/decoder/runtime5/logging/pelltrax-logger.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "absl/strings/escaping.h"
#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-caller.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"
#include "testing/languages.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using metrics::MetricsInfo;
using metrics::MetricsManager;
using wireless_android_brev_dunmerk::TalvexKeyboard;

// Record uses it both for the caller and for the lookup; with two different ids the lookup would
// miss what was logged.
constexpr int64_t kClient = 112;

// The tests compare whole results call after call, so they rely on the metrics of one call not
// turning up in the next.
MetricsInfo Record(const std::function<void()>& action) {
  MetricsManager::GetInstance()->Enable();
  {
    // The inner block ends the caller's life before the metrics are read, so whatever its
    // destructor does has happened by then.
    metrics::MetricsCaller caller(kClient);
    action();
  }
  return MetricsManager::GetInstance()->GetMetricsByClientId(kClient);
}

// "code:fields of the record" for each event, then the histograms.
std::string Text(const MetricsInfo& info) {
  std::string text;
  for (const auto& event : info.log_events()) {
    absl::StrAppend(&text, event.event_code());
    const TalvexKeyboard& r = event.record();
    // What counts is whether a field is present, not what it holds, and the fields come out in the
    // order of this table: a committed correction reads "11:2:6:24 ". A field that is not listed,
    // such as globe_key_metadata, leaves no trace in the text.
    const std::pair<bool, int> kFields[] = {
        {r.has_word_commit(), 2},           {r.has_suggestion_commit(), 3},
        {r.has_backspace_metadata(), 4},    {r.has_autocorrect_metadata(), 6},
        {r.has_replaced_word_commit(), 16}, {r.has_word_language_metadata(), 24},
        {r.has_suggestion_position(), 50},  {r.has_voice_metadata(), 54},
        {r.has_user_edit_metadata(), 77}};
    // The space added after the loop closes the event even if none of these fields is set, so two
    // bare events read "103 104 " and do not run together.
    for (const auto& [has_field, number] : kFields) {
      if (has_field) absl::StrAppend(&text, ":", number);
    }
    text += " ";
  }
  for (const auto& event : info.integer_histograms()) {
    absl::StrAppend(&text, event.name(), "=", event.value(), " ");
  }
  return text;
}

// Appends, so the order of the calls decides the index of each candidate. Typed and the emoji test
// both refer to candidates by that index.
void AddCandidate(const std::string& text, int lm_mask, float score, DecodedCandidate::Kind kind,
                  TextSpan* span) {
  DecodedCandidate* const candidate = span->add_candidates();
  candidate->set_text(text);
  candidate->set_lm_mask(lm_mask);
  candidate->set_spatial_score(score);
  candidate->set_kind(kind);
}

// A tapped "hellp" whose candidates are the typed text at 0, the autocorrection "hello" at 1 and
// the plain word "help" at 2. It has no segment id, which ReportsTheWordThatIsBeingTyped needs:
// there a span with an id counts as reported.
TextSpan Typed() {
  TextSpan span;
  span.set_source(TextSpan::TAP);
  span.set_text("hellp");
  span.set_locale_id(1);
  *span.mutable_touch_data() = fixtures::Taps("hellp");
  AddCandidate("hellp", 0, -0.5, DecodedCandidate::KIND_TYPED_TEXT, &span);
  AddCandidate("hello", 2, -2.5, DecodedCandidate::KIND_WORD, &span);
  span.mutable_candidates(1)->set_is_autocorrection(true);
  AddCandidate("help", 2, -5, DecodedCandidate::KIND_WORD, &span);
  return span;
}

// Copies the original into the new span, so the original must be complete before the call; later
// changes to it do not reach the copy.
TextSpan SpanOf(TextSpan::Source source, const std::string& text, const TextSpan* original) {
  TextSpan span;
  span.set_source(source);
  span.set_text(text);
  span.set_locale_id(1);
  // With null the field stays unset, which is not the same as an empty original: an
  // AUTO_CORRECTION without one logs nothing.
  if (original != nullptr) *span.mutable_original_span() = *original;
  return span;
}

class PelltraxLoggerTest : public testing::Test {
 protected:
  PelltraxLoggerTest() {
    // The order matters, because ids are given out from 1: English gets 1 and French 2. A language
    // added later in a test gets 3.
    languages_.AddLanguage("en");
    languages_.AddLanguage("fr");
    logger_.SetKeyboardLayout(fixtures::QwertyLayout());
  }

  // Starts from an empty message each time, so a call replaces both switches and leaves every
  // other experiment parameter at its default. The user_edits switch alone is enough for field 77
  // to appear.
  void SetParams(bool suggestion_position, bool user_edits) {
    DecoderExperimentParams params;
    params.set_log_suggestion_metadata(suggestion_position);
    params.set_log_replaced_span(user_edits);
    logger_.SetExperimentParams(params);
  }

  // The null stands for the replaced word. A test that needs one calls the logger itself, as
  // ComparesAWordWithTheOneThatItReplaces does.
  MetricsInfo LogNewSpan(const TextSpan& span,
                         const DecoderResponseMetadata& metadata = DecoderResponseMetadata()) {
    return Record([&] { logger_.LogNewSpan(span, metadata, nullptr); });
  }

  // The order of these members has to stay: the language utilities are made with a pointer to the
  // context, and the logger gets a pointer to the languages. Destruction runs the other way round,
  // so neither pointer outlives its target.
  DecodingContext decoding_context_;
  LanguageUtilsDelegator languages_{MakeLanguageUtils(&decoding_context_, LanguageParams("en"))};
  PelltraxLogger logger_{&languages_};
};

// Comparing the serialized event pins what Text cannot show: the values inside each field, and
// whether a field is written at all. A new field in these records therefore changes the expected
// strings.
TEST_F(PelltraxLoggerTest, DescribesACorrectionAndItsRevertToTheByte) {
  const TextSpan typed = Typed();
  TextSpan corrected = SpanOf(TextSpan::AUTO_CORRECTION, "hello", &typed);
  corrected.set_segment_id(1);
  EXPECT_EQ(absl::BytesToHexString(LogNewSpan(corrected).log_events(0).SerializeAsString()),
            "080b128a01124a08051000280030003a0b08021d000020c020004801420b08001d000000bf20014801420b"
            "08021d0000a0c02000480148005000580060007805c00105c80100d2010808041000180020043235080510"
            "05200030003a0b08001d000000bf20014801420b08021d000020c0200048014a0b08021d0000a0c0200048"
            "01500058006000c201040a02656e");

  SetParams(false, /*user_edits=*/true);
  // Must come before the revert is built, since SpanOf copies the correction with the segment id
  // that it has at that moment.
  corrected.set_segment_id(2);
  TextSpan reverted = SpanOf(TextSpan::REVERT, "hellp", &corrected);
  reverted.set_segment_id(3);
  EXPECT_EQ(absl::BytesToHexString(LogNewSpan(reverted).log_events(0).SerializeAsString()),
            "0803123a121b080510002800300048005000580060007805c00108c80100e00105c201040a02656eea0413"
            "08021003180220ffffffffffffffffff012800");
}

TEST_F(PelltraxLoggerTest, EachWayToAWordHasItsEvent) {
  TextSpan typed = Typed();
  // The original has offered the very text that each row commits, so there is a position for field
  // 50 to report.
  typed.add_offered_candidates()->set_text("hello");
  typed.set_segment_id(1);
  // Each row gives the text expected with both parameters off and then with both on. An empty text
  // means that no event is logged, as for a correction or a user edit without an original. Field
  // 77 turns up in rows with an original although LogNewSpan passes no replaced word.
  const struct {
    TextSpan::Source source;
    bool has_original;
    const char* events;
    const char* events_with_params;
  } kCases[] = {
      {TextSpan::TAP, true, "3:2:24 ", "3:2:24:50:77 "},
      {TextSpan::GESTURE, true, "3:2:24 ", "3:2:24:50 "},
      {TextSpan::VOICE_IME, false, "3:2:24:54 ", "3:2:24:54 "},
      {TextSpan::SUGGESTION, true, "4:2:3:24 ", "4:2:3:24:50:77 "},
      {TextSpan::PREDICTION, false, "22:2:3:24 ", "22:2:3:24 "},
      {TextSpan::PUNCTUATION_SUGGESTION, false, "23:2:3:24 ", "23:2:3:24 "},
      {TextSpan::SEGMENTATION, true, "109:2:24 ", "109:2:24:77 "},
      {TextSpan::AUTO_CORRECTION, true, "11:2:6:24 ", "11:2:6:24:50 "},
      {TextSpan::AUTO_CORRECTION, false, "", ""},
      {TextSpan::USER_EDIT, true, "26:2:16:24:50 ", "26:2:16:24:50:77 "},
      {TextSpan::USER_EDIT, false, "", ""},
      {TextSpan::DOUBLE_SPACE_TO_PERIOD, true, "17 ", "17 "},
      {TextSpan::AUTO_GENERATED, false, "", ""},
      {TextSpan::RECAPITALIZATION, true, "", ""},
  };
  for (const auto& c : kCases) {
    TextSpan span = SpanOf(c.source, "hello", c.has_original ? &typed : nullptr);
    if (c.source == TextSpan::VOICE_IME) span.mutable_voice_info()->set_locale("en-GB");
    // The logger is shared by all rows and the previous row left both parameters on, so they have
    // to be switched off again first.
    SetParams(false, false);
    EXPECT_EQ(Text(LogNewSpan(span)), c.events) << c.source;
    SetParams(true, true);
    EXPECT_EQ(Text(LogNewSpan(span)), c.events_with_params) << c.source;
  }
}

// The kind depends on how the new text relates to the replaced span. For the typed "hellp", its
// autocorrection "hello" gives 1 and its other candidate "help" gives 2; going back from the
// corrected "hello" to "hellp" gives 3.
TEST_F(PelltraxLoggerTest, ComparesAWordWithTheOneThatItReplaces) {
  SetParams(false, /*user_edits=*/true);
  const TextSpan typed = Typed();
  const TextSpan corrected = SpanOf(TextSpan::AUTO_CORRECTION, "hello", &typed);
  // Differs from the correction in its source alone. That is enough to change the answer: "hellp"
  // in place of the correction is kind 3, but in place of the picked suggestion it is 0.
  const TextSpan picked = SpanOf(TextSpan::SUGGESTION, "hello", &typed);
  const struct {
    const char* text;
    const TextSpan* replaced;
    int edit_kind;  // 0: no edit is reported
  } kCases[] = {
      {"hello", &typed, 1},     {"help", &typed, 2},      {"hellp", &corrected, 3},
      {"HELLO", &corrected, 4},  // nothing but its capitals
      {"jello", &corrected, 5},  // two keys side by side
      {"world", &corrected, 0}, {"hello", &corrected, 0}, {"hellp", &picked, 0},
  };
  for (const auto& c : kCases) {
    // Has no original, so the kind can only come from the replaced span that is passed along.
    const TextSpan span = SpanOf(TextSpan::TAP, c.text, nullptr);
    const MetricsInfo info =
        Record([&] { logger_.LogNewSpan(span, DecoderResponseMetadata(), c.replaced); });
    // Reading an unset message field gives its defaults, so 0 also covers a record without
    // user_edit_metadata. The event itself must be there in every row, or log_events(0) has
    // nothing to return.
    EXPECT_EQ(info.log_events(0).record().user_edit_metadata().edit_kind(), c.edit_kind)
        << c.text << " for " << c.replaced->text();
  }
}

TEST_F(PelltraxLoggerTest, ReportsRevertsDeletionsAndSpaces) {
  // The source of the span before the revert selects the event. Taking back a correction gives a
  // bare 7, three others carry the backspace metadata of field 4, and a reverted suggestion gives
  // no event here.
  const struct {
    TextSpan::Source source;
    const char* events;
  } kReverts[] = {
      {TextSpan::AUTO_CORRECTION, "7 "}, {TextSpan::DOUBLE_SPACE_TO_PERIOD, "24:4 "},
      {TextSpan::GESTURE, "6:4 "},       {TextSpan::PUNCTUATION_SUGGESTION, "5:4 "},
      {TextSpan::SUGGESTION, ""},
  };
  for (const auto& c : kReverts) {
    const TextSpan before = SpanOf(c.source, "hello", nullptr);
    const TextSpan span = SpanOf(TextSpan::REVERT, "hellp", &before);
    EXPECT_EQ(Text(Record([&] { logger_.LogRevertedSpan(span); })), c.events) << c.source;
  }
  // Four calls but three events: the deleted word gives 25, the committed space 103 and the
  // deleted space 104, while committing an empty text is not reported.
  EXPECT_EQ(Text(Record([&] {
              logger_.LogDeletedSpan(Typed());
              logger_.LogSpaceCommitted(SpanOf(TextSpan::TAP, "", nullptr));
              logger_.LogSpaceCommitted(SpanOf(TextSpan::TAP, " ", nullptr));
              logger_.LogSpaceDeleted(SpanOf(TextSpan::AUTOSPACE_AFTER_PUNCTUATION, " ", nullptr));
            })),
            "25:4 103 104 ");

  // Both calls share one Record, so their events come back in the order of the calls and match
  // kGlobeKeys by index.
  const MetricsInfo globe_key = Record([&] {
    logger_.LogGlobeKey(false, true, 3);
    logger_.LogGlobeKey(true, false, 0);
  });
  const char* const kGlobeKeys[] = {"0a042801380010011803", "0a0628013000380110001800"};
  for (int i = 0; i < 2; ++i) {
    const auto& metadata = globe_key.log_events(i).record().globe_key_metadata();
    EXPECT_EQ(absl::BytesToHexString(metadata.SerializeAsString()), kGlobeKeys[i]);
  }
}

TEST_F(PelltraxLoggerTest, ReportsTheUseOfOfferedEmoji) {
  TextSpan typed = SpanOf(TextSpan::TAP, "party", nullptr);
  AddCandidate("party", 2, 0, DecodedCandidate::KIND_WORD, &typed);
  AddCandidate("🎉", 0, 0, DecodedCandidate::KIND_EMOJI, &typed);
  // Usage 1 means that the offered emoji was picked, and 2 that an emoji was offered but the pick
  // does not count as one. The index has to fit as well as the text: the two candidates have the
  // indexes 0 and 1, so the emoji with index 2 gives 2.
  const struct {
    const char* text;
    int index;  // as the client says
    int usage;
  } kCases[] = {{"🎉", 1, 1}, {"party", 0, 2}, {"party", -1, 2}, {"🎉", 2, 2}};
  for (const auto& c : kCases) {
    DecoderResponseMetadata metadata;
    metadata.set_echoed_value_1(c.index);
    const MetricsInfo info = LogNewSpan(SpanOf(TextSpan::SUGGESTION, c.text, &typed), metadata);
    EXPECT_EQ(Text(info), absl::StrCat("4:2:3:24 EmojiSuggestion.usage=", c.usage, " ")) << c.index;
  }
  // Here the typed word is committed with the emoji among its own candidates and nothing is
  // picked, which gives 3.
  EXPECT_EQ(Text(LogNewSpan(typed)), "3:2:24 EmojiSuggestion.usage=3 ");
}

TEST_F(PelltraxLoggerTest, ListsCorrectedAndDeletedTouches) {
  TextSpan span = SpanOf(TextSpan::TAP, "hi", nullptr);
  *span.mutable_touch_data() = fixtures::Taps("hi");
  span.mutable_touch_data()->mutable_touch_points(1)->set_key_corrected(true);
  // On the key, beside it, far away; then what only a damaged context has.
  const char kDeleted[] = "hgpxxx";
  // Five indexes for six deleted touches, so the last touch has none. The word has the touches 0
  // and 1, which puts -1 and 2 out of range.
  const int kIndexes[] = {0, 0, 0, -1, 2};
  *span.mutable_deleted_touch_points() = fixtures::Taps(kDeleted).touch_points();
  span.mutable_deleted_touch_points(3)->set_key_corrected(true);
  for (const int index : kIndexes) span.add_deleted_touch_point_indexes(index);

  // An entry reads: index, "!" if the key was corrected, "-" if it comes from a deleted touch,
  // then "=" and the relation. In "-1!-=1" the first dash thus belongs to the index. The touch
  // with index 2 and the one without an index give no entry.
  std::string corrections;
  const MetricsInfo info = LogNewSpan(span);
  for (const auto& c : info.log_events(0).record().word_commit().key_corrections()) {
    absl::StrAppend(&corrections, c.index(), c.key_corrected() ? "!" : "",
                    c.from_deleted_touch() ? "-" : "", "=", c.relation(), " ");
  }
  EXPECT_EQ(corrections, "1!=0 0-=2 0-=4 -1!-=1 ");
}

TEST_F(PelltraxLoggerTest, ReportsSwitchesBetweenLanguages) {
  InputContext context;
  // The new span is already counted when its segment id is set, so the ids run 1, 2, 3 in the
  // order of the words.
  const auto add_word = [&](TextSpan::Source source, int locale_id) {
    TextSpan* const span = context.add_spans();
    span->set_source(source);
    span->set_text("mot");
    span->set_locale_id(locale_id);
    span->set_segment_id(context.spans_size());
    return span;
  };
  // Words up to the given segment id count as reported. The text for a switch is the event code,
  // the kind and the two languages, so "106:1enfr " is kind 1 from English to French.
  const auto kind_and_languages = [&](int previous_segment_id) {
    std::string text;
    const MetricsInfo info =
        Record([&] { logger_.LogLanguageSwitching(previous_segment_id, context); });
    for (const auto& event : info.log_events()) {
      const auto& change = event.record().auto_language_switch_metadata();
      absl::StrAppend(&text, event.event_code(), ":", change.kind(), change.previous_language(),
                      change.language(), " ");
    }
    return text;
  };
  add_word(TextSpan::TAP, 1);
  add_word(TextSpan::GESTURE, 2);
  EXPECT_EQ(kind_and_languages(0), "106:1enfr ");
  EXPECT_EQ(kind_and_languages(2), "");
  // A French word that the user edits is an English one then, and the other way round.
  add_word(TextSpan::TAP, 1)->mutable_original_span()->set_locale_id(2);
  EXPECT_EQ(kind_and_languages(2), "106:2fren ");
  // Has the same two ids as the word before it, but follows an English word where that one
  // followed a French one. This turns "2fren" into "3enfr".
  add_word(TextSpan::TAP, 1)->mutable_original_span()->set_locale_id(2);
  EXPECT_EQ(kind_and_languages(3), "106:3enfr ");

  // Both this word and the one before it are English, so no 106 is expected. What differs from the
  // earlier words are the current, vocabulary and offered locale ids, and the events 184 and 186
  // come instead.
  TextSpan* const last = add_word(TextSpan::TAP, 1);
  last->set_current_locale_id(1);
  last->add_vocabulary_locale_ids(2);
  last->add_offered_candidates()->set_locale_id(1);
  context.mutable_spans(3)->set_current_locale_id(1);
  const MetricsInfo info = Record([&] { logger_.LogLanguageSwitching(4, context); });
  EXPECT_EQ(Text(info), "184 186 ");

  // The new id 3 names English again. The last word has id 1, so the ids differ while the language
  // does not, and that must not count as a switch.
  languages_.AddLanguage("en");  // another decoder for it
  add_word(TextSpan::TAP, 3);
  EXPECT_EQ(kind_and_languages(5), "") << "from English to English";
}

TEST_F(PelltraxLoggerTest, ReportsTheWordThatIsBeingTyped) {
  InputContext context;
  *context.add_spans() = Typed();
  *context.add_spans() = Typed();
  context.mutable_spans(1)->set_segment_id(1);  // reported before
  // A start below 0 has to give the same result as 0. Both regions cover the two spans, yet only
  // one word event is expected, because the second span was reported before.
  const std::pair<int, int> kRegions[] = {{0, 2}, {-3, 2}};
  for (const auto& [start, end] : kRegions) {
    context.set_start_of_composing_span_index(start);
    context.set_end_of_composing_span_index(end);
    EXPECT_EQ(Text(Record([&] { logger_.LogSessionContext(context); })), "3:2:24 32 ");
  }
  // The start is still -3 from the loop. With an end beyond the two spans the word is still
  // reported, but event 32 is not.
  context.set_end_of_composing_span_index(9);
  EXPECT_EQ(Text(Record([&] { logger_.LogSessionContext(context); })), "3:2:24 ");
}

TEST_F(PelltraxLoggerTest, LogsWhileItsParametersChange) {
  // Goes through all four combinations of the two switches while the main thread logs, so
  // parameters and layout are replaced in the middle of the logger's work.
  std::thread settings([&] {
    for (int i = 0; i < 200; ++i) {
      SetParams(i % 2 == 0, i % 3 == 0);
      logger_.SetKeyboardLayout(fixtures::QwertyLayout());
    }
  });
  const TextSpan typed = Typed();
  const TextSpan corrected = SpanOf(TextSpan::AUTO_CORRECTION, "hello", &typed);
  const MetricsInfo info = Record([&] {
    for (int i = 0; i < 200; ++i) logger_.LogNewSpan(corrected, DecoderResponseMetadata(), nullptr);
  });
  // Needed before the test returns: destroying a thread that was not joined ends the process, and
  // the loop uses the fixture's logger.
  settings.join();
  // A correction with an original gives exactly one event whatever the parameters are, so the
  // count does not depend on how the threads interleave.
  EXPECT_EQ(info.log_events_size(), 200);
}

TEST(UsageLogTest, ASessionReportsHowWordsCameAboutButNotWhich) {
  fixtures::TemporaryDirectory directory;
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel({{"hello", 100}, {"world", 80}, {"help", 1}}, {},
                                   {/*literals=*/false, /*user_words=*/true}),
      fixtures::LargeModelParams(), directory.path());
  Decoders decoders;
  bad_word::BadWordServiceDelegator bad_words;
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders, &bad_words);
  fixtures::KeyboardClient client(&decoders);
  ASSERT_TRUE(client.LoadModel("en", directory.path()));
  client.OpenField();
  const MetricsInfo info = Record([&] {
    client.Type("hellp ");
    EXPECT_EQ(client.text(), "hello ");
    client.Backspace();
    EXPECT_EQ(client.text(), "hellp");
    client.Type(" ");
  });
  std::vector<int> codes;
  for (const auto& event : info.log_events()) codes.push_back(event.event_code());
  // The space is reported before the word that it ends: 103 and 11 for the corrected "hellp ", 7
  // for the backspace that brings the typed text back, then 103 and 3 for the word kept as typed.
  EXPECT_EQ(codes, (std::vector<int>{103, 11, 7, 103, 3}));

  const std::string bytes = Record([&] {
                              client.Gesture("world");
                              client.Type(" hello worls");
                              client.Pick("world");
                              client.AbortComposing();
                              // Done inside Record, so that anything logged at the end of the
                              // session is searched as well.
                              decoders.FinishSession();
                            }).SerializeAsString() +
                            info.SerializeAsString();
  // Protobuf writes strings byte for byte, so a plain search finds them. The stems cover several
  // words at once: "hell" stands for "hello" and "hellp", "worl" for "world" and "worls". "help"
  // was never typed but is in the model.
  for (const char* word : {"hell", "worl", "help"}) {
    EXPECT_EQ(bytes.find(word), std::string::npos) << word;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
