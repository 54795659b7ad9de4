#ifndef TESTING_RANDOM_TYPIST_H_
#define TESTING_RANDOM_TYPIST_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard::decoder {
class Decoders;
namespace crank {
class DispatcherInterface;
}
}  // namespace keyboard::decoder

namespace fixtures {

// Does at random what people do on a keyboard, and checks after each step that the text field holds
// what it should, to the letter, and what the session believes.
struct TypistOptions {
  std::vector<std::string> languages = {"en"};  // the letters of the first one are typed
  std::vector<std::string> words;               // typed and drawn beside single letters
  keyboard::decoder::KeyboardRuntimeParams params;
  // Corrections only append the extra letter, which is never typed. Else the last words may change.
  bool knows_corrections = true;
  bool knows_gestures = true;  // they become the word that was drawn
  // When there is one: changes the session now and then, or begins another, and tells what it did.
  std::function<std::string(uint32_t seed)> change_session;
};

// What a step needs of the world: a fresh session for each run.
template <typename Engine>
using EngineFactory = std::function<std::unique_ptr<Engine>(const TypistOptions& options)>;

// The letter that only corrections write.
std::string_view ExtraLetter(std::string_view language);

// Settings of a host with corrections; each bit of `choice` stands for one.
keyboard::decoder::KeyboardRuntimeParams RandomSettings(uint32_t choice);

// Types for a number of steps, each run of `run_length` steps in a session of its own. Returns what
// went wrong first, as the shortest run of steps that shows it, or nothing.
std::string TypeAtRandom(const TypistOptions& options,
                         const EngineFactory<keyboard::decoder::Decoders>& make_session,
                         uint32_t seed, int runs, int run_length);
std::string TypeAtRandom(const TypistOptions& options,
                         const EngineFactory<keyboard::decoder::crank::DispatcherInterface>& make,
                         uint32_t seed, int runs, int run_length);

// Types on an engine that others use at the same time, until they get in the way.
void TypeBesideOthers(const TypistOptions& options, uint32_t seed, int num_steps,
                      keyboard::decoder::crank::DispatcherInterface* engine);

}  // namespace fixtures

#endif  // TESTING_RANDOM_TYPIST_H_
