#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_KIND_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_KIND_H_

namespace keyboard::lm::triemap {

// The two kinds of files in which a user's words and n-grams are kept. In memory both are the same
// but for the limits of their files.
enum class StoreKind {
  kMutable,  // keeps days
  kTrieMap,  // keeps seconds
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_KIND_H_
