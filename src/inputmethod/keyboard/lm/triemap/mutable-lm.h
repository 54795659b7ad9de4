#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "inputmethod/keyboard/lm/triemap/counting-lm.h"
#include "inputmethod/keyboard/lm/triemap/mutable-ngram-trie.h"

namespace keyboard::lm::triemap {

extern template class CountingLm<MutableNgramTrie>;

// The n-grams of the mutable kind. Keeps the days on which they were counted.
//
// A record (see store-record.h) whose payload is a MutableNgramTrie.
class MutableLm : public CountingLm<MutableNgramTrie> {
 public:
  MutableLm() : CountingLm(MutableNgramTrie()) {}

  // Takes the n-grams off the front of `bytes`, which have to outlive them. Null after an ERROR
  // line.
  static std::unique_ptr<MutableLm> Read(std::string_view* bytes);
  // A compact copy, to be read or written. N-grams with an id that is too high are left out. Null
  // after an ERROR line.
  static std::unique_ptr<MutableLm> Build(const MutableLmInterface& source);

  int32_t GetPruneCount() const override { return store().prune_count; }
  void SetPruneCount(int32_t count) override { store().prune_count = count; }
  int64_t GetStartTime() const override { return store().start_time; }
  void SetStartTime(int64_t time) override { store().start_time = time; }

  std::string Serialize(bool compact) const override;

 private:
  explicit MutableLm(MutableNgramTrie trie) : CountingLm(std::move(trie)) {}
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_H_
