#ifndef SPEECH_DECODER2_SEARCH_ERROR_H_
#define SPEECH_DECODER2_SEARCH_ERROR_H_

#include <string_view>

#include "util/task/status.h"

namespace speech_decoder {

// The error of a search that cannot be set up.
inline util::Status SearchError(std::string_view message) {
  return util::MakeStatus(util::SpeechErrorSpace(), -77001, message);
}

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_SEARCH_ERROR_H_
