#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"

#include <fst/fst.h>
#include <fst/util.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "speech/portable/fst/read_region.h"

// The file, and the section of a model file:
//
//   int32   version
//   int32   largest label
//   int32   longest text
//   int64   size of the rest
//   zeros   up to a multiple of 16 in the file
//   char... texts, as a vector
//   bits    of the labels that begin a word
//   bits    of those inside a word
//   bits    of those that end a word

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

constexpr int32_t kFileVersion = 1;

speech::MarisaBitVector MakeBitVector(const std::vector<bool>& bits) {
  speech::MarisaBitVector vector;
  for (const bool bit : bits) vector.push_back(bit);
  vector.Build(false, false);
  return vector;
}

}  // namespace

bool BiseSymbols::HasValidPrefixes(const FstModelParams& params) {
  const size_t size = params.bise_begin_prefix().size();
  return params.bise_inside_prefix().size() == size && params.bise_end_prefix().size() == size &&
         params.bise_singleton_prefix().size() == size;
}

BiseSymbols::BiseSymbols(const ::fst::SymbolTable* bise_segment_symbols, int32_t prefix_length)
    : symbols_(CHECK_NOTNULL(bise_segment_symbols)), prefix_length_(prefix_length) {}

BiseSymbols::BiseSymbols(const ::fst::SymbolTable* bise_segment_symbols,
                         const FstModelParams& params)
    : BiseSymbols(bise_segment_symbols, params.bise_begin_prefix().size()) {
  const std::string& begin_prefix = params.bise_begin_prefix();
  const std::string& end_prefix = params.bise_end_prefix();
  const std::string& singleton_prefix = params.bise_singleton_prefix();
  const std::string& inside_prefix = params.bise_inside_prefix();
  CHECK(begin_prefix.size() == inside_prefix.size());
  CHECK(begin_prefix.size() == end_prefix.size());
  CHECK(begin_prefix.size() == singleton_prefix.size());

  const std::set<std::string> special_symbols = {
      lm::kUnknownText, params.word_terminator_symbol(), "[[begin]]", "[[end]]", "[[singleton]]",
      "[[rho]]",
  };
  const int64_t num_labels = symbols_->AvailableKey();
  max_label_ = num_labels - 1;
  std::vector<bool> begin(num_labels), end(num_labels), inside(num_labels);
  std::vector<std::pair<int64_t, std::string>> texts;
  for (const auto& entry : *symbols_) {
    std::string text = entry.Symbol();
    const int64_t label = entry.Label();
    if (label <= 0 || prefix_length_ < 1 || special_symbols.count(text) > 0 ||
        CharSymbols::IsClosureSymbol(text)) {
      continue;
    }
    const std::string prefix = text.substr(0, prefix_length_);
    const bool is_singleton = prefix == singleton_prefix;
    begin[label] = is_singleton || prefix == begin_prefix;
    end[label] = is_singleton || prefix == end_prefix;
    inside[label] = prefix == inside_prefix;
    if (begin[label] || end[label] || inside[label]) text.erase(0, prefix_length_);
    max_length_ = std::max<int32_t>(max_length_, text.size());
    texts.emplace_back(label, std::move(text));
  }
  begin_bits_ = MakeBitVector(begin);
  end_bits_ = MakeBitVector(end);
  inside_bits_ = MakeBitVector(inside);

  if (params.max_bise_text_length() != 0 && max_length_ > params.max_bise_text_length()) return;
  std::vector<char>& table = texts_.elements();
  table.resize(num_labels * max_length_);
  for (const auto& [label, text] : texts) {
    std::copy(text.begin(), text.end(), table.begin() + label * max_length_);
  }
}

std::unique_ptr<BiseSymbols> BiseSymbols::Read(const ::fst::SymbolTable* symbols,
                                               int32_t prefix_length, std::istream& stream,
                                               const std::string& source) {
  int32_t version = 0;
  ::fst::ReadType(stream, &version);
  if (version != kFileVersion) {
    LOG(ERROR) << "Invalid file version: " << version;
    return nullptr;
  }
  std::unique_ptr<BiseSymbols> result(new BiseSymbols(symbols, prefix_length));
  int64_t size = -1;
  ::fst::ReadType(stream, &result->max_label_);
  ::fst::ReadType(stream, &result->max_length_);
  ::fst::ReadType(stream, &size);
  result->region_ =
      speech::ReadRegion(stream, speech::ReadOptions(source, /*map=*/true), size, /*align=*/true);
  if (result->region_ == nullptr) {
    LOG(ERROR) << "Can't read file " << source;
    return nullptr;
  }
  speech::MarisaMapper mapper(result->region_->data(), size);
  if (!result->texts_.Map(&mapper) || !result->begin_bits_.Map(&mapper) ||
      !result->inside_bits_.Map(&mapper) || !result->end_bits_.Map(&mapper) || !result->IsValid()) {
    LOG(ERROR) << "Invalid BiseSymbols in " << source;
    return nullptr;
  }
  return result;
}

bool BiseSymbols::Write(std::ostream& stream) const {
  if (!IsValid()) {
    LOG(ERROR) << "Cannot write when object is invalid.";
    return false;
  }
  std::ostringstream region;
  speech::MarisaWriter region_writer(&region);
  texts_.Write(&region_writer);
  begin_bits_.Write(&region_writer);
  inside_bits_.Write(&region_writer);
  end_bits_.Write(&region_writer);
  const std::string bytes = region.str();

  ::fst::WriteType(stream, kFileVersion);
  ::fst::WriteType(stream, max_label_);
  ::fst::WriteType(stream, max_length_);
  ::fst::WriteType(stream, static_cast<int64_t>(bytes.size()));
  if (stream && stream.tellp() < 0) {
    LOG(ERROR) << "Cannot determine stream position";
    return false;
  }
  if (!::fst::AlignOutput(stream)) return false;
  speech::MarisaWriter(&stream).Write(bytes);
  return stream.good();
}

bool BiseSymbols::IsValid() const {
  const int64_t num_labels = int64_t{max_label_} + 1;
  const auto has_size = [num_labels](const speech::MarisaBitVector& bits) {
    return static_cast<int64_t>(bits.size()) == num_labels;
  };
  return max_length_ >= 0 && has_size(begin_bits_) && has_size(inside_bits_) &&
         has_size(end_bits_) &&
         (texts_.empty() || static_cast<int64_t>(texts_.size()) == num_labels * max_length_);
}

bool BiseSymbols::InRange(int32_t label) const {
  return begin_bits_.size() > 0 && label >= 0 && label <= max_label_;
}

bool BiseSymbols::IsSegment(int32_t label) const {
  return InRange(label) && (begin_bits_[label] || end_bits_[label] || inside_bits_[label]);
}

bool BiseSymbols::IsBegin(int32_t label) const { return begin_bits_[label]; }

bool BiseSymbols::IsEnd(int32_t label) const { return end_bits_[label]; }

std::string BiseSymbols::SubwordText(int32_t label) const {
  if (!texts_.empty()) {
    if (!InRange(label)) return "";
    const std::string_view text =
        texts_.bytes().substr(size_t{1} * label * max_length_, max_length_);
    return std::string(text.substr(0, text.find('\0')));
  }
  if (!IsSegment(label)) return "";
  const std::string symbol = symbols_->Find(label);
  return symbol.substr(std::min<size_t>(symbol.size(), prefix_length_));
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
