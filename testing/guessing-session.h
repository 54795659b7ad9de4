#ifndef TESTING_GUESSING_SESSION_H_
#define TESTING_GUESSING_SESSION_H_

#include <memory>

#include "testing/random-typist.h"

namespace fixtures {

// A session without a model, for any of the languages of `LanguageParams`. It offers what was typed
// and what the random typist can tell from that: text with the extra letter, "hello", "aa", an
// emoji.
std::unique_ptr<keyboard::decoder::Decoders> MakeGuessingSession(const TypistOptions& typist);

}  // namespace fixtures

#endif  // TESTING_GUESSING_SESSION_H_
