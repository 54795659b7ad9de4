/*
 * Splits the engines' responses between a network and a set of rules, and joins the two rankings
 * into one sorted list. The subclasses differ only in their network and in the sources it is
 * given. Their `Create` methods build the network first and give up when it or the definition of
 * the rules is missing.
 */
#include "inputmethod/keyboard/decoder/crank/rankers/composite-rankers.h"

#include <algorithm>
#include <utility>

#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/crank/rankers/candidate-lists.h"
#include "inputmethod/keyboard/decoder/crank/rankers/model-based-rankers.h"
#include "inputmethod/keyboard/decoder/crank/rankers/rule-based-ranker.h"

namespace keyboard::decoder::crank {

CompositeRanker::CompositeRanker(std::unique_ptr<RankerInterface> network,
                                 std::unique_ptr<RankerInterface> rules,
                                 std::vector<Source> sources)
    : network_(std::move(network)), rules_(std::move(rules)), sources_(std::move(sources)) {}

RankerResponse CompositeRanker::Rank(const std::vector<EngineOperationResponse>& responses) const {
  std::vector<EngineOperationResponse> for_network;
  std::vector<EngineOperationResponse> for_rules;
  for (const EngineOperationResponse& response : responses) {
    // A response goes to one side as a whole, judged by its first candidate. One without
    // candidates that isn't the decoder's goes to the rules.
    const bool is_known = IsDecoderResponse(response) ||
                          std::any_of(sources_.begin(), sources_.end(),
                                      [&](Source source) { return IsFrom(response, source); });
    (is_known ? for_network : for_rules).push_back(response);
  }
  RankerResponse result = network_->Rank(for_network);
  // Texts must match exactly here, case included. If both sides have a text, the higher score
  // stays: -1 from the network and -3 from the rules give -1.
  MergeByText(rules_->Rank(for_rules).candidates(), result.mutable_candidates());
  // Candidates that only the rules ranked were appended at the end, whatever their score.
  SortByScore(result.mutable_candidates());
  return result;
}

std::string CompositeRanker::GetDump(bool flag) const {
  return absl::StrCat(network_->GetDump(flag), "\n", rules_->GetDump(flag));
}

std::unique_ptr<DuetRanker> DuetRanker::Create(const RankerDefinition& definition) {
  std::unique_ptr<RankerInterface> network = DuetBaseRanker::Create(definition);
  if (network == nullptr || !definition.has_rule_based_ranker()) return nullptr;
  // Plain `new`, because `std::make_unique` has no access to the inherited protected constructor.
  return std::unique_ptr<DuetRanker>(new DuetRanker(
      std::move(network), std::make_unique<RuleBasedRanker>(definition.rule_based_ranker()),
      {LanguageModelDescriptor::CRANK_TIV_NWP}));
}

std::unique_ptr<TrioRanker> TrioRanker::Create(const RankerDefinition& definition) {
  std::unique_ptr<RankerInterface> network = TrioBaseRanker::Create(definition);
  if (network == nullptr || !definition.has_rule_based_ranker()) return nullptr;
  return std::unique_ptr<TrioRanker>(new TrioRanker(
      std::move(network), std::make_unique<RuleBasedRanker>(definition.rule_based_ranker()),
      {LanguageModelDescriptor::CRANK_TIV_NWP, LanguageModelDescriptor::CRANK_TIV_EMOJI}));
}

}  // namespace keyboard::decoder::crank
