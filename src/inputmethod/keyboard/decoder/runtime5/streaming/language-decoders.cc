/*
 * Runs one call per loaded language on the calling thread and on workers that are kept between
 * calls, and answers questions about the loaded models together. RunInParallel gives the workers
 * and the calling thread the same SharedWork, from which whoever is free draws the next number. It
 * returns once the last call is done, even if some worker has not begun by then.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/language-decoders.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <optional>

#include "base/logging.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard {
namespace decoder {
namespace {

using concurrent::SingleThreadBackgroundWorker;

// One call for each language, which threads take one after another. A thread that comes when all
// are taken, perhaps long after the last has returned, finds nothing to do.
class SharedWork {
 public:
  SharedWork(const std::function<void(int)>* work, int num_languages)
      : work_(work), num_languages_(num_languages) {}

  void TakePart() {
    // A thread that comes late draws a number above num_languages_ and leaves without touching
    // work_, whose function may be gone by then.
    for (int locale_id; (locale_id = next_++) <= num_languages_;) {
      (*work_)(locale_id);
      MutexLock lock(&mutex_);
      // Counted after the call has returned, so that Wait() cannot end while a language is still
      // at work.
      if (++num_done_ == num_languages_) done_.Signal();
    }
  }

  void Wait() {
    MutexLock lock(&mutex_);
    while (num_done_ < num_languages_) done_.Wait(&mutex_);
  }

 private:
  const std::function<void(int)>* const work_;
  const int num_languages_;
  std::atomic<int> next_{1};
  Mutex mutex_;
  CondVar done_;
  int num_done_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace

LanguageDecoders::LanguageDecoders() = default;
LanguageDecoders::~LanguageDecoders() = default;

PersonalizedDecoder& LanguageDecoders::Get(int locale_id) const {
  CHECK(!empty());
  // With two decoders, 2 gives decoders_[1], while 0 and 3 both give decoders_[0].
  return *decoders_[locale_id < 1 || locale_id > size() ? 0 : locale_id - 1];
}

const fst::FstModelParams& LanguageDecoders::Params(int locale_id) const {
  if (empty()) return fst::FstModelParams::default_instance();
  return Get(locale_id).GetFstModelParams();
}

void LanguageDecoders::RunInParallel(const std::function<void(int)>& work) {
  auto* const metrics = metrics::MetricsManager::GetInstance();
  const int64_t client_id = metrics->GetCurrentClientId();
  const bool is_marked = crash::ThreadHasCrashMark();
  // Each task holds a share, as it may start after this method has returned.
  const auto shared = std::make_shared<SharedWork>(&work, size());
  // Three languages need two workers, since the calling thread takes part.
  while (static_cast<int>(workers_.size()) + 1 < size()) {
    workers_.push_back(std::make_unique<SingleThreadBackgroundWorker>(
        SingleThreadBackgroundWorker::Priority::kNormal));
  }
  for (const auto& worker : workers_) {
    worker->Enqueue([=] {
      // The worker takes on the client id and the crash mark that the calling thread had.
      metrics->SetCurrentClientId(client_id);
      std::optional<crash::ScopedCrashMark> mark;
      if (is_marked) mark.emplace();
      shared->TakePart();
    });
  }
  // This thread does not wait for one that the system lets begin late.
  shared->TakePart();
  shared->Wait();
}

int LanguageDecoders::StreamingWindow() const {
  if (empty()) return 0;
  // Windows of 4 and 0 give 0, so a single model can switch streaming off for all.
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
