#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "base/strings.h"
#include "speech/portable/marisa/marisa_int_vector.h"
#include "speech/portable/marisa/marisa_trie.h"

namespace keyboard::lm::triemap {

// The words of a user's language model, each with an id that its n-grams are made of: a compact
// dictionary that never changes, maybe used in place in its file, and beside it what has changed
// since it was built.
//
// Ids below kNotReservedId belong to reserved words; kUnknownId also says "none". The id of a
// removed word goes to the next new one: n-grams that contain it have to go first.
//
// Not thread-safe, but threads may ask side by side.
class MutableLexicon {
 public:
  static constexpr int32_t kMaxTermId = 65534;

  struct Limits {
    int32_t max_term_id = kMaxTermId;
    int32_t max_characters = 400;  // of a term; 400 bytes are the limit in any case
  };
  explicit MutableLexicon(const Limits& limits);

  // Terms with an id that is too high are left out. Null after an ERROR line.
  static std::unique_ptr<MutableLexicon> Build(
      const std::vector<std::pair<int32_t, std::string>>& terms, const Limits& limits);
  // A copy that needs far less memory.
  std::unique_ptr<MutableLexicon> Compacted() const;

  // The record in files of the mutable kind (see store-record.h). Its payload is
  //
  //   number, block  trie of the terms
  //   number, block  its key for each term id, in 2 bytes
  //   number, block  the term id of each key, in 2 bytes
  //   number, block  MutableLexiconMetadata: the changes
  //
  // Read takes it off the front of `bytes`, which have to outlive the result; null after an ERROR
  // line.
  static std::unique_ptr<MutableLexicon> Read(std::string_view* bytes);
  std::string Serialize() const;

  // The term's id, a new one if need be; kUnknownId when it cannot be taken.
  int32_t AddTerm(std::string_view term);
  // The id that the term had.
  int32_t RemoveTerm(std::string_view term);

  int32_t GetTermId(std::string_view term) const;
  std::string GetTerm(int32_t id) const;  // "<UNK>" for none

  // Reserved words are not counted or handed out.
  int32_t NumTerms() const;
  int32_t MaxTermId() const { return max_term_id_; }
  // Those up to MaxTermId() that belong to no term.
  std::vector<int32_t> FreeIds() const { return {free_ids_.begin(), free_ids_.end()}; }
  void ForEachTerm(absl::FunctionRef<void(int32_t id, std::string_view term)> visit) const;
  std::vector<std::pair<int32_t, std::string>> GetTerms() const;

  // Since the lexicon was last compacted.
  int32_t NumAddedTerms() const;
  int32_t NumRemovedTerms() const;

 private:
  bool ReadBase(speech::MarisaMapper* payload);
  bool ReadOverlay(speech::MarisaMapper* payload);
  int32_t FindBaseTerm(std::string_view term) const;
  int32_t FindTerm(std::string_view term) const;  // reserved words aside
  int32_t BaseKey(int32_t id) const;              // -1: the base has no such term
  bool IsUsed(int32_t id) const;
  void FindFreeIds();

  const Limits limits_;
  speech::MarisaTrie trie_;
  speech::ByteWidthIntTable term_to_key_{2};
  speech::ByteWidthIntTable key_to_term_{2};

  // What changed; both come before the base. kNoneId and "" stand for what was removed.
  StringMap<uint16_t> added_terms_;
  absl::flat_hash_map<uint16_t, std::string> added_ids_;

  int32_t max_term_id_;             // ever given out
  std::vector<uint16_t> free_ids_;  // below max_term_id_; the last one goes first
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_H_
