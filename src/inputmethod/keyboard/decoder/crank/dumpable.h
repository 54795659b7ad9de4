#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_DUMPABLE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_DUMPABLE_H_

#include <string>

namespace keyboard::decoder::crank {

// Describes itself for people who debug.
class Dumpable {
 public:
  virtual ~Dumpable() = default;

  // `flag` comes from the host and goes to everything that is described.
  virtual std::string GetDump(bool flag) const = 0;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_DUMPABLE_H_
