#include "speech/decoder2/contrib/keyboard/keyboard_search_space.h"

#include <algorithm>

#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace speech_decoder {
namespace keyboard {

using fst::StdArc;

void KeyboardSearchSpace::InitializeSpace(const FstSearchParams& params) {
  const auto& keyboard = params.GetExtension(KeyboardFstDecoderParams::id);
  reset_omission_states_ = keyboard.reset_omission_states();
  enable_first_key_omission_ = keyboard.enable_first_key_omission();
  score_cache_ = dynamic_cast<KeyboardScoreCache*>(inputs_.score_cache);
  CHECK(score_cache_ != nullptr);
  ReadScoreCache();

  const auto& gesture = keyboard.gesture_search_params();
  settings_[0].local_beam = gesture.has_local_beam() ? gesture.local_beam() : params.local_beam();
  settings_[0].max_arcs = gesture.has_max_arcs() ? gesture.max_arcs() : params.max_arcs();
  settings_[1].local_beam = params.local_beam();
  settings_[1].max_arcs = params.max_arcs();
  if (keyboard.has_omission_cost()) settings_[1].omission_cost = keyboard.omission_cost();
}

void KeyboardSearchSpace::ReadScoreCache() {
  has_hold_costs_ = score_cache_->HasHoldCosts();
  direct_advance_all_ = score_cache_->DirectAdvanceForAllKeys();
  label_properties_ = score_cache_->LabelProperties();
  num_labels_ = score_cache_->NumLabels();
  CHECK(label_properties_ != nullptr);
}

void KeyboardSearchSpace::Reset() {
  if (reset_omission_states_) {
    omission_cost_ = kImpossible;
    omission_active_ = false;
  }
  lookahead_beam_ = 0;
  BasicSearchSpace::Reset();
}

void KeyboardSearchSpace::PrepareFrame() {
  ReadScoreCache();
  const InputSettings& settings = settings_[score_cache_->InputTypeIndex(frame_) == 0 ? 0 : 1];
  omission_cost_ = settings.omission_cost;
  omission_active_ = omission_cost_ < kImpossible;
  local_beam_ = settings.local_beam + score_cache_->BeamAdjustment(frame_);
  max_arcs_ = settings.max_arcs;
  // A model may set a beam of 0, which is no range for a histogram.
  if (settings.local_beam > 0) {
    histogram_.Initialize(settings.local_beam, histogram_.num_buckets());
  }
  direct_advance_now_ = direct_advance_all_ || OmitsFirstKey();
  if (OmitsFirstKey()) {
    ExpandOmissions(kImpossible);
    CloseEpsilons(kImpossible, score_cache_->InitialSpecialLabelCosts(frame_));
  }
  lookahead_beam_ = score_cache_->LookaheadBeam(frame_);
}

int32_t KeyboardSearchSpace::ExpandTokens(float beam) {
  const float hold_cost = has_hold_costs_ ? score_cache_->HoldCost(frame_) : kImpossible;
  int32_t num_hyps = 0;
  size_t num_kept = 0;
  for (size_t i = 0; i < states_.size(); ++i) {
    // The arcs lie all over the memory; waiting for them is most of the work.
    if (i + 8 < states_.size()) __builtin_prefetch(states_[i + 8].arcs.data());
    const int32_t count = ExpandState(beam, hold_cost, &states_[i]);
    num_hyps += count;
    if (count == 0) {
      DropState(states_[i]);
    } else {
      KeepState(states_[i], num_kept++);
    }
  }
  states_.resize(num_kept);
  return num_hyps;
}

int32_t KeyboardSearchSpace::ExpandState(float beam, float hold_cost, ActiveState* state) {
  Token own = state->token;
  Token entry = state->BestToken();
  own.cost -= prev_best_;
  entry.cost -= prev_best_;
  const ArcHyp* last = hyps_.data() + state->first_hyp;
  const ArcHyp* const last_end = last + state->num_hyps;
  state->first_hyp = static_cast<int32_t>(next_hyps_.size());
  state->token = state->held = Token();

  if (entry.trace != nullptr && hold_cost < kImpossible && entry.cost + loop_pen_ < beam) {
    state->held = {entry.trace, hold_cost + entry.cost + loop_pen_};
    best_ = std::min(best_, state->held.cost);
  }
  if (entry.trace == nullptr || entry.cost >= beam) {  // only keys entered before can go on
    for (; last != last_end; ++last) {
      if (last->stay.trace != nullptr) ExpandArc(beam, entry, *last->arc, last);
    }
  } else {
    for (const StdArc& arc : state->arcs) {
      const ArcHyp* const hyp = last != last_end && last->arc == &arc ? last++ : nullptr;
      if (!IsScoredKey(arc.ilabel)) continue;
      const float lm_cost = activate_with_lm_ ? arc.weight.Value() : 0;
      if (hyp == nullptr && entry.cost + lm_cost >= beam) continue;
      const bool from_own = has_hold_costs_ && (label_properties_[arc.ilabel] & kUseOwnToken) != 0;
      ExpandArc(beam, from_own ? own : entry, arc, hyp);
    }
  }
  state->num_hyps = static_cast<int32_t>(next_hyps_.size()) - state->first_hyp;
  return state->num_hyps + (state->held.trace != nullptr ? 1 : 0);
}

void KeyboardSearchSpace::ExpandArc(float beam, Token token, const StdArc& arc,
                                    const ArcHyp* last) {
  const uint8_t properties = label_properties_[arc.ilabel];
  Token enter;
  if (token.trace != nullptr && token.cost < beam) {
    enter = {token.trace, token.cost + next_pen_ + arc.weight.Value()};
  }
  const bool direct =
      enter.trace != nullptr && (direct_advance_now_ || (properties & kDirectAdvance) != 0);
  const bool direct_only = direct && !direct_advance_all_;
  const bool lasts = !direct_only && last != nullptr && last->stay.trace != nullptr &&
                     last->stay.cost - prev_best_ < beam;
  if (enter.trace == nullptr && !lasts) return;

  Token stay, advance;
  if (direct || lasts) {
    const float finish = score_cache_->AdvanceCost(frame_, arc.ilabel) + WordPenalty(arc.olabel);
    if (direct && enter.cost + finish < kImpossible) advance = {enter.trace, enter.cost + finish};
    if (lasts) {
      const float stayed = last->stay.cost - prev_best_;
      if (stayed + next_pen_ + finish < advance.cost) {
        advance = {last->stay.trace, stayed + next_pen_ + finish};
      }
      if (stayed + loop_pen_ < enter.cost && (properties & kNoLoop) == 0) {
        enter = {last->stay.trace, stayed + loop_pen_};
      }
    }
  }
  if (!direct_only && enter.trace != nullptr) {
    const float cost = enter.cost + score_cache_->StayCost(frame_, arc.ilabel);
    if (cost < kImpossible) stay = {enter.trace, cost};
  }
  if (stay.trace == nullptr && advance.trace == nullptr) return;
  best_ = std::min(best_, std::min(stay.cost, advance.cost));
  ArcHyp& hyp = next_hyps_.emplace_back();
  hyp.arc = &arc;
  hyp.stay = stay;
  hyp.advance = advance;
}

void KeyboardSearchSpace::AdvanceArcHyps(float threshold) {
  for (const ArcHyp& hyp : hyps_) {
    if (hyp.advance.trace != nullptr) Relax(threshold, hyp.advance, *hyp.arc);
  }
}

void KeyboardSearchSpace::Relax(float threshold, const Token& token, const StdArc& arc) {
  if (token.cost < threshold || (lookahead_beam_ > 0 && token.cost < threshold + lookahead_beam_ &&
                                 LookaheadAccepts(token.trace, arc))) {
    PassToken(token.trace, token.cost, arc);
  }
}

void KeyboardSearchSpace::CloseFrame(float threshold) {
  const float* const costs = score_cache_->SpecialLabelCosts(std::max(frame_ - 1, 0));
  CloseEpsilons(threshold, costs);
  if (!omission_active_) return;
  ExpandOmissions(threshold);
  CloseEpsilons(threshold, costs);
}

void KeyboardSearchSpace::ExpandOmissions(float threshold) {
  const size_t num_states = states_.size();  // one key at a time: not from the states added here
  for (size_t i = 0; i < num_states; ++i) {
    const Token token = states_[i].token;
    const float omitted = token.cost + omission_cost_;
    if (token.trace == nullptr || !(omitted < threshold)) continue;
    const absl::Span<const StdArc> arcs = states_[i].arcs;
    for (const StdArc& arc : arcs) {
      const float cost = omitted + arc.weight.Value();
      if (MayOmit(arc.ilabel) && cost < threshold) PassToken(token.trace, cost, arc);
    }
  }
}

bool KeyboardSearchSpace::LookaheadAccepts(const Trace* trace, const StdArc& arc) const {
  return PathMatchesFrames(trace, arc.ilabel) && CanGoOn(arc.nextstate);
}

bool KeyboardSearchSpace::PathMatchesFrames(const Trace* trace, int32_t ilabel) const {
  const auto ends_here = [this](int32_t label) {
    return (label_properties_[label] & (kDirectAdvance | kLookaheadStop)) != 0;
  };
  if (trace == nullptr || ends_here(ilabel)) return true;
  for (; trace->prev != nullptr; trace = trace->prev) {
    if (trace->ilabel != 0) {
      const int32_t key = score_cache_->KeyIndex(trace->ilabel);
      const std::vector<bool> keys = score_cache_->FrameKeys(trace->prev->frame);
      if (key < 0 || static_cast<size_t>(key) >= keys.size() || !keys[key]) return false;
    }
    if (ends_here(trace->ilabel)) return true;
  }
  return true;
}

bool KeyboardSearchSpace::CanGoOn(int32_t state) const {
  const std::vector<bool> keys = score_cache_->FrameKeys(frame_ - 1);
  const int32_t num_keys = std::min(score_cache_->NumKeys(), static_cast<int32_t>(keys.size()));
  fst::ArcIterator<fst::Fst<StdArc>> arcs(graph_->fst(), state);
  for (; !arcs.Done(); arcs.Next()) {
    const int32_t key = score_cache_->KeyIndex(arcs.Value().ilabel);
    if (key >= 0 && key < num_keys && keys[key]) return true;
  }
  return false;
}

}  // namespace keyboard
}  // namespace speech_decoder
