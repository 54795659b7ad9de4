/*
 * Gives tests of the keyboard search its two inputs: a graph that is held in memory and costs that
 * are read from plain tables. The graph takes over a finished automaton, answers questions about
 * its states and makes search spaces that point back to it. The cache is sized once by numbers of
 * frames and labels, after which a test writes the costs it needs straight into the public tables
 * before it searches.
 */
#ifndef TESTING_SEARCH_FIXTURE_H_
#define TESTING_SEARCH_FIXTURE_H_

#include <fst/vector-fst.h>

#include <array>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "speech/decoder2/contrib/keyboard/keyboard_search_space.h"
#include "speech/decoder2/decoder_graph.h"
#include "speech/decoder2/keyboard_score_cache.h"

namespace fixtures {

// A decoder graph that stands in memory as a whole.
class VectorDecoderGraph : public speech_decoder::DecoderGraph {
 public:
  explicit VectorDecoderGraph(fst::StdVectorFst fst) : fst_(std::move(fst)) {}

  std::unique_ptr<speech_decoder::SearchSpaceBase> CreateSearchSpace() override {
    // The search space is given a plain pointer, so the graph has to outlive it.
    return std::make_unique<speech_decoder::keyboard::KeyboardSearchSpace>(this);
  }
  // With `true` the property is worked out from the arcs if it is not known yet.
  bool InputLabelSorted() const override { return fst_.Properties(fst::kILabelSorted, true) != 0; }
  int32_t Start() const override { return fst_.Start(); }
  bool IsFinal(int32_t state) const override {
    // Zero of the tropical weights is infinity, so a state with final cost 0 is final.
    return fst_.Final(state) != fst::TropicalWeight::Zero();
  }
  bool Final(int32_t state, float* weight) const override {
    // Leaves `weight` untouched for a state that is not final.
    if (!IsFinal(state)) return false;
    *weight = fst_.Final(state).Value();
    return true;
  }
  const fst::Fst<fst::StdArc>& fst() const override { return fst_; }

 private:
  const fst::StdVectorFst fst_;
};

// A score cache that answers from tables, which the test fills.
class TableScoreCache : public speech_decoder::keyboard::KeyboardScoreCache {
 public:
  struct Frame {
    std::vector<float> stay;     // by label
    std::vector<float> advance;  // by label
    std::array<float, speech_decoder::keyboard::kNumSpecialLabels> special = {};
    // Unlike the other costs, this one does not start at 0.
    float hold = speech_decoder::keyboard::kImpossible;
    bool tap = true;
  };

  // All costs 0 and no properties.
  TableScoreCache(int32_t num_frames, int32_t num_labels)
      : properties(num_labels), frames(num_frames) {
    // Each frame needs a place for every label, because the lookups below use `at`, which throws
    // outside the table.
    for (Frame& frame : frames) {
      frame.stay.resize(num_labels);
      frame.advance.resize(num_labels);
    }
  }

  void Reset() override {}
  int32_t NumLabels() const override { return static_cast<int32_t>(properties.size()); }
  const uint8_t* LabelProperties() const override { return properties.data(); }
  float StayCost(int32_t frame, int32_t label) const override {
    return frames.at(frame).stay.at(label);
  }
  float AdvanceCost(int32_t frame, int32_t label) const override {
    return frames.at(frame).advance.at(label);
  }
  bool DirectAdvanceForAllKeys() const override { return direct_advance_for_all_keys; }
  const float* SpecialLabelCosts(int32_t frame) const override {
    return frames.at(frame).special.data();
  }
  const float* InitialSpecialLabelCosts(int32_t frame) const override {
    // The first frame has no table of its own; both calls read the same costs.
    return SpecialLabelCosts(frame);
  }
  bool HasHoldCosts() const override { return has_hold_costs; }
  float HoldCost(int32_t frame) const override { return frames.at(frame).hold; }
  int32_t InputTypeIndex(int32_t frame) const override { return frames.at(frame).tap ? 1 : 0; }

  std::vector<uint8_t> properties;  // by label
  std::vector<Frame> frames;
  bool direct_advance_for_all_keys = false;
  // Not derived from the tables: a test that fills in `hold` has to set this as well for
  // `HasHoldCosts` to say so.
  bool has_hold_costs = false;
};

}  // namespace fixtures

#endif  // TESTING_SEARCH_FIXTURE_H_
