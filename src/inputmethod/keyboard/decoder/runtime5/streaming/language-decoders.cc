#include "inputmethod/keyboard/decoder/runtime5/streaming/language-decoders.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <system_error>
#include <thread>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard {
namespace decoder {

PersonalizedDecoder& LanguageDecoders::Get(int locale_id) const {
  CHECK(!empty());
  return *decoders_[locale_id < 1 || locale_id > size() ? 0 : locale_id - 1];
}

const fst::FstModelParams& LanguageDecoders::Params(int locale_id) const {
  if (empty()) return fst::FstModelParams::default_instance();
  return Get(locale_id).GetFstModelParams();
}

void LanguageDecoders::RunInParallel(const std::function<void(int)>& work) const {
  auto* const metrics = metrics::MetricsManager::GetInstance();
  const int64_t client_id = metrics->GetCurrentClientId();
  const bool is_marked = crash::ThreadHasCrashMark();
  std::vector<std::thread> threads;
  threads.reserve(decoders_.size());
  for (int locale_id = 2; locale_id <= size(); ++locale_id) {
    const auto run = [=, &work] {
      metrics->SetCurrentClientId(client_id);
      std::optional<crash::ScopedCrashMark> mark;
      if (is_marked) mark.emplace();
      work(locale_id);
    };
    try {
      threads.emplace_back(run);
    } catch (const std::system_error&) {  // no thread to be had
      work(locale_id);
    }
  }
  if (!empty()) work(1);  // this thread would only wait
  for (std::thread& thread : threads) thread.join();
}

int LanguageDecoders::StreamingWindow() const {
  if (empty()) return 0;
  int window = std::numeric_limits<int>::max();
  for (const auto& decoder : decoders_) {
    window = std::min(window, decoder->GetFstModelParams().streaming_window());
  }
  return window;
}

bool LanguageDecoders::IsInAnyMainLm(std::string_view word) const {
  return std::any_of(begin(), end(),
                     [&](const auto& decoder) { return decoder->IsWordInMainLm(word); });
}

}  // namespace decoder
}  // namespace keyboard
