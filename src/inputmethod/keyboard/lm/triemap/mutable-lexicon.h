#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/strings.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lexicon-interface.h"
#include "speech/portable/marisa/marisa_int_vector.h"
#include "speech/portable/marisa/marisa_trie.h"

namespace keyboard::lm::triemap {

// The lexicon of the mutable kind: a compact dictionary that never changes, used in place in its
// file, and beside it what has changed since it was built.
//
// A record (see store-record.h) whose payload is
//   number, block  trie of the terms
//   number, block  its key for each term id, in 2 bytes
//   number, block  the term id of each key, in 2 bytes
//   number, block  MutableLexiconMetadata: the changes
class MutableLexicon : public MutableLexiconInterface {
 public:
  static constexpr int32_t kMaxTermId = 65534;

  MutableLexicon();

  // Takes a lexicon off the front of `bytes`, which have to outlive it. Null after an ERROR line.
  static std::unique_ptr<MutableLexicon> Read(std::string_view* bytes);
  // A compact copy with the same ids, to be read or written. Terms with an id that is too high are
  // left out. Null after an ERROR line.
  static std::unique_ptr<MutableLexicon> Build(const MutableLexiconInterface& source);

  int32_t AddTerm(std::string_view term) override;
  int32_t RemoveTerm(std::string_view term) override;
  int32_t GetTermId(std::string_view term) const override;
  std::string GetTerm(int32_t id) const override;
  int32_t NumTerms() const override;
  int32_t MaxTermId() const override { return max_term_id_; }
  void ForEachTerm(Visitor visit) const override;
  bool Init(int32_t max_terms) override;
  bool Validate(int32_t) override { return true; }
  bool IsCorrupted() const override { return false; }
  std::string Serialize(bool compact) const override;
  int32_t NumAddedTerms() const override;
  int32_t NumRemovedTerms() const override;

 private:
  bool ReadBase(speech::MarisaMapper* payload);
  bool ReadOverlay(speech::MarisaMapper* payload);
  int32_t FindBaseTerm(std::string_view term) const;
  int32_t FindTerm(std::string_view term) const;  // reserved words aside
  int32_t BaseKey(int32_t id) const;              // -1: the base has no such term
  bool IsUsed(int32_t id) const;

  speech::MarisaTrie trie_;
  speech::ByteWidthIntTable term_to_key_{2};
  speech::ByteWidthIntTable key_to_term_{2};

  // What changed; both come before the base. kNoneId and "" stand for what was removed.
  StringMap<uint16_t> added_terms_;
  absl::flat_hash_map<uint16_t, std::string> added_ids_;

  int32_t max_term_id_;
  std::vector<uint16_t> free_ids_;  // below max_term_id_; the last one goes first
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LEXICON_H_
