#include "util/coding/shrunk_array.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <optional>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"

// The words form one stream of bits, counted from the lowest bit of the first word. Each element
// has a code there, its value or an index into a table of values stored once. In the flat layout
// all codes have one width and one table. In the block layout each element has one of four
// profiles, and each profile a width and perhaps a table (a "lexicon") of its own.
//
//   header word 0:  7 bits main width of profile 3, 6 width of sub-lexicon 3, 51 base B
//   header word 1:  3 times (7 main width, 7 lexicon width) of profiles 0 to 2, 7 width of
//                   sub-lexicon 0, 6 and 6 widths of sub-lexicons 1 and 2, 2 zero, 1 block layout
//   (widths of sub-lexicons 1 to 3 are stored less one)
//
//   position        what lies there
//   up to B         lexicons, entry 0 of each at its top: profile 3, 2, 1, 0. Profile 3 has four
//                   interleaved sub-lexicons: code c is entry c / 4 of number c % 4
//   from B          block layout: 5 words for each 128 elements: profiles of the first 32 elements,
//                   of the next 32, position of element 32 (51 bits) and from there to element 96
//                   (13 bits), profiles of the last two times 32. The last block is cut short
//   then            the codes
namespace {

constexpr int64_t kOffsetMax = (int64_t{1} << 51) - 1;
constexpr int kMaxLexiconWidth = 51;  // a larger table would not fit
constexpr int kBlock = 128;
constexpr int kGroup = 32;  // elements whose profiles share a word
constexpr int kBlockWords = 5;

// The number of elements that the directory of the block layout covers.
int64_t PaddedCount(int64_t n) {
  const int64_t last = (n - 1) % kBlock + 1;
  if (last <= 64) return n - last + 64;
  if (last <= 96) return n - last + 96;
  return n;
}

int64_t DirectoryBits(int64_t n) { return 2 * PaddedCount(n) + 64 * ((n + kBlock - 1) / kBlock); }

}  // namespace

std::unique_ptr<ShrunkArray::Reader> ShrunkArray::NewReader() { return std::make_unique<Reader>(); }

void ShrunkArray::Reader::Init(const void* words, const Header& header) {
  DecodeHeader(header);
  words_ = static_cast<const char*>(words);
  next_index_ = ~uint64_t{0};
}

// False for a header that no image has.
bool ShrunkArray::Reader::DecodeHeader(const Header& header) {
  const auto bits = [&header](int word, int first, int width) {
    return static_cast<int>(header[word] >> first & ((1 << width) - 1));
  };
  main_widths_ = {bits(1, 0, 7), bits(1, 14, 7), bits(1, 28, 7), bits(0, 0, 7)};
  lexicon_widths_ = {bits(1, 7, 7), bits(1, 21, 7), bits(1, 35, 7)};
  sublexicon_widths_ = {bits(1, 42, 7), bits(1, 49, 6) + 1, bits(1, 55, 6) + 1, bits(0, 7, 6) + 1};
  has_blocks_ = header[1] >> 63 != 0;
  for (int width : main_widths_) {
    if (width > 64) return false;
  }

  int end = 0;
  for (int j = 0; j < 4; ++j) sublexicon_ends_[j] = end += sublexicon_widths_[j];
  if (sublexicon_widths_[0] > 64) return false;
  if (sublexicon_widths_[0] != 0 && main_widths_[3] > kMaxLexiconWidth) return false;

  bases_[0] = header[0] >> 13;
  for (int p = 0; p < 3; ++p) {
    int64_t size = 0;
    if (lexicon_widths_[p] != 0) {
      if (lexicon_widths_[p] > 64 || main_widths_[p] > kMaxLexiconWidth) return false;
      size = static_cast<int64_t>(lexicon_widths_[p]) << main_widths_[p];
    }
    bases_[p + 1] = bases_[p] - size;
    if (bases_[p + 1] < 0) return false;
  }
  return true;
}

uint64_t ShrunkArray::Reader::Word(int64_t index) const {
  uint64_t word;
  std::memcpy(&word, words_ + 8 * index, sizeof word);
  return word;
}

uint64_t ShrunkArray::Reader::Field(int64_t position, int width) const {
  if (width == 0) return 0;
  const int64_t first = position / 64;
  const int64_t last = (position + width - 1) / 64;
  const int shift = position % 64;
  uint64_t field = Word(first) >> shift;
  if (last != first) field |= Word(last) << (64 - shift);
  return field & ~uint64_t{0} >> (64 - width);
}

// The codes' total width for those of 32 profiles whose two bits are set in `mask`.
int64_t ShrunkArray::Reader::WidthSum(uint64_t profiles, uint64_t mask) const {
  constexpr uint64_t kLowBits = 0x5555555555555555;
  const uint64_t low = profiles & mask & kLowBits;
  const uint64_t high = profiles >> 1 & mask & kLowBits;
  const int count3 = __builtin_popcountll(low & high);
  const int count1 = __builtin_popcountll(low) - count3;
  const int count2 = __builtin_popcountll(high) - count3;
  const int count0 = __builtin_popcountll(mask & kLowBits) - count1 - count2 - count3;
  return count0 * main_widths_[0] + count1 * main_widths_[1] + count2 * main_widths_[2] +
         count3 * main_widths_[3];
}

ShrunkArray::Reader::Place ShrunkArray::Reader::Find(uint64_t i) const {
  const int64_t entry = bases_[0] / 64 + kBlockWords * (i / kBlock);
  const int group = i % kBlock / kGroup;
  const int bit = 2 * (i % kGroup);
  const int64_t profile_word = entry + group + (group >= 2);
  const uint64_t profiles = Word(profile_word);
  const uint64_t offsets = Word(entry + 2);
  const uint64_t earlier = (uint64_t{1} << bit) - 1;

  // Element 32 or 96 has its position in the directory: count from there to either side.
  int64_t position = offsets >> 13;
  if (group >= 2) position += offsets & 0x1FFF;
  position += group % 2 == 1 ? WidthSum(profiles, earlier) : -WidthSum(profiles, ~earlier);
  return {words_ + 8 * profile_word, profiles >> bit, position};
}

uint64_t ShrunkArray::Reader::Value(int profile, int64_t position) const {
  const uint64_t code = Field(position, main_widths_[profile]);
  if (profile < 3) {
    const int width = lexicon_widths_[profile];
    return width == 0 ? code : Field(bases_[profile] - (code + 1) * width, width);
  }
  if (sublexicon_widths_[0] == 0) return code;
  const int j = code & 3;
  const int64_t entry =
      bases_[3] - static_cast<int64_t>(code >> 2) * sublexicon_ends_[3] - sublexicon_ends_[j];
  return entry < 0 ? 0 : Field(entry, sublexicon_widths_[j]);  // below 0: a damaged image
}

uint64_t ShrunkArray::Reader::Get(uint64_t i) {
  if (!has_blocks_) return GetMonotone(i);
  if (i != next_index_) {
    next_ = Find(i);
  } else if (i % kGroup != 0) {
    next_.profiles >>= 2;
  } else {
    next_.profile_word += i % kBlock == 64 ? 16 : 8;  // steps over the word with the offsets
    std::memcpy(&next_.profiles, next_.profile_word, sizeof next_.profiles);
  }
  const int profile = next_.profiles & 3;
  const int64_t position = next_.position;
  next_.position += main_widths_[profile];
  next_index_ = i + 1;
  return Value(profile, position);
}

uint64_t ShrunkArray::Reader::GetMonotone(uint64_t i) const {
  if (!has_blocks_) return Value(3, bases_[3] + i * main_widths_[3]);
  const Place place = Find(i);
  return Value(place.profiles & 3, place.position);
}

uint64_t ShrunkArray::Capacity(const Header& header, const void* words, uint64_t num_words) {
  Reader reader;
  if (!reader.DecodeHeader(header)) return 0;
  reader.Init(words, header);
  const int64_t bits = 64 * std::min<uint64_t>(num_words, kOffsetMax / 64 + 1);
  const int64_t base = reader.bases_[0];
  if (base > bits) return 0;
  if (reader.has_blocks_) return reader.BlockCapacity(bits);
  const int width = reader.main_widths_[3];
  return width == 0 ? std::numeric_limits<uint64_t>::max() : (bits - reader.bases_[3]) / width;
}

uint64_t ShrunkArray::Reader::BlockCapacity(int64_t bits) const {
  const int64_t base = bases_[0];
  if (base % 64 != 0 || bits - base < 3 * 64) return 0;
  // The codes begin where the directory ends, which gives the number of elements.
  const int64_t codes = (Word(base / 64 + 2) >> 13) - WidthSum(Word(base / 64), ~uint64_t{0});
  if (codes <= base || codes > bits) return 0;
  const int64_t earlier_blocks = (codes - base - 1) / (64 * kBlockWords);
  const int64_t padded =
      kBlock * earlier_blocks + (codes - base - 64 * kBlockWords * earlier_blocks - 64) / 2;
  if (padded <= kBlock * earlier_blocks || DirectoryBits(padded) != codes - base) return 0;

  int64_t position = codes;
  int64_t entry = base / 64;
  for (int64_t start = 0; start < padded; start += kBlock, entry += kBlockWords) {
    int64_t sums[4] = {};
    for (int group = 0; group < 4 && start + group * kGroup < padded; ++group) {
      const int64_t count = std::min<int64_t>(padded - start - group * kGroup, kGroup);
      sums[group] = WidthSum(Word(entry + group + (group >= 2)), ~uint64_t{0} >> (64 - 2 * count));
    }
    const uint64_t middle = position + sums[0];
    const uint64_t distance = padded - start > 64 ? sums[1] + sums[2] : 0;
    if (Word(entry + 2) != (middle << 13 | distance)) return 0;
    position += sums[0] + sums[1] + sums[2] + sums[3];
  }

  // The last codes may be missing: they pad the directory.
  int64_t fitting = 0;
  for (int64_t end = padded; fitting < end;) {
    const int64_t middle = fitting + (end - fitting) / 2;
    const Place place = Find(middle);
    if (place.position + main_widths_[place.profiles & 3] <= bits) {
      fitting = middle + 1;
    } else {
      end = middle;
    }
  }
  return fitting;
}

namespace {

using Histogram = std::array<int64_t, 65>;  // by width in bits

int Width(uint64_t value) { return value == 0 ? 0 : 64 - __builtin_clzll(value); }

// How to code an array. A width of -1: the profile does not have it.
struct Coding {
  std::array<int, 4> main_widths{-1, -1, -1, -1};
  std::array<int, 7> lexicon_widths{-1, -1, -1, -1, -1, -1, -1};  // the last four: sub-lexicons
  int64_t main_bits = 0;
  int64_t lexicon_bits = 0;
  int64_t directory_bits = 0;  // 0: flat layout

  int64_t Bits() const { return main_bits + lexicon_bits; }
  bool has_lexicon(int profile) const { return lexicon_widths[profile] >= 0; }
  bool has_sublexicons() const { return lexicon_widths[3] >= 0; }
};

// What the choice of a coding needs to know of the values. "Repeated" values occur at least twice,
// "singles" once; the rank of a repeated value is its place among them, the most frequent first.
struct Statistics {
  // The repeated values below a rank, and the widths of the others.
  struct Prefix {
    int64_t count = 0;
    uint64_t max = 0;
    Histogram widths_after{};
  };

  Statistics(const uint64_t* values, int64_t n, bool with_lexicons);

  int64_t distinct() const { return counts.size(); }
  int64_t num_repeated() const { return repeated.size(); }

  absl::flat_hash_map<uint64_t, int64_t> counts;
  std::vector<std::pair<uint64_t, int64_t>> repeated;  // in order of rank, with their counts
  Histogram elements{};
  Histogram singles{};
  int min_width = 64;
  int max_width = 0;
  absl::flat_hash_map<int64_t, Prefix> prefixes;  // of the ranks at which a lexicon can start
};

Statistics::Statistics(const uint64_t* values, int64_t n, bool with_lexicons) {
  for (int64_t i = 0; i < n; ++i) ++counts[values[i]];
  Prefix prefix;
  for (const auto& [value, count] : counts) {
    const int width = Width(value);
    min_width = std::min(min_width, width);
    max_width = std::max(max_width, width);
    elements[width] += count;
    if (count == 1) {
      ++singles[width];
    } else {
      ++prefix.widths_after[width];
      repeated.emplace_back(value, count);
    }
  }
  std::sort(repeated.begin(), repeated.end(), [](const auto& a, const auto& b) {
    return a.second != b.second ? a.second > b.second : a.first < b.first;
  });

  prefixes[0] = prefix;
  if (!with_lexicons) return;
  for (int64_t rank = 1; rank <= num_repeated(); ++rank) {
    const auto& [value, count] = repeated[rank - 1];
    prefix.count += count;
    prefix.max = std::max(prefix.max, value);
    --prefix.widths_after[Width(value)];
    // Up to three lexicons, whose sizes are powers of two, lie before it.
    if (__builtin_popcountll(rank) <= 3) prefixes[rank] = prefix;
  }
}

// The cheapest ways to code all elements up to a width directly, in one to four classes of width.
class WidthTable {
 public:
  struct Cell {
    int64_t cost;
    int previous;  // the width of the next narrower class
  };

  WidthTable(const Histogram& elements, int min_width, int max_width) {
    int64_t sums[66] = {};
    for (int w = 0; w <= 64; ++w) sums[w + 1] = sums[w] + elements[w];
    for (int w = min_width; w <= max_width; ++w) {
      cells_[0][w] = {w * sums[w + 1], w};
      for (int p = 1; p < 4; ++p) {
        Cell best = {cells_[p - 1][w].cost, w};
        for (int u = w - 1; u >= min_width; --u) {
          const int64_t cost = cells_[p - 1][u].cost + w * (sums[w + 1] - sums[u + 1]);
          if (cost < best.cost) best = {cost, u};
        }
        cells_[p][w] = best;
      }
    }
  }

  int64_t Cost(int classes, int width) const { return cells_[classes - 1][width].cost; }

  // Sets the main widths of the profiles `first` to `last`, whose widest is `width`.
  void SetWidths(int first, int last, int width, Coding* coding) const {
    coding->main_widths[last] = width;
    for (int p = last; p > first; --p) {
      width = cells_[p - first][width].previous;
      coding->main_widths[p - 1] = width;
    }
  }

 private:
  Cell cells_[4][65];
};

// Chooses the smallest coding that the complexity allows to look at.
class CodingChooser {
 public:
  CodingChooser(const Statistics& statistics, int64_t n) : s_(statistics), n_(n) {}

  Coding Choose(int complexity);

 private:
  static void SplitLastLexicon(int64_t num_values, const Histogram& widths, int min_width,
                               Coding* coding);
  std::optional<Coding> Search(const WidthTable* singles, int profiles_left, int min_log_size,
                               int64_t rank, int64_t budget) const;
  Coding LastProfile(int64_t rank) const;
  void TryDirectProfiles(const WidthTable& singles, int profiles_left, int min_log_size,
                         int64_t rank, int64_t* budget, std::optional<Coding>* best) const;
  void TryLexicons(const WidthTable& singles, int profiles_left, int min_log_size, int64_t rank,
                   int64_t* budget, std::optional<Coding>* best) const;

  const Statistics& s_;
  const int64_t n_;
};

Coding FlatCoding(int64_t n, int max_width) {
  if (max_width > 0) {
    CHECK(n <= std::numeric_limits<int64_t>::max() / max_width)
        << ": ShrunkArray raw input too big";
  }
  Coding coding;
  coding.main_widths[3] = max_width;
  coding.main_bits = n * max_width;
  return coding;
}

Coding CodingChooser::Choose(int complexity) {
  Coding best = FlatCoding(n_, s_.max_width);
  if (auto found = Search(nullptr, 1, 0, 0, best.Bits())) best = *found;

  constexpr int kMaxPadding = 63;  // what a block layout may need in front of its lexicons
  const int64_t directory_bits = DirectoryBits(n_);
  int64_t budget = best.Bits() - kMaxPadding - directory_bits;
  const WidthTable all(s_.elements, s_.min_width, s_.max_width);
  if (all.Cost(4, s_.max_width) < budget) {
    best = Coding();
    all.SetWidths(0, 3, s_.max_width, &best);
    best.main_bits = budget = all.Cost(4, s_.max_width);
    best.directory_bits = directory_bits;
  }

  if (complexity < 3) return best;
  const WidthTable singles(s_.singles, s_.min_width, s_.max_width);
  if (auto found = Search(&singles, 4, 0, 0, budget)) {
    best = *found;
    best.directory_bits = directory_bits;
  }
  return best;
}

// Sets the widths of the four sub-lexicons, each of which takes a quarter of the values, the
// smallest first, and their total size.
void CodingChooser::SplitLastLexicon(int64_t num_values, const Histogram& widths, int min_width,
                                     Coding* coding) {
  int width = min_width - 1;
  int64_t seen = 0;
  int64_t end = 0;
  coding->lexicon_bits = 0;
  for (int j = 0; j < 4; ++j) {
    const int64_t size = (num_values + 3 - j) / 4;
    end += size;
    while (seen < end) seen += widths[++width];
    coding->lexicon_widths[3 + j] = std::max(width, 1);
    coding->lexicon_bits += size * coding->lexicon_widths[3 + j];
  }
}

// The cheapest coding of what the lexicons of earlier profiles, with the ranks below `rank`, leave
// to the last `profiles_left` profiles; none when it does not take less than `budget` bits.
std::optional<Coding> CodingChooser::Search(const WidthTable* singles, int profiles_left,
                                            int min_log_size, int64_t rank, int64_t budget) const {
  if (profiles_left == 1) {
    const Coding last = LastProfile(rank);
    return last.Bits() < budget ? std::optional<Coding>(last) : std::nullopt;
  }
  std::optional<Coding> best;
  TryDirectProfiles(*singles, profiles_left, min_log_size, rank, &budget, &best);
  TryLexicons(*singles, profiles_left, min_log_size, rank, &budget, &best);
  return best;
}

// Everything goes to the sub-lexicons.
Coding CodingChooser::LastProfile(int64_t rank) const {
  const Statistics::Prefix& taken = s_.prefixes.at(rank);
  const int64_t num_values = s_.distinct() - rank;
  Histogram widths = taken.widths_after;
  for (int w = 0; w <= 64; ++w) widths[w] += s_.singles[w];

  Coding coding;
  coding.main_widths[3] = num_values <= 1 ? 0 : Width(num_values - 1);
  coding.main_bits = (n_ - taken.count) * coding.main_widths[3];
  SplitLastLexicon(num_values, widths, s_.min_width, &coding);
  return coding;
}

// All profiles but the last hold the singles up to some width as they are; the last one's
// sub-lexicons hold the wider singles and what is left of the repeated values.
void CodingChooser::TryDirectProfiles(const WidthTable& singles, int profiles_left,
                                      int min_log_size, int64_t rank, int64_t* budget,
                                      std::optional<Coding>* best) const {
  const Statistics::Prefix& taken = s_.prefixes.at(rank);
  const int64_t num_singles = s_.distinct() - s_.num_repeated();
  Histogram widths = taken.widths_after;
  int64_t wide_singles = 0;
  for (int split = s_.max_width; split >= s_.min_width; --split) {
    const int64_t num_values = s_.num_repeated() - rank + wide_singles;
    if (num_values >= int64_t{1} << min_log_size) {
      const int64_t elements = n_ - taken.count - num_singles + wide_singles;
      const int width = num_values <= 1 ? 0 : Width(num_values - 1);
      if (elements * width >= *budget) return;
      Coding coding;
      coding.main_bits = singles.Cost(profiles_left - 1, split) + elements * width;
      if (coding.main_bits < *budget) {
        SplitLastLexicon(num_values, widths, s_.min_width, &coding);
        if (coding.Bits() < *budget) {
          coding.main_widths[3] = width;
          singles.SetWidths(4 - profiles_left, 2, split, &coding);
          *budget = coding.Bits();
          *best = coding;
        }
      }
    }
    wide_singles += s_.singles[split];
    widths[split] += s_.singles[split];
  }
}

// The first profile has a lexicon of the most frequent values left.
void CodingChooser::TryLexicons(const WidthTable& singles, int profiles_left, int min_log_size,
                                int64_t rank, int64_t* budget, std::optional<Coding>* best) const {
  const Statistics::Prefix& taken = s_.prefixes.at(rank);
  for (int log_size = min_log_size;; ++log_size) {
    const int64_t size = int64_t{1} << log_size;
    if (s_.num_repeated() - rank < size || size + size / 2 >= s_.distinct() - rank) return;
    const Statistics::Prefix& after = s_.prefixes.at(rank + size);
    const int64_t main_bits = (after.count - taken.count) * log_size;
    if (main_bits >= *budget) continue;

    int width = Width(after.max);
    if (after.max == taken.max) {  // the widest value is an earlier one
      while (taken.widths_after[width] == after.widths_after[width]) --width;
    }
    const int64_t own_bits = main_bits + width * size;
    if (own_bits >= *budget) continue;
    auto rest = Search(&singles, profiles_left - 1, log_size, rank + size, *budget - own_bits);
    if (!rest) continue;
    rest->main_widths[4 - profiles_left] = log_size;
    rest->lexicon_widths[4 - profiles_left] = width;
    rest->main_bits += main_bits;
    rest->lexicon_bits += width * size;
    *budget = rest->Bits();
    *best = rest;
  }
}

// Appends fields to the words of an image.
class BitWriter {
 public:
  BitWriter(std::vector<uint64_t>* out, int skipped_bits) : out_(out), used_(skipped_bits) {}

  void Put(uint64_t field, int width) {
    if (width == 0) return;
    buffer_ |= field << used_;
    if (used_ + width < 64) {
      used_ += width;
      return;
    }
    out_->push_back(buffer_);
    buffer_ = field >> 1 >> (63 - used_);
    used_ += width - 64;
  }
  void Flush() {
    if (used_ > 0) out_->push_back(buffer_);
  }

 private:
  std::vector<uint64_t>* out_;
  uint64_t buffer_ = 0;
  int used_;
};

// Writes the image of an array in a given coding.
class ImageWriter {
 public:
  // `statistics` may be null for a coding without lexicons.
  ImageWriter(const Coding& coding, const Statistics* statistics, const uint64_t* values, int64_t n,
              std::vector<uint64_t>* out);

  ShrunkArray::Header Write();

 private:
  struct Code {
    int profile;
    uint64_t code;
  };

  Code Lookup(uint64_t value) const;
  int64_t SharedLexiconSize() const;
  std::vector<uint64_t> LastLexiconValues() const;
  void WriteSublexicons(BitWriter* writer);
  void WriteLexicons(BitWriter* writer);
  BitWriter WriteDirectory();
  ShrunkArray::Header MakeHeader() const;

  const Coding& coding_;
  const Statistics* const statistics_;
  const uint64_t* const values_;
  const int64_t n_;
  std::vector<uint64_t>* const out_;
  int64_t base_ = 0;
  int first_direct_;                           // the profiles from here
  int end_direct_;                             // up to here hold values as they are
  absl::flat_hash_map<uint64_t, Code> codes_;  // of the values in lexicons
};

ImageWriter::ImageWriter(const Coding& coding, const Statistics* statistics, const uint64_t* values,
                         int64_t n, std::vector<uint64_t>* out)
    : coding_(coding),
      statistics_(statistics),
      values_(values),
      n_(n),
      out_(out),
      first_direct_(coding.directory_bits > 0 ? 0 : 3),
      end_direct_(coding.has_sublexicons() ? 3 : 4) {
  while (first_direct_ < 3 && coding.has_lexicon(first_direct_)) ++first_direct_;
}

ShrunkArray::Header ImageWriter::Write() {
  const bool has_blocks = coding_.directory_bits > 0;
  const int padding = has_blocks ? -coding_.lexicon_bits & 63 : 0;
  CHECK(static_cast<int64_t>(out_->size()) <= (kOffsetMax - padding - coding_.lexicon_bits) >> 6)
      << ": ShrunkArray capacity exceeded";
  base_ = 64 * static_cast<int64_t>(out_->size()) + padding + coding_.lexicon_bits;

  BitWriter writer(out_, padding);
  if (coding_.has_sublexicons()) WriteSublexicons(&writer);
  WriteLexicons(&writer);
  if (has_blocks) writer = WriteDirectory();
  for (int64_t i = 0; i < n_; ++i) {
    const Code code = Lookup(values_[i]);
    writer.Put(code.code, coding_.main_widths[code.profile]);
  }
  writer.Flush();
  return MakeHeader();
}

ImageWriter::Code ImageWriter::Lookup(uint64_t value) const {
  if (auto found = codes_.find(value); found != codes_.end()) return found->second;
  int profile = first_direct_;
  while (Width(value) > coding_.main_widths[profile]) ++profile;
  return {profile, value};
}

// The number of values in the lexicons of profiles 0 to 2.
int64_t ImageWriter::SharedLexiconSize() const {
  int64_t size = 0;
  for (int p = 0; p < 3; ++p) {
    if (coding_.has_lexicon(p)) size += int64_t{1} << coding_.main_widths[p];
  }
  return size;
}

std::vector<uint64_t> ImageWriter::LastLexiconValues() const {
  std::vector<uint64_t> values;
  for (int64_t rank = SharedLexiconSize(); rank < statistics_->num_repeated(); ++rank) {
    values.push_back(statistics_->repeated[rank].first);
  }
  const int direct_width = first_direct_ < end_direct_ ? coding_.main_widths[end_direct_ - 1] : -1;
  for (const auto& [value, count] : statistics_->counts) {
    if (count == 1 && Width(value) > direct_width) values.push_back(value);
  }
  std::sort(values.begin(), values.end());
  return values;
}

void ImageWriter::WriteSublexicons(BitWriter* writer) {
  const std::vector<uint64_t> values = LastLexiconValues();
  const int64_t size = values.size();
  CHECK_LE(size, int64_t{1} << coding_.main_widths[3]);
  int64_t ends[4];
  int64_t end = 0;
  for (int j = 0; j < 4; ++j) ends[j] = end += (size + 3 - j) / 4;
  for (int64_t code = size - 1; code >= 0; --code) {
    const int j = code % 4;
    const uint64_t value = values[--ends[j]];
    writer->Put(value, coding_.lexicon_widths[3 + j]);
    codes_[value] = {3, static_cast<uint64_t>(code)};
  }
}

void ImageWriter::WriteLexicons(BitWriter* writer) {
  int64_t rank = SharedLexiconSize();
  for (int p = 2; p >= 0; --p) {
    if (!coding_.has_lexicon(p)) continue;
    for (int64_t index = (int64_t{1} << coding_.main_widths[p]) - 1; index >= 0; --index) {
      const uint64_t value = statistics_->repeated[--rank].first;
      writer->Put(value, coding_.lexicon_widths[p]);
      codes_[value] = {p, static_cast<uint64_t>(index)};
    }
  }
  CHECK_EQ(rank, 0);
}

// Returns the writer for the codes, which may begin within the last word of profiles.
BitWriter ImageWriter::WriteDirectory() {
  const int64_t padded = PaddedCount(n_);
  int64_t position = base_ + coding_.directory_bits;
  int64_t middle = 0;
  uint64_t profiles = 0;
  for (int64_t i = 0; i < padded; ++i) {
    const uint64_t profile = Lookup(values_[i < n_ ? i : 0]).profile;
    profiles |= profile << 2 * (i % kGroup);
    position += coding_.main_widths[profile];
    if (i % kGroup != kGroup - 1) continue;
    if (i % kBlock == 31) {
      middle = position;
      CHECK(middle <= kOffsetMax) << ": ShrunkArray capacity exceeded";
    }
    if (i % kBlock == 95) out_->push_back(middle << 13 | (position - middle));
    out_->push_back(profiles);
    profiles = 0;
  }
  if (padded % kBlock == 64) out_->push_back(middle << 13);
  BitWriter writer(out_, 0);
  writer.Put(profiles, 2 * (padded % kGroup));
  return writer;
}

ShrunkArray::Header ImageWriter::MakeHeader() const {
  const auto width = [](int width) -> uint64_t { return std::max(width, 0); };
  const auto less_one = [](int width) -> uint64_t { return std::max(width - 1, 0); };
  const auto& main = coding_.main_widths;
  const auto& lexicon = coding_.lexicon_widths;
  return {width(main[3]) | less_one(lexicon[6]) << 7 | static_cast<uint64_t>(base_) << 13,
          width(main[0]) | width(lexicon[0]) << 7 | width(main[1]) << 14 | width(lexicon[1]) << 21 |
              width(main[2]) << 28 | width(lexicon[2]) << 35 | width(lexicon[3]) << 42 |
              less_one(lexicon[4]) << 49 | less_one(lexicon[5]) << 55 |
              static_cast<uint64_t>(coding_.directory_bits > 0) << 63};
}

}  // namespace

void ShrunkArray::Build(const uint32_t* values, size_t n, int complexity, Header* header,
                        std::vector<uint64_t>* out) {
  const std::vector<uint64_t> wide(values, values + n);
  Build(wide.data(), n, complexity, header, out);
}

void ShrunkArray::Build(const uint64_t* values, size_t n, int complexity, Header* header,
                        std::vector<uint64_t>* out) {
  CHECK(n <= static_cast<size_t>(std::numeric_limits<int64_t>::max()))
      << ": ShrunkArray raw input too big";
  CHECK_GE(complexity, 1);
  CHECK_LE(complexity, 3);
  *header = {};
  if (n == 0) return;
  if (complexity == 1) {
    const Coding coding = FlatCoding(n, Width(*std::max_element(values, values + n)));
    *header = ImageWriter(coding, nullptr, values, n, out).Write();
    return;
  }
  const Statistics statistics(values, n, /*with_lexicons=*/complexity == 3);
  const Coding coding = CodingChooser(statistics, n).Choose(complexity);
  *header = ImageWriter(coding, &statistics, values, n, out).Write();
}

void ShrunkArrayLazyRead(std::unique_ptr<ShrunkArray::Reader>* slot, const void* words,
                         const ShrunkArray::Header& header) {
  if (*slot == nullptr) *slot = ShrunkArray::NewReader();
  (*slot)->Init(words, header);
}
