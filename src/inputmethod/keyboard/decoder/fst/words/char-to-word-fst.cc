#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "absl/strings/str_join.h"
#include "absl/types/span.h"
#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "speech/decoder2/key_pair_labels.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using Arc = ::fst::StdArc;
using speech_decoder::keyboard::kSilenceSymbol;

constexpr std::string_view kCharPrefix = "\x99";
constexpr std::string_view kClosure = "[[closure]]";

absl::Span<const Arc> ArcsOf(const ::fst::StdVectorFst& fst, int32_t state) {
  ::fst::ArcIteratorData<Arc> data;
  fst.InitArcIterator(state, &data);
  return {data.arcs, data.narcs};
}

// The index of the first arc with this input label or a larger one.
size_t LowerBound(absl::Span<const Arc> arcs, int32_t ilabel) {
  return std::lower_bound(arcs.begin(), arcs.end(), ilabel,
                          [](const Arc& arc, int32_t label) { return arc.ilabel < label; }) -
         arcs.begin();
}

// The labels that `find` knows the characters by; empty when there is one that it doesn't know.
template <typename Find>
std::vector<int32_t> CodepointLabels(const std::vector<int32_t>& codepoints, const Find& find) {
  std::vector<int32_t> labels;
  for (const int32_t codepoint : codepoints) {
    const std::string text = codepoint == ' ' ? kSilenceSymbol : CodepointsToUtf8({codepoint});
    const int64_t label = find(text);
    if (label == ::fst::kNoSymbol) {
      VLOG(1) << "Unknown char '" << text << "' in codepoint sequence "
              << absl::StrJoin(codepoints, ", ");
      return {};
    }
    labels.push_back(label);
  }
  return labels;
}

template <typename Find>
absl::flat_hash_set<int32_t> OptionalLabels(const std::vector<std::string>& optional_chars,
                                            const Find& find) {
  absl::flat_hash_set<int32_t> labels;
  for (const std::string& text : optional_chars) {
    const int64_t label = find(text);
    if (label == ::fst::kNoSymbol) {
      LOG(ERROR) << "Unknown char '" << text << "' in optional chars.";
    } else {
      labels.insert(label);
    }
  }
  return labels;
}

}  // namespace

CharSymbols::CharSymbols(const ::fst::SymbolTable* word_symbols,
                         const ::fst::SymbolTable* key_symbols)
    : word_symbols_(word_symbols) {
  if (key_symbols == nullptr) return;
  std::vector<std::string> texts;
  for (const auto& key : *key_symbols) {
    if (key.Label() >= fst::kFirstKeySymbol) texts.push_back(key.Symbol());
  }
  texts.emplace_back(kClosure);
  for (const std::string& text : texts) {
    const int64_t label = FindCharLabel(text);
    if (label == ::fst::kNoSymbol) {
      labels_.clear();
      return;
    }
    labels_.insert(label);
  }
}

bool CharSymbols::IsCharSymbol(int32_t label) const {
  if (!labels_.empty()) return labels_.contains(label);
  return word_symbols_->Find(label).compare(0, kCharPrefix.size(), kCharPrefix) == 0;
}

std::string CharSymbols::CharText(int32_t label) const {
  std::string text = word_symbols_->Find(label);
  if (text.compare(0, kCharPrefix.size(), kCharPrefix) == 0) text.erase(0, kCharPrefix.size());
  return text;
}

int64_t CharSymbols::FindCharLabel(std::string_view text) const {
  return word_symbols_->Find(MakeCharSymbol(text));
}

int64_t CharSymbols::ClosureLabel() const { return FindCharLabel(kClosure); }

std::string CharSymbols::MakeCharSymbol(std::string_view text) {
  return std::string(kCharPrefix).append(text);
}

bool CharSymbols::IsClosureSymbol(std::string_view symbol) {
  return symbol == MakeCharSymbol(kClosure);
}

CharTrieFst::CharTrieFst(float start_cost, absl::flat_hash_set<int32_t> optional_labels)
    : start_cost_(start_cost),
      end_offset_(start_cost == 0 ? 0 : -start_cost),
      optional_labels_(std::move(optional_labels)) {
  fst_.SetStart(fst_.AddState());
  fst_.AddState();
  fst_.SetFinal(exit_state_);
  SetSorted();
}

int32_t CharTrieFst::AddFixedState(const std::vector<Arc>& arcs) {
  const int32_t state = fst_.AddState();
  fst_.SetFinal(state);
  for (const Arc& arc : arcs) InsertArcSorted(state, arc);
  SetSorted();
  return state;
}

int32_t CharTrieFst::NewState() {
  if (free_states_.empty()) return fst_.AddState();
  const int32_t state = free_states_.back();
  free_states_.pop_back();
  return state;
}

int32_t CharTrieFst::FindArc(int32_t state, int32_t ilabel) const {
  const auto arcs = ArcsOf(fst_, state);
  const size_t i = LowerBound(arcs, ilabel);
  return i < arcs.size() && arcs[i].ilabel == ilabel ? arcs[i].nextstate : ::fst::kNoStateId;
}

int32_t CharTrieFst::FindOutputArc(int32_t state, int32_t olabel) const {
  for (const Arc& arc : ArcsOf(fst_, state)) {
    if (arc.ilabel == 0 && arc.olabel == olabel) return arc.nextstate;
  }
  return ::fst::kNoStateId;
}

// The arc that leaves out the character of an optional one.
int32_t CharTrieFst::FindOptionalTwin(int32_t state, int32_t arc_index) const {
  const auto arcs = ArcsOf(fst_, state);
  if (!optional_labels_.contains(arcs[arc_index].ilabel)) return -1;
  for (size_t i = 0; i < arcs.size() && arcs[i].ilabel == 0; ++i) {
    if (arcs[i].nextstate == arcs[arc_index].nextstate) return i;
  }
  return -1;
}

// Behind the arcs with the same input label.
void CharTrieFst::InsertArcSorted(int32_t state, const Arc& arc) {
  const auto arcs = ArcsOf(fst_, state);
  const size_t position = LowerBound(arcs, arc.ilabel + 1);
  const std::vector<Arc> later(arcs.begin() + position, arcs.end());
  fst_.DeleteArcs(state, later.size());
  fst_.AddArc(state, arc);
  for (const Arc& other : later) fst_.AddArc(state, other);
}

void CharTrieFst::DeleteArcAt(int32_t state, int32_t arc_pos) {
  const int32_t num_arcs = fst_.NumArcs(state);
  CHECK(arc_pos < num_arcs);
  {
    ::fst::MutableArcIterator<::fst::StdVectorFst> place(&fst_, state);
    for (int32_t i = arc_pos; i + 1 < num_arcs; ++i) {
      place.Seek(i + 1);
      const Arc next = place.Value();
      place.Seek(i);
      place.SetValue(next);
    }
  }
  fst_.DeleteArcs(state, 1);
}

void CharTrieFst::SetSorted() {
  fst_.SetProperties(::fst::kILabelSorted, ::fst::kILabelSorted | ::fst::kNotILabelSorted);
}

bool CharTrieFst::AddPath(const std::vector<int32_t>& chars, const std::vector<int32_t>& outputs,
                          const Arc& final_arc) {
  const auto is_optional = [this](int32_t label) { return optional_labels_.contains(label); };
  if (std::all_of(chars.begin(), chars.end(), is_optional)) return false;

  int32_t state = fst_.Start();
  size_t i = 0;
  for (; i < chars.size(); ++i) {
    const int32_t next = FindArc(state, chars[i]);
    if (next == ::fst::kNoStateId) break;
    state = next;
  }
  for (; i < chars.size(); ++i) {
    const int32_t next = NewState();
    const float weight = state == fst_.Start() ? start_cost_ : 0;
    if (i > 0 && is_optional(chars[i])) InsertArcSorted(state, Arc(0, 0, weight, next));
    InsertArcSorted(state, Arc(chars[i], 0, weight, next));
    state = next;
  }

  for (i = 0; i < outputs.size(); ++i) {
    const int32_t next = FindOutputArc(state, outputs[i]);
    if (next == ::fst::kNoStateId) break;
    state = next;
  }
  for (; i < outputs.size(); ++i) {
    const int32_t next = NewState();
    InsertArcSorted(state, Arc(0, outputs[i], 0, next));
    state = next;
  }
  InsertArcSorted(state, final_arc);
  SetSorted();
  return true;
}

bool CharTrieFst::RemovePath(const std::vector<int32_t>& chars, const std::vector<int32_t>& outputs,
                             int32_t final_ilabel, int32_t final_olabel) {
  if (chars.empty()) return false;
  std::vector<std::pair<int32_t, size_t>> path;  // states, and the arcs taken out of them
  int32_t state = fst_.Start();
  const auto step = [this, &path, &state](size_t i) {
    path.emplace_back(state, i);
    state = ArcsOf(fst_, state)[i].nextstate;
  };
  for (const int32_t label : chars) {
    const auto arcs = ArcsOf(fst_, state);
    const size_t i = LowerBound(arcs, label);
    if (i == arcs.size() || arcs[i].ilabel != label) return false;
    step(i);
  }
  // The arcs with the input label 0 come first.
  const auto find_output = [this, &state](int32_t max_ilabel, int32_t olabel) -> int32_t {
    const auto arcs = ArcsOf(fst_, state);
    for (size_t i = 0; i < arcs.size() && arcs[i].ilabel <= max_ilabel; ++i) {
      if (arcs[i].olabel == olabel) return i;
    }
    return -1;
  };
  for (const int32_t label : outputs) {
    const int32_t i = find_output(0, label);
    if (i < 0) return false;
    step(i);
  }
  const int32_t final_arc = find_output(final_ilabel, final_olabel);
  if (final_arc < 0) return false;
  DeleteArcAt(state, final_arc);

  for (; !path.empty() && fst_.NumArcs(state) == 0; path.pop_back()) {
    free_states_.push_back(state);
    int32_t i;
    std::tie(state, i) = path.back();
    const int32_t twin = FindOptionalTwin(state, i);
    if (twin >= 0) {
      DeleteArcAt(state, twin);
      --i;
    }
    DeleteArcAt(state, i);
  }
  SetSorted();
  return true;
}

CharToWordFst::CharToWordFst(const ::fst::SymbolTable* word_symbols,
                             const fst::LiteralSymbols* literal_symbols, SpellingLookupFn lookup,
                             float start_cost, const std::vector<std::string>& optional_chars)
    : word_symbols_(word_symbols),
      char_symbols_(word_symbols, nullptr),
      literal_symbols_(literal_symbols),
      lookup_(lookup ? std::move(lookup) : GetDefaultLookupFn()),
      legacy_(!char_symbols_.HasClosureSymbol() && literal_symbols != nullptr),
      trie_(start_cost, OptionalLabels(optional_chars, [this](const std::string& text) {
              return FindCharLabel(text);
            })) {
  std::vector<Arc> arcs;
  for (const std::string_view text : {std::string_view(kSilenceSymbol), kClosure}) {
    const int64_t label = FindCharLabel(text);
    if (label == ::fst::kNoSymbol) {
      LOG(ERROR) << "Char symbol not found: " << text;
    } else {
      arcs.emplace_back(label, 0, 0, trie_.exit_state());
    }
  }
  word_end_state_ = trie_.AddFixedState(arcs);
  if (legacy_) LOG(WARNING) << "CharToWordFst uses legacy literal symbols";
}

SpellingLookupFn CharToWordFst::GetDefaultLookupFn() {
  return [](std::string_view text) { return std::set<std::string>{std::string(text)}; };
}

int64_t CharToWordFst::FindCharLabel(std::string_view text) const {
  return legacy_ ? word_symbols_->Find(literal_symbols_->MakeLiteralSymbol(text))
                 : char_symbols_.FindCharLabel(text);
}

std::vector<int32_t> CharToWordFst::SpellingLabels(std::string_view word,
                                                   std::string_view spelling) const {
  return CodepointLabels(ContainsChineseLetter(word) ? CodepointsFromUtf8(spelling)
                                                     : ToLowerBaseFormCodepoints(spelling),
                         [this](const std::string& text) { return FindCharLabel(text); });
}

bool CharToWordFst::AddWord(int32_t label) {
  const std::string text = word_symbols_->Find(label);
  bool added = false;
  for (const std::string& spelling : lookup_(text)) {
    const std::vector<int32_t> labels = SpellingLabels(text, spelling);
    VLOG(1) << "AddWord: " << label << " '" << text << ":" << spelling
            << "' labels: " << labels.size();
    added |= trie_.AddPath(labels, {}, Arc(0, label, trie_.end_offset(), word_end_state_));
  }
  return added;
}

bool CharToWordFst::RemoveWord(int32_t label) {
  const std::string text = word_symbols_->Find(label);
  bool removed = false;
  for (const std::string& spelling : lookup_(text)) {
    removed |= trie_.RemovePath(SpellingLabels(text, spelling), {}, 0, label);
  }
  return removed;
}

CharToSubwordsFst::CharToSubwordsFst(const ::fst::SymbolTable* char_symbols, int32_t word_end_label,
                                     float start_cost, float end_cost,
                                     const std::vector<std::string>& optional_chars)
    : char_symbols_(CHECK_NOTNULL(char_symbols)),
      word_end_label_(word_end_label),
      end_cost_(end_cost),
      trie_(start_cost, OptionalLabels(optional_chars, [char_symbols](const std::string& text) {
              return char_symbols->Find(text);
            })) {}

// False when a character is unknown: the word can't be typed or can't be written.
bool CharToSubwordsFst::FindLabels(std::string_view spelling, std::vector<int32_t>* folded,
                                   std::vector<int32_t>* written) const {
  const auto find = [this](const std::string& text) { return char_symbols_->Find(text); };
  *folded = CodepointLabels(ToLowerBaseFormCodepoints(spelling), find);
  *written = CodepointLabels(CodepointsFromUtf8(spelling), find);
  return !folded->empty() && !written->empty();
}

bool CharToSubwordsFst::AddWord(std::string_view spelling) {
  std::vector<int32_t> folded, written;
  const bool found = FindLabels(spelling, &folded, &written);
  VLOG(1) << "AddWord: '" << spelling << "' labels: " << folded.size();
  return found && trie_.AddPath(folded, written,
                                Arc(word_end_label_, word_end_label_,
                                    trie_.end_offset() + end_cost_, trie_.exit_state()));
}

bool CharToSubwordsFst::RemoveWord(std::string_view spelling) {
  std::vector<int32_t> folded, written;
  return FindLabels(spelling, &folded, &written) &&
         trie_.RemovePath(folded, written, word_end_label_, word_end_label_);
}

}  // namespace decoder
}  // namespace keyboard
