/*
 * Registers FrameStatsInspector under its name during static initialization, so that it can be
 * created from a string.
 */
#include "speech/decoder2/frame_stats_inspector.h"

namespace speech_decoder {
namespace {

const bool kRegistered =
    InspectorRegistry::Get().RegisterClass<FrameStatsInspector>("FrameStatsInspector");

}  // namespace
}  // namespace speech_decoder
