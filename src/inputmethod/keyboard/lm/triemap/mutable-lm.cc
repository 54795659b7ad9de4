#include "inputmethod/keyboard/lm/triemap/mutable-lm.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"
#include "inputmethod/keyboard/lm/triemap/store-record.h"

namespace keyboard::lm::triemap {
namespace {

constexpr std::string_view kName = "lm";

}  // namespace

template class CountingLm<MutableNgramTrie>;

std::unique_ptr<MutableLm> MutableLm::Read(std::string_view* bytes) {
  std::string_view rest = *bytes, image;
  if (!ReadRecord(kName, StoreError::kNgramRecord, &rest, &image)) return nullptr;
  speech::MarisaMapper payload(image);
  std::optional<MutableNgramTrie> trie = MutableNgramTrie::Read(&payload);
  if (!trie.has_value() || !IsRead(kName, StoreError::kNgramRecord, payload)) return nullptr;
  *bytes = rest;
  return std::unique_ptr<MutableLm>(new MutableLm(*std::move(trie)));
}

std::unique_ptr<MutableLm> MutableLm::Build(const MutableLmInterface& source) {
  std::vector<NgramEntry> entries;
  for (const CountedNgram& ngram : source.GetAllNgrams()) {
    const std::vector<int32_t>& ids = ngram.term_ids;
    if (*std::max_element(ids.begin(), ids.end()) > MutableNgramTrie::kMaxTermId) {
      LOG(ERROR) << "termid too large.";
      RecordStoreError(StoreError::kNgramTermTooLarge);
      continue;
    }
    const uint16_t day = ngram.time / MutableNgramTrie::kSecondsPerTimeUnit;
    entries.push_back({{ids.begin(), ids.end()}, {static_cast<uint32_t>(ngram.count), day}});
  }
  std::optional<MutableNgramTrie> trie = MutableNgramTrie::Build(entries);
  if (!trie.has_value()) return nullptr;
  return std::unique_ptr<MutableLm>(new MutableLm(*std::move(trie)));
}

std::string MutableLm::Serialize(bool compact) const {
  if (compact) {
    if (const auto rebuilt = Build(*this)) {
      rebuilt->SetPruneCount(GetPruneCount());
      rebuilt->SetStartTime(GetStartTime());
      return rebuilt->Serialize(/*compact=*/false);
    }
  }
  std::ostringstream payload;
  speech::MarisaWriter writer(&payload);
  store().Write(&writer);
  return FrameRecord(payload.str());
}

}  // namespace keyboard::lm::triemap
