#include <utility>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/selection-recapitalization-transformer.h"

namespace keyboard {
namespace decoder {

RecapitalizeSelectionResponse AndroidDecoderWrapper::RecapitalizeSelection(
    const RecapitalizeSelectionRequest& request) {
  RecapitalizeSelectionResponse response;
  Edit edit(DecoderOperation::RecapitalizeSelection, request.request_metadata());
  int error = 0;
  if (!TakeContext(&edit, &error)) {
    response.set_sequence_number(0);
    return response;
  }
  if (error != 0) {
    response.set_input_context_error(error);
    return response;
  }
  if (HasSelection(*edit.after)) {
    parts_.recapitalization->Transform(edit.after.get());
    LearnFromInputContextChange(*edit.before, edit.after.get());
  }
  LogNewSpans(edit, response.metadata());
  parts_.context_store->UpdateForRecapitalization(std::move(edit.before), std::move(edit.after),
                                                  edit.request_metadata, &response);
  return response;
}

}  // namespace decoder
}  // namespace keyboard
