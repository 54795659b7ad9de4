#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_DYNAMIC_OOV_WORDS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_DYNAMIC_OOV_WORDS_H_

#include <fst/vector-fst.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "inputmethod/keyboard/decoder/fst/model-words.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"

namespace keyboard {
namespace decoder {

// The words of the user that the model lacks: names, slang. Each gets a symbol beside those of the
// model and a path in an FST that the search takes along, so that it can be typed like any other.
//
// Many words take a while, so they wait and are added some at a time. Not thread-safe; nothing may
// be decoded while words come or go.
class DynamicOovWords {
 public:
  // Whether one of the user's open models has the word.
  using IsUserWord = std::function<bool(std::string_view word)>;

  // Both pointers must outlive this object.
  DynamicOovWords(const KeyboardDecoderParams& params, const fst::FstModel* model,
                  ModelWords* words, IsUserWord is_user_word);

  const ::fst::StdVectorFst& fst() const;

  // Lets the words wait with those that wait already. Unless there were any, begins to add them.
  void AddVocabulary(absl::flat_hash_set<std::string> words);
  // The answers tell whether the FST has changed.
  bool AddPendingWords() { return AddPendingWords(refresh_budget_ms_); }
  // Lets a new word wait. The search that has just read it may still find that it is a slip: it must
  // not speak for itself.
  void AddLater(std::string_view word) { pending_.emplace(word); }
  // Adds the word now if it waits.
  bool AddNow(std::string_view word);
  // Keeps the words of the model and of the user's open models.
  bool RemoveWord(std::string_view word);
  // Those that are in none of the user's open models any more.
  std::vector<std::string> GetForgottenWords() const;

 private:
  bool AddPendingWords(int32_t budget_ms);
  bool AddPath(const std::string& word);
  bool RemovePath(const std::string& word, int32_t label);
  // The model can write the word without help.
  bool IsWritable(const std::string& word) const;

  const int32_t new_vocabulary_budget_ms_;
  const int32_t refresh_budget_ms_;
  const fst::LmType lm_type_;
  ModelWords* const words_;
  const IsUserWord is_user_word_;
  absl::flat_hash_set<std::string> pending_;
  // One of them is there: models of characters have labels for these, not for words.
  std::unique_ptr<CharToWordFst> word_paths_;
  std::unique_ptr<CharToSubwordsFst> char_paths_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_DYNAMIC_OOV_WORDS_H_
