/*
 * Feeds cut and malformed bytes to ParseRequest and checks that the request keeps the whole fields
 * before the damage and nothing of the broken one. One test cuts a growing message at every
 * length, the other damages a small one in different ways.
 */
#include "inputmethod/keyboard/decoder/base/parse-request.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(ParseRequestTest, KeepsWholeFieldsOfACutRequest) {
  ParseInputContextRequest request;
  // Each snapshot must be a prefix of the next, so a field set later has to be serialized behind
  // those set before it.
  std::vector<std::pair<size_t, std::string>> prefixes;  // their lengths, and what they hold
  const auto grow = [&] {
    const std::string bytes = request.SerializeAsString();
    prefixes.emplace_back(bytes.size(), bytes);
  };
  grow();
  request.set_text_before_selection("one two");
  grow();
  request.set_text_before_cut(true);
  grow();
  request.mutable_request_metadata()->set_input_context_timestamp(1234567);
  grow();
  // The span is one field of the request: a cut inside its touch point loses the text "two" as
  // well.
  TextSpan* span = request.mutable_input_context()->add_spans();
  span->set_text("two");
  span->mutable_touch_data()->add_touch_points()->set_x(3);
  grow();
  request.set_client_id(-5);
  grow();

  const std::string all = request.SerializeAsString();
  for (size_t size = 0; size <= all.size(); ++size) {
    size_t whole = 0;
    while (whole + 1 < prefixes.size() && prefixes[whole + 1].first <= size) ++whole;
    ParseInputContextRequest parsed;
    // Must be gone afterwards, even when no field could be read: parsing starts from an empty
    // request.
    parsed.set_selected_text("left over");
    EXPECT_EQ(ParseRequest(std::string_view(all).substr(0, size), &parsed),
              size == prefixes[whole].first);
    EXPECT_EQ(parsed.SerializeAsString(), prefixes[whole].second) << size;
  }
}

TEST(ParseRequestTest, StopsAtTheFirstBrokenField) {
  const struct {
    // The lengths are given because the bytes may contain a zero, which would end a plain C
    // string.
    std::string_view bytes;
    bool whole;
    int client_id;
  } kCases[] = {
      {{"\x08\x07", 2}, true, 7},
      {{"\x08\x07\x00\x08\x09", 5}, false, 7},      // no field has number 0
      {{"\x08\x07\x0c\x08\x09", 5}, false, 7},      // ends a group that never began
      {{"\x08\x07\x12\x02\x08\x80", 6}, false, 7},  // the message inside is cut
      {{"\x08\x07\x08\x09", 4}, true, 9},
  };
  for (const auto& c : kCases) {
    UpdateTwiddlerRequest request;
    EXPECT_EQ(ParseRequest(c.bytes, &request), c.whole);
    // A 9 in the broken cases would mean that reading went on behind the damage. In the last case
    // the field simply occurs twice, and the later value wins.
    EXPECT_EQ(request.client_id(), c.client_id);
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
