/*
 * Gives a keyboard search a fixed table of word costs in place of real user models. The table set
 * by set_costs is read in two ways: Lm looks up single labels while words are scored, and
 * PredictNextWords returns it whole. Context plays no part, so there is a single state, 0.
 */
#ifndef TESTING_USER_WORDS_H_
#define TESTING_USER_WORDS_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/rescoring/keyboard-weight-combiner.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace fixtures {

// Stands for the user's own models: words with a cost each, whatever the context.
class UserWords : public speech_decoder::keyboard::RescoringModel {
 public:
  using Costs = std::map<int32_t, float>;  // by label

  // Lm only stores the reference here and reads the costs later. It stays tied to this very
  // object, which therefore must not change its address.
  UserWords() : components_(std::make_unique<Lm>(this), MakeCombiner()) {}

  // Replaces the whole table; Lm sees the new costs from its next lookup on.
  void set_costs(Costs costs) { costs_ = std::move(costs); }

  bool Init(const speech_decoder::RescoringLmParams&) override { return true; }
  speech_decoder::RescoringComponents* components() const override { return &components_; }
  void SetContext(const std::vector<int32_t>&, bool) override {}
  int32_t ContextState(const std::vector<int32_t>&, bool) override { return 0; }
  bool CheckContext(const std::vector<int32_t>&, bool) override { return true; }
  Costs PredictNextWords(const std::vector<int32_t>&, bool) override { return costs_; }

 private:
  class Lm : public speech_decoder::RescoringLm {
   public:
    explicit Lm(const UserWords* words) : words_(*words) {}
    int32_t ContextState() const override { return 0; }
    // With costs {{7, 2.5}}, label 7 appends 2.5 to the scores and keeps the state. Label 8
    // returns false and leaves both outputs untouched.
    bool ScoreNextWord(int32_t state, int32_t label, float, std::vector<float>* scores,
                       int32_t* next_state) override {
      const auto found = words_.costs_.find(label);
      if (found == words_.costs_.end()) return false;
      scores->push_back(found->second);
      *next_state = state;
      return true;
    }

   private:
    util::Status InitializeLm(const speech_decoder::RescoringLmParams&) override { return {}; }
    const UserWords& words_;
  };

  static std::unique_ptr<speech_decoder::WeightCombiner> MakeCombiner() {
    speech_decoder::WeightCombinationParams params;
    params.set_positive_biasing(true);
    // Each list has one entry, for the one Lm in the components.
    return std::make_unique<keyboard::decoder::KeyboardWeightCombiner>(
        std::vector<std::string>{"user"}, std::vector{params}, std::vector<float>{6},
        keyboard::decoder::fst::WORD_LM);
  }

  Costs costs_;
  // Mutable because components() is const but hands out a pointer through which callers may change
  // it.
  mutable speech_decoder::RescoringComponents components_;
};

}  // namespace fixtures

#endif  // TESTING_USER_WORDS_H_
