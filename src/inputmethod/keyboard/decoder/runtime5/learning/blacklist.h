#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_H_

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "base/strings.h"

namespace keyboard {
namespace decoder {

class BlacklistData;

// Words and phrases that the user never wants suggested (blacklisted), and words that are only
// discouraged (greylisted, with a weight). Terms are compared byte by byte. Thread-safe.
class BlacklistInterface {
 public:
  virtual ~BlacklistInterface() = default;

  // These return whether the term was added or removed.
  virtual bool AddTerm(std::string_view term) = 0;
  virtual bool RemoveTerm(std::string_view term) = 0;
  // A term that was asked for stays longer when the list is full.
  virtual bool ContainsTerm(std::string_view term) = 0;
  virtual std::set<std::string> GetTerms() const = 0;
  // Adds to the term's weight; a term whose weight falls to 0 leaves the list.
  virtual bool AddGreylistTerm(std::string_view term, std::string_view language, float weight) = 0;
  virtual bool RemoveGreylistTerm(std::string_view term) = 0;
  // 0 for other terms.
  virtual float GetGreylistWeight(std::string_view term) const = 0;
};

// The lists of one file.
//
// Each list holds a limited number of terms: what was blacklisted or asked for longest ago goes
// first, or what is least discouraged.
class Blacklist : public BlacklistInterface {
 public:
  using Clock = std::function<int64_t()>;  // seconds since the epoch

  // Empty, whatever the file holds.
  Blacklist(std::string path, size_t capacity);
  Blacklist(std::string path, size_t capacity, Clock clock);

  // Adds what the file holds. False when there is no file, or none to be used.
  bool Load();
  // False when the file doesn't hold the lists afterwards. A file that was there but could not be
  // read is read first: it is not to be lost.
  bool Save();

  // Refuses terms of more than 100 bytes.
  bool AddTerm(std::string_view term) override;
  bool RemoveTerm(std::string_view term) override;
  bool ContainsTerm(std::string_view term) override;
  std::set<std::string> GetTerms() const override;
  // True for a new term only.
  bool AddGreylistTerm(std::string_view term, std::string_view language, float weight) override;
  bool RemoveGreylistTerm(std::string_view term) override;
  float GetGreylistWeight(std::string_view term) const override;

 private:
  bool ReadFile();  // expects the lock on the path
  BlacklistData ToMessage() const;

  const std::string path_;
  const size_t capacity_;
  const Clock clock_;
  bool is_file_unread_ = false;  // guarded by the lock on the path

  mutable Mutex mutex_;  // comes after the lock on the path
  // With the time when each was last blacklisted or asked for.
  StringMap<int64_t> terms_ ABSL_GUARDED_BY(mutex_);
  StringMap<float> greylist_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_H_
