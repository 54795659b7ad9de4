/*
 * Keeps a map from file path to open model and carries out the host's requests on it. A request
 * takes the wrapper's mutex, looks up the model, locks it through Lock() and then reads or edits
 * it; the two locks are taken in that order. Terms with Chinese letters are stored as a chain of
 * words, so edits go through ForEachWord, and removing such a term has to work out which counts
 * belong to it. Apart from Open, Clear and UpdateTwiddler, requests do not open a model that is
 * not in the map.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"

#include <algorithm>
#include <limits>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "base/logging.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-dynamic-lm.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-state.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/lm/base/text-helpers.h"

namespace keyboard::decoder::lm {
namespace {

using metrics::MetricsManager;

// Hands out a term with its context: whole, or word after word when there are Chinese letters in
// it.
template <typename Visitor>
void ForEachWord(const Ngram& ngram, const Visitor& visit) {
  const std::string& term = ngram.word();
  // SpanNot gives the length of the start without Chinese letters; when that is the whole term, it
  // is not split.
  if (ChineseLetterProperty().SpanNot(term) == term.size()) {
    visit(term, ngram.context());
    return;
  }
  std::string context = ngram.context();
  for (const std::string& word : keyboard::lm::SplitWords(term, /*split_chinese=*/false)) {
    // For "abc你好" this visits "abc" and then "你好" after "abc". The context grows between visits,
    // so a visitor that keeps it must copy it.
    visit(word, context);
    absl::StrAppend(&context, " ", word);
  }
}

// A term takes its words along, but for those that were also met without it.
void RemoveTerm(const Ngram& ngram, DynamicLm* model) {
  std::vector<std::string> words, contexts;
  int32_t count = std::numeric_limits<int32_t>::max();  // of the term
  ForEachWord(ngram, [&](std::string_view word, std::string_view) {
    // The contexts are rebuilt here and cut to what an n-gram can hold: with an order of 3, at
    // most the two words before.
    const size_t length = std::min<size_t>(words.size(), model->max_ngram_order() - 1);
    contexts.push_back(absl::StrJoin(words.end() - length, words.end(), " "));
    words.emplace_back(word);
    // The term was met at most as often as the rarest of its n-grams. A term that was not met
    // gives 0, and the loops below then take nothing away.
    count = std::min(count, model->GetNgramCount(word, contexts.back()));
  });
  // An n-gram counts as often as all that it begins: the term was among them.
  for (size_t i = words.size(); i-- > 0;) {
    // With "VIP客户" and "VIP" met once each, "VIP" counts 2 and "客户" after it 1, so the term's
    // count is 1 and "VIP" keeps 2 - 1 = 1. Going from the last word to the first leaves the first
    // word, which the longer n-grams start from, until the end.
    const int32_t others = model->GetNgramCount(words[i], contexts[i]) - count;
    model->SetNgram(words[i], contexts[i], others, model->GetTermTimestamp(words[i]));
  }
  for (size_t i = 1; i < words.size(); ++i) {
    // Later words also have a count of their own, without context. The first place is left out,
    // since the loop above has lowered that one already. In "A客户B客户", met once, "客户" has 2 places
    // and a count of 2, so it goes. Had it also been met alone, 3 would exceed 2 and the count
    // would stay at 3, not be lowered.
    const int64_t times = std::count(words.begin() + 1, words.end(), words[i]);
    if (model->GetNgramCount(words[i], "") <= times * count) {
      model->SetNgram(words[i], "", 0, /*time=*/0);
    }
  }
}

void AddNgrams(const std::vector<DynamicLm::NgramInfo>& ngrams,
               google::protobuf::RepeatedPtrField<Ngram>* messages) {
  for (const DynamicLm::NgramInfo& ngram : ngrams) {
    Ngram* const message = messages->Add();
    // The last space parts the word from its context: "see you tomorrow" becomes "tomorrow" after
    // "see you". A text without a space leaves the context unset.
    const size_t space = ngram.text.rfind(' ');
    message->set_word(ngram.text.substr(space == std::string::npos ? 0 : space + 1));
    if (space != std::string::npos) message->set_context(ngram.text.substr(0, space));
    message->set_count(ngram.count);
    message->set_time(ngram.time);
  }
}

}  // namespace

// params_ is declared before options_ and so is ready when the options are read from it.
DynamicLmWrapper::DynamicLmWrapper() : options_{params_.max_ngram_order(), params_.max_size()} {}

DynamicLmWrapper::~DynamicLmWrapper() = default;

// The map keeps ownership: the pointer is good until the entry is erased or replaced, so callers
// use it under the mutex.
const SharedDynamicLm* DynamicLmWrapper::FindOpen(const LanguageModelDescriptor& descriptor) const {
  const auto model = lms_.find(descriptor.file_path());
  return model == lms_.end() ? nullptr : model->second.get();
}

const SharedDynamicLm* DynamicLmWrapper::Find(const LanguageModelDescriptor& descriptor) const {
  const SharedDynamicLm* const model = FindOpen(descriptor);
  if (model == nullptr) LOG(ERROR) << "Can't find dynamic lm for " << descriptor.file_path();
  return model;
}

const SharedDynamicLm* DynamicLmWrapper::FindOrOpen(const LanguageModelDescriptor& descriptor) {
  if (const SharedDynamicLm* const model = FindOpen(descriptor)) return model;
  auto model = SharedDynamicLm::Open(SharedDynamicLm::User::kHost, descriptor, options_,
                                     /*create_if_missing=*/true);
  // A failure leaves no entry behind, so the next call tries to open the file again.
  if (model == nullptr) return nullptr;
  return (lms_[descriptor.file_path()] = std::move(model)).get();
}

bool DynamicLmWrapper::Open(const LanguageModelDescriptor& descriptor) {
  MutexLock lock(&mutex_);
  return FindOrOpen(descriptor) != nullptr;
}

void DynamicLmWrapper::Close(const LanguageModelDescriptor& descriptor) {
  MutexLock lock(&mutex_);
  lms_.erase(descriptor.file_path());
}

bool DynamicLmWrapper::Flush(const LanguageModelDescriptor& descriptor) {
  MutexLock lock(&mutex_);
  const SharedDynamicLm* const model = Find(descriptor);
  return model != nullptr && model->Save();
}

void DynamicLmWrapper::Clear(const LanguageModelDescriptor& descriptor) {
  if (descriptor.file_path().empty()) {
    LOG(ERROR) << "A dynamic lm needs a file path.";
    return;
  }
  MutexLock lock(&mutex_);
  // The new model is opened before the old entry is replaced. No earlier Open is needed, as the
  // entry is made here if there is none.
  lms_[descriptor.file_path()] =
      SharedDynamicLm::OpenCleared(SharedDynamicLm::User::kHost, descriptor, options_);
}

DynamicLmGetNgramResponse DynamicLmWrapper::GetNgram(const DynamicLmGetNgramRequest& request) {
  ReaderMutexLock lock(&mutex_);
  DynamicLmGetNgramResponse response;
  const SharedDynamicLm* const shared = Find(request.descriptor());
  if (shared == nullptr) return response;
  const SharedDynamicLm::Access model = shared->Lock();
  // Without a list word the request asks for one count, and the reply repeats the word and context
  // asked for. With one it lists the n-grams of that term.
  if (request.list_word().empty()) {
    Ngram* const ngram = response.add_ngrams();
    ngram->set_word(request.word());
    ngram->set_context(request.context());
    ngram->set_count(model->GetNgramCount(request.word(), request.context()));
  } else {
    AddNgrams(model->GetNgramsOfTerm(request.list_word(), /*since=*/0), response.mutable_ngrams());
  }
  return response;
}

void DynamicLmWrapper::SetNgram(const DynamicLmSetNgramRequest& request) {
  MutexLock lock(&mutex_);
  const SharedDynamicLm* const shared = Find(request.descriptor());
  if (shared == nullptr) return;
  const SharedDynamicLm::Access model = shared->Lock();
  const Ngram& ngram = request.ngram();
  // A count below 1 removes the whole term only when there is no context. With a context, just the
  // n-grams of that chain are set.
  if (ngram.count() < 1 && ngram.context().empty()) return RemoveTerm(ngram, &*model);
  ForEachWord(ngram, [&](std::string_view word, std::string_view context) {
    // The words of a split term get the same count: "abc你好" with 3 sets "abc" to 3 and "你好" after
    // "abc" to 3.
    model->SetNgram(word, context, ngram.count(), static_cast<uint32_t>(ngram.time()));
  });
}

DynamicLmIncrementNgramResponse DynamicLmWrapper::IncrementNgram(
    const DynamicLmIncrementNgramRequest& request) {
  MutexLock lock(&mutex_);
  DynamicLmIncrementNgramResponse response;
  const SharedDynamicLm* const shared = Find(request.descriptor());
  if (shared == nullptr) return response;
  const SharedDynamicLm::Access model = shared->Lock();
  const Ngram& ngram = request.ngram();
  const DynamicLm::Increment increment{request.delta(), request.max_count(),
                                       static_cast<uint32_t>(ngram.time())};
  ForEachWord(ngram, [&](std::string_view word, std::string_view context) {
    // Each word overwrites the reply, so the host gets the count of the last one in its full
    // context.
    response.set_count(model->IncrementNgram(word, context, increment));
  });
  return response;
}

void DynamicLmWrapper::Prune(const DynamicLmPruneRequest& request) {
  MutexLock lock(&mutex_);
  const SharedDynamicLm* const shared = FindOpen(request.descriptor());
  if (shared == nullptr) {
    LOG(ERROR) << "No dynamic lm to prune for " << request.descriptor().file_path();
    return;
  }
  const SharedDynamicLm::Access model = shared->Lock();
  MetricsManager* const manager = MetricsManager::GetInstance();
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_PRE_PRUNE_UNIGRAM_COUNT,
                               model->NumTerms());
  // Zero or less switches off the cutoff, and likewise the minimum count below.
  if (request.cutoff_time() > 0) {
    model->PruneNgramsOlderThan(static_cast<uint32_t>(request.cutoff_time()));
  }
  if (request.min_count() > 0) model->PruneNgramsBelowCount(request.min_count());
  // The number of terms is asked for after the two steps above, so the trigger is compared with
  // what they left.
  if (request.prune_lexicon() && model->NumTerms() >= params_.prune_trigger_size()) {
    model->PruneLexicon(params_.prune_target_size(), request.prune_by_age());
  }
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_POST_PRUNE_UNIGRAM_COUNT,
                               model->NumTerms());
}

DynamicLmIterateResponse DynamicLmWrapper::Iterate(const DynamicLmIterateRequest& request) {
  ReaderMutexLock lock(&mutex_);
  DynamicLmIterateResponse response;
  // An empty next word ends the host's walk, so it must also be the answer when the model is not
  // open.
  response.set_next_word("");
  const SharedDynamicLm* const shared = FindOpen(request.descriptor());
  if (shared == nullptr) return response;
  const SharedDynamicLm::Access model = shared->Lock();
  const auto since = static_cast<uint32_t>(request.min_time());
  response.set_next_word(model->NextTerm(request.word(), since));
  // The n-grams are those of the word just found, not of the word in the request. No lock is held
  // between two calls, so the model may change during a walk.
  AddNgrams(model->GetNgramsOfTerm(response.next_word(), since), response.mutable_ngrams());
  return response;
}

DynamicLmStats DynamicLmWrapper::GetStats(const LanguageModelDescriptor& descriptor) {
  ReaderMutexLock lock(&mutex_);
  DynamicLmStats stats;
  const SharedDynamicLm* const shared = FindOpen(descriptor);
  if (shared == nullptr) return stats;
  const SharedDynamicLm::Access model = shared->Lock();
  stats.set_word_count(model->NumTerms());
  stats.set_ngram_count(model->NumNgrams());
  stats.set_total_count(model->TotalUnigramCount());
  stats.set_lexicon_prune_count(model->GetPruneCount());
  stats.set_first_age_prune_time(model->GetStartTime());
  const auto [oldest, newest] = model->GetTimestampRange();
  stats.set_oldest_time(oldest);
  stats.set_newest_time(newest);
  return stats;
}

void DynamicLmWrapper::UpdateTwiddler(const UpdateTwiddlerRequest& request) {
  const LanguageModelDescriptor& descriptor = request.descriptor();
  // The type is checked before anything is opened, so that phrases do not end up in a model of
  // another type.
  if (descriptor.type() != LanguageModelDescriptor::APP_INDEXING) {
    LOG(ERROR) << "Twiddler update request on non-Twiddler descriptor " << descriptor.file_path();
    return;
  }
  MutexLock lock(&mutex_);
  const SharedDynamicLm* const shared = FindOrOpen(descriptor);
  if (shared == nullptr) {
    LOG(WARNING) << "Unable to open dynamic LM for descriptor type:" << descriptor.type();
    return;
  }
  {
    const SharedDynamicLm::Access model = shared->Lock();
    TwiddlerState* const state = GetGlobalTwiddlerState();
    // The qualifier is needed: inside this method the plain name would find the method itself.
    lm::UpdateTwiddler(request.candidates(), request.append(), request.time(), &*model, state);
    PruneTwiddler(request.cutoff_time(), params_.prune_trigger_size(), params_.prune_target_size(),
                  &*model, state);
  }
  shared->Save();
  // This also closes a model that the host had opened before with Open. The pointer in shared is
  // dangling from here on.
  lms_.erase(descriptor.file_path());
}

}  // namespace keyboard::decoder::lm
