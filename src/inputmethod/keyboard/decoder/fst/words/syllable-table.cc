/*
 * Keeps a trie of key strings and, at the index given by the id of a key, the set of syllables
 * that the key stands for. Read fills the sets first, then the trie, and may add a reverse trie
 * that leads from a text back to its set; Write puts out the same layout without the reverse part.
 * Trie ids index syllable_sets_ directly, so the order of the sets must match them. Pointers to
 * sets in the results last no longer than the table.
 */
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"

#include <fst/util.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/lm/base/text-helpers.h"
#include "speech/portable/fst/read_region.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::SyllableInfo;
using fst::SyllableSet;

// The file, in little-endian numbers:
//
//   int32  version
//   int32  number of sets
//   for each set: int32 length, serialised SyllableSet
//   int64  size of the trie
//   zeros up to a position that is a multiple of 16
//   the trie of the keys, whose ids count the sets
constexpr int32_t kFileVersion = 1;

constexpr size_t kMaxReverseSets = 65536;  // their numbers are kept in 16 bits

// False when the stream ends too early or holds something else.
bool ReadSets(std::istream& stream, std::vector<SyllableSet>* sets) {
  int32_t count = -1;
  ::fst::ReadType(stream, &count);
  int64_t left = speech::BytesLeft(stream);
  // Each set takes at least its four-byte length, which bounds the count before resize allocates
  // for it: with 40 bytes left, 10 sets pass and 11 do not.
  if (count < 0 || count > left / static_cast<int64_t>(sizeof(int32_t))) return false;
  sets->resize(count);
  std::string bytes;
  for (SyllableSet& set : *sets) {
    int32_t size = -1;
    ::fst::ReadType(stream, &size);
    left -= sizeof size;
    if (!stream || size < 0 || size > left) return false;
    left -= size;
    bytes.resize(size);
    if (!stream.read(bytes.data(), size) || !set.ParseFromString(bytes)) return false;
  }
  return true;
}

// The labels of a range that have a symbol.
template <typename Visitor>
void ForEachSymbol(const fst::LabelRange& range, const ::fst::SymbolTable& symbols,
                   const Visitor& visit) {
  // Adds 1 in 64 bits because last_label may be the largest int32, and stops at the end of the
  // table: for the range -5 to 2000000000 and AvailableKey() 100, labels 0 to 99 are tried.
  const int64_t end = std::min<int64_t>(int64_t{range.last_label()} + 1, symbols.AvailableKey());
  for (int64_t label = std::max(range.first_label(), 0); label < end; ++label) {
    const std::string text = symbols.Find(label);
    if (!text.empty()) visit(text);
  }
}

std::string JoinSymbols(const fst::LabelSequence& sequence, const ::fst::SymbolTable& symbols) {
  std::string text;
  for (const int32_t label : sequence.label()) text += symbols.Find(label);
  return text;
}

// A label sequence gives one line. A range gives a line for each symbol, or just its bounds when
// there is no symbol table. Entries with neither, such as symbol sets, print nothing.
void WriteSyllable(const SyllableInfo& info, const ::fst::SymbolTable* symbols,
                   std::ostream& stream) {
  if (info.has_label_sequence()) {
    stream << "  ";
    if (symbols != nullptr) {
      stream << JoinSymbols(info.label_sequence(), *symbols) << " ";
    } else {
      for (const int32_t label : info.label_sequence().label()) stream << label << " ";
    }
    stream << info.cost() << "\n";
  } else if (info.has_label_range() && symbols != nullptr) {
    ForEachSymbol(info.label_range(), *symbols, [&](const std::string& text) {
      stream << "  " << text << " " << info.cost() << "\n";
    });
  } else if (info.has_label_range()) {
    stream << "  [" << info.label_range().first_label() << ", " << info.label_range().last_label()
           << "] " << info.cost() << "\n";
  }
}

}  // namespace

std::unique_ptr<SyllableTable> SyllableTable::Read(const std::string& path, bool map,
                                                   bool build_reverse_lookup,
                                                   const ::fst::SymbolTable* symbols) {
  std::ifstream stream(path, std::ios::binary);
  if (!stream) {
    LOG(ERROR) << "Can't open file " << path;
    return nullptr;
  }
  return Read(stream, path, map, build_reverse_lookup, symbols);
}

std::unique_ptr<SyllableTable> SyllableTable::Read(std::istream& stream, const std::string& source,
                                                   bool map, bool build_reverse_lookup,
                                                   const ::fst::SymbolTable* symbols) {
  int32_t version = 0;
  ::fst::ReadType(stream, &version);
  if (version != kFileVersion) {
    LOG(ERROR) << "Invalid file version: " << version;
    return nullptr;
  }
  std::unique_ptr<SyllableTable> table(new SyllableTable);
  // The sets come first in the stream, and ReadTrie needs their number to check the trie.
  if (!ReadSets(stream, &table->syllable_sets_) || !table->ReadTrie(stream, source, map)) {
    LOG(ERROR) << "Can't read file " << source;
    return nullptr;
  }
  if (build_reverse_lookup) table->BuildReverseLookup(symbols);
  return table;
}

bool SyllableTable::ReadTrie(std::istream& stream, const std::string& source, bool map) {
  int64_t size = -1;
  ::fst::ReadType(stream, &size);
  // The region is a member so that the bytes handed to Map stay as long as the table. The
  // alignment matches the padding that Write puts in front of the trie.
  trie_region_ = speech::ReadRegion(stream, speech::ReadOptions(source, map), size, /*align=*/true);
  if (trie_region_ == nullptr) return false;
  auto trie = speech::MarisaTrie::Map(trie_region_->data(), size);
  // Keeps each trie id a valid index into syllable_sets_, which the lookups use without a bounds
  // check. Sets beyond the last key are accepted.
  if (!trie.ok() || trie->num_keys() > syllable_sets_.size()) return false;
  trie_ = *std::move(trie);
  return true;
}

void SyllableTable::BuildReverseLookup(const ::fst::SymbolTable* symbols) {
  if (syllable_sets_.size() >= kMaxReverseSets) {
    LOG(ERROR) << "The syllable id exceeds uint16.";
    return;
  }
  // Goes on all the same: symbol sets carry their own text and need no table.
  if (symbols == nullptr) LOG(ERROR) << "The symbol table is not provided.";

  // Sorted and without duplicates. The two loops over it below see the same order, so the i-th key
  // of the keyset is the i-th entry here.
  std::map<std::string, uint16_t> sets;
  for (size_t i = 0; i < syllable_sets_.size(); ++i) {
    if (syllable_sets_[i].kind() == SyllableSet::KIND_ONLY_AS_TYPED) continue;
    for (const SyllableInfo& info : syllable_sets_[i].syllables()) {
      if (info.has_symbol_set()) {
        // Keeps a set already noted for the text, while the two branches below overwrite it. When
        // sets 3 and 7 share a text, 3 stays if both list it in symbol sets, 7 if both spell it by
        // labels.
        for (const std::string& text : info.symbol_set().symbols()) sets.try_emplace(text, i);
      } else if (info.has_label_sequence() && symbols != nullptr) {
        sets[JoinSymbols(info.label_sequence(), *symbols)] = i;
      } else if (info.has_label_range() && symbols != nullptr) {
        ForEachSymbol(info.label_range(), *symbols,
                      [&](const std::string& text) { sets[text] = i; });
      }
    }
  }

  const auto texts = speech::MarisaTrie::NewKeyset();
  for (const auto& [text, set] : sets) speech::MarisaTrie::AddKey(texts.get(), text, 1);
  auto trie = speech::MarisaTrie::Build(texts.get(), 0);
  if (!trie.ok()) {
    LOG(ERROR) << trie.status().message();
    return;
  }
  reverse_trie_ = *std::move(trie);
  reverse_ids_.resize(sets.size());
  size_t i = 0;
  for (const auto& [text, set] : sets) {
    // Build assigns the ids of the keyset, so they can be read only after it. They run from 0
    // without gaps, which is why one slot for each text is enough.
    reverse_ids_[speech::MarisaTrie::KeysetKeyId(*texts, i++)] = set;
  }
}

bool SyllableTable::Write(std::ostream& stream) const {
  if (stream.tellp() < 0) {  // the trie has to be aligned
    LOG(ERROR) << "Cannot determine stream position";
    return false;
  }
  ::fst::WriteType(stream, kFileVersion);
  ::fst::WriteType(stream, static_cast<int32_t>(syllable_sets_.size()));
  // WriteType puts an int32 length in front of the bytes of a string, as ReadSets expects.
  for (const SyllableSet& set : syllable_sets_) ::fst::WriteType(stream, set.SerializeAsString());
  ::fst::WriteType(stream, static_cast<int64_t>(trie_.ImageSize()));
  return ::fst::AlignOutput(stream) && trie_.Write(stream);
}

bool SyllableTable::Write(const std::string& path) const {
  std::ofstream stream(path, std::ios::binary);
  if (!stream) LOG(ERROR) << "Can't open file " << path;
  // A stream that failed to open has no position, so Write returns false for it. The flush brings
  // out errors in data that is still buffered.
  return Write(stream) && stream.flush();
}

bool SyllableTable::WriteText(std::ostream& stream, const ::fst::SymbolTable* symbols) const {
  for (size_t id = 0; id < trie_.num_keys(); ++id) {
    stream << trie_.Restore(id) << "\n";
    for (const SyllableInfo& info : syllable_sets_[id].syllables()) {
      WriteSyllable(info, symbols, stream);
    }
  }
  return static_cast<bool>(stream);
}

bool SyllableTable::WriteText(const std::string& path, const ::fst::SymbolTable* symbols) const {
  std::ofstream stream(path);
  if (!stream) {
    LOG(ERROR) << "Can't open file " << path;
    return false;
  }
  return WriteText(stream, symbols) && stream.flush();
}

const SyllableSet* SyllableTable::FindSyllableSet(std::string_view keys) const {
  const int32_t id = trie_.Lookup(keys);
  return id < 0 ? nullptr : &syllable_sets_[id];
}

std::vector<SyllableTable::SyllableMatch> SyllableTable::FindPrefixSyllableSets(
    std::string_view text) const {
  std::vector<SyllableMatch> matches;
  for (const speech::MarisaTrie::Match& match : trie_.FindPrefixes(text)) {
    // The length is in bytes of the text, not in characters.
    matches.push_back({static_cast<int>(match.length), &syllable_sets_[match.key_id]});
  }
  return matches;
}

std::vector<SyllableTable::SyllableMatch> SyllableTable::FindExactSyllableSets(
    std::string_view text) const {
  const SyllableSet* const set = FindSyllableSet(text);
  if (set == nullptr) return {};
  return {{static_cast<int>(text.size()), set}};
}

int SyllableTable::LongestSyllablePrefixLength(absl::Span<const int32_t> codepoints) const {
  const std::string text = CodepointsToUtf8(codepoints);
  const std::vector<speech::MarisaTrie::Match> matches = trie_.FindPrefixes(text);
  // Relies on the matches running from short to long. The byte length is turned into code points:
  // a match on né has 3 bytes and gives 2.
  return matches.empty() ? 0 : Utf8CodepointCount({text.data(), matches.back().length});
}

std::vector<std::string> SyllableTable::PredictiveSearch(std::string_view text,
                                                         int max_extra_characters) const {
  const int64_t max_length = int64_t{Utf8CodepointCount(text)} + max_extra_characters;
  std::vector<std::string> found;
  trie_.Predict(text, [&](std::string_view key, int32_t /*id*/) {
    if (Utf8CodepointCount(key) <= max_length) found.emplace_back(key);
    return true;
  });
  return found;
}

// Goes through the trie one character and touch at a time, so that only beginnings of syllables are
// tried.
std::vector<SyllableTable::ScoredSyllable> SyllableTable::FindSyllables(
    const TouchPointRange& range, absl::Span<const int32_t> codes, const KeyScoreFn& key_score,
    const fst::ReadingTextPartialSelectionParams& params) const {
  struct Beginning {
    std::string text;
    float score;
  };
  const auto& exact_codes = params.exact_codes();
  const auto is_exact = [&](int32_t code) {
    return std::find(exact_codes.begin(), exact_codes.end(), code) != exact_codes.end();
  };
  std::vector<ScoredSyllable> syllables;
  // An empty text to extend, so that the first touch is handled like the others.
  std::vector<Beginning> beginnings = {{"", 0}};
  for (const TouchPoint& touch : range) {
    std::vector<std::pair<int32_t, float>> keys;
    for (const int32_t code : codes) {
      // An exact code counts only for a touch that was tapped on that very code.
      if (code != touch.tapped_code() && is_exact(code)) continue;
      const float score = key_score(code, touch.x(), touch.y());
      if (score >= params.min_key_score()) keys.emplace_back(code, score);
    }
    std::vector<Beginning> longer;
    for (const Beginning& beginning : beginnings) {
      for (const auto& [code, score] : keys) {
        Beginning next = {beginning.text, beginning.score + score};
        AppendUtf8(code, &next.text);
        const SyllableSet* const set = FindSyllableSet(next.text);
        // A whole syllable is kept as a beginning without asking whether a longer one exists; if
        // none does, its extensions drop out at the next touch. With n at -1 and i at -0.5, ni
        // scores -1.5.
        if (set != nullptr) {
          syllables.push_back({next.text, next.score, set->kind(), set->reading_only()});
        } else if (!IsBeginning(next.text)) {
          continue;
        }
        longer.push_back(std::move(next));
      }
    }
    // Each syllable starts at the first touch, so later touches can add nothing once no beginning
    // is left.
    if (longer.empty()) break;
    beginnings = std::move(longer);
  }
  return syllables;
}

bool SyllableTable::IsBeginning(std::string_view text) const {
  bool found = false;
  trie_.Predict(text, [&found](std::string_view /*key*/, int32_t /*id*/) {
    found = true;
    // One key is enough, so the walk stops at once. A complete key counts as a beginning too.
    return false;
  });
  return found;
}

std::string SyllableTable::ReverseLookup(std::string_view text) const {
  if (!HasReverseLookup()) {
    LOG(ERROR) << "Reverse lookup map is not built.";
    return "";
  }
  const int32_t id = reverse_trie_.Lookup(text);
  // Goes from the text to its reverse id, then to the number of the set, which is also the id in
  // trie_ of the keys that spell it.
  return id < 0 ? "" : trie_.Restore(reverse_ids_[id]);
}

// The function holds a pointer to the table and must not be called after the table is gone.
SyllableTable::LookupSpellingFn SyllableTable::GetLookupSpellingFn() const {
  return [this](std::string_view text) -> std::set<std::string> {
    if (!HasReverseLookup() || !ContainsChineseLetter(text)) return {std::string(text)};
    std::vector<std::string> syllables;
    for (const int32_t codepoint : CodepointsFromUtf8(text)) {
      syllables.push_back(ReverseLookup(CodepointsToUtf8({codepoint})));
      // One character without a syllable leaves the whole text without spellings.
      if (syllables.back().empty()) return {};
    }
    return lm::BuildSyllableSpellings(syllables);
  };
}

}  // namespace decoder
}  // namespace keyboard
