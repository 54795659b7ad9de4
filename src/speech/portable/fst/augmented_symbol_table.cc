/*
 * Puts a growing symbol table on top of a fixed one and makes both look like one. Keys below the
 * fixed table's AvailableKey() are looked up there and all others in the added table, while
 * symbols are sought in the fixed table first. New symbols take their key from a counter that
 * never falls, and adding or removing a key clears its mark. The public class forwards to the
 * implementation, which holds both tables, the counter and the marks.
 */
#include "speech/portable/fst/augmented_symbol_table.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/logging.h"

namespace speech {

class AugmentedSymbolTable::AugmentedImpl : public fst::internal::SymbolTableImplBase {
 public:
  explicit AugmentedImpl(const fst::SymbolTable& base)
      : base_(base.Copy()), available_(base.AvailableKey()) {}

  // Without the marks.
  std::unique_ptr<AugmentedImpl> CopyImpl() const {
    auto copy = std::make_unique<AugmentedImpl>(*base_);
    copy->added_ = added_;
    // The constructor starts again at the end of the base. With base keys up to 9, and 10 and 11
    // added and removed again, the copy would otherwise hand out 10 instead of 12.
    copy->available_ = available_;
    return copy;
  }
  std::unique_ptr<SymbolTableImplBase> Copy() const override { return CopyImpl(); }
  bool Write(std::ostream& stream) const override { return added_.Write(stream); }

  int64_t AddSymbol(SymbolType symbol, int64_t key) override {
    // Keys in the range of the fixed table cannot be assigned, so the symbol is added as if no key
    // had been asked for.
    if (key < base_->AvailableKey()) {
      VLOG(1) << "Ignoring invalid key " << key << " for symbol " << symbol;
      return AddSymbol(symbol);
    }
    return Add(symbol, key);
  }
  int64_t AddSymbol(SymbolType symbol) override {
    const int64_t key = Find(symbol);
    return key != fst::kNoSymbol ? Unmark(key) : Add(symbol, available_);
  }
  void AddTable(const fst::SymbolTable& table) override {
    // The keys of the other table are not taken over.
    for (const auto& entry : table) AddSymbol(entry.Symbol());
  }
  void RemoveSymbol(int64_t key) override {
    // A symbol of the fixed table stays and loses only its mark. `available_` is left alone, so a
    // removed key is not picked again for a new symbol.
    if (key >= base_->AvailableKey()) added_.RemoveSymbol(key);
    Unmark(key);
  }

  std::string Find(int64_t key) const override {
    return key >= base_->AvailableKey() ? added_.Find(key) : base_->Find(key);
  }
  int64_t Find(SymbolType symbol) const override {
    const int64_t key = base_->Find(symbol);
    return key != fst::kNoSymbol ? key : added_.Find(symbol);
  }
  int64_t GetNthKey(ssize_t position) const override {
    const ssize_t num_fixed = base_->NumSymbols();
    // Fixed symbols come first: with 10 of them, position 12 is position 2 of the added ones.
    return position < num_fixed ? base_->GetNthKey(position)
                                : added_.GetNthKey(position - num_fixed);
  }
  int64_t AvailableKey() const override { return available_; }
  size_t NumSymbols() const override { return base_->NumSymbols() + added_.NumSymbols(); }

  const std::string& Name() const override { return added_.Name(); }
  void SetName(const std::string& name) override { added_.SetName(name); }
  const std::string& CheckSum() const override { return LabeledCheckSum(); }
  const std::string& LabeledCheckSum() const override {
    // Kept in a member because a reference is returned; the next call overwrites it.
    check_sum_ = base_->LabeledCheckSum() + added_.LabeledCheckSum();
    return check_sum_;
  }
  bool IsMutable() const override { return true; }

  const fst::SymbolTable& base() const { return *base_; }
  const fst::SymbolTable& added() const { return added_; }

  void Mark(int64_t label) {
    // Grows on demand, as labels beyond the end count as unmarked.
    if (label >= static_cast<int64_t>(marks_.size())) marks_.resize(label + 1);
    marks_[label] = true;
  }
  bool IsMarked(int64_t label) const {
    return label >= 0 && label < static_cast<int64_t>(marks_.size()) && marks_[label];
  }

 private:
  int64_t Add(SymbolType symbol, int64_t key) {
    const int64_t label = added_.AddSymbol(symbol, key);
    // A requested key may leave a gap: 20 when 10 was next makes 21 the next, and a later 15
    // leaves it there.
    available_ = std::max(available_, label + 1);
    return Unmark(label);
  }
  int64_t Unmark(int64_t label) {
    if (IsMarked(label)) marks_[label] = false;
    return label;
  }

  const std::unique_ptr<const fst::SymbolTable> base_;
  fst::SymbolTable added_;
  int64_t available_;              // above every label ever given out: others may still hold it
  std::vector<bool> marks_;        // by label
  mutable std::string check_sum_;  // what was answered last
};

AugmentedSymbolTable::AugmentedSymbolTable(std::shared_ptr<AugmentedImpl> impl)
    : fst::SymbolTable(std::move(impl)) {}

AugmentedSymbolTable::AugmentedSymbolTable(const fst::SymbolTable& base)
    : AugmentedSymbolTable(std::make_shared<AugmentedImpl>(base)) {}

// Tables that share a part that can change would lose their marks when one of them does.
AugmentedSymbolTable* AugmentedSymbolTable::Copy() const {
  return new AugmentedSymbolTable(std::shared_ptr(Impl<AugmentedImpl>()->CopyImpl()));
}

const fst::SymbolTable& AugmentedSymbolTable::GetBaseSymbols() const {
  return Impl<AugmentedImpl>()->base();
}

const fst::SymbolTable& AugmentedSymbolTable::GetAddedSymbols() const {
  return Impl<AugmentedImpl>()->added();
}

void AugmentedSymbolTable::SetAugmentedKey(int64_t label) {
  MutableImpl<AugmentedImpl>()->Mark(label);
}

bool AugmentedSymbolTable::IsAugmentedKey(int64_t key) const {
  CHECK(key < AvailableKey());
  return Impl<AugmentedImpl>()->IsMarked(key);
}

}  // namespace speech
