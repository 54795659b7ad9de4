/*
 * Turns the words and n-grams of a model into trie maps and back. Reading cuts a map off the front
 * of the bytes, lets ReadTrieMap make a tree of it, and flattens that tree into a list for a Build
 * function. Writing goes the other way: it grows a tree from a list in which beginnings stand
 * before what continues them, and puts the size in front of the finished map.
 */
#include "inputmethod/keyboard/lm/triemap/trie-map-stores.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "inputmethod/keyboard/lm/triemap/big-endian.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"
#include "inputmethod/keyboard/lm/triemap/trie-map.h"
#include "util/hash/crc.h"
#include "util/utf8/utf8.h"

namespace keyboard::lm::triemap {
namespace {

constexpr int kMaxTermCharacters = 100;
constexpr TrieMapOptions kLexiconOptions{/*has_parent_links=*/true, kMaxTermCharacters};
constexpr TrieMapOptions kLmOptions{/*has_parent_links=*/false, /*max_depth=*/10};

// Takes a map and its size off the front.
bool TakeMap(std::string_view name, std::string_view* bytes, std::string_view* map) {
  uint32_t size;
  // The size is compared with what is left behind it, so that substr cannot yield less than was
  // announced. `map` stays a view into the caller's buffer.
  if (!ReadBigEndian(bytes, &size) || size > bytes->size()) {
    LOG(ERROR) << "Cannot read " << name << ", buffer too small.";
    return false;
  }
  *map = bytes->substr(0, size);
  // `bytes` moves on before the map is parsed, so it stands behind the map even when the content
  // is refused.
  bytes->remove_prefix(size);
  return true;
}

std::optional<std::string> WithSize(std::optional<std::string> map) {
  if (!map.has_value()) return std::nullopt;
  std::string bytes;
  AppendBigEndian(map->size(), &bytes);
  return bytes + *map;
}

StoreError LexiconError(TrieMapFault fault) {
  switch (fault) {
    case TrieMapFault::kTooDeep:
      return StoreError::kTrieMapLexiconDepth;
    case TrieMapFault::kTooLarge:
      return StoreError::kTrieMapLexiconSize;
    default:
      // Damage has no code of its own; the content error that the caller records next tells of it.
      return StoreError::kNone;
  }
}

StoreError LmError(TrieMapFault fault) {
  switch (fault) {
    case TrieMapFault::kTooDeep:
      return StoreError::kTrieMapNgramDepth;
    case TrieMapFault::kTooLarge:
      return StoreError::kTrieMapNgramSize;
    default:
      return StoreError::kNone;
  }
}

// Appends the words below a node that is reached by `text`. False for an id or a character that
// cannot be.
bool CollectTerms(const std::vector<TrieMapNode>& nodes, int32_t max_term_id, std::string* text,
                  std::vector<std::pair<int32_t, std::string>>* terms) {
  const size_t size = text->size();
  for (const TrieMapNode& node : nodes) {
    const auto character = static_cast<int32_t>(node.key);
    // Compared in 64 bits, before the id is narrowed: a value of 0x100000005 would otherwise pass
    // as 5.
    if (node.value > static_cast<uint64_t>(max_term_id) || !UniLib::IsValidCodepoint(character)) {
      return false;
    }
    AppendUtf8(character, text);
    // Lower values belong to nodes that are only on the way to longer words. If just the second
    // letter of "an" has a real id, the list gets "an" but not "a".
    if (node.value >= kNotReservedId) terms->emplace_back(node.value, *text);
    if (!CollectTerms(node.children, max_term_id, text, terms)) return false;
    // One buffer serves the whole walk. It is cut back to a size in bytes, for a character can
    // take several.
    text->resize(size);
  }
  return true;
}

void CollectNgrams(const std::vector<TrieMapNode>& nodes, std::vector<int32_t>* path,
                   std::vector<CountedNgram>* ngrams) {
  for (const TrieMapNode& node : nodes) {
    path->push_back(static_cast<int32_t>(node.key));
    // Each node is an n-gram of its own and comes before those that continue it. A value of
    // 0x300000064 is a count of 3 and a time of 100.
    ngrams->push_back(
        {*path, static_cast<int32_t>(node.value >> 32), static_cast<uint32_t>(node.value)});
    CollectNgrams(node.children, path, ngrams);
    path->pop_back();
  }
}

}  // namespace

// The sum is made in 64 bits because it could overflow 32. With 60000 words, ids go up to 62000; a
// negative number counts as 0 and gives 2000; kMaxTermId caps the result.
MutableLexicon::Limits TrieMapLexiconLimits(int32_t max_terms) {
  // Readers refuse higher ids.
  const int64_t max_term_id = int64_t{std::max(max_terms, 0)} + 2000;
  return {static_cast<int32_t>(std::min<int64_t>(max_term_id, MutableLexicon::kMaxTermId)),
          kMaxTermCharacters};
}

std::unique_ptr<MutableLexicon> ReadTrieMapLexicon(const MutableLexicon::Limits& limits,
                                                   std::string_view* bytes) {
  std::string_view map;
  if (!TakeMap("TrieMapLexicon", bytes, &map)) return nullptr;
  std::vector<TrieMapNode> top_level;
  const TrieMapFault fault = ReadTrieMap(map, kLexiconOptions, &top_level);
  if (fault != TrieMapFault::kNone) {
    RecordStoreError(LexiconError(fault));
    RecordStoreError(StoreError::kTrieMapLexiconContent);
    return nullptr;
  }
  std::string text;
  std::vector<std::pair<int32_t, std::string>> terms;
  if (!CollectTerms(top_level, limits.max_term_id, &text, &terms)) {
    LOG(ERROR) << "Cannot read TrieMapLexicon, invalid term.";
    RecordStoreError(StoreError::kTrieMapTermId);
    RecordStoreError(StoreError::kTrieMapLexiconContent);
    return nullptr;
  }
  return MutableLexicon::Build(terms, limits);
}

std::optional<std::string> WriteTrieMapLexicon(const MutableLexicon& lexicon) {
  std::vector<std::pair<std::string, int32_t>> terms;
  lexicon.ForEachTerm([&](int32_t id, std::string_view term) { terms.emplace_back(term, id); });
  // Words with the same beginning become neighbours, the shortest first, so each one needs to be
  // compared only with the word before.
  std::sort(terms.begin(), terms.end());
  TrieMapNode root;
  std::vector<TrieMapNode*> path = {&root};  // to the word before, for a word shares its beginning
  for (const auto& [term, id] : terms) {
    size_t depth = 0;
    for (const int32_t character : CodepointsFromUtf8(term)) {
      const uint32_t key = character;
      // path[0] is the root and path[d] the node of character d. After "and", the word "at" keeps
      // the node of "a", differs at depth 2, and gets a new node for "t" there.
      if (++depth < path.size() && path[depth]->key == key) continue;
      // Pointers to older siblings, and to what is below them, have to go before push_back, which
      // can move those nodes. The vectors that hold the remaining ones do not grow here.
      path.resize(depth);
      std::vector<TrieMapNode>& siblings = path.back()->children;
      siblings.push_back({key, kUnknownId, {}});
      path.push_back(&siblings.back());
    }
    // Replaces kUnknownId where a word ends; nodes that are only passed keep it.
    path[depth]->value = id;
  }
  return WithSize(WriteTrieMap(root.children, kLexiconOptions));
}

std::unique_ptr<MutableLm> ReadTrieMapLm(std::string_view* bytes) {
  std::string_view map;
  if (!TakeMap("TrieMapLm", bytes, &map)) return nullptr;
  std::vector<TrieMapNode> top_level;
  const TrieMapFault fault = ReadTrieMap(map, kLmOptions, &top_level);
  if (fault != TrieMapFault::kNone) {
    RecordStoreError(LmError(fault));
    RecordStoreError(StoreError::kTrieMapNgramsContent);
    return nullptr;
  }
  std::vector<int32_t> path;
  std::vector<CountedNgram> ngrams;
  CollectNgrams(top_level, &path, &ngrams);
  // Beginnings are in the list as n-grams too, so the last id of each is enough to check them all.
  // Keys from 0x80000000 on have become negative and fail here.
  for (const CountedNgram& ngram : ngrams) {
    const int32_t id = ngram.term_ids.back();
    if (id >= 0 && id <= MutableLexicon::kMaxTermId) continue;
    LOG(ERROR) << "Invalid termid " << id;
    RecordStoreError(StoreError::kTrieMapNgramTermId);
    RecordStoreError(StoreError::kTrieMapNgramsContent);
    return nullptr;
  }
  return MutableLm::Build(ngrams, StoreKind::kTrieMap);
}

std::optional<std::string> WriteTrieMapLm(const MutableLm& lm) {
  TrieMapNode root;
  std::vector<TrieMapNode*> path = {&root};
  for (const CountedNgram& ngram : lm.GetAllNgrams()) {  // each comes before what continues it
    // Keeps the root and the nodes of all ids but the last, which must have been added by earlier
    // n-grams. After {5} and {5, 7}, the n-gram {6} cuts the path back to the root.
    path.resize(ngram.term_ids.size());
    std::vector<TrieMapNode>& siblings = path.back()->children;
    // A value has 56 bits, which leaves 24 for the count above the time.
    siblings.push_back({static_cast<uint32_t>(ngram.term_ids.back()),
                        static_cast<uint64_t>(ngram.count) << 32 | ngram.time,
                        {}});
    path.push_back(&siblings.back());
  }
  return WithSize(WriteTrieMap(root.children, kLmOptions));
}

// `written` must hold at least the 4 bytes of the size, which do not count. Both forms start from
// the same CRC, and its 32 bits fit into `lo`.
uint32_t TrieMapChecksum(std::string_view written, ChecksumForm form) {
  static const CRC* const crc = CRC::Default(32, 0);
  written.remove_prefix(4);  // the size
  uint64_t lo, hi;
  crc->Empty(&lo, &hi);
  crc->Extend(&lo, &hi, written.data(), written.size());
  if (form == ChecksumForm::kScrambled) crc->Scramble(&lo, &hi);
  return lo;
}

}  // namespace keyboard::lm::triemap
