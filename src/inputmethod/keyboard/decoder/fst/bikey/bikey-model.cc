/*
 * Turns a keyboard layout and cost parameters into tables that are mostly indexed by label, and
 * answers the search's questions about frames from them. Setting a layout builds the keyboard
 * first, then the labels, then what depends on both. Frames are numbered from the start of the
 * input, so a lookup subtracts those already released, and asking for a released frame gives
 * kImpossible. Touch points and frames are related by marks, which hold how many frames there are
 * after each point.
 */
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"

#include <algorithm>

#include "base/logging.h"
#include "i18n/utf8/case_mapping.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using speech_decoder::keyboard::kImpossible;
using speech_decoder::keyboard::kNumSpecialLabels;

constexpr float kNearSpaceInKeyHeights = 1.8f;

// Caps every cost parameter, so that sums of them stay numbers.
BikeyModelParams CapCosts(BikeyModelParams params) {
  using P = BikeyModelParams;
  // Only values above the limit are written back, so infinity becomes kImpossible while negative
  // costs and unset fields stay as they are. A cost parameter that is missing from the list below
  // is not capped.
  const auto cap = [&params](float (P::*get)() const, void (P::*set)(float)) {
    if ((params.*get)() > kImpossible) (params.*set)(kImpossible);
  };
  cap(&P::spatial_score_scale, &P::set_spatial_score_scale);
  cap(&P::max_key_cost, &P::set_max_key_cost);
  cap(&P::pair_cost, &P::set_pair_cost);
  cap(&P::omission_cost, &P::set_omission_cost);
  cap(&P::transposition_cost, &P::set_transposition_cost);
  cap(&P::separator_cost, &P::set_separator_cost);
  cap(&P::gesture_special_cost_1, &P::set_gesture_special_cost_1);
  cap(&P::tap_special_cost_1, &P::set_tap_special_cost_1);
  cap(&P::gesture_special_cost_2, &P::set_gesture_special_cost_2);
  cap(&P::tap_special_cost_2, &P::set_tap_special_cost_2);
  cap(&P::lattice_literals_start_penalty, &P::set_lattice_literals_start_penalty);
  cap(&P::near_space_silence_cost, &P::set_near_space_silence_cost);
  cap(&P::gesture_score_weight, &P::set_gesture_score_weight);
  return params;
}

int32_t FindSilenceLabel(const ::fst::SymbolTable& key_symbols) {
  // Find() gives -1 for a missing symbol, so a symbol table without silence ends the process here.
  // The label depends on the symbols alone and therefore stays valid when the layout changes.
  const int64_t silence = key_symbols.Find(speech_decoder::keyboard::kSilenceSymbol);
  CHECK_GE(silence, 0);
  return speech_decoder::keyboard::KeyPairLabels(key_symbols)
      .Label(speech_decoder::keyboard::kNoPreviousKey, static_cast<int32_t>(silence));
}

}  // namespace

BikeyModel::BikeyModel(const KeyboardLayout& layout, const BikeyModelParams& params,
                       const ::fst::SymbolTable& key_symbols)
    : params_(CapCosts(params)),
      key_symbols_(key_symbols.Copy()),
      silence_label_(FindSilenceLabel(key_symbols)) {
  FillSpecialCosts();
  SetKeyboardLayout(layout);
}

// Special labels that are not named here stay kImpossible. The initial costs are copied once the
// others are complete and then differ only in tap[1]; a gesture has the same costs in both.
void BikeyModel::FillSpecialCosts() {
  special_costs_.tap.fill(kImpossible);
  special_costs_.tap[0] = params_.tap_special_cost_1();
  special_costs_.tap[1] = params_.tap_special_cost_2();
  special_costs_.tap[kSpatialWeight] = params_.lattice_literals_start_penalty();
  special_costs_.gesture.fill(kImpossible);
  special_costs_.gesture[0] = params_.gesture_special_cost_1();
  special_costs_.gesture[1] = params_.gesture_special_cost_2();
  initial_special_costs_ = special_costs_;
  initial_special_costs_.tap[1] = kImpossible;
}

// The order matters: the labels are made from the new keyboard, which may be null, and the Fill
// steps read the labels. A second call replaces all tables, and the number of labels may change
// with them.
void BikeyModel::SetKeyboardLayout(const KeyboardLayout& layout) {
  keyboard_ = Keyboard::Create(layout);
  labels_ = std::make_unique<BikeyLabels>(keyboard_.get(), params_, *key_symbols_);
  FillProperties();
  FillFixedFrames();
  FillGestureCosts();
  FindCodes();
}

void BikeyModel::FillProperties() {
  using namespace speech_decoder::keyboard;  // the bits
  const int32_t num_labels = labels_->size();
  properties_.assign(num_labels, 0);
  context_free_labels_.resize(num_labels);
  for (int32_t label = 0; label < num_labels; ++label) {
    const BikeyLabels::Keys keys = labels_->keys(label);
    const int32_t previous = labels_->previous_symbol(label);
    uint8_t& bits = properties_[label];
    if (previous == 0 || previous == 3) bits |= kDirectAdvance;
    if (keys.previous == kWordStart) bits |= kNoLoop | kNoOmission;
    if (keys.current == kSilence) bits |= kNoOmission;
    if (keys.previous == kSilence) bits |= kLookaheadStop;
    // The number of the previous symbol is the offset of a label among those of the same key.
    // Taking it away leads to the key after no key: with previous symbol 11, label - 11. Labels
    // with previous symbol 2 or 3 stand for themselves.
    const bool has_previous = previous > 0 && previous != 2 && previous != 3;
    context_free_labels_[label] = has_previous ? label - previous : label;
  }
}

// Between words, a key leads to silence in the first separator frame and a word may begin after the
// second. With a separator cost, the key before a space may also go on as if there were no space.
void BikeyModel::FillFixedFrames() {
  const int32_t num_labels = labels_->size();
  const float separator_cost = params_.separator_cost();
  first_separator_.assign(num_labels, kImpossible);
  word_end_.assign(num_labels, kImpossible);
  second_separator_.assign(num_labels, kImpossible);
  after_space_.assign(num_labels, kImpossible);
  free_.assign(num_labels, 0);
  for (int32_t label = 2; label < num_labels; ++label) {
    const BikeyLabels::Keys keys = labels_->keys(label);
    if (keys.current == kNoKey) continue;
    const bool is_silence = keys.current == kSilence;
    const int32_t previous = labels_->previous_symbol(label);
    if (previous == 0 || previous == 3) {
      if (is_silence || separator_cost < kImpossible) second_separator_[label] = 0;
    } else if (keys.previous != kNoKey) {
      // With a separator cost of 5, "b" after "a" costs 5 in the first separator frame and 0 in
      // the second, while silence after "a" costs 0 in both.
      first_separator_[label] = is_silence ? 0 : separator_cost;
      if (is_silence) word_end_[label] = 0;
      second_separator_[label] = 0;
      if (!is_silence) after_space_[label] = 0;
    }
  }
  second_separator_[silence_label_] = 0;
  // The loop fills after_space_ only for keys that follow another one, so silence after no key
  // needs its own entry.
  after_space_[silence_label_] = 0;
}

void BikeyModel::FillGestureCosts() {
  const auto set = [this](const BikeyLabels::Entry& entry, LabelCosts* costs) {
    (*costs)[entry.label] = labels_->TransitionCost(entry.alternate, entry.current, kNoKey, 0);
  };
  const int num_keys = keyboard_ == nullptr ? 0 : keyboard_->size();
  gesture_ends_.assign(labels_->size(), kImpossible);
  for (const BikeyLabels::Entry& entry : labels_->context_free()) {
    if (entry.current >= 0) set(entry, &gesture_ends_);  // silence is no place on the way
  }
  // The middle of a gesture allows what its ends allow, so the copy has to wait until the loop
  // above is done. Pairs are then added, except those with a key index beyond the keys of the
  // layout.
  gesture_middle_ = gesture_ends_;
  for (const BikeyLabels::Entry& entry : labels_->pairs()) {
    if (entry.previous < num_keys && entry.current < num_keys) set(entry, &gesture_middle_);
  }
}

void BikeyModel::FindCodes() {
  known_codes_.clear();
  for (const auto& item : *key_symbols_) {
    int32_t codepoint;
    DecodeUtf8Checked(item.Symbol(), &codepoint);
    // Codes are kept in lower case, so "É" is found as "é" and a lookup has to use lower case too.
    known_codes_.insert(SimpleLowerCase(codepoint));
  }
  near_space_codes_.clear();
  if (keyboard_ == nullptr) return;
  const int space = keyboard_->GetKeyIndex(' ');
  if (space < 0) {
    // Without a space key there is no distance to measure, so these letters stand in for its
    // neighbours.
    near_space_codes_ = {'c', 'v', 'b', 'n'};
    return;
  }
  for (int key = 0; key < keyboard_->size(); ++key) {
    if (key != space &&
        keyboard_->Distance(key, space) < kNearSpaceInKeyHeights * keyboard_->key_height()) {
      near_space_codes_.insert(keyboard_->code(key));
    }
  }
}

// Forgets the input but keeps the tables of the layout. The frames are plain pointers and are
// dropped along with the arrays the model owns.
void BikeyModel::Reset() {
  strokes_.clear();
  touches_ = nullptr;
  first_point_ = 0;
  owned_frames_.clear();
  frames_.clear();
  num_released_ = 0;
  is_gesture_.clear();
  point_marks_.clear();
}

const float* BikeyModel::FrameCosts(int32_t frame) const {
  // After 5 released frames, frame 5 is at index 0, and frame 4 gives -1 and is refused.
  const int32_t i = frame - num_released_;
  if (i >= 0 && i < static_cast<int32_t>(frames_.size())) return frames_[i];
  LOG(ERROR) << "Invalid frame index";
  return nullptr;
}

float BikeyModel::StayCost(int32_t frame, int32_t label) const {
  const float* const costs = FrameCosts(frame);
  return costs == nullptr ? kImpossible : costs[label];
}

// Advancing costs what the key costs without regard to the one before: "e" after "h" is looked up
// as "e" after no key, in the same frame.
float BikeyModel::AdvanceCost(int32_t frame, int32_t label) const {
  const float* const costs = FrameCosts(frame);
  return costs == nullptr ? kImpossible : costs[context_free_labels_[label]];
}

float BikeyModel::HoldCost(int32_t /*frame*/) const { return kImpossible; }

const float* BikeyModel::SpecialLabelCosts(int32_t frame) const {
  if (boundary_point_ > 0) {
    // No word ends without a key inside of what is committed.
    const int32_t boundary = FrameOfPoint(boundary_point_);
    // A negative boundary means that the first uncommitted point has no mark yet, so every frame
    // still counts as committed.
    if (boundary < 0 || boundary > frame) return InitialSpecialLabelCosts(frame);
  }
  return CostsOf(special_costs_, frame);
}

const float* BikeyModel::InitialSpecialLabelCosts(int32_t frame) const {
  return CostsOf(initial_special_costs_, frame);
}

float BikeyModel::BeamAdjustment(int32_t frame) const {
  const float bound = params_.max_beam_narrowing();
  const int32_t time_limit = params_.beam_narrowing_time_limit();
  // Past the time limit the beam is narrowed as far as allowed, whatever the frame. A limit below
  // 1 turns this off.
  if (time_limit >= 1 && elapsed_ms_ > time_limit) return -bound;
  const int32_t start = params_.beam_narrowing_start_frame();
  const float per_frame = params_.beam_narrowing_per_frame();
  if (!(per_frame < 0) || frame <= start) return 0;
  // With -0.25 per frame from frame 20 and a bound of 3, frame 24 gives -1 and frame 40 gives -3
  // instead of -5.
  return std::max(-bound, std::min(bound, per_frame * (frame - start)));
}

void BikeyModel::ReleaseFramesUpTo(int32_t frame) {
  // Frames are released all at once or not at all; a call for any but the last frame does nothing.
  if (frame != NumFrames() - 1) return;
  // This must come before frames_ is emptied, because NumFrames() adds its size. The total then
  // stays the same, and the marks and gesture flags remain valid.
  num_released_ = NumFrames();
  owned_frames_.clear();
  frames_.clear();
  if (touches_ != nullptr && touches_->is_gesture()) touches_->ReleaseScoreRows();
}

// Here a frame is a count, from 1 to NumFrames(), so its index is one less.
int32_t BikeyModel::PointOfFrame(int32_t frame) const {
  if (frame < 1 || frame > NumFrames()) return -1;
  if (IsGestureFrame(frame - 1)) {
    const int num_points = touches_ == nullptr ? 0 : touches_->size();
    // Samples and frames match one to one only if the whole input is a single finished gesture,
    // which has two more frames than samples.
    return NumFrames() == num_points + 2 && frame <= num_points ? frame : -1;
  }
  // A space shares the mark of the tap before it: with marks 1, 3, 3, 6, frame 3 gives 3 points.
  return static_cast<int32_t>(std::count_if(point_marks_.begin(), point_marks_.end(),
                                            [frame](int32_t mark) { return mark <= frame; }));
}

int32_t BikeyModel::FrameOfPoint(int32_t point) const {
  const bool is_marked = point >= 0 && point < static_cast<int32_t>(point_marks_.size());
  return is_marked ? point_marks_[point] : -1;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
