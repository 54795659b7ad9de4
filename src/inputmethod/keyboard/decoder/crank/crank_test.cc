/*
 * Checks Crank with hand-made answers and a fake override that records its requests and returns a
 * fixed answer. IsOverridden runs one Rank call, checks that the reply matches its source, and
 * says which source that was. The tests cover which decoder replies may be overridden, how the
 * metadata of both sides is merged, and what is left when a ranker is replaced.
 */
#include "inputmethod/keyboard/decoder/crank/crank.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

namespace keyboard::decoder::crank {
namespace {

EngineOperationResponse ByDecoder(const std::function<void(KeyboardDecoderResponse*)>& change) {
  EngineOperationResponse response;
  change(response.mutable_decoder_response());
  return response;
}

// Has no decoder reply, so Rank passes over it when it looks for one, but its candidate still
// reaches the ranker.
EngineOperationResponse ByEngine() {
  EngineOperationResponse response;
  response.add_candidates()->set_text("engine");
  return response;
}

// What goes out is either the decoder's reply, to the letter, or that of the override.
class CrankTest : public testing::Test {
 protected:
  bool IsOverridden(const std::vector<EngineOperationResponse>& responses) {
    DecoderRequestMetadata metadata;
    metadata.set_input_context_sequence_number(7);
    // The list is a member so that a test can look at the request afterwards; without clearing,
    // the count below would include earlier calls.
    overrides_.clear();
    reply_ = crank_.Rank(metadata, responses, [this](const OverrideDecodedCandidatesRequest& r) {
      overrides_.push_back(r);
      return answer_;
    });
    if (!overrides_.empty()) {
      EXPECT_EQ(overrides_.size(), 1u);
      EXPECT_EQ(overrides_[0].request_metadata().input_context_sequence_number(), 7);
      // Compares bytes because the two messages differ in type. This holds only while the
      // decoder's own metadata is empty, since Rank would merge it in.
      EXPECT_EQ(reply_.SerializeAsString(), answer_.SerializeAsString());
      return true;
    }
    // Needs the decoder's answer at the front of the list.
    EXPECT_EQ(reply_.SerializeAsString(), responses[0].decoder_response().SerializeAsString());
    return false;
  }

  void SetRanker(RankerType type) {
    RankerDefinition definition;
    definition.set_type(type);
    crank_.SetRanker(definition);
  }

  Crank crank_;
  OverrideDecodedCandidatesResponse answer_;
  std::vector<OverrideDecodedCandidatesRequest> overrides_;
  KeyboardDecoderResponse reply_;
};

TEST_F(CrankTest, OverridesWhatOnlySuggests) {
  // Rank creates both a client diff and metadata in its reply, even if empty. The answer must have
  // both too, or the bytes would differ.
  answer_.mutable_client_diff()->set_sequence_number(8);
  answer_.mutable_metadata()->set_echoed_value_1(1);
  using Reply = KeyboardDecoderResponse;
  // The flag tells what happens with a ranker and an engine present. A client diff that is there
  // but empty counts as merely suggesting.
  const struct {
    const char* what;
    std::function<void(Reply*)> change;
    bool is_overridden;
  } kCases[] = {
      {"suggestions",
       [](Reply* r) {
         r->mutable_client_diff()->mutable_suggestion_diff()->add_candidates()->set_text("decoder");
       },
       true},
      {"no change", [](Reply* r) { r->mutable_client_diff(); }, true},
      {"text", [](Reply* r) { r->mutable_client_diff()->mutable_text_field_diff(); }, false},
      {"keyboard", [](Reply* r) { r->mutable_client_diff()->mutable_keyboard_diff(); }, false},
      {"suggestions in the text",
       [](Reply* r) { r->mutable_client_diff()->mutable_text_view_suggestion_diff(); }, false},
      {"error alone", [](Reply* r) { r->set_input_context_error(1); }, false},
      {"error",
       [](Reply* r) {
         r->mutable_client_diff();
         r->set_input_context_error(1);
       },
       false},
  };
  for (const auto& c : kCases) {
    // Without a ranker even the cases marked true must go out untouched.
    EXPECT_FALSE(IsOverridden({ByDecoder(c.change), ByEngine()})) << c.what << ", no ranker";
  }
  SetRanker(RULE_BASED_RANKER);
  for (const auto& c : kCases) {
    // A lone decoder answer is returned before the ranker is looked at.
    EXPECT_FALSE(IsOverridden({ByDecoder(c.change)})) << c.what << ", no engine";
    EXPECT_EQ(IsOverridden({ByDecoder(c.change), ByEngine()}), c.is_overridden) << c.what;
  }
  EXPECT_TRUE(IsOverridden({ByDecoder(kCases[0].change), ByEngine()}));
  // The request holds the decoder's candidate and then the engine's, so the engine adds to the
  // list and doesn't replace it.
  ASSERT_EQ(overrides_[0].candidates_size(), 2);
  EXPECT_EQ(overrides_[0].candidates(0).text(), "decoder");
  EXPECT_EQ(overrides_[0].candidates(1).text(), "engine");

  answer_.set_input_context_error(3);  // the session was replaced meanwhile
  // The byte comparison also proves that Rank copies the error.
  EXPECT_TRUE(IsOverridden({ByDecoder(kCases[0].change), ByEngine()}));
}

TEST_F(CrankTest, KeepsWhatOnlyTheDecoderSays) {
  SetRanker(RULE_BASED_RANKER);
  answer_.mutable_metadata()->set_span_source(TextSpan::TAP);
  answer_.mutable_metadata()->add_blacklisted_texts("heck");
  const EngineOperationResponse by_decoder = ByDecoder([](KeyboardDecoderResponse* reply) {
    reply->mutable_client_diff();
    reply->mutable_metadata()->add_blacklisted_texts("heck");
    reply->mutable_metadata()->add_unblacklisted_texts("darn");
    reply->mutable_metadata()->add_next_codes('s');
    reply->mutable_metadata()->set_span_source(TextSpan::SUGGESTION);
  });
  const DecoderResponseMetadata metadata =
      crank_.Rank({}, {by_decoder, ByEngine()}, [this](const auto&) { return answer_; }).metadata();
  // Two entries here would mean that the decoder's list was not cleared before the merge.
  EXPECT_EQ(metadata.blacklisted_texts_size(), 1) << "both say it";
  ASSERT_EQ(metadata.unblacklisted_texts_size(), 1);
  ASSERT_EQ(metadata.next_codes_size(), 1);
  // The decoder said SUGGESTION; the override's value replaces it.
  EXPECT_EQ(metadata.span_source(), TextSpan::TAP);
}

TEST_F(CrankTest, ReplacesRankers) {
  EXPECT_EQ(crank_.GetDump(false), "[Crank]\nno ranker");
  SetRanker(RULE_BASED_RANKER);
  // Looking backwards from position 0 can only match at the start, so this checks the prefix and
  // leaves the rest of the dump open.
  EXPECT_EQ(crank_.GetDump(false).rfind("[Crank]\n[RuleBasedRanker]", 0), 0u);
  SetRanker(DUET_RANKER);  // its network is missing
  // A failed load also drops the rule-based ranker set before; it doesn't stay as a fallback.
  EXPECT_EQ(crank_.GetDump(false), "[Crank]\nno ranker");
}

}  // namespace
}  // namespace keyboard::decoder::crank
