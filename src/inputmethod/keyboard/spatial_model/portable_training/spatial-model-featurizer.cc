/*
 * Turns a recorded sequence of labelled spans into tensorflow examples. ConvertToTfExamples checks
 * that labels, touches and patterns run in parallel, lets FindStretches list runs of spans, and
 * keeps those that IsWanted accepts. For each it writes the layout, then the characters and
 * touches span by span through an ExampleWriter. The features are flat lists: entries at the same
 * index under "labels/" or under "touch-points/" belong together, so values must be added in step.
 */
#include "inputmethod/keyboard/spatial_model/portable_training/spatial-model-featurizer.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "inputmethod/keyboard/decoder/base/touch-feature-sequence.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/base/touch-utils.h"
#include "util/task/status.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace spatial_model {
namespace portable {
namespace {

using decoder::TouchData;

// As the minimum or the maximum, it asks for a single stretch over all spans.
constexpr int32_t kWholeSequence = -1;

// The features of one example.
class ExampleWriter {
 public:
  // Keeps a reference into `example`, which must outlive the writer.
  explicit ExampleWriter(tensorflow::Example* example)
      : features_(*example->mutable_features()->mutable_feature()) {}

  // Appends to the list under `key`, which the first call creates. A Feature holds one kind of
  // list at a time, so a key given to both Add and AddFloat would lose the values of the first
  // kind.
  void Add(const char* key, int64_t value) {
    features_[key].mutable_int64_list()->add_value(value);
  }
  // What is no finite number becomes -1.
  void AddFloat(const char* key, float value) {
    // Leaving the value out instead would shift this list against those next to it, and later
    // entries would be paired with the wrong touch.
    features_[key].mutable_float_list()->add_value(std::isfinite(value) ? value : -1.0f);
  }

 private:
  google::protobuf::Map<std::string, tensorflow::Feature>& features_;
};

// Writes keys in the layout's order and without a filter, so the count equals the number of codes.
void AddLayout(const decoder::KeyboardLayout& layout, ExampleWriter* example) {
  example->AddFloat("layout/width", layout.width());
  example->AddFloat("layout/height", layout.height());
  example->Add("layout/keys/count", layout.keys_size());
  for (const decoder::Key& key : layout.keys()) example->Add("layout/keys/code", key.code());
}

// Gives code points, not bytes: "é" is the one number 233. Broken bytes become spaces, so a
// damaged label still yields characters; the log line tells only its length.
std::vector<int32_t> CharactersOf(const std::string& label) {
  if (IsStructurallyValidUtf8(label)) return CodepointsFromUtf8(label);
  LOG(ERROR) << "Invalid UTF-8: " << label.size();
  return CodepointsFromUtf8(ReplaceInvalidUtf8Copy(label, ' '));
}

// Adds the touches of one stroke of a span and answers how many there are.
int AddStroke(const TouchData& stroke, const decoder::Keyboard& keyboard, int64_t pattern,
              int64_t span, ExampleWriter* example) {
  // The last argument grows with the keyboard: for keys 100 wide it is 25.
  decoder::TouchFeatureSequence sequence(stroke, /*pointer_id=*/0, 0.25f * keyboard.key_width());
  sequence.Compute(keyboard, decoder::DecoderParams());
  float last_length = 0;
  for (const decoder::TouchFeaturePoint& point : sequence.points()) {
    // Compares addresses, which works because `point` is a reference to the element itself; a copy
    // would never match.
    const bool is_first = &point == &sequence.points().front();
    example->AddFloat("touch-points/x", point.x);
    example->AddFloat("touch-points/y", point.y);
    // path_length runs on along the stroke, so the step is the difference to the point before:
    // lengths 0, 3 and 7 give 0, 3 and 4. last_length may therefore change only after this line.
    example->AddFloat("touch-points/distance", is_first ? 0 : point.path_length - last_length);
    example->AddFloat("touch-points/duration", point.duration);
    example->AddFloat("touch-points/direction", point.direction);
    example->AddFloat("touch-points/curvature", point.curvature);
    example->Add("touch-points/code", point.nearest_code);
    example->Add("touch-points/action", point.action);
    example->Add("touch-points/pattern", pattern);
    example->Add("touch-points/span", span);
    last_length = point.path_length;
  }
  return sequence.size();
}

}  // namespace

// Empty names are passed over and repeated ones count once, so "A::B:A" gives A and B if both are
// patterns. Empty text gives an empty set.
std::set<ExtractionPattern> ParseExtractionPattern(std::string_view text) {
  std::set<ExtractionPattern> patterns;
  for (const absl::string_view name : absl::StrSplit(Sv(text), ':', absl::SkipEmpty())) {
    ExtractionPattern pattern;
    if (ExtractionPattern_Parse(std::string(name), &pattern)) {
      patterns.insert(pattern);
    } else {
      LOG(ERROR) << util::MakeStatus(util::kInvalidArgument,
                                     absl::StrCat("Failed to parse extraction pattern ", name));
    }
  }
  return patterns;
}

// Parses both pattern lists once, so conversions only look patterns up.
SpatialModelFeaturizer::SpatialModelFeaturizer(const SpatialModelFeaturizerParams& params)
    : min_span_count_(static_cast<int32_t>(params.min_span_count())),
      max_span_count_(static_cast<int32_t>(params.max_span_count())),
      include_patterns_(ParseExtractionPattern(params.include_patterns())),
      exclude_patterns_(ParseExtractionPattern(params.exclude_patterns())) {}

// Lists every run of spans whose length lies within the limits, shorter ones first. Three spans
// with limits 1 and 2 give {0,1}, {1,1}, {2,1}, {0,2} and {1,2}, so runs overlap and a span can
// land in several examples. A maximum above the number of spans is cut to it; a minimum above it
// leaves no run.
std::vector<SpatialModelFeaturizer::Stretch> SpatialModelFeaturizer::FindStretches(
    const SpatialSequence& sequence) const {
  const int32_t size = sequence.labels_size();
  // Either limit is enough to switch to the whole sequence; the other is then ignored.
  if (min_span_count_ == kWholeSequence || max_span_count_ == kWholeSequence) return {{0, size}};
  std::vector<Stretch> stretches;
  for (int32_t n = std::max(min_span_count_, 0); n <= std::min(max_span_count_, size); ++n) {
    for (int32_t first = 0; first + n <= size; ++first) stretches.push_back({first, n});
  }
  return stretches;
}

// One excluded span rules the stretch out, whereas one included span is enough to let it in. With
// A included, the patterns A, B pass; with B excluded as well they don't. An empty include list
// asks for nothing in particular.
bool SpatialModelFeaturizer::IsWanted(const SpatialSequence& sequence,
                                      const Stretch& stretch) const {
  bool is_included = include_patterns_.empty();
  for (int32_t i = stretch.first; i < stretch.first + stretch.count; ++i) {
    // Checked for each span, even after a match, since an excluded one may still follow.
    if (exclude_patterns_.count(sequence.patterns(i)) != 0) return false;
    is_included = is_included || include_patterns_.count(sequence.patterns(i)) != 0;
  }
  return is_included;
}

std::optional<SpatialModelFeaturizerResponse> SpatialModelFeaturizer::ConvertToTfExamples(
    const SpatialModelFeaturizerRequest& request) const {
  const SpatialSequence& sequence = request.spatial_sequence();
  // The loops below use one index for all three lists, so unequal lengths would read past the end
  // of one.
  if (sequence.labels_size() != sequence.touch_data_size() ||
      sequence.labels_size() != sequence.patterns_size()) {
    LOG(ERROR) << "A sequence whose spans lack labels, touches or patterns.";
    return std::nullopt;
  }
  SpatialModelFeaturizerResponse response;
  std::unique_ptr<decoder::Keyboard> keyboard;
  for (const Stretch& stretch : FindStretches(sequence)) {
    if (!IsWanted(sequence, stretch)) continue;
    // Built for the first wanted stretch and then reused. A request with no wanted stretch thus
    // succeeds whatever its layout, and a failure here comes before any example has been added.
    if (keyboard == nullptr) keyboard = decoder::Keyboard::Create(request.keyboard_layout());
    if (keyboard == nullptr) {
      LOG(ERROR) << "Failed to convert keyboard layout to keyboard.";
      return std::nullopt;
    }
    ExampleWriter example(response.add_examples());
    AddLayout(request.keyboard_layout(), &example);
    int64_t num_characters = 0, num_touches = 0;
    for (int32_t span = 0; span < stretch.count; ++span) {
      // `span` counts within the stretch and `i` within the sequence: stretch {2,2} writes spans 0
      // and 1 from entries 2 and 3.
      const int32_t i = stretch.first + span;
      for (const int32_t character : CharactersOf(sequence.labels(i))) {
        // Pattern and span are repeated for each character to keep the lists in step: "to" in span
        // 1 gives codes 116, 111 and spans 1, 1.
        example.Add("labels/code", character);
        example.Add("labels/pattern", sequence.patterns(i));
        example.Add("labels/span", span);
        ++num_characters;
      }
      TouchData touches;  // without the mark of a gesture: the points tell what is one
      *touches.mutable_touch_points() = sequence.touch_data(i).touch_points();
      std::vector<TouchData> strokes;
      decoder::SplitIntoTouchData(decoder::TouchPointRange(&touches), 0, &strokes);
      // Strokes of one span share its number and pattern; the distance starting at 0 again marks
      // where the next one begins.
      for (const TouchData& stroke : strokes) {
        num_touches += AddStroke(stroke, *keyboard, sequence.patterns(i), span, &example);
      }
    }
    // Written even when 0. A list that got no value has no key in the example at all, so the
    // counts tell a reader that it is empty.
    example.Add("labels/count", num_characters);
    example.Add("touch-points/count", num_touches);
  }
  return response;
}

}  // namespace portable
}  // namespace spatial_model
}  // namespace keyboard
