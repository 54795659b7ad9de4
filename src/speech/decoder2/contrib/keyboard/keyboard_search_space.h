#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_SEARCH_SPACE_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_SEARCH_SPACE_H_

#include <cstdint>
#include <vector>

#include "speech/decoder2/internal/basic_search_space.h"
#include "speech/decoder2/keyboard_score_cache.h"

namespace speech_decoder {
namespace keyboard {

// The search over typed keys: a score cache gives each key its cost in each frame, taps and
// gestures have beams of their own, and keys that the user missed may be passed over at a cost.
class KeyboardSearchSpace : public BasicSearchSpace {
 public:
  using BasicSearchSpace::BasicSearchSpace;

  void Reset() override;

 protected:
  void InitializeSpace(const FstSearchParams& params) override;
  void PrepareFrame() override;
  int32_t ExpandTokens(float beam) override;
  void AdvanceArcHyps(float threshold) override;
  void CloseFrame(float threshold) override;

 private:
  // What differs between gesture (0) and tap (1) frames.
  struct InputSettings {
    float omission_cost = kImpossible;
    float local_beam = 0;
    int32_t max_arcs = 0;
  };

  void ReadScoreCache();
  bool OmitsFirstKey() const {
    return frame_ == 0 && omission_active_ && reset_omission_states_ && enable_first_key_omission_;
  }

  int32_t ExpandState(float beam, float hold_cost, ActiveState* state);
  // `token` is where the arc starts; `last` is what the frame before left on the arc, if anything.
  void ExpandArc(float beam, Token token, const fst::StdArc& arc, const ArcHyp* last);
  // Passes a token on when it is within the beam.
  void Relax(float threshold, const Token& token, const fst::StdArc& arc);

  void ExpandOmissions(float threshold);
  bool MayOmit(int32_t ilabel) const {
    return IsScoredKey(ilabel) && (label_properties_[ilabel] & kNoOmission) == 0;
  }
  // A damaged graph may hold labels that the score cache does not know.
  bool IsScoredKey(int32_t ilabel) const { return IsKey(ilabel) && ilabel < num_labels_; }

  // Whether a token just outside the beam is worth keeping: the frames could stand for the keys of
  // its word so far and for one that can follow.
  bool LookaheadAccepts(const Trace* trace, const fst::StdArc& arc) const;
  bool PathMatchesFrames(const Trace* trace, int32_t ilabel) const;
  bool CanGoOn(int32_t state) const;

  KeyboardScoreCache* score_cache_ = nullptr;
  const uint8_t* label_properties_ = nullptr;
  int32_t num_labels_ = 0;
  bool has_hold_costs_ = false;
  bool direct_advance_all_ = false;

  InputSettings settings_[2];
  bool reset_omission_states_ = false;
  bool enable_first_key_omission_ = false;

  float omission_cost_ = kImpossible;  // in the current frame
  bool omission_active_ = false;
  bool direct_advance_now_ = false;  // every key may be finished in the frame that enters it
  float lookahead_beam_ = 0;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_SEARCH_SPACE_H_
