#include "inputmethod/keyboard/decoder/runtime5/halvoren.h"

#include <algorithm>
#include <utility>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/logging/halvoren/proto/halvoren-runtime.pb.h"
#include "inputmethod/keyboard/logging/halvoren/proto/quorble-metadata.pb.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using logging::halvoren::QuorbleTextMetadata;

constexpr int kUnknownCursor = -1;

struct Text {
  std::vector<int32_t> codepoints;
  int cursor;
};

Text TextFrom(const InputContext& context, int first_span) {
  Text text;
  text.codepoints =
      ContextCodepointsWithCursor(context, first_span, context.spans_size(), &text.cursor);
  return text;
}

int CommonSpans(const InputContext& before, const InputContext& after) {
  const int limit = std::min({before.start_of_composing_span_index(), before.spans_size(),
                              after.start_of_composing_span_index(), after.spans_size()});
  int i = 0;
  while (i < limit && before.spans(i).text() == after.spans(i).text()) ++i;
  return i;
}

std::string Utf8Between(const std::vector<int32_t>& codepoints, int start, int end) {
  if (end <= start) return "";
  return CodepointsToUtf8(absl::MakeSpan(codepoints).subspan(start, end - start));
}

std::string SerializedMetadata(const TextSpan& span) {
  QuorbleTextMetadata metadata;
  metadata.set_locale_id(span.locale_id());
  if (span.is_emoji()) {
    metadata.set_kind(QuorbleTextMetadata::EMOJI);
  } else if (span.is_separator()) {
    metadata.set_kind(QuorbleTextMetadata::SEPARATOR);
  }
  metadata.set_starts_sentence(span.starts_sentence());
  metadata.set_not_decodable(span.not_decodable());
  if (span.has_transliteration()) metadata.set_transliteration(span.transliteration());
  // The log has no number for deprecated emoji suggestions, and none for the newest sources.
  const int source = span.source() > 10 ? span.source() - 1 : span.source();
  if (QuorbleTextMetadata::Source_IsValid(source)) {
    metadata.set_source(static_cast<QuorbleTextMetadata::Source>(source));
  } else {
    constexpr char kSourceTag = QuorbleTextMetadata::kSourceFieldNumber << 3;
    metadata.mutable_unknown_fields()->append({kSourceTag, static_cast<char>(source)});
  }
  return metadata.SerializeAsString();
}

std::vector<std::string> NewSpanMetadata(const InputContext& before, const InputContext& after) {
  std::vector<std::string> metadata;
  if (after.segment_counter() == before.segment_counter()) return metadata;
  for (const TextSpan& span : after.spans()) {
    if (span.segment_id() > before.segment_counter()) metadata.push_back(SerializedMetadata(span));
  }
  return metadata;
}

}  // namespace

Halvoren::Halvoren(std::unique_ptr<HalvorenClientInterface> client) : client_(std::move(client)) {}

bool Halvoren::LogInputContextDiff(const InputContext& before, const InputContext& after,
                                   int operation) {
  if (client_->HasFailed()) {
    client_->ShutdownClient();
    return false;
  }
  const int common_spans = CommonSpans(before, after);
  const Text old_text = TextFrom(before, common_spans);
  const Text new_text = TextFrom(after, common_spans);
  const std::vector<int32_t>& a = old_text.codepoints;
  const std::vector<int32_t>& b = new_text.codepoints;
  if (a == b) return true;

  // The suffix may overlap the prefix, as when one of several equal letters is added: the edit then
  // starts before them.
  const int prefix = std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin();
  const int suffix = std::mismatch(a.rbegin(), a.rend(), b.rbegin(), b.rend()).first - a.rbegin();
  const int old_end = static_cast<int>(a.size()) - suffix;
  const int new_end = static_cast<int>(b.size()) - suffix;
  const int start = std::min({prefix, old_end, new_end});
  const int reference = operation == ScrubDeleteFinish ? old_end : old_text.cursor;

  HalvorenDiff diff;
  diff.deleted_text = Utf8Between(a, start, old_end);
  diff.inserted_text = Utf8Between(b, start, new_end);
  if (reference != kUnknownCursor && new_text.cursor != kUnknownCursor) {
    diff.cursor_delta = new_text.cursor - reference;
  }
  diff.edit_offset = start - reference;
  diff.source = logging::halvoren::INPUT_SOURCE_1;
  diff.text_metadata = NewSpanMetadata(before, after);
  client_->LogDecoderDiffAsync(std::move(diff));
  return true;
}

}  // namespace decoder
}  // namespace keyboard
