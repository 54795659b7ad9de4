/*
 * Plays recogniser sessions against a context written as a line and compares the line after each
 * update. Bars part the spans, brackets enclose the composing region, the caret is the cursor and
 * angle brackets enclose a selection. `Begin` sets the context and starts the voice input, `Hear`
 * builds an update and sends it in serialised form through `Send`, and `End` closes the session.
 * All of them work on `context_`, so a test can change spans between two steps to stand for what
 * the user does meanwhile.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/voice-transformer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/proto/plenquorix_transcription.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace {

using plenquorix::transcription::StreamingInputContext;
using ::testing::ElementsAre;

// Knows "Smith" and nothing else.
class Vocabulary : public VocabularyStoreInterface {
  bool IsPersonalWordNormalized(std::string_view word) const override {
    return IsPersonalWord(word);
  }
  bool IsPersonalWord(std::string_view word) const override { return word == "Smith"; }
  int32_t GetVocabularyMaskNormalized(std::string_view) const override { return 0; }
  int32_t GetVocabularyMask(std::string_view) const override { return 0; }
  int32_t GetRegisteredTypes() const override { return 0; }
  std::vector<std::string> GetPaths(int) const override { return {}; }
  void AddDescriptor(int, const LanguageModelDescriptor&) override {}
  void RemoveDescriptor(int, const LanguageModelDescriptor&) override {}
};

class VoiceTransformerTest : public ::testing::Test {
 protected:
  VoiceTransformerTest() {
    params_.set_auto_capitalization(true);
    decoding_context_.SetRuntimeParams(params_);
  }

  void Begin(std::string_view line) {
    context_ = ContextOf(line);
    transformer_.BeginVoiceInput(&context_);
  }
  // Final texts, then one that is still open.
  std::string Hear(const std::vector<std::string>& final_texts, const std::string& pending = "") {
    StreamingInputContext update;
    // Final texts go in first because the transformer refuses an update in any other order.
    for (const std::string& text : final_texts) {
      update.add_spans()->set_text(text);
      update.mutable_spans(update.spans_size() - 1)->set_is_final(true);
    }
    if (!pending.empty()) update.add_spans()->set_text(pending);
    return Send(update);
  }
  std::string Send(const StreamingInputContext& update) {
    // Partial on this side too, so that a message without its required fields can be sent.
    transformer_.Transform(&context_, update.SerializePartialAsString());
    return LineOf(context_);
  }
  std::string End() {
    transformer_.EndVoiceInput(&context_);
    return LineOf(context_);
  }

  DecodingContext decoding_context_;
  KeyboardRuntimeParams params_;
  const LanguageUtilsDelegator languages_{
      MakeLanguageUtils(&decoding_context_, LanguageParams("en"))};
  fixtures::UsageLog log_;
  Vocabulary vocabulary_;
  // Has to stay below the members whose addresses it takes, so that it is destroyed before them.
  VoiceTransformer transformer_{&languages_, &decoding_context_, &log_, &vocabulary_};
  InputContext context_;
};

TEST_F(VoiceTransformerTest, GrowsWordByWord) {
  Begin("say|[^]");
  // The pending words stay inside the brackets, and so does the automatic space, which belongs to
  // them and goes when they go.
  EXPECT_EQ(Hear({}, "two w"), "say|[ |two| |w|^]");
  EXPECT_EQ(Hear({}, "two words"), "say|[ |two| |words|^]");
  EXPECT_EQ(Hear({}, ", two"), "say|[,| |two|^]") << "the automatic space went with the word";
  EXPECT_EQ(Hear({"two words ok"}), "say| |two| |words| |ok|[^]");
  std::vector<int> sources, ids;
  for (const TextSpan& span : context_.spans()) {
    sources.push_back(span.source());
    ids.push_back(span.segment_id());
  }
  // The spaces between the words came from the recogniser and have the same source as the words.
  // The space behind "say" was added automatically and shares its source with the empty cursor
  // span at the end.
  EXPECT_THAT(sources, ElementsAre(1, 6, 14, 14, 14, 14, 14, 6));
  // Only the dictated words get numbers. "say" stood before the composing region and was not
  // touched.
  EXPECT_THAT(ids, ElementsAre(0, 0, 1, 0, 2, 0, 3, 0));
  EXPECT_EQ(Hear({}, "then"), "say| |two| |words| |ok|[ |then|^]");
  EXPECT_EQ(End(), "say| |two| |words| |ok| |then|[^]");
  // Three final words and the pending "then", which `End` commits. The earlier open versions do
  // not count.
  EXPECT_THAT(log_.histograms["VoiceInput.session.wordsCommitted"], ElementsAre(4));
}

TEST_F(VoiceTransformerTest, KeepsTheTextAround) {
  // A selection may reach over several spans: of "o<ne| |th>ree" the ends "o" and "ree" stay, and
  // the dictated word gets a space on either side. In an empty field it gets none.
  const struct {
    std::string_view before, after;
  } kCases[] = {
      {"one| |[th^ree]| |four", "one| |two|[^]| |four"},  // replaces the word with the cursor
      {"one| |[^three]", "one| |two|[^]| |three"},
      {"[one^]| |three", "one| |two|[^]| |three"},
      {"one| |[<three>]| |four", "one| |two|[^]| |four"},
      {"[o<ne| |th>ree]", "o| |two|[^]| |ree"},
      {"[^]", "two|[^]"},
  };
  for (const auto& c : kCases) {
    Begin(c.before);
    // An open "t" comes first, so that the final word also has to replace pending text.
    Hear({}, "t");
    EXPECT_EQ(Hear({"two"}), c.after) << c.before;
    EXPECT_TRUE(IsValidFor(context_));
  }
}

TEST_F(VoiceTransformerTest, GrowsWhereAnotherTextHasGone) {
  Begin("say| |[^]");
  // A number left over in the empty cursor span. If the new text kept it, "t" would pass for final
  // and "two" would come behind it.
  context_.mutable_spans(2)->set_segment_id(3);
  Hear({}, "t");
  EXPECT_EQ(Hear({}, "two"), "say| |[two|^]");
}

TEST_F(VoiceTransformerTest, TakesWhatTheUserChangedForFinal) {
  Begin("[^]");
  Hear({}, "Mr");
  End();
  // The full stop that the user types makes one unnumbered span of both.
  context_ = ContextOf("[Mr.^]");
  context_.mutable_spans(0)->set_source(TextSpan::VOICE_IME);
  // The span has the voice source and no number, just like pending text. If `BeginVoiceInput` did
  // not number it, the next update would remove "Mr.".
  transformer_.BeginVoiceInput(&context_);
  EXPECT_EQ(Hear({"Smith"}), "Mr.| |Smith|[^]");
  // So does the part of a word that is left when the rest gets capitals.
  context_ = ContextOf("hel|[<LO>]");
  // "hel" lies before the composing region, so the check for old dictation has to look there too.
  context_.mutable_spans(0)->set_source(TextSpan::VOICE_IME);
  transformer_.BeginVoiceInput(&context_);
  EXPECT_EQ(Hear({}, "p"), "hel|[ |p|^]");
}

TEST_F(VoiceTransformerTest, ArrivesWhole) {
  std::string text, heard;
  for (int i = 0; text.size() < 1000; ++i) text += "word" + std::to_string(i) + " ";
  Begin("before| |[^]| |behind");
  // Each update repeats the open text with one more word and stops before the space, so `heard`
  // ends without one.
  for (size_t end = text.find(' '); end != text.npos; end = text.find(' ', end + 1)) {
    heard = text.substr(0, end);
    Hear({}, heard);
  }
  End();
  // Compares the joined text, so that a word lost or a space doubled in any of the many
  // replacements shows up.
  EXPECT_EQ(JoinTexts(SpansBetween(context_, 0, context_.spans_size())),
            "before " + heard + " behind");
}

TEST_F(VoiceTransformerTest, FollowsTheCapsMode) {
  // The capitals that were sent do not count: "There" loses its own in sentence mode and "Yes"
  // gets one for following the full stop. "Smith" is in the vocabulary and stays as it is. A shift
  // mode for all letters wins even where the caps mode is off.
  const struct {
    KeyboardRuntimeParams::CapsMode mode;
    ShiftMode shift;
    std::string_view text;
  } kCases[] = {
      {KeyboardRuntimeParams::CAPS_MODE_SENTENCES, SHIFT_MODE_NEXT,
       "Hello| |there| |Smith|.| |Yes|[^]"},
      {KeyboardRuntimeParams::CAPS_MODE_WORDS, SHIFT_MODE_NEXT,
       "Hello| |There| |Smith|.| |Yes|[^]"},
      {KeyboardRuntimeParams::CAPS_MODE_OFF, SHIFT_MODE_OFF, "hello| |there| |Smith|.| |yes|[^]"},
      {KeyboardRuntimeParams::CAPS_MODE_OFF, SHIFT_MODE_ALL, "HELLO| |THERE| |SMITH|.| |YES|[^]"},
  };
  for (const auto& c : kCases) {
    params_.set_caps_mode(c.mode);
    decoding_context_.SetRuntimeParams(params_);
    Begin("[^]");
    // After `Begin`, which replaces the whole context.
    context_.set_shift_mode(c.shift);
    context_.mutable_spans(0)->set_starts_sentence(true);
    EXPECT_EQ(Hear({"Hello There Smith. Yes"}), c.text);
  }
}

TEST_F(VoiceTransformerTest, HandsAlternativesOn) {
  params_.set_caps_mode(KeyboardRuntimeParams::CAPS_MODE_SENTENCES);
  decoding_context_.SetRuntimeParams(params_);
  StreamingInputContext update;
  auto* span = update.add_spans();
  // The first word has 3 characters but 5 bytes, so a mix-up of the two units changes the ranges.
  span->set_text("été two words");
  span->set_is_final(true);
  const auto add = [&](int start, int length, const char* text) {
    auto* part = span->mutable_alternates()->add_span();
    part->set_start(start);
    part->set_length(length);
    part->add_alternates()->set_text(text);
  };
  const auto ranges = [&] {
    std::vector<std::string> texts;
    // The alternatives for the whole text hang on the first span, though that span holds only
    // "été".
    for (const TextViewCandidate& candidate : context_.spans(0).text_view_candidates()) {
      texts.push_back(std::to_string(candidate.start()) + "+" + std::to_string(candidate.length()) +
                      " " + candidate.texts(0));
    }
    return texts;
  };
  add(0, 1, "aty");
  add(1, 2, "to worts");
  // Asks for words 2 and 3 where word 2 is the last, so this part is dropped and the others stay.
  add(2, 2, "beyond the end");
  Begin("[^]");
  context_.mutable_spans(0)->set_starts_sentence(true);
  Send(update);
  // Words 1 and 2 reach from character 4 to 13. Only the alternative at 0 gets the capital of the
  // sentence.
  EXPECT_THAT(ranges(), ElementsAre("0+3 Aty", "4+9 to worts"));

  span->mutable_alternates()->set_unit(speech::common::AlternateParams::UTF8_BYTES);
  span->mutable_alternates()->clear_span();
  // The same "two" in bytes: the 6 bytes before it are 4 characters.
  add(6, 3, "to");
  Begin("[^]");
  Send(update);
  EXPECT_THAT(ranges(), ElementsAre("4+3 to"));
}

TEST_F(VoiceTransformerTest, RefusesBrokenUpdates) {
  Begin("say|[^]");
  StreamingInputContext update;
  // No spans at all.
  EXPECT_EQ(Send(update), "say|[^]");
  update.add_spans()->set_text("open");
  update.add_spans()->set_text("final");
  // Makes the second span final behind an open one, the order that `IsValid` refuses.
  update.mutable_spans(1)->set_is_final(true);
  EXPECT_EQ(Send(update), "say|[^]");
  // These bytes do not parse as a message. The check comes before the first change to the context,
  // so the line stays the same.
  transformer_.Transform(&context_, "\x0a\x7f");
  EXPECT_EQ(LineOf(context_), "say|[^]");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
