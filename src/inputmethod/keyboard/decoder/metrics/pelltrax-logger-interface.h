#ifndef INPUTMETHOD_KEYBOARD_DECODER_METRICS_PELLTRAX_LOGGER_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_METRICS_PELLTRAX_LOGGER_INTERFACE_H_

#include <cstdint>
#include <string_view>

namespace keyboard {
namespace decoder {

class DecoderExperimentParams;
class DecoderResponseMetadata;
class InputContext;
class KeyboardLayout;
class TextSpan;

// Records histograms by name, for the adaptation of parameters and for key correction.
class OstrelLoggerInterface {
 public:
  virtual ~OstrelLoggerInterface() = default;

  virtual void RecordIntegerHistogram(std::string_view name, int32_t value) = 0;
  virtual void RecordLongHistogram(std::string_view name, int64_t value) = 0;
};

// The usage log of one decoder session: how words came about, without the words themselves. Each
// event counts to the client whose call runs on the calling thread. Any thread may call.
class PelltraxLoggerInterface : public OstrelLoggerInterface {
 public:
  virtual void SetKeyboardLayout(const KeyboardLayout& layout) = 0;
  virtual void SetExperimentParams(const DecoderExperimentParams& params) = 0;

  // A word or separator was committed. `deleted_span` is what stood there before, or null.
  virtual void LogNewSpan(const TextSpan& span, const DecoderResponseMetadata& response_metadata,
                          const TextSpan* deleted_span) = 0;
  // The text being typed when the host moves to another text, or ends the session.
  virtual void LogSessionContext(const InputContext& context) = 0;
  // The user took back what `span` had been changed to.
  virtual void LogRevertedSpan(const TextSpan& span) = 0;
  virtual void LogDeletedSpan(const TextSpan& span) = 0;
  virtual void LogSpaceCommitted(const TextSpan& span) = 0;
  virtual void LogSpaceDeleted(const TextSpan& span) = 0;
  // Looks at the words whose segment id is above `previous_segment_id`.
  virtual void LogLanguageSwitching(int32_t previous_segment_id, const InputContext& context) = 0;
  // A tap near the key that switches languages.
  virtual void LogGlobeKey(bool special, bool last_tap_inside_key, int32_t delta) = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_METRICS_PELLTRAX_LOGGER_INTERFACE_H_
