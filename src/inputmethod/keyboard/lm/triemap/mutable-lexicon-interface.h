#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_INTERFACE_H_

#include <cstdint>
#include <string>
#include <string_view>

#include "absl/functional/function_ref.h"

namespace keyboard::lm::triemap {

// The words of a user's language model, each with an id that its n-grams are made of.
//
// Ids below kNotReservedId belong to reserved words; kUnknownId also says "none". The id of a
// removed word goes to the next new one: n-grams that contain it have to go first.
//
// Not thread-safe, but threads may ask side by side.
class MutableLexiconInterface {
 public:
  virtual ~MutableLexiconInterface() = default;

  // The word's id, a new one if need be; kUnknownId when it cannot be taken.
  virtual int32_t AddTerm(std::string_view term) = 0;
  // The id that the word had.
  virtual int32_t RemoveTerm(std::string_view term) = 0;

  virtual int32_t GetTermId(std::string_view term) const = 0;
  virtual std::string GetTerm(int32_t id) const = 0;  // "<UNK>" for none

  // Reserved words are not counted or handed out.
  virtual int32_t NumTerms() const = 0;
  virtual int32_t MaxTermId() const = 0;
  using Visitor = absl::FunctionRef<void(int32_t id, std::string_view term)>;
  virtual void ForEachTerm(Visitor visit) const = 0;

  // To be called once after reading. False when the content makes no sense.
  virtual bool Init(int32_t max_terms) = 0;
  virtual bool Validate(int32_t max_terms) = 0;
  // True for good once something inside did not fit together.
  virtual bool IsCorrupted() const = 0;

  // The lexicon's part of a file: as it stands, or rebuilt without what removed words left behind.
  virtual std::string Serialize(bool compact) const = 0;

  // Since the lexicon was last rebuilt, where that is known.
  virtual int32_t NumAddedTerms() const = 0;
  virtual int32_t NumRemovedTerms() const = 0;
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_INTERFACE_H_
