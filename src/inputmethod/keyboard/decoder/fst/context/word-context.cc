/*
 * Turns the text before the cursor into labels of a language model: whole words, characters with a
 * boundary after each word, or segments. Each context splits what follows the last sentence start
 * at blanks and does nothing when the text is unchanged. The word and character contexts fill
 * their labels at once and start afresh after an unknown word. The segment context builds a
 * lattice of all cuts instead, and searches it with the model when labels are first asked for.
 * Matchers and cached labels change during use, so threads must not share a context without a
 * lock.
 */
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"

#include <fst/arc-map.h>
#include <fst/compose.h>
#include <fst/connect.h>
#include <fst/queue.h>
#include <fst/shortest-path.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/portable/fst/mutable_start_fst.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::kNoStateId;
using ::fst::kNoSymbol;
using ::fst::StdArc;
using ::fst::StdVectorFst;

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// In characters. No sound model has longer segments, and texts may have very long words.
constexpr int32_t kMaxSegmentLength = 64;

std::unique_ptr<CaserInterface> CaserOrDefault(std::unique_ptr<CaserInterface> caser) {
  return caser ? std::move(caser) : MakeCaser("");
}

// The words after the last sentence start.
std::vector<std::string> SplitContext(std::string_view text, bool* at_sentence_start) {
  return absl::StrSplit(Sv(TextAfterLastSentenceStart(text, at_sentence_start)), ' ',
                        absl::SkipEmpty());
}

// Needs no return statement, since LOG(FATAL) ends the process.
const StdVectorFst& NoLattice() { LOG(FATAL) << "Lattice generation not supported."; }

// The whole characters of a word.
struct Characters {
  // The offsets begin with a 0, so n characters give n + 1 entries; "aé" gives 0, 1 and 3. A last
  // character that is cut short is left out of `text`.
  explicit Characters(std::string_view word) : offsets(1) {
    for (size_t begin = 0; begin < word.size(); begin = offsets.back()) {
      const size_t length = Utf8CharLength(word[begin]);
      if (begin + length > word.size()) {
        VLOG(1) << "Incomplete char found, skipping: " << word;
        break;
      }
      offsets.push_back(begin + length);
    }
    text = word.substr(0, offsets.back());
  }

  int count() const { return offsets.size() - 1; }
  std::string Span(int begin, int end) const {
    return text.substr(offsets[begin], offsets[end] - offsets[begin]);
  }

  std::string text;
  std::vector<size_t> offsets;  // where they begin, and the end
};

// The labels along the only path of an FST, and the sum of its weights if asked for.
void ReadPath(const StdVectorFst& path, std::vector<int32_t>* labels, float* cost) {
  float sum = 0;
  for (int32_t state = path.Start(); state != kNoStateId && path.NumArcs(state) > 0;) {
    const StdArc arc = ::fst::ArcIterator<StdVectorFst>(path, state).Value();
    // Back-off arcs have no label to report, but their weight counts. That of the final state is
    // not added.
    if (arc.olabel != 0) labels->push_back(arc.olabel);
    sum += arc.weight.Value();
    state = arc.nextstate;
  }
  if (cost != nullptr) *cost = sum;
}

}  // namespace

int32_t FindBackOffOfStart(const ::fst::Fst<StdArc>& lm) {
  if (lm.Start() == kNoStateId) return kNoStateId;
  ::fst::Matcher<::fst::Fst<StdArc>> matcher(lm, ::fst::MATCH_OUTPUT);
  matcher.SetState(lm.Start());
  // kNoLabel finds the real epsilon arcs only; a search for 0 would also yield the self-loop that
  // matchers imply.
  if (!matcher.Find(::fst::kNoLabel)) return kNoStateId;
  for (; !matcher.Done(); matcher.Next()) {
    const StdArc& arc = matcher.Value();
    // An arc that reads a label but writes none is no back-off, hence the look at both sides.
    if (arc.ilabel == arc.olabel) return arc.nextstate;
  }
  return kNoStateId;
}

LmWordContext::LmWordContext(const ::fst::SymbolTable* word_symbols, const ::fst::Fst<StdArc>& lm,
                             std::unique_ptr<CaserInterface> caser)
    : word_symbols_(word_symbols),
      matcher_(lm, ::fst::MATCH_OUTPUT),
      caser_(CaserOrDefault(std::move(caser))) {
  matcher_.SetState(lm.Start());
}

void LmWordContext::SetText(std::string_view text) {
  if (text == text_) return;
  text_ = text;
  labels_.clear();
  bool is_first = true;
  for (const std::string& word : SplitContext(text_, &at_sentence_start_)) {
    const int32_t label = FindLabel(word, is_first);
    is_first = false;
    // What stood before an unknown word is not adjacent to what follows it, so the earlier labels
    // and the sentence start must both go. With x unknown, "a x b" leaves just the label of b.
    if (label == kNoSymbol) {
      labels_.clear();
      at_sentence_start_ = false;
    } else {
      labels_.push_back(label);
    }
  }
}

// A known word that is not the first stays as written. An unknown one falls back to its lower-case
// form wherever it stands. For a known first word the cheaper form wins, and the written one on a
// tie.
int32_t LmWordContext::FindLabel(const std::string& word, bool is_first) {
  const int32_t label = word_symbols_->Find(word);
  if (label != kNoSymbol && !is_first) return label;
  const int32_t lower = word_symbols_->Find(caser_->ToLower(word));
  if (label == kNoSymbol) return lower;
  const bool lower_is_likelier =
      lower != kNoSymbol && lower != label && UnigramCost(lower) < UnigramCost(label);
  return lower_is_likelier ? lower : label;
}

// Sees only the arcs of the start state, where the constructor left the matcher, and does not
// follow the back-off. FindLabel relies on the matcher staying there.
float LmWordContext::UnigramCost(int32_t label) {
  return matcher_.Find(label) ? matcher_.Value().weight.Value() : kInfinity;
}

const StdVectorFst& LmWordContext::lattice() { return NoLattice(); }

CharLmWordContext::CharLmWordContext(const ::fst::SymbolTable* word_symbols,
                                     const ::fst::Fst<StdArc>& lm, int32_t boundary_label,
                                     std::unique_ptr<CaserInterface> caser)
    : boundary_label_(boundary_label),
      word_symbols_(word_symbols),
      matcher_(lm, ::fst::MATCH_OUTPUT),
      caser_(CaserOrDefault(std::move(caser))),
      start_state_(lm.Start()),
      unigram_state_(FindBackOffOfStart(lm)) {
  // FindLabels tests from this state whether a word can be spelt, so nothing works without it.
  CHECK_NE(unigram_state_, kNoStateId) << "Missing unigram state";
}

void CharLmWordContext::SetText(std::string_view text) {
  if (text == text_) return;
  text_ = text;
  labels_.clear();
  bool is_first = true;
  for (const std::string& word : SplitContext(text_, &at_sentence_start_)) {
    const std::vector<int32_t> chars = FindLabels(word, is_first);
    is_first = false;
    if (chars.empty()) {
      labels_.clear();
      at_sentence_start_ = false;
    } else {
      labels_.insert(labels_.end(), chars.begin(), chars.end());
      labels_.push_back(boundary_label_);
    }
  }
}

// A spelling is known if the unigram state can spell it up to the boundary. Two known spellings of
// a first word are compared from the start state instead. As Cost follows no back-off, both may be
// infinite there, and the written form stays.
std::vector<int32_t> CharLmWordContext::FindLabels(const std::string& word, bool is_first) {
  std::vector<int32_t> chars = CharLabels(word);
  const bool is_known = Cost(unigram_state_, chars) != kInfinity;
  if (is_known && !is_first) return chars;
  std::vector<int32_t> lower = CharLabels(caser_->ToLower(word));
  if (Cost(unigram_state_, lower) == kInfinity) lower.clear();
  if (!is_known) return lower;
  const bool lower_is_likelier =
      !lower.empty() && lower != chars && Cost(start_state_, lower) < Cost(start_state_, chars);
  return lower_is_likelier ? lower : chars;
}

// Empty when one of the characters is unknown.
std::vector<int32_t> CharLmWordContext::CharLabels(std::string_view word) const {
  std::vector<int32_t> labels;
  while (!word.empty()) {
    // substr shortens the piece when the last character is incomplete, so the size of the piece,
    // not the announced length, must be removed below.
    const std::string_view character = word.substr(0, Utf8CharLength(word[0]));
    const int32_t label = word_symbols_->Find(character);
    if (label == kNoSymbol) return {};
    labels.push_back(label);
    word.remove_prefix(character.size());
  }
  return labels;
}

// What a word costs from a state on: its characters and the boundary after them.
float CharLmWordContext::Cost(int32_t state, const std::vector<int32_t>& labels) {
  // No labels stand for a word that cannot be spelt, which must not pass for the price of a lone
  // boundary.
  if (labels.empty()) return kInfinity;
  float cost = 0;
  const auto step = [this, &state, &cost](int32_t label) {
    matcher_.SetState(state);
    if (!matcher_.Find(label)) return false;
    cost += matcher_.Value().weight.Value();
    state = matcher_.Value().nextstate;
    return true;
  };
  // The boundary is tried only after every character has found its arc, so a mere prefix of a word
  // costs infinity.
  return std::all_of(labels.begin(), labels.end(), step) && step(boundary_label_) ? cost
                                                                                  : kInfinity;
}

const StdVectorFst& CharLmWordContext::lattice() { return NoLattice(); }

BiseSubwordContext::BiseSubwordContext(Mode mode, const ::fst::SymbolTable* word_symbols,
                                       const ::fst::Fst<StdArc>* lm, const FstModelParams& params,
                                       std::unique_ptr<CaserInterface> caser)
    : mode_(mode),
      begin_prefix_(params.bise_begin_prefix()),
      inside_prefix_(params.bise_inside_prefix()),
      end_prefix_(params.bise_end_prefix()),
      singleton_prefix_(params.bise_singleton_prefix()),
      max_segment_length_(params.bise_context_window() >= 1 ? params.bise_context_window()
                                                            : kMaxSegmentLength),
      word_symbols_(word_symbols),
      lm_(lm),
      caser_(CaserOrDefault(std::move(caser))),
      unigram_state_(FindBackOffOfStart(*lm)) {
  // A model without a start is let through; ShortestLmPath then finds no labels.
  CHECK(unigram_state_ != kNoStateId || lm->Start() == kNoStateId) << "Missing unigram state";
}

void BiseSubwordContext::SetText(std::string_view text) {
  if (text == text_) return;
  text_ = text;
  labels_.clear();
  labels_computed_ = false;
  std::vector<std::string> words = SplitContext(text_, &at_sentence_start_);
  for (std::string& word : words) {
    // The mark takes three bytes in UTF-8. A word made of it alone becomes empty, and AddWord
    // passes over it.
    if (EndsWithZeroWidthSpace(word)) word.resize(word.size() - 3);
  }
  BuildLattice(words, &lattice_);
}

const std::vector<int32_t>& BiseSubwordContext::labels() {
  // Relies on the lattice and the sentence start of the last SetText, which also resets the flag.
  if (!labels_computed_) ShortestLmPath(lattice_, &labels_, nullptr);
  labels_computed_ = true;
  return labels_;
}

// Adds the segments of one word to a lattice, whose states are the places between characters.
class BiseSubwordContext::LatticeBuilder {
 public:
  // Clearing the lattice makes its first state 0, and each character adds one more, so state
  // word_start_ + i is the place after i characters of the current word. Neighbouring words share
  // a state: "ab cd" has states 0 to 4, with the border at 2. `reached_` is indexed by the same
  // numbers.
  LatticeBuilder(const BiseSubwordContext& context, StdVectorFst* lattice)
      : context_(context), lattice_(lattice) {
    lattice_->DeleteStates();
    last_ = word_start_ = lattice_->AddState();
    lattice_->SetStart(last_);
    reached_.push_back(true);
  }

  void AddWord(const std::string& word, bool is_first) {
    const Characters characters(word);
    if (characters.count() == 0) return;
    // Only the first word may stand for its lower-case form.
    const std::string lower = is_first ? context_.caser_->ToLower(word) : word;
    const bool is_lower = lower == word;
    const Characters lower_characters(lower);
    const auto lower_span = [&](int begin, int end) {
      if (is_lower) return std::string();
      std::string span;
      // Lower-casing may change the number of characters. Places in the two forms then no longer
      // match, and the piece is lower-cased by itself.
      if (lower_characters.count() == characters.count()) span = lower_characters.Span(begin, end);
      return span.empty() ? context_.caser_->ToLower(characters.Span(begin, end)) : span;
    };

    for (int end = 1; end <= characters.count(); ++end) {
      lattice_->AddState();
      reached_.push_back(false);
      for (int begin = std::max(0, end - context_.max_segment_length_); begin < end; ++begin) {
        const int32_t place = word_start_ + begin;
        const int32_t from = reached_[place] ? place : last_;  // over characters without segments
        // An unreached place is replaced by the last reached state. If that lies beyond the place,
        // the segment would overlap one already used. If it lies before, the arc leaps over a gap,
        // which strict mode refuses. In "abc" with segments for "a" and "c" only, the arc for "c"
        // runs from state 1 to 3.
        if (from > place || (from < place && context_.mode_ == Mode::kStrict)) continue;
        const std::string piece = characters.Span(begin, end);
        // Characters are measured by their first byte alone, so the bytes after it still need
        // checking.
        if (!IsStructurallyValidUtf8(piece)) continue;
        // If the last character was cut short, no segment counts as ending the word.
        const bool ends_word = characters.offsets[end] == word.size();
        const std::string& prefix = context_.Prefix(begin == 0, ends_word);
        AddSegment(prefix + piece, from, word_start_ + end);
        const std::string lower_piece = lower_span(begin, end);
        // Equal pieces would give two arcs with the same label.
        if (!lower_piece.empty() && lower_piece != piece) {
          AddSegment(prefix + lower_piece, from, word_start_ + end);
        }
      }
    }
    const int32_t word_end = word_start_ + characters.count();
    // No segment was found in this word. An epsilon arc crosses it without adding a label, so the
    // labels of the words before it are kept.
    if (last_ == word_start_ && context_.mode_ == Mode::kContext) AddArc(0, last_, word_end);
    word_start_ = word_end;
  }

  void Finish() {
    // In strict mode a gap keeps last_ behind for good; no state becomes final, and Connect
    // removes them all. Context mode ends at the last reached state and so drops an uncovered
    // tail. Connect may renumber states, so nothing can be added after it.
    const bool is_covered = last_ == word_start_;
    if (is_covered || context_.mode_ == Mode::kContext) lattice_->SetFinal(last_);
    ::fst::Connect(lattice_);
  }

 private:
  void AddSegment(const std::string& symbol, int32_t from, int32_t to) {
    const int32_t label = context_.word_symbols_->Find(symbol);
    if (label != kNoSymbol) AddArc(label, from, to);
  }

  void AddArc(int32_t label, int32_t from, int32_t to) {
    // The arcs cost nothing here; the searches bring in the weights. Ends are tried in rising
    // order, so last_ never moves back.
    lattice_->AddArc(from, StdArc(label, label, 0, to));
    reached_[to] = true;
    last_ = to;
  }

  const BiseSubwordContext& context_;
  StdVectorFst* const lattice_;
  std::vector<bool> reached_;
  int32_t word_start_;
  int32_t last_;  // the last state that was reached
};

// In "abc", the whole word takes the singleton prefix, "ab" the begin prefix, "b" the inside
// prefix and "bc" the end prefix.
const std::string& BiseSubwordContext::Prefix(bool begins_word, bool ends_word) const {
  if (begins_word) return ends_word ? singleton_prefix_ : begin_prefix_;
  return ends_word ? end_prefix_ : inside_prefix_;
}

void BiseSubwordContext::BuildLattice(const std::vector<std::string>& words,
                                      StdVectorFst* lattice) const {
  // No words leave no states, and words without characters leave one. Both searches take fewer
  // than two states to mean that there is no path.
  if (words.empty()) {
    lattice->DeleteStates();
    return;
  }
  LatticeBuilder builder(*this, lattice);
  for (size_t i = 0; i < words.size(); ++i) builder.AddWord(words[i], i == 0);
  builder.Finish();
}

void BiseSubwordContext::ShortestLmPath(const StdVectorFst& lattice, std::vector<int32_t>* labels,
                                        float* cost) const {
  labels->clear();
  if (cost != nullptr) *cost = kInfinity;
  if (lattice.NumStates() < 2) return;
  // The wrapper changes where the walk begins without touching the model. Starting at the unigram
  // state saves text from mid-sentence the back-off weight of the start state.
  const speech::MutableStartFst<StdArc> lm(*lm_,
                                           at_sentence_start_ ? lm_->Start() : unigram_state_);
  const ::fst::ComposeFst<StdArc> composed(lattice, lm);
  if (composed.Start() == kNoStateId || composed.NumArcs(composed.Start()) == 0) return;

  using Queue = ::fst::NaturalShortestFirstQueue<int32_t, StdArc::Weight>;
  std::vector<StdArc::Weight> distance;
  // The queue orders states by this very vector, which ShortestPath fills in as it goes, so both
  // must be handed over together.
  Queue queue(distance);
  // Stopping at the first path is right only because the queue yields the nearest state first,
  // which presumes that no weight is negative.
  const ::fst::ShortestPathOptions<StdArc, Queue, ::fst::AnyArcFilter<StdArc>> options(
      &queue, ::fst::AnyArcFilter<StdArc>(), /*nshortest=*/1, /*unique=*/false,
      /*has_distance=*/false, /*delta=*/1e-6, /*first_path=*/true);
  StdVectorFst path;
  ::fst::ShortestPath(composed, &path, &distance, options);
  if (path.Start() != kNoStateId) ReadPath(path, labels, cost);
}

void BiseSubwordContext::FewestSegmentsPath(const StdVectorFst& lattice,
                                            std::vector<int32_t>* labels) const {
  labels->clear();
  if (lattice.NumStates() < 2) return;
  // All arcs of the lattice weigh 0, so every cut would tie. Adding 1 to each makes the shortest
  // path the one with the fewest segments.
  StdVectorFst counted, path;
  ::fst::ArcMap(lattice, &counted, ::fst::TimesMapper<StdArc>(1));
  ::fst::ShortestPath(counted, &path);
  ReadPath(path, labels, nullptr);
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
