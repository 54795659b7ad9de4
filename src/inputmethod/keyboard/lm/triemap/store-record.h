#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_RECORD_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_RECORD_H_

#include <string>
#include <string_view>

#include "google/protobuf/message_lite.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"
#include "speech/portable/marisa/marisa_io.h"

namespace keyboard::lm::triemap {

// The frame of the lexicon and of the n-grams in a file of the mutable kind. Numbers and blocks are
// those of record-io.h.
//
//   number  CRC-64 of the payload
//   number  size of the payload
//   block   payload
std::string FrameRecord(std::string_view payload);

// Takes a record off the front of `bytes`. False, after an ERROR line that calls it by `name`, when
// there is no good one.
bool ReadRecord(std::string_view name, StoreError error, std::string_view* bytes,
                std::string_view* payload);
// To be called when the payload has been read: false, with a line like that, when some is left.
bool IsRead(std::string_view name, StoreError error, const speech::MarisaMapper& payload);

// The changes since a store's base was built, the last part of its payload: a number, its size, and
// a block. No bytes are no changes.
void WriteChanges(const google::protobuf::MessageLite& changes, speech::MarisaWriter* payload);
bool ReadChanges(std::string_view name, StoreError error, speech::MarisaMapper* payload,
                 google::protobuf::MessageLite* changes);

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_RECORD_H_
