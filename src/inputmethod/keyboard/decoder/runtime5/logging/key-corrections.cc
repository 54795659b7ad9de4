/*
 * Judges how the touches behind a word lie to the keys that ended up in it, and appends an entry
 * for each touch worth logging. One entry point lists corrected touches and compares deleted ones
 * with those that replaced them; the other compares touches with the characters of a text. Both
 * use the same classifier, which tries code and label first and position second. Entries already
 * in the list stay there.
 */
#include "inputmethod/keyboard/decoder/runtime5/logging/key-corrections.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "inputmethod/keyboard/decoder/base/key-neighbourhood.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/logging/usage-log.pb.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using wireless_android_brev_dunmerk::KeyCorrectionMetadata;
using Relation = KeyCorrectionMetadata::Relation;

// A key is known by its code, or by the text that it enters.
Relation ClassifyTouchForKey(const TouchPoint& touch, int32_t code, std::string_view label,
                             const KeyNeighbourhood& keys) {
  // A code of 0 or less counts as none. The check for an empty label keeps a touch without text
  // from matching a key without a label.
  const bool has_code = code > 0;
  if ((has_code && code == touch.tapped_code()) || (!label.empty() && label == touch.text())) {
    return touch.key_corrected() ? KeyCorrectionMetadata::CORRECTED_MATCH
                                 : KeyCorrectionMetadata::MATCH;
  }
  if (!has_code && label.empty()) return KeyCorrectionMetadata::UNRELATED;
  const float x = touch.x();
  const float y = touch.y();
  // The finger was on the key although another code was recorded, so this still counts as a match.
  // This test comes before the one for nearness, or a hit could pass for a neighbour.
  if (has_code ? keys.IsPointInKeyForCode(x, y, code) : keys.IsPointInKeyForLabel(x, y, label)) {
    return KeyCorrectionMetadata::MATCH;
  }
  if (has_code ? keys.IsPointNearKeyForCode(x, y, code)
               : keys.IsPointNearKeyForLabel(x, y, label)) {
    return KeyCorrectionMetadata::NEIGHBOUR;
  }
  return KeyCorrectionMetadata::UNRELATED;
}

void Add(int index, bool key_corrected, bool from_deleted_touch, Relation relation,
         KeyCorrections* list) {
  KeyCorrectionMetadata* const correction = list->Add();
  correction->set_index(index);
  correction->set_key_corrected(key_corrected);
  correction->set_from_deleted_touch(from_deleted_touch);
  correction->set_relation(relation);
}

bool IsWorthListing(const TouchPoint& touch, Relation relation) {
  // Compares enum numbers, so the order of the relations in the proto decides what is listed. A
  // corrected touch is listed whatever its relation.
  return relation > KeyCorrectionMetadata::MISSING_TOUCH || touch.key_corrected();
}

}  // namespace

void FillKeyCorrections(const TextSpan& span, const KeyNeighbourhood& keys, KeyCorrections* list) {
  const auto& touches = span.touch_data().touch_points();
  for (int i = 0; i < touches.size(); ++i) {
    if (touches[i].key_corrected()) {
      Add(i, true, /*from_deleted_touch=*/false, KeyCorrectionMetadata::UNRELATED, list);
    }
  }
  // The span may come from the client: neither the lengths nor the indexes can be relied on.
  const int deleted_touches =
      std::min(span.deleted_touch_points_size(), span.deleted_touch_point_indexes_size());
  for (int i = 0; i < deleted_touches; ++i) {
    const TouchPoint& deleted = span.deleted_touch_points(i);
    const int index = span.deleted_touch_point_indexes(i);
    const bool exists = index >= 0 && index < touches.size();
    // With 5 touches, an index of 5 or -1 gives MISSING_TOUCH. Such an entry is listed only if the
    // deleted touch was itself corrected, and it keeps the index as it came.
    const Relation relation = exists ? ClassifyTouchForKey(deleted, touches[index].tapped_code(),
                                                           touches[index].text(), keys)
                                     : KeyCorrectionMetadata::MISSING_TOUCH;
    if (IsWorthListing(deleted, relation)) {
      Add(index, deleted.key_corrected(), /*from_deleted_touch=*/true, relation, list);
    }
  }
}

void FillKeyCorrectionsFromText(const TouchData& touch_data, std::string_view text,
                                const KeyNeighbourhood& keys, KeyCorrections* list) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  if (touch_data.touch_points_size() > static_cast<int>(codepoints.size())) return;
  for (int i = 0; i < touch_data.touch_points_size(); ++i) {
    const TouchPoint& touch = touch_data.touch_points(i);
    // Ends the whole comparison, but entries added for earlier touches stay.
    if (touch.tapped_code() < 1) return;
    if (touch.tapped_code() == codepoints[i]) continue;
    // For the text "cat" and taps on c, s and t, only the second touch gets here and is held
    // against the key of a. The codes differ and the label is empty, so position alone decides.
    const Relation relation = ClassifyTouchForKey(touch, codepoints[i], /*label=*/"", keys);
    if (IsWorthListing(touch, relation)) {
      Add(i, touch.key_corrected(), /*from_deleted_touch=*/false, relation, list);
    }
  }
}

}  // namespace decoder
}  // namespace keyboard
