#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_HYPOTHESIS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_HYPOTHESIS_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/strings.h"

namespace keyboard {
namespace decoder {
namespace fst {

// One word of a hypothesis: what it says, what was typed for it, the frames it spans and its costs.
struct HypothesisAlignment {
  std::string text;
  std::string second_text;  // the keys typed for it
  int32_t start = 0;
  int32_t end = 0;
  bool is_literal = false;  // kept as typed, not a word of the model
  bool continues = false;   // goes on in the next input
  float spatial_cost = 0;
  float lm_cost = 0;
  std::vector<HypothesisAlignment> parts;
};

// A word or phrase that the decoder proposes. Scores are negated costs: higher is better, and the
// rank of a hypothesis is their sum.
struct FstDecoderHypothesis {
  FstDecoderHypothesis() = default;
  // Joins the texts of the alignment.
  FstDecoderHypothesis(std::vector<HypothesisAlignment> alignment, float spatial_score,
                       float lm_score, bool skip_prefix_check, bool raw_key);

  float score() const { return spatial_score + lm_score; }

  std::string text;
  std::string second_text;
  float spatial_score = 0;
  float lm_score = 0;
  uint8_t decoder_index = 0;  // the language that it comes from
  float spatial_adjustment = 0;
  bool allow_autocorrection = true;
  bool skip_validation = false;
  uint16_t consumed_points = 0;  // touch points that it uses up; 0: all of the input
  bool continues = false;        // its last word goes on in the next input
  std::vector<HypothesisAlignment> alignment;
  bool skip_prefix_check = false;
  bool raw_key = false;
};

// The words with a blank between two of them, except between two in Chinese or Japanese letters.
std::string JoinAlignmentTexts(const std::vector<HypothesisAlignment>& alignment, bool second_text);

// The hypotheses of one decode, one for each text, which can be held to a fixed beginning. Sorted
// once, by Finalize; nothing can be added afterwards.
class FstDecoderHypothesisList {
 public:
  FstDecoderHypothesisList() = default;
  explicit FstDecoderHypothesisList(std::vector<std::string> prefix_words,
                                    bool disable_prefix_check = false);

  // Keeps the better one of two equal texts. `continues` marks a hypothesis whose last word goes on
  // in the next input.
  void Add(FstDecoderHypothesis hypothesis, bool continues);
  void Merge(const FstDecoderHypothesisList& other);

  // Best first.
  void Finalize();

  // Null when empty.
  const FstDecoderHypothesis* Best() const;

  const std::vector<FstDecoderHypothesis>& hypotheses() const { return hypotheses_; }
  const std::vector<std::string>& prefix_words() const { return prefix_words_; }
  bool prefix_check_disabled() const { return prefix_check_disabled_; }

 private:
  bool StripPrefix(FstDecoderHypothesis* hypothesis) const;

  std::vector<FstDecoderHypothesis> hypotheses_;
  StringMap<size_t> index_by_text_;
  std::vector<std::string> prefix_words_;
  bool prefix_check_disabled_ = false;
  bool finalized_ = false;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_HYPOTHESIS_H_
