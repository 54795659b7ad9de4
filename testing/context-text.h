#ifndef TESTING_CONTEXT_TEXT_H_
#define TESTING_CONTEXT_TEXT_H_

#include <string>
#include <string_view>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// An `InputContext` written as a line, for tests: `hello| |[wor^ld]`.
//
//   |     between two spans
//   [ ]   around the composing region
//   ^     the cursor
//   < >   around a selection
//   ~     a separator without text
//
// A span that starts with an ASCII character other than a letter or a digit is a separator.

// Typed spans, without touch points, ids or a revertible span.
inline InputContext ContextOf(std::string_view line) {
  InputContext context;
  context.set_revertible_span_index(-1);
  std::string text;
  const auto character = [&] {
    TextSpan span;
    span.set_text(text);
    return TextSpanCharLength(span);
  };
  const auto finish_span = [&] {
    TextSpan* span = context.add_spans();
    const bool empty_separator = text == "~";
    const unsigned char first = text.empty() ? 'a' : text[0];
    TextSpanSetText(span, empty_separator ? "" : text, false);
    if (first < 0x80 && !isalnum(first)) span->set_is_separator(true);
    if (!text.empty()) span->set_source(TextSpan::TAP);
    text.clear();
  };
  for (const char c : line) {
    const int span = context.spans_size();
    if (c == '|') {
      finish_span();
    } else if (c == '[') {
      context.set_start_of_composing_span_index(span);
    } else if (c == ']') {
      context.set_end_of_composing_span_index(span + 1);
    } else if (c == '^' || c == '<' || c == '>') {
      if (c != '>') {
        context.set_start_of_selection_span_index(span);
        context.set_start_of_selection_character_index(character());
      }
      if (c != '<') {
        context.set_end_of_selection_span_index(span);
        context.set_end_of_selection_character_index(character());
      }
    } else {
      text += c;
    }
  }
  finish_span();
  return context;
}

// The line for a context.
inline std::string LineOf(const InputContext& context) {
  const int start = context.start_of_selection_span_index();
  const int start_character = context.start_of_selection_character_index();
  const int end = context.end_of_selection_span_index();
  const int end_character = context.end_of_selection_character_index();
  const bool cursor = start == end && start_character == end_character;
  std::string line;
  for (int i = 0; i < context.spans_size(); ++i) {
    const TextSpan& span = context.spans(i);
    if (i > 0) line += '|';
    if (i == context.start_of_composing_span_index()) line += '[';
    const int length = TextSpanCharLength(span);
    size_t byte = 0;
    for (int k = 0; k <= length; ++k) {
      if (i == start && k == start_character) line += cursor ? '^' : '<';
      if (!cursor && i == end && k == end_character) line += '>';
      if (k == length) break;
      do {
        line += span.text()[byte++];
      } while (byte < span.text().size() && (span.text()[byte] & 0xC0) == 0x80);
    }
    if (length == 0 && span.is_separator()) line += '~';
    if (i + 1 == context.end_of_composing_span_index()) line += ']';
  }
  return line;
}

}  // namespace decoder
}  // namespace keyboard

#endif  // TESTING_CONTEXT_TEXT_H_
