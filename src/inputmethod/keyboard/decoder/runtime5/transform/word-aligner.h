#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_WORD_ALIGNER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_WORD_ALIGNER_H_

#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/segmentation-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

// Where a word ends: all that comes before, in the text with its spaces, in the typed keys without
// any, and in the touch points.
struct WordEnd {
  int text_bytes = 0;  // up to the start of the next word
  int text_characters = 0;
  int typed_bytes = 0;
  int typed_keys = 0;
  int touch_points = 0;
};

struct WordAlignment {
  std::string typed;          // the characters of the keys
  std::vector<WordEnd> ends;  // one for each word; none when keys and text don't fit
};

// Finds the words of a text among the keys that were typed for it, slips included, by a weighted
// edit distance. The text has spaces between its words, the keys have none.
WordAlignment AlignWords(const TouchData& touch_data, std::string_view text,
                         const SegmentationParams::AlignmentCosts& costs);

// For texts whose keys nobody knows any more: as if they had been typed without a slip.
WordAlignment AlignWordsOfText(std::string_view text);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_WORD_ALIGNER_H_
