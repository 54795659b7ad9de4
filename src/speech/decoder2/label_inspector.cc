/*
 * Gathers statistics on the labels of the arcs an inspector is shown and logs them when the search
 * ends. Input and output labels go through two separate tables. Counts collect per frame and are
 * folded into running sums when the frame ends, so counts that no finished frame took in are not
 * reported.
 */
#include <numeric>
#include <string_view>
#include <vector>

#include "base/logging.h"
#include "speech/decoder2/inspector.h"

namespace speech_decoder {
namespace {

// How often each label occurs, as a share of its frame and in all.
class LabelTable {
 public:
  void Clear() {
    current_.clear();
    frequencies_.clear();
    totals_.clear();
    num_frames_ = 0;
  }

  void Count(int32_t label) {
    // Epsilon (0) is left out of the sums too, so the shares refer to real labels only.
    if (label < 1) return;
    if (static_cast<size_t>(label) >= current_.size()) current_.resize(label + 1);
    ++current_[label];
  }

  void EndFrame() {
    const int32_t sum = std::accumulate(current_.begin(), current_.end(), 0);
    frequencies_.resize(current_.size());
    totals_.resize(current_.size());
    ++num_frames_;
    // A frame without labels still counts as a frame and lowers the mean: a share of 0.75 and then
    // an empty frame give 0.75 / 2 = 0.375.
    if (sum == 0) return;
    for (size_t label = 1; label < current_.size(); ++label) {
      frequencies_[label] += static_cast<float>(current_[label]) / sum;
      totals_[label] += current_[label];
      current_[label] = 0;
    }
  }

  void Report(std::string_view name) const {
    if (num_frames_ == 0) return;
    const int64_t sum = std::accumulate(totals_.begin(), totals_.end(), int64_t{0});
    for (size_t label = 1; label < totals_.size(); ++label) {
      // Past this check some total is positive, so `sum` is not zero below.
      if (totals_[label] < 1) continue;
      LOG(INFO) << name << " " << label << " " << frequencies_[label] / num_frames_ << " "
                << totals_[label] << " " << static_cast<double>(totals_[label]) / sum;
    }
  }

 private:
  std::vector<int32_t> current_;    // by label, in this frame
  std::vector<float> frequencies_;  // by label, summed over the frames
  std::vector<int64_t> totals_;     // by label
  int32_t num_frames_ = 0;
};

// Counts the labels of the arcs that survive.
class LabelInspector : public Inspector {
 public:
  void Reset() override {
    ilabels_.Clear();
    olabels_.Clear();
  }
  void InspectArc(const fst::StdArc& arc) override {
    ilabels_.Count(arc.ilabel);
    olabels_.Count(arc.olabel);
  }
  void FinalizeFrame() override {
    ilabels_.EndFrame();
    olabels_.EndFrame();
  }
  void FinalizeSearch() override {
    ilabels_.Report("ilabels");
    olabels_.Report("olabels");
  }

 private:
  LabelTable ilabels_;
  LabelTable olabels_;
};

const bool kRegistered = InspectorRegistry::Get().RegisterClass<LabelInspector>("LabelInspector");

}  // namespace
}  // namespace speech_decoder
