#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_CASER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_CASER_H_

#include <memory>
#include <string>
#include <string_view>

namespace keyboard {
namespace decoder {

// Changes the case of a text in the way one language requires. Stateless.
class CaserInterface {
 public:
  virtual ~CaserInterface() = default;
  virtual std::string ToLower(std::string_view text) const = 0;
  virtual std::string ToUpper(std::string_view text) const = 0;
  // Only the first letter or digit is mapped.
  virtual std::string ToTitle(std::string_view text) const = 0;
};

// The caser of a language, by its code alone: "tr", not "tr_TR".
std::unique_ptr<CaserInterface> MakeCaser(std::string_view language_code);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_CASER_H_
