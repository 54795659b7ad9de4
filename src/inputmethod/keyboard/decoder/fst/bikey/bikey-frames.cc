// How BikeyModel turns touches into frames.
//
// The search wants frames: rows that say what each label costs now. A label is a key after another
// key, since it matters where the finger comes from.
//   - A tap makes one frame, in which the key entered before it is finished. The way from one tap
//     to the next makes another, in which the next key is entered: the distance between touch and
//     key is charged there, and two keys may take each other's place. A word begins there only when
//     the space before it is missing: its first key comes after the silence then.
//   - A blank makes two frames without keys: the word before it ends in the first, the word after
//     it begins behind the second. If blanks may slip into words, each makes a third, in which the
//     next key of such a word is entered.
//   - A gesture makes a frame for each of its samples. The finger is on a key or on its way between
//     two; corners and pauses speak for the key below them. Only the first and the last sample have
//     to be keys. When there are no others, a frame without a sample stands between them, since a
//     key is entered on the way to it.
// All frames of a stroke stay, so that the search can go on when more touches come.

#include <algorithm>
#include <utility>

#include "i18n/utf8/case_mapping.h"
#include "inputmethod/keyboard/decoder/base/touch-utils.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using speech_decoder::keyboard::kImpossible;

constexpr int32_t kSpace = ' ';
constexpr int32_t kWildcard = '*';

// Bounds a cost; a sum that is no number counts as impossible.
float CapCost(float cost) { return cost < kImpossible ? cost : kImpossible; }

// Two strokes of taps are words of their own, unless a space stands between them anyway.
bool NeedsSeparator(const TouchData& before, const TouchData& after) {
  const auto& points = before.touch_points();
  return !before.is_gesture() && !points.empty() && !after.touch_points().empty() &&
         points.rbegin()->tapped_code() != kSpace && after.touch_points(0).tapped_code() != kSpace;
}

}  // namespace

// What the user touched.
struct BikeyModel::Tap {
  int32_t code;
  int key;  // -1 when the keyboard has none with the code
  bool off_keyboard;

  bool Hits(int label_key) const {
    return label_key >= 0 && (label_key == key || (code >= 1 && label_key - kOffKeyboard == code));
  }
};

// What it costs that one touch means a key.
struct BikeyModel::KeyCosts {
  std::vector<float> by_key;
  float off_keyboard;

  float operator[](int key) const {
    return key >= 0 && key < static_cast<int>(by_key.size()) ? by_key[key] : off_keyboard;
  }
};

bool BikeyModel::ComputeScores(const TouchPointRange& range, bool incremental) {
  if (keyboard_ == nullptr || range.empty()) {
    Reset();
    return false;
  }
  boundary_point_ = range.committed_count();
  if (incremental && ExtendLastStroke(range)) return true;
  ScoreAllStrokes(range);
  if (!incremental && !strokes_.back().is_gesture()) AddSeparator();
  return false;
}

bool BikeyModel::AppendStrokes(const TouchPointRange& range) {
  return AppendTouchDataAndUnwarp(&strokes_, range, params_.unwarping_offsets_table(),
                                  static_cast<int>(keyboard_->width()),
                                  static_cast<int>(keyboard_->height()));
}

float BikeyModel::MinSampleDistance() const {
  return params_.decoder_params().min_sample_distance() * keyboard_->key_width();
}

bool BikeyModel::ExtendLastStroke(const TouchPointRange& range) {
  if (touches_ == nullptr) return false;
  const size_t num_strokes = strokes_.size();
  const int num_points = strokes_.back().touch_points_size();
  // A new stroke may need a separator before it.
  if (!AppendStrokes(range) || strokes_.size() != num_strokes) return false;
  const TouchData& stroke = strokes_.back();
  if (num_points == stroke.touch_points_size()) return true;
  // Each sample was scored before it was known where the finger goes next: corners were lost.
  if (stroke.is_gesture() && stroke.touch_points().rbegin()->action() == ACTION_UP) return false;
  const int first = touches_->size();
  touches_->AddPoints(stroke, num_points, MinSampleDistance());
  ScorePoints(first);
  return true;
}

void BikeyModel::ScoreAllStrokes(const TouchPointRange& range) {
  Reset();
  AppendStrokes(range);
  for (size_t i = 0; i < strokes_.size(); ++i) {
    if (i > 0) {
      // Nobody typed a space that could have slipped in.
      if (NeedsSeparator(strokes_[i - 1], strokes_[i])) AddWordEnd();
      first_point_ += strokes_[i - 1].touch_points_size();
    }
    touches_ = std::make_unique<TouchFeatureSequence>(strokes_[i], 0, MinSampleDistance());
    ScorePoints(0);
  }
}

void BikeyModel::ScorePoints(int first) {
  if (touches_->size() == 0) return;
  touches_->Compute(*keyboard_, params_.decoder_params());
  if (touches_->is_gesture()) {
    ScoreGesture(first);
  } else {
    ScoreTaps(first);
  }
}

void BikeyModel::ScoreTaps(int first) {
  const auto is_space = [this](int i) { return touches_->points()[i].tapped_code == kSpace; };
  const int32_t stroke_start = NumFrames();
  for (int i = first; i < touches_->size(); ++i) {
    const int point = first_point_ + i;
    // Points of a gesture before these taps were not marked.
    if (point > static_cast<int>(point_marks_.size())) point_marks_.resize(point, stroke_start);
    const bool after_space = i == 0 || is_space(i - 1);
    if (is_space(i)) {
      if (MayHaveSlipped(i)) {
        AddSeparator();
      } else {
        AddWordEnd();
      }
      // At once, not with the next letter: words that end here end with this span. Behind every
      // space, for several languages go by the frame numbers of one.
      if (params_.separator_cost() < kImpossible) AddFrame(after_space_, false);
      point_marks_.push_back(point == 0 ? 0 : point_marks_.back());
      continue;
    }
    if (i > 0 && !after_space) AddWayToTap(i);
    AddTap(i, after_space);
    point_marks_.push_back(NumFrames());
  }
}

void BikeyModel::ScoreGesture(int first) {
  const bool is_finished = !touches_->IsGestureInProgress();
  const int last = touches_->size() - 1;
  for (int i = first; i <= last; ++i) {
    const bool at_end = i == 0 || (i == last && is_finished);
    if (i == 1 && at_end) AddFrame(gesture_middle_, true);  // a short way, as in "we"
    AddGesturePoint(i, at_end);
  }
  if (!is_finished) return;
  AddFrame(first_separator_, true);
  AddFrame(free_, true);
}

void BikeyModel::AddFrame(const LabelCosts& costs, bool is_gesture) {
  frames_.push_back(costs.data());
  is_gesture_.push_back(is_gesture);
}

BikeyModel::LabelCosts* BikeyModel::AddOwnedFrame(LabelCosts costs, bool is_gesture) {
  owned_frames_.push_back(std::move(costs));
  AddFrame(owned_frames_.back(), is_gesture);
  return &owned_frames_.back();
}

void BikeyModel::AddSeparator() {
  AddFrame(first_separator_, false);
  AddFrame(second_separator_, false);
}

void BikeyModel::AddWordEnd() {
  AddFrame(word_end_, false);
  AddFrame(second_separator_, false);
}

// To look for words across a space takes time, and behind a usual word few are meant.
bool BikeyModel::MayHaveSlipped(int space) const {
  if (!(params_.separator_cost() < kImpossible)) return false;
  if (!is_usual_word_) return true;
  std::vector<int32_t> typed, lower_case;
  const auto& points = touches_->points();
  int first = space;
  while (first > 0 && points[first - 1].tapped_code != kSpace) --first;
  for (int i = first; i < space; ++i) {
    typed.push_back(points[i].tapped_code);
    lower_case.push_back(SimpleLowerCase(points[i].tapped_code));
  }
  return !typed.empty() && !is_usual_word_(CodepointsToUtf8(typed)) &&
         !is_usual_word_(CodepointsToUtf8(lower_case));
}

BikeyModel::Tap BikeyModel::GetTap(int point) const {
  const TouchFeaturePoint& touch = touches_->points()[point];
  const int32_t code = touch.tapped_code;
  Tap tap;
  tap.code = code > 0 ? SimpleLowerCase(code) : code;
  tap.key = keyboard_->GetKeyIndex(tap.code);
  tap.off_keyboard =
      touch.x < 0 || touch.y < 0 || touch.x > keyboard_->key_width() + keyboard_->width() ||
      touch.y > keyboard_->key_height() + keyboard_->height() || (tap.code >= 1 && tap.key < 0);
  return tap;
}

BikeyModel::KeyCosts BikeyModel::GetKeyCosts(int point) const {
  const auto& wildcards = params_.wildcard_codes();
  const Tap tap = GetTap(point);
  const auto is_wildcard = [&](int32_t code) {
    return tap.code == kWildcard &&
           std::find(wildcards.begin(), wildcards.end(), code) != wildcards.end();
  };
  const auto cost = [&](int key) -> float {
    if (!wildcards.empty() && keyboard_->code(key) == kWildcard) return kImpossible;
    if (is_wildcard(keyboard_->code(key))) return 0;
    if (params_.nine_key_layout()) return labels_->IsSameKey(key, tap.key) ? 0 : kImpossible;
    const float score = touches_->KeyScore(point, key);
    if (!(score > -kImpossible)) return kImpossible;
    return std::min(-params_.spatial_score_scale() * score, params_.max_key_cost());
  };
  KeyCosts costs;
  costs.by_key.reserve(keyboard_->size());
  for (int key = 0; key < keyboard_->size(); ++key) costs.by_key.push_back(cost(key));
  costs.off_keyboard = is_wildcard(-1) ? 0 : params_.max_key_cost();
  return costs;
}

// In the frame of a tap, the key that was entered on the way to it is finished, and a word may
// begin.
void BikeyModel::AddTap(int point, bool after_space) {
  LabelCosts& costs = *AddOwnedFrame(LabelCosts(NumLabels(), kImpossible), false);
  const Tap tap = GetTap(point);
  const bool is_wildcard = tap.code == kWildcard && !params_.wildcard_codes().empty();
  if (tap.code >= 1 && !known_codes_.contains(tap.code) && !is_wildcard) return;
  const KeyCosts key_costs = GetKeyCosts(point);

  const bool score_word_start = params_.score_word_start_keys() && !tap.off_keyboard;
  for (const BikeyLabels::Entry& entry : labels_->word_start()) {
    if (!tap.Hits(labels_->keys(entry.label).current)) continue;
    costs[entry.label] = score_word_start ? key_costs[entry.current] : 0;
  }
  if (tap.off_keyboard) {
    for (int32_t label = 2; label < NumLabels(); ++label) {
      const BikeyLabels::Keys keys = labels_->keys(label);
      if (keys.previous == kNoKey && tap.Hits(keys.current)) costs[label] = 0;
    }
    return;
  }
  for (const BikeyLabels::Entry& entry : labels_->context_free()) {
    if (!after_space) {
      costs[entry.label] = 0;
    } else if (entry.current >= 0) {
      costs[entry.label] = CapCost(labels_->TransitionCost(entry.alternate, entry.current, tap.key,
                                                           params_.key_change_cost()) +
                                   key_costs[entry.current]);
    }
  }
  if (after_space || !(params_.pair_cost() < kImpossible)) return;
  std::vector<float> pair_costs;  // by key
  pair_costs.reserve(key_costs.by_key.size());
  for (const float key_cost : key_costs.by_key) {
    pair_costs.push_back(key_cost < kImpossible ? params_.pair_cost() - key_cost : kImpossible);
  }
  for (const BikeyLabels::Entry& entry : labels_->pairs()) {
    costs[entry.label] = pair_costs[entry.current];
  }
}

// The cost of each key after each other one, [previous * number of keys + current], where the last
// previous one stands for all that are off the keyboard. Two keys may have been tapped in the wrong
// order.
std::vector<float> BikeyModel::GetPairCosts(int point, const KeyCosts& key_costs) const {
  const int num_keys = keyboard_->size();
  const KeyCosts earlier_costs = GetKeyCosts(point - 1);
  const float transposition_cost = params_.transposition_cost();
  std::vector<float> costs;
  costs.reserve((num_keys + 1) * num_keys);
  for (int previous = 0; previous <= num_keys; ++previous) {
    for (int current = 0; current < num_keys; ++current) {
      float cost = key_costs.by_key[current];
      if (previous < num_keys && previous != current && cost < kImpossible &&
          transposition_cost < kImpossible) {
        const float gain =
            (earlier_costs.by_key[current] + key_costs.by_key[previous] + transposition_cost) -
            (cost + earlier_costs.by_key[previous]);
        if (gain < 0) cost = std::max(0.0f, cost + gain);
      }
      costs.push_back(cost);
    }
  }
  return costs;
}

// On the way to a tap its key is entered: that is where it is scored, also as one of two keys that
// were tapped in the wrong order.
void BikeyModel::AddWayToTap(int point) {
  LabelCosts& costs = *AddOwnedFrame(LabelCosts(NumLabels(), kImpossible), false);
  const Tap tap = GetTap(point);
  const KeyCosts key_costs = GetKeyCosts(point);
  const float key_change_cost = params_.key_change_cost();

  for (const BikeyLabels::Entry& entry : labels_->word_start()) {
    if (!tap.Hits(labels_->keys(entry.label).current)) continue;
    costs[entry.label] = params_.score_word_start_keys() ? key_costs[entry.current] : 0;
  }
  if (tap.off_keyboard) {
    for (int32_t label = 2; label < NumLabels(); ++label) {
      const BikeyLabels::Keys keys = labels_->keys(label);
      if (keys.previous == kNoKey || !tap.Hits(keys.current)) continue;
      costs[label] = labels_->TransitionCost(labels_->alternate(label), keys.current, tap.key,
                                             key_change_cost);
    }
    return;
  }
  const int num_keys = keyboard_->size();
  const std::vector<float> pair_costs = GetPairCosts(point, key_costs);
  std::vector<float> transition_costs;  // by key
  transition_costs.reserve(num_keys);
  for (int key = 0; key < num_keys; ++key) {
    transition_costs.push_back(labels_->TransitionCost({}, key, tap.key, key_change_cost));
  }
  for (const BikeyLabels::Entry& entry : labels_->pairs()) {
    const float transition_cost =
        entry.alternate ? labels_->TransitionCost(entry.alternate, entry.current, tap.key, 0)
                        : transition_costs[entry.current];
    const int previous = std::min<int>(entry.previous, num_keys);
    costs[entry.label] = CapCost(transition_cost + pair_costs[previous * num_keys + entry.current]);
  }
  for (const BikeyLabels::Entry& entry : labels_->after_silence()) {
    costs[entry.label] = key_costs[entry.current];
  }
  if (near_space_codes_.contains(tap.code)) {
    for (const int32_t label : labels_->to_silence()) {
      costs[label] = params_.near_space_silence_cost();
    }
  }
}

void BikeyModel::AddGesturePoint(int point, bool at_end) {
  LabelCosts& costs = *AddOwnedFrame(at_end ? gesture_ends_ : gesture_middle_, true);
  const float weight = params_.gesture_score_weight();
  const int num_keys = keyboard_->size();
  const auto add = [&costs](int32_t label, float cost) {
    if (costs[label] < kImpossible) costs[label] = CapCost(costs[label] + cost);
  };
  for (const BikeyLabels::Entry& entry : labels_->context_free()) {
    if (entry.current >= 0) add(entry.label, -weight * touches_->KeyScore(point, entry.current));
  }
  if (at_end) return;
  std::vector<float> pair_costs;  // [previous * number of keys + current]
  pair_costs.reserve(num_keys * num_keys);
  for (int previous = 0; previous < num_keys; ++previous) {
    for (int current = 0; current < num_keys; ++current) {
      pair_costs.push_back(-weight * (previous == current
                                          ? touches_->KeyScore(point, current)
                                          : touches_->TransitionScore(point, previous, current)));
    }
  }
  for (const BikeyLabels::Entry& entry : labels_->pairs()) {
    if (entry.previous < num_keys) {
      add(entry.label, pair_costs[entry.previous * num_keys + entry.current]);
    }
  }
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
