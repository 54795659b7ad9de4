/*
 * Pins down the wire format and the defaults of the generated protobuf messages. Bytes written by
 * hand in hex are parsed, looked at through the getters and serialized again, so that a changed
 * field number, type or enum value shows up as different bytes. The other tests read messages in
 * which nothing is set. Stored models and the host hold such bytes or leave fields out, so a
 * failure here means that the two sides no longer agree.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <string>

#include "absl/strings/escaping.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/partial-selection.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/segmentation-params.pb.h"
#include "inputmethod/keyboard/spatial_model/neural_spatial_model.pb.h"
#include "inputmethod/keyboard/spatial_model/spatial_sequence.pb.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::FstModelParams;
using fst::PrefixPartialSelectionParams;
using speech_decoder::keyboard::KeyboardFstDecoderParams;

TEST(MessagesTest, ModelParamsKeepWhatTheyReadAndWhatTheyDoNotKnow) {
  // The nested length covers 3 + 2 + 4 + 11 = 20 bytes. It is 20 again after writing, because two
  // small list elements take four bytes either way: 6a 02 05 07 packed, 68 05 68 07 unpacked.
  const std::string bytes = absl::HexStringToBytes(
      "1001"                    // lm_type CHAR_LM
      "a00205"                  // compound_capitalization_mode 5, which doesn't exist
      "1a14"                    // search_params, 20 bytes
      "08f403"                  //   max_arcs 500
      "7802"                    //   response 2, which doesn't exist
      "6a020507"                //   lattice_exclude_words, packed
      "eac9f39d03057d0000a040"  //   KeyboardFstDecoderParams: omission_cost 5
      "8aeaa08104021802"        // PrefixPartialSelectionParams: max_prefix_words 2
      "80f10401");              // extension 10000, which nobody declares
  FstModelParams params;
  ASSERT_TRUE(params.ParseFromString(bytes));

  EXPECT_EQ(params.lm_type(), fst::CHAR_LM);
  // A proto2 enum field does not take a number that its enum lacks. The field stays unset, and the
  // number goes to the unknown fields, from which it is written back below.
  EXPECT_FALSE(params.has_compound_capitalization_mode());
  const auto& search = params.search_params();
  EXPECT_EQ(search.max_arcs(), 500);
  EXPECT_FALSE(search.has_response());
  EXPECT_THAT(search.lattice_exclude_words(), testing::ElementsAre(5, 7));
  // Extensions are found by their identifier. The getter gives the value only if the generated
  // code for the extension is linked in and its number and type match the bytes.
  EXPECT_EQ(search.GetExtension(KeyboardFstDecoderParams::id).omission_cost(), 5);
  EXPECT_EQ(params.GetExtension(PrefixPartialSelectionParams::id).max_prefix_words(), 2);

  // Lists are written unpacked, and what is unknown comes last.
  EXPECT_EQ(absl::BytesToHexString(params.SerializeAsString()),
            "1001"
            "1a14"
            "08f403"
            "68056807"
            "eac9f39d03057d0000a040"
            "7802"
            "8aeaa08104021802"
            "a00205"
            "80f10401");
}

TEST(MessagesTest, UnsetFieldsHaveTheValuesThatStoredModelsRelyOn) {
  // Nothing is set, so each getter answers with the default from the schema. Messages that were
  // stored without a field change their meaning when its default changes.
  const FstModelParams model;
  EXPECT_EQ(model.gesture_completion_cost(), INFINITY);  // none are offered
  EXPECT_EQ(model.other_language_flag_margin(), -INFINITY);
  EXPECT_EQ(model.bise_inside_prefix(), "I___");
  EXPECT_EQ(model.louds_lm_params().version_code(), 86736212);
  EXPECT_EQ(model.keyboard_language_params().double_space_period_text(), ". ");
  // Compared exactly, not approximately: the default has to round to this very float.
  EXPECT_EQ(model.search_params().next_pen(), 0.0693147f);
  EXPECT_EQ(model.bikey_model_params().separator_cost(), INFINITY);
  EXPECT_EQ(LanguageModelDescriptor().version_code(), 87010621);
  const spatial_model::NeuralSpatialModelOptions neural;
  EXPECT_EQ(neural.space_symbol(), "<space>");
  EXPECT_EQ(neural.key_score_scale(), 1e20f);
}

TEST(MessagesTest, RequestsAndRepliesKeepWhatTheyDoNotKnow) {
  const struct {
    // The default instance only tells the type; New makes the empty message that is filled from
    // the bytes.
    const google::protobuf::MessageLite& type;
    const char* read;
    // Known fields come first in the order of their numbers, then the unknown ones. In the packed
    // list 0b 39 0d, 57 is unknown, so 11 and 13 are written before it, each with a tag of its
    // own.
    const char* written;
  } kCases[] = {
      {TouchPoint::default_instance(), "08061005", "10050806"},  // no action 6
      {TouchPoint::default_instance(), "30ffffffffffffffffff01", "30ffffffffffffffffff01"},
      {Key::default_instance(), "40010861", "08614001"},                    // no field 8
      {CrashInfo::default_instance(), "1a030b390d", "180b180d1839"},        // no native 57
      {SpatialSequence::default_instance(), "1a03000e02", "18021800180e"},  // patterns 1 to 13
      {VoiceTranscriptionData::default_instance(), "0801", "0801"},         // set to its default
      {TextSpan::default_instance(), "081312026869", "120268690813"},       // no source 19
      {TextSpan::default_instance(), "1202ff80", "1202ff80"},               // text as it comes
      {TextViewCandidate::default_instance(), "22080000803f00000040", "250000803f2500000040"},
  };
  for (const auto& c : kCases) {
    const std::unique_ptr<google::protobuf::MessageLite> message(c.type.New());
    ASSERT_TRUE(message->ParseFromString(absl::HexStringToBytes(c.read))) << c.read;
    // Bytes are compared, not fields, since only they show the unknown values and whether a field
    // that equals its default was still written.
    EXPECT_EQ(absl::BytesToHexString(message->SerializeAsString()), c.written);
  }
}

TEST(MessagesTest, UnsetFieldsHaveTheValuesThatTheHostReliesOn) {
  EXPECT_EQ(TouchPoint().tapped_code(), -1);
  EXPECT_EQ(VoiceTranscriptionData().event(), VoiceTranscriptionData::VOICE_EVENT_TEXT);
  EXPECT_TRUE(KeyboardRuntimeParams().suggest_in_modes_3_and_4());
  EXPECT_EQ(KeyboardRuntimeParams().dynamic_lm_ngram_order(), -1);
  EXPECT_EQ(CrashInfo().kind(), CrashInfo::CRASH_KIND_OTHER_SIGNAL);
  EXPECT_EQ(AutocorrectionAdaptationSettings().max_literal_start_penalty(), 20);
  // A submessage that is not set reads as its default instance, so the nested default comes
  // through without anybody creating auto_commit.
  EXPECT_EQ(SegmentationParams().auto_commit().bytes_per_word(), 40);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
