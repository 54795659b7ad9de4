#ifndef TESTING_TEXT_FIELD_H_
#define TESTING_TEXT_FIELD_H_

#include <string>
#include <string_view>

#include "absl/strings/match.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// The text field of a host application, which changes by diffs alone.
struct TextField {
  // False, and nothing changes, when a text to replace is not there.
  bool Apply(const TextFieldDiff& diff) {
    if (!absl::EndsWith(before, diff.replaced_text_before()) ||
        !absl::StartsWith(after, diff.replaced_text_after())) {
      return false;
    }
    before.erase(before.size() - diff.replaced_text_before().size());
    before += diff.new_text_before();
    after.replace(0, diff.replaced_text_after().size(), diff.new_text_after());
    composing_before = diff.composing_text_before_cursor();
    composing_after = diff.composing_text_after_cursor();
    selected = diff.selected_text();
    return true;
  }
  // A reply without changes of the text has no such diff.
  bool Apply(const ClientDiff& diff) {
    return !diff.has_text_field_diff() || Apply(diff.text_field_diff());
  }

  // The user selects characters of the text; `start` and `end` count bytes. What was being composed
  // becomes plain text until the engine parses it.
  void Select(size_t start, size_t end) {
    const std::string all = text();
    *this = TextField();
    before = all.substr(0, start);
    selected = all.substr(start, end - start);
    after = all.substr(end);
  }

  std::string text_before_cursor() const { return before + composing_before; }
  std::string text_after_cursor() const { return composing_after + after; }
  std::string text() const { return text_before_cursor() + selected + text_after_cursor(); }

  // The composing region between brackets, the cursor as a bar: `so [wor|ld]`.
  std::string line() const {
    if (!selected.empty()) return before + "<" + selected + ">" + after;
    return before + "[" + composing_before + "|" + composing_after + "]" + after;
  }

  std::string before;  // without the composing text or the selection
  std::string composing_before;
  std::string composing_after;
  std::string selected;
  std::string after;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // TESTING_TEXT_FIELD_H_
