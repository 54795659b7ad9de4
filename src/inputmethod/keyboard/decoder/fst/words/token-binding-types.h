#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_TOKEN_BINDING_TYPES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_TOKEN_BINDING_TYPES_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace keyboard {
namespace decoder {

// How a piece of a compound word binds to the pieces before and after it; 0 for not at all.
using BindingTypes = std::pair<int32_t, int32_t>;

// Reads and writes the markers by which word symbols tell how they bind.
class TokenBindingTypeDecoderInterface {
 public:
  virtual ~TokenBindingTypeDecoderInterface() = default;

  // Type 0 included.
  virtual int32_t NumBindingTypes() const = 0;
  virtual BindingTypes DecodeBindingTypes(std::string_view token) const = 0;
  virtual std::string StripBindingMarkers(std::string_view token) const = 0;
  // Empty for types that don't exist.
  virtual std::string EncodeBindingTypes(std::string_view word, BindingTypes types) const = 0;
};

// For models of whole words: nothing binds.
class WordBindingTypeDecoder : public TokenBindingTypeDecoderInterface {
 public:
  int32_t NumBindingTypes() const override { return 1; }
  BindingTypes DecodeBindingTypes(std::string_view) const override { return {0, 0}; }
  std::string StripBindingMarkers(std::string_view token) const override {
    return std::string(token);
  }
  std::string EncodeBindingTypes(std::string_view word, BindingTypes types) const override {
    return types == BindingTypes(0, 0) ? std::string(word) : std::string();
  }
};

// For models of compounds: the i-th marker character at the start or the end of a piece is type i.
class CompoundBindingTypeDecoder : public TokenBindingTypeDecoderInterface {
 public:
  // No character may come twice.
  static bool AreValidMarkers(std::string_view marker_characters);

  explicit CompoundBindingTypeDecoder(std::string_view marker_characters);

  int32_t NumBindingTypes() const override { return markers_.size(); }
  BindingTypes DecodeBindingTypes(std::string_view token) const override;
  std::string StripBindingMarkers(std::string_view token) const override;
  std::string EncodeBindingTypes(std::string_view word, BindingTypes types) const override;

 private:
  std::vector<std::string> markers_;  // the first is empty
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_TOKEN_BINDING_TYPES_H_
