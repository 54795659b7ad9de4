/*
 * Scores touches for a search: a network gives each frame a value for every output, and the search
 * asks for costs, which are negated values. `Create` checks that network, symbols and statistics
 * fit together, and a layout must be set before `ComputeScores` gives frames. `ComputeScores`
 * extends or restarts the strokes, runs the engine over the new points in order, puts a separator
 * between strokes and then adjusts each frame for taps or gestures. Only the frames of the latest
 * call are kept, under numbers that go on from call to call until a reset. `Cost`, `HoldCost` and
 * `SpecialLabelCosts` read them by these numbers.
 */
#include "inputmethod/keyboard/spatial_model/neural-spatial-model.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/base/touch-utils.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace spatial_model {
namespace {

using decoder::Key;
using decoder::KeyboardLayout;
using decoder::TouchPoint;
using speech_decoder::kImpossible;
namespace labels = speech_decoder::keyboard;

constexpr float kNever = -kImpossible;  // a value of the network that rules an output out
constexpr int32_t kSpaceCode = ' ';
// The search keeps some arrays over all pairs of keys.
constexpr int64_t kMaxKeySymbols = 2048;

std::string TextOf(int32_t codepoint) {
  std::string text;
  AppendUtf8(codepoint, &text);
  return text;
}

// The output of a symbol, -1 for none.
int32_t FindOutput(const ::fst::SymbolTable& output_syms, const std::string& symbol) {
  const int64_t output = output_syms.Find(symbol);
  // An output indexes the values of a frame, of which there are as many as symbols, so a label
  // beyond that count is treated as missing.
  return output >= 0 && output < static_cast<int64_t>(output_syms.NumSymbols()) ? output : -1;
}

// Labels index `outputs_` and `characters_`, which have `AvailableKey()` entries.
bool HasUsableKeys(const ::fst::SymbolTable& symbols) {
  return std::all_of(symbols.begin(), symbols.end(), [&symbols](const auto& symbol) {
    return symbol.Label() >= 0 && symbol.Label() < symbols.AvailableKey();
  });
}

// Whether the parts of a model fit together, else an ERROR line.
bool Check(const NeuralSpatialModelSerializer& parts) {
  const auto& outputs = parts.output_syms();
  // `AddFrames` copies as many values from the engine as there are output symbols, so the two
  // counts must agree.
  if (parts.nn_config().n_outputs != outputs.NumSymbols()) {
    LOG(ERROR) << "Number of neural network outputs (" << parts.nn_config().n_outputs
               << ") should be equal to number of entries in model_output_syms ("
               << outputs.NumSymbols() << ").";
  } else if (FindOutput(outputs, parts.options().blank_symbol()) < 0) {
    LOG(ERROR) << "Output symbol table doesn't contain blank symbol: "
               << parts.options().blank_symbol();
  } else if (FindOutput(outputs, parts.options().space_symbol()) < 0) {
    LOG(ERROR) << "space_index_ != nlp_fst::kNoSymbol";
  } else if (!HasUsableKeys(parts.key_syms()) || parts.key_syms().AvailableKey() < 1 ||
             parts.key_syms().AvailableKey() > kMaxKeySymbols) {
    LOG(ERROR) << "Key symbols that are no labels of a lexicon.";
  } else {
    return true;
  }
  return false;
}

// One key for each letter, whatever its case and accents: the first one by rows.
KeyboardLayout Normalize(const KeyboardLayout& layout) {
  // The upper row wins, then the key further left. In a full tie the earlier key of the layout
  // stays, as the comparison is strict.
  const auto comes_first = [](const Key* a, const Key* b) {
    return std::make_pair(a->y(), a->x()) < std::make_pair(b->y(), b->x());
  };
  // Keys are known by their address here, so `layout` must not change until the second loop is
  // done.
  std::map<int32_t, const Key*> chosen;
  for (const Key& key : layout.keys()) {
    const Key*& best = chosen[decoder::ToLowerBaseForm(key.code())];
    if (best == nullptr || comes_first(&key, best)) best = &key;
  }
  KeyboardLayout normalized = layout;
  normalized.clear_keys();
  for (const Key& key : layout.keys()) {
    const int32_t code = decoder::ToLowerBaseForm(key.code());
    // The choice comes before the exclusion: if the chosen key is excluded, its letter gets no key
    // at all, even where another key has it.
    if (chosen[code] != &key || key.exclude_from_decoding()) continue;
    Key* const copy = normalized.add_keys();
    *copy = key;
    copy->set_code(code);
  }
  return normalized;
}

// A key's x and y are its centre. Edges count, so a point on a shared border is on both keys.
bool IsOnKey(const TouchPoint& point, const Key& key) {
  return std::abs(point.x() - key.x()) <= key.width() / 2 &&
         std::abs(point.y() - key.y()) <= key.height() / 2;
}

}  // namespace

// Making

std::unique_ptr<NeuralSpatialModel> NeuralSpatialModel::Create(
    const NeuralSpatialModelSerializer* serializer, const Overrides& overrides) {
  CHECK(serializer != nullptr);
  if (!Check(*serializer)) return nullptr;
  auto extractor =
      TouchDataFeatureExtractor::Create(serializer->input_syms(), serializer->options());
  if (extractor == nullptr) return nullptr;
  const int32_t num_features = extractor->num_features();
  // The engine's input and the statistics must be exactly as long as a row, since `AddFrames`
  // scales and copies whole rows. Unusable statistics have 0 features and fail here too.
  if (serializer->nn_config().n_inputs != num_features ||
      InputStatistics(serializer->input_statistics()).num_features() != num_features) {
    LOG(ERROR) << "The network or its statistics are not made for " << num_features << " features.";
    return nullptr;
  }
  auto engine = tiv::CreateInferenceEngine(serializer->nn_config());
  if (engine == nullptr) return nullptr;
  return std::unique_ptr<NeuralSpatialModel>(
      new NeuralSpatialModel(serializer, overrides, std::move(extractor), std::move(engine)));
}

// The serializer is kept by reference and must outlive the model, while the options are a copy
// that overrides and `SetSpatialWeight` may change.
NeuralSpatialModel::NeuralSpatialModel(const NeuralSpatialModelSerializer* serializer,
                                       const Overrides& overrides,
                                       std::unique_ptr<TouchDataFeatureExtractor> extractor,
                                       std::unique_ptr<tiv::InferenceEngine> engine)
    : serializer_(*serializer),
      extractor_(std::move(extractor)),
      engine_(std::move(engine)),
      statistics_(serializer->input_statistics()),
      labels_(serializer->key_syms()),
      options_(serializer->options()),
      blank_(FindOutput(serializer->output_syms(), options_.blank_symbol())),
      space_(FindOutput(serializer->output_syms(), options_.space_symbol())) {
  FindOutputsOfKeys();
  MakeSeparator(overrides);
  FillSpecialCosts();
}

void NeuralSpatialModel::FindOutputsOfKeys() {
  const int32_t num_keys = serializer_.key_syms().AvailableKey();
  // -1 marks a key that the network has no output for; `Cost` charges it the cost of a missing
  // key.
  outputs_.assign(num_keys, -1);
  characters_.assign(num_keys, 0);
  properties_.assign(labels_.TableSize(),
                     labels::kDirectAdvance | labels::kNoLoop | labels::kNoOmission);
  for (const auto& key : serializer_.key_syms()) {
    // The silence key of the lexicon is scored by the network's space output.
    const std::string& symbol =
        key.Symbol() == options_.silence_symbol() ? options_.space_symbol() : key.Symbol();
    const int32_t output = FindOutput(serializer_.output_syms(), symbol);
    if (output < 0) LOG(WARNING) << "Output symbol table doesn't contain symbol: " << symbol;
    outputs_[key.Label()] = output;
    const std::vector<int32_t> characters = CodepointsFromUtf8(key.Symbol());
    // Only the first character of a symbol counts, and 0 stands for none. `IsTypedKey` compares it
    // with the tapped code.
    if (!characters.empty()) characters_[key.Label()] = characters.front();
    for (const int32_t start : {labels::kUserWordStart, labels::kLiteralStart}) {
      // A label is made of a previous key and a key. Those that follow one of the two starts are
      // the ones `Cost` hands to `LiteralCost`.
      const int32_t label = labels_.Label(start, key.Label());
      if (label < labels_.TableSize()) properties_[label] |= labels::kUseOwnToken;
    }
  }
}

// Builds the values of the frame that stands between two strokes: the space is free and everything
// else ruled out, unless a value for the blank lets the search pass without a space. That number
// is a value, not a cost: -2 costs 2, before `AddFrames` adds the blank offset for taps.
void NeuralSpatialModel::MakeSeparator(const Overrides& overrides) {
  separator_.assign(serializer_.output_syms().NumSymbols(), kNever);
  separator_[space_] = 0;
  if (options_.skip_silence_cost() > kNever) {
    VLOG(2) << "set_c_fst_keys: using skip_silence_cost:" << options_.skip_silence_cost();
    separator_[blank_] = options_.skip_silence_cost();
  }
  // The override comes after the option and replaces it.
  if (overrides.has_skip_silence_cost) {
    LOG(INFO) << "Overriding nsm skip_silence_cost to:" << overrides.skip_silence_cost;
    separator_[blank_] = overrides.skip_silence_cost;
  }
  if (overrides.spatial_score_scale > 0) {
    LOG(INFO) << "Overriding nsm spatial_score_scale to:" << overrides.spatial_score_scale;
    options_.set_spatial_score_scale(overrides.spatial_score_scale);
  }
}

void NeuralSpatialModel::FillSpecialCosts() {
  // Special labels beyond the first three can't be taken.
  tap_costs_.fill(kImpossible);
  tap_costs_[0] = options_.tap_special_cost_1();
  tap_costs_[1] = options_.tap_special_cost_2();
  tap_costs_[2] = options_.tap_special_cost_3();
  gesture_costs_.fill(kImpossible);
  gesture_costs_[0] = options_.gesture_special_cost_1();
  gesture_costs_[1] = options_.gesture_special_cost_2();
  gesture_costs_[2] = options_.gesture_special_cost_3();
}

// The weight becomes the third special cost of taps. The costs of gestures and the score scales
// stay as they are.
void NeuralSpatialModel::SetSpatialWeight(float weight) {
  options_.set_tap_special_cost_3(weight);
  FillSpecialCosts();
}

// An empty layout leaves the former one in place. Frames that were already computed keep their
// values.
void NeuralSpatialModel::SetKeyboardLayout(const KeyboardLayout& layout) {
  if (layout.keys().empty()) return;
  layout_ = Normalize(layout);
  extractor_->UpdateKeyboardLayout(layout_);
}

void NeuralSpatialModel::Reset() {
  segments_.clear();
  frames_.clear();
  first_frame_ = 0;
  // Clears what the engine carries from run to run, so that new strokes don't depend on old ones.
  engine_->ResetState();
}

// Frames

bool NeuralSpatialModel::ComputeScores(const decoder::TouchPointRange& range, bool incremental) {
  if (!extractor_->has_keyboard()) {  // nothing is kept: a layout may still come
    Reset();
    return false;
  }
  // What comes in may both end the last stroke and begin another.
  const int32_t last = static_cast<int32_t>(segments_.size()) - 1;
  // Taken before `AppendTouchData` lets the last stroke grow: the new points are those from this
  // index on.
  const int32_t size = last < 0 ? 0 : segments_[last].touch_points_size();
  // If the points can't be appended, everything starts over from `range`.
  const bool goes_on = last >= 0 && incremental && decoder::AppendTouchData(&segments_, range);
  if (!goes_on) {
    Reset();
    decoder::SplitIntoTouchData(range, 0, &segments_);
  }
  // After 7 frames in one call, the next call's first frame is number 7, and numbers 0 to 6 can no
  // longer be found. After a reset both terms are 0.
  first_frame_ += frames_.size();
  frames_.clear();
  if (segments_.empty()) return false;
  // Three old points in stroke 0 and two new ones mean frames from stroke 0, point 3.
  goes_on ? AddFrames(last, size) : AddFrames(0, 0);
  return goes_on;
}

bool NeuralSpatialModel::NeedsSeparator(const FeatureFrame& next) const {
  // A separator goes before the first point of any stroke but the first.
  if (next.segment < 1 || next.point != 0) return false;
  // Further copies of that first point find their own stroke at the back and get no second
  // separator.
  if (!frames_.empty() && frames_.back().segment == next.segment) return false;
  // A stroke that begins with a tapped space brings its own space.
  return !segments_[next.segment - 1].touch_points().empty() &&
         segments_[next.segment].touch_points(0).tapped_code() != kSpaceCode;
}

void NeuralSpatialModel::AddFrames(int32_t first_segment, int32_t first_point) {
  for (FeatureFrame& next : extractor_->ExtractFeatures(segments_, first_segment, first_point)) {
    // The separator doesn't pass through the engine, so the network never sees it.
    if (NeedsSeparator(next)) frames_.push_back({separator_, kNoSegment, kNoSegment, false});
    statistics_.Normalize(&next.features);
    std::copy(next.features.begin(), next.features.end(), engine_->GetInputBuffer(0));
    engine_->Run();
    const float* const values = engine_->GetOutputBuffer(0);
    // The values are copied out, as the next run writes to the same buffer.
    frames_.push_back({{values, values + separator_.size()},
                       next.segment,
                       next.point,
                       segments_[next.segment].is_gesture()});
  }
  // Separators get the offset as well, as taps. It has to come before `FinishFrame`, where the
  // blank competes with the other outputs.
  for (Frame& frame : frames_) {
    frame.values[blank_] +=
        frame.is_gesture ? options_.gesture_blank_offset() : options_.tap_blank_offset();
  }
  // A second loop, because `KeepTappedCode` looks at the frame after the one it works on.
  // Separators are left out: they have no touch point.
  for (size_t i = 0; i < frames_.size(); ++i) {
    if (frames_[i].segment != kNoSegment) FinishFrame(i);
  }
}

void NeuralSpatialModel::FinishFrame(size_t index) {
  Frame& frame = frames_[index];
  const TouchPoint& point = PointOf(frame);
  if (point.tapped_code() >= 1 && IsOffKeyboard(point)) return KeepTappedCode(index);
  // Works on the values before they are scaled.
  PromoteRunnerUp(&frame.values);
  const float scale =
      frame.is_gesture ? options_.gesture_score_scale() : options_.spatial_score_scale();
  // Saved before the loop, so that the blank gets its own scale and not both. With a blank of -4,
  // a score scale of 0.5 and a blank scale of 2, the result is -8, not -4.
  const float blank = frame.values[blank_];
  for (float& value : frame.values) value *= scale;
  frame.values[blank_] =
      blank * (frame.is_gesture ? options_.gesture_blank_scale() : options_.tap_blank_scale());
  frame.is_gesture ? FinishGestureFrame(point, &frame.values) : FinishTapFrame(&frame.values);
}

// A key that has no place counts by its code alone: the first frames of its touch stay blank, the
// last one is the key.
void NeuralSpatialModel::KeepTappedCode(size_t index) {
  Frame& frame = frames_[index];
  const int32_t code = decoder::ToLowerCodepointSimple(PointOf(frame).tapped_code());
  const int64_t key = serializer_.key_syms().Find(TextOf(code));
  // A code that is no key of the lexicon leaves the frame with the network's values, without any
  // scale.
  if (key < 0) return;
  std::fill(frame.values.begin(), frame.values.end(), kNever);
  // With two copies of a tap, the first allows only the blank and the second only the key, so the
  // search reads the key once.
  const bool is_last = index + 1 == frames_.size() || frames_[index + 1].segment != frame.segment ||
                       frames_[index + 1].point != frame.point;
  if (!is_last) {
    frame.values[blank_] = 0;
  } else if (outputs_[key] >= 0) {
    frame.values[outputs_[key]] = 0;
  } else {
    LOG(WARNING) << "Tapped code was not found in keys.";
  }
}

// Lifts the second best output towards the best, unless output 0 is the best. With values -5, -1,
// -2 and a weight of 0.1, the last becomes -1 + 0.1 * -2 = -1.2, so a close rival stays in the
// search.
void NeuralSpatialModel::PromoteRunnerUp(std::vector<float>* values) const {
  if (values->size() < 2) return;
  size_t best = 0, second = 1;
  if ((*values)[1] > (*values)[0]) std::swap(best, second);
  for (size_t i = 2; i < values->size(); ++i) {
    if ((*values)[i] > (*values)[best]) {
      // The former best is now second; without this step it would be lost.
      second = best;
      best = i;
    } else if ((*values)[i] > (*values)[second]) {
      second = i;
    }
  }
  if (best != 0) {
    (*values)[second] = (*values)[best] + options_.runner_up_weight() * (*values)[second];
  }
}

void NeuralSpatialModel::FinishGestureFrame(const TouchPoint& point,
                                            std::vector<float>* values) const {
  (*values)[space_] = kNever;
  // Favours the key under the finger: at a scale of 0.5 a value of -4 becomes -2, which halves its
  // cost.
  for (const Key& key : layout_.keys()) {
    if (!IsOnKey(point, key)) continue;
    const int32_t output =
        FindOutput(serializer_.output_syms(), TextOf(decoder::ToLowerCodepointSimple(key.code())));
    if (output >= 0) (*values)[output] *= options_.gesture_key_score_scale();
  }
  const int32_t apostrophe = FindOutput(serializer_.output_syms(), "'");
  // Done after the loop, so that the scale of a key can't soften it.
  if (apostrophe >= 0) (*values)[apostrophe] = kNever;
}

// Limits what a wrong letter can cost: with a floor of 10, a value of -14 becomes -10. A floor of
// 0 or less switches this off, and the space and the blank are exempt.
void NeuralSpatialModel::FinishTapFrame(std::vector<float>* values) const {
  const float floor = options_.tap_output_floor();
  for (int32_t i = 0; floor > 0 && i < static_cast<int32_t>(values->size()); ++i) {
    if (i != space_ && i != blank_) (*values)[i] = std::max((*values)[i], -floor);
  }
  float& blank = (*values)[blank_];
  // A blank that costs more than the maximum is ruled out altogether, so the search can't hold
  // over this frame.
  if (blank < -options_.max_blank_cost()) blank = kNever;
}

// Costs

const NeuralSpatialModel::Frame* NeuralSpatialModel::Find(int32_t frame) const {
  // Null for a frame that an earlier call has made as well as for one that is still to come.
  const int64_t index = int64_t{frame} - first_frame_;
  return index >= 0 && index < static_cast<int64_t>(frames_.size()) ? &frames_[index] : nullptr;
}

bool NeuralSpatialModel::IsGestureFrame(int32_t frame) const {
  const Frame* const found = Find(frame);
  return found != nullptr && found->is_gesture;
}

// The search asks for frame 0 at each reset, also when the touches gave none.
const float* NeuralSpatialModel::SpecialLabelCosts(int32_t frame) const {
  return (IsGestureFrame(frame) ? gesture_costs_ : tap_costs_).data();
}

float NeuralSpatialModel::HoldCost(int32_t frame) const {
  const Frame* const found = Find(frame);
  return found == nullptr ? kImpossible : -found->values[blank_];
}

float NeuralSpatialModel::Cost(int32_t frame, int32_t label, bool is_entry) const {
  // Special labels and keys without an output are answered before the frame is looked up, so they
  // need none. For other labels the frame must exist.
  if (label < labels::kNumSpecialLabels) return options_.missing_key_cost();
  // As an unsigned number a negative key would be huge, so one comparison covers both ends.
  const size_t key = labels_.Key(label);
  if (key >= outputs_.size() || outputs_[key] < 0) return options_.missing_key_cost();
  const Frame* const found = Find(frame);
  CHECK(found != nullptr) << "offset_frame < log_probs_.size()";
  const int32_t previous = labels_.PreviousKey(label);
  if (previous == labels::kUserWordStart || previous == labels::kLiteralStart) {
    return LiteralCost(*found, label, is_entry);
  }
  return -found->values[outputs_[key]];
}

// Text that is kept as typed, letter by letter: it costs little where the letter is the one that
// was tapped, and where the frames of a tap begin and end.
float NeuralSpatialModel::LiteralCost(const Frame& frame, int32_t label, bool is_entry) const {
  const int32_t output = outputs_[labels_.Key(label)];
  // Impossible values are kept apart from the product: a scale of 0.5 would otherwise make half of
  // "impossible", which no longer equals it.
  const auto cost = [](float value, float scale) {
    return scale >= kImpossible || value <= kNever ? kImpossible : -(value * scale);
  };
  // The test for a separator must come first, as `IsTypedKey` looks up the stroke. A letter is
  // entered in the first frame of its point and held in the others; elsewhere the usual scale
  // applies.
  if (frame.segment == kNoSegment || BeginsPoint(frame) != is_entry || !IsTypedKey(frame, label)) {
    return cost(frame.values[output], options_.key_score_scale());
  }
  // `KeepTappedCode` opens the key only in the last frame of its point, so the entry into such a
  // point is read at output 0 instead.
  const bool is_blank = is_entry && IsOffKeyboard(PointOf(frame));
  return cost(frame.values[is_blank ? 0 : output], options_.matched_key_score_scale());
}

bool NeuralSpatialModel::IsTypedKey(const Frame& frame, int32_t label) const {
  const auto& points = segments_[frame.segment].touch_points();
  // In "a bc" the letters a and b begin words and c doesn't. The first must follow `kLiteralStart`
  // and c must not.
  const bool begins_word = frame.point == 0 || points[frame.point - 1].tapped_code() == kSpaceCode;
  if (begins_word != (labels_.PreviousKey(label) == labels::kLiteralStart)) return false;
  const int32_t character = characters_[labels_.Key(label)];
  // A key without a character would otherwise match a point without a code. Only the tapped code
  // is lowered, so a symbol has to be in lower case to match.
  return character != 0 &&
         decoder::ToLowerCodepointSimple(points[frame.point].tapped_code()) == character;
}

// `frame` must be an element of `frames_` itself, not a copy, as the one before it is found by its
// address. The first frame kept begins a point, since each call starts at a new one.
bool NeuralSpatialModel::BeginsPoint(const Frame& frame) const {
  if (&frame == frames_.data()) return true;
  const Frame& before = *(&frame - 1);
  return before.segment != frame.segment || before.point != frame.point;
}

// Not for separators, which have no stroke to look in.
const TouchPoint& NeuralSpatialModel::PointOf(const Frame& frame) const {
  return segments_[frame.segment].touch_points(frame.point);
}

// One key size beyond the right and lower edge still counts as on the keyboard. A place on it
// isn't enough: a code that no key of the normalized layout has is off the keyboard too. That
// includes code 0, which is why `FinishFrame` asks for a code first.
bool NeuralSpatialModel::IsOffKeyboard(const TouchPoint& point) const {
  const int32_t code = decoder::ToLowerCodepointSimple(point.tapped_code());
  return point.x() < 0 || point.y() < 0 || point.x() > layout_.key_width() + layout_.width() ||
         point.y() > layout_.key_height() + layout_.height() ||
         std::none_of(layout_.keys().begin(), layout_.keys().end(),
                      [code](const Key& key) { return key.code() == code; });
}

}  // namespace spatial_model
}  // namespace keyboard
