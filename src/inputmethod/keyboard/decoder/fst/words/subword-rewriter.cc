/*
 * Joins the pieces of a compound word and, where rules ask for it, decides which pieces start with
 * a capital. AddSubword checks that a piece binds to the one before, updates the binding state and
 * only then calls the virtual Append, which adds the text and may also record the piece and run
 * the rules that are due. The rules work on the recorded pieces and change the text only when a
 * piece leaves that record. Recorded offsets point into the caller's string, so the same string
 * has to be passed, otherwise unaltered, until Reset.
 */
#include "inputmethod/keyboard/decoder/fst/words/subword-rewriter.h"

#include <algorithm>
#include <utility>

#include "absl/strings/match.h"
#include "base/strings.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using Rules = fst::FstModelParams::CompoundCapitalizationRules;
using Literal = Rules::Literal;

std::string_view FirstCharacter(std::string_view text) {
  return text.empty() ? text : text.substr(0, Utf8CharLength(text[0]));
}

// What a rule can ask about a piece of a group.
struct PieceFacts {
  bool upper;
  bool is_first;
  bool is_last;
  bool first_is_upper;
  bool last_is_upper;
};

bool Holds(const Literal& literal, const PieceFacts& facts) {
  const auto condition = [&facts](Literal::Kind kind) {
    switch (kind) {
      case Literal::PIECE_CAPITALIZED:
        return facts.upper;
      case Literal::IS_FIRST_PIECE:
        return facts.is_first;
      case Literal::IS_LAST_PIECE:
        return facts.is_last;
      case Literal::FIRST_PIECE_CAPITALIZED:
        return facts.first_is_upper;
      case Literal::LAST_PIECE_CAPITALIZED:
        return facts.last_is_upper;
      default:
        return false;
    }
  };
  // An unknown kind is false, so its negation holds.
  return condition(literal.kind()) != literal.negated();
}

bool Holds(const Rules::GroupRule& rule, const PieceFacts& facts) {
  // Terms are alternatives, and the literals of a term must all hold. A rule without terms makes
  // pieces small; a term without literals makes them capital.
  return std::any_of(rule.terms().begin(), rule.terms().end(), [&facts](const Rules::Term& term) {
    return std::all_of(term.literals().begin(), term.literals().end(),
                       [&facts](const Literal& literal) { return Holds(literal, facts); });
  });
}

void AddLiteral(Literal::Kind kind, Rules::Term* term) { term->add_literals()->set_kind(kind); }

// The first piece up to a hyphen is written like the last one, the others small.
void AddHyphenRule(Rules* rules) {
  Rules::GroupRule* rule = rules->add_group_rules();
  rule->add_joiners("-");
  Rules::Term* term = rule->add_terms();
  AddLiteral(Literal::IS_FIRST_PIECE, term);
  AddLiteral(Literal::LAST_PIECE_CAPITALIZED, term);
}

}  // namespace

SubwordRewriter::SubwordRewriter(std::unique_ptr<TokenBindingTypeDecoderInterface> decoder)
    : decoder_(decoder ? std::move(decoder) : std::make_unique<WordBindingTypeDecoder>()) {}

void SubwordRewriter::Reset() {
  open_type_ = 0;
  num_pieces_ = 0;
}

bool SubwordRewriter::AddSubword(std::string_view piece, std::string* word) {
  if (IsComplete()) return false;
  const auto [prefix, suffix] = decoder_->DecodeBindingTypes(piece);
  if (prefix != open_type_) return false;
  // Has to be set, with the count, before Append: NumRulesToRun asks IsComplete() to learn whether
  // this piece ends the word.
  open_type_ = suffix;
  ++num_pieces_;
  Append(decoder_->StripBindingMarkers(piece), word);
  return true;
}

void SubwordRewriter::Append(std::string_view piece, std::string* word) { word->append(piece); }

CompoundSubwordRewriter::CompoundSubwordRewriter(std::string_view marker_characters)
    : SubwordRewriter(std::make_unique<CompoundBindingTypeDecoder>(marker_characters)) {}

CaseModifyingCompoundSubwordRewriter::CaseModifyingCompoundSubwordRewriter(
    std::string_view marker_characters, const Rules& rules, std::unique_ptr<CaserInterface> caser)
    : CompoundSubwordRewriter(marker_characters),
      rules_(rules),
      caser_(caser ? std::move(caser) : MakeCaser("")),
      next_start_(rules.group_rules_size()) {}

void CaseModifyingCompoundSubwordRewriter::Reset() {
  CompoundSubwordRewriter::Reset();
  pieces_.clear();
  std::fill(next_start_.begin(), next_start_.end(), 0);
}

// All of them at the end of the word, else those whose group ends with this piece and the ones
// before them.
int CaseModifyingCompoundSubwordRewriter::NumRulesToRun(std::string_view piece) const {
  if (IsComplete()) return rules_.group_rules_size();
  for (int i = 0; i < rules_.group_rules_size(); ++i) {
    for (const std::string& joiner : rules_.group_rules(i).joiners()) {
      // An empty joiner would match every piece and end a group at each one.
      if (!joiner.empty() && absl::EndsWith(Sv(piece), joiner)) return i + 1;
    }
  }
  return 0;
}

void CaseModifyingCompoundSubwordRewriter::Append(std::string_view piece, std::string* word) {
  const std::string_view first = FirstCharacter(piece);
  // A character that ToUpper leaves unchanged counts as a capital, even if it is not a letter.
  const bool upper = !first.empty() && caser_->ToUpper(first) == first;
  pieces_.push_back({word->size(), upper, upper});
  word->append(piece);

  const int num_rules = NumRulesToRun(piece);
  for (int rule = 0; rule < num_rules; ++rule) ApplyRule(rule, word);
  // The next group begins after what is left in pieces_, which the rules may just have shortened.
  std::fill_n(next_start_.begin(), num_rules, pieces_.size());
}

void CaseModifyingCompoundSubwordRewriter::ApplyRule(int rule, std::string* word) {
  const size_t start = next_start_[rule];
  if (start >= pieces_.size()) return;
  const bool is_last_rule = rule + 1 == rules_.group_rules_size();
  const size_t last = pieces_.size() - 1;
  const bool first_is_upper = pieces_[start].upper;
  const bool last_is_upper = pieces_[last].upper;
  // Goes backwards so that pieces can be popped off the end, and so that a change in byte length,
  // as from ß to SS, does not shift the offsets still to be used.
  for (size_t i = last + 1; i-- > start;) {
    Piece& piece = pieces_[i];
    piece.upper = Holds(rules_.group_rules(rule),
                        {piece.upper, i == start, i == last, first_is_upper, last_is_upper});
    // The head of the group stays for later rules with its new case noted only in upper; the text
    // changes when the last rule gets to it.
    if (i == start && !is_last_rule) continue;
    if (piece.upper != piece.was_upper) Recase(piece, word);
    pieces_.pop_back();
  }
}

void CaseModifyingCompoundSubwordRewriter::Recase(const Piece& piece, std::string* word) const {
  const std::string first(FirstCharacter(std::string_view(*word).substr(piece.offset)));
  word->replace(piece.offset, first.size(),
                piece.upper ? caser_->ToUpper(first) : caser_->ToLower(first));
}

std::unique_ptr<SubwordRewriter> MakeSubwordRewriter(const fst::FstModelParams& params) {
  const std::string& markers = params.marker_characters();
  if (params.lm_type() != fst::WORD_LM || markers.empty()) return nullptr;
  Rules rules = params.compound_capitalization_rules();
  if (rules.group_rules_size() == 0) {
    switch (params.compound_capitalization_mode()) {
      case fst::NO_COMPOUND_RULES:
        return std::make_unique<CompoundSubwordRewriter>(markers);
      case fst::HYPHEN_COMPOUND_RULES:
        // As the only rule it is also the last, so each hyphen group is settled at once: e- and
        // Mail give e-Mail.
        AddHyphenRule(&rules);
        break;
      case fst::EXTENDED_HYPHEN_COMPOUND_RULES:
        AddHyphenRule(&rules);
        // Without joiners this rule runs only at the end of the word, over the heads that the
        // hyphen rule kept. For e- and Mail the last head is capital, so both become capital:
        // E-Mail.
        AddLiteral(Literal::LAST_PIECE_CAPITALIZED, rules.add_group_rules()->add_terms());
        break;
    }
  }
  return std::make_unique<CaseModifyingCompoundSubwordRewriter>(markers, rules, nullptr);
}

}  // namespace decoder
}  // namespace keyboard
