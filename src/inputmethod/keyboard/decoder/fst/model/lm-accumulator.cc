/*
 * Gets the partial sums of a language model's arc weights from a file, or computes them and writes
 * that file. GetOrCreateAccumulator first tries the existing file and deletes it if
 * ReadAccumulatorFile refuses it. Then it computes the sums, clears away files of the same name
 * prefix, writes the new one and reads it back. When the file cannot be written or read back, the
 * computed sums are returned instead.
 */
#include "inputmethod/keyboard/decoder/fst/model/lm-accumulator.h"

#include <fst/vector-fst.h>

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <system_error>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "base/files.h"
#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::StdArc;
using Lm = ::fst::Fst<StdArc>;
using Sums = speech::ConstFastLogAccumulatorData;

// Whether the sums can be those of this language model: for each state that has any, one before the
// first arc and one after each period, state after state.
bool Fits(const Sums& sums, const Lm& lm) {
  // Checked first, because the loop asks the model for the arcs of each state that has a position.
  if (sums.NumPositions() > ::fst::CountStates(lm)) return false;
  int64_t end = 0;
  for (int state = 0; state < sums.NumPositions(); ++state) {
    const int position = sums.WeightPositions()[state];
    // A negative position marks a state without sums, which takes up no weights.
    if (position < 0) continue;
    if (position != end) return false;
    // The division rounds down: 18 arcs with a period of 5 take 1 + 3 = 4 weights, so the next
    // state with sums must start 4 further on.
    end += 1 + lm.NumArcs(state) / sums.ArcPeriod();
  }
  return end == sums.NumWeights();
}

std::unique_ptr<Sums> Compute(const FstModelParams& params, const Lm& lm) {
  const int limit = params.lm_accumulator_arc_limit();
  const int period = params.lm_accumulator_arc_period();
  if (period < 1 || limit < period) {
    LOG(ERROR) << "Invalid accumulator parameters: " << limit << ", " << period;
    // Sums without any weights rather than null, so the caller still has an object to share.
    return std::make_unique<Sums>(*::fst::FastLogAccumulator<StdArc>().GetData());
  }
  ::fst::FastLogAccumulator<StdArc> accumulator(limit, period);
  accumulator.Init(lm);
  // Copied out because the accumulator ends with this function.
  auto sums = std::make_unique<Sums>(*accumulator.GetData());
  VLOG(1) << "Accumulator positions: " << sums->NumPositions()
          << " weights: " << sums->NumWeights();
  return sums;
}

// Removes the files that other versions of the same model left beside `path`.
void RemoveStaleFiles(const std::string& directory, const std::string& path) {
  const std::string name = path.substr(path.rfind('/') + 1);
  // For "de.7.lm.acc" the prefix is "de.". The dot belongs to it, so "den.5.lm.acc" is not taken
  // for a file of the same model.
  const std::string prefix = name.substr(0, name.find('.')) + ".";
  std::error_code error;
  std::filesystem::directory_iterator entries(directory, error);
  if (error) {
    LOG(ERROR) << "cannot open directory '" << directory << "'";
    return;
  }
  // With the error code, a failing step ends the loop instead of throwing.
  for (; !error && entries != std::filesystem::directory_iterator(); entries.increment(error)) {
    const std::string file = entries->path().filename().string();
    // Put together just as the path was, with its directory cut off at the last slash, so the
    // comparison below recognizes the file to keep.
    const std::string other = absl::StrCat(directory, "/", file);
    if (!absl::StartsWith(file, prefix) || !absl::EndsWith(other, "lm.acc") || other == path) {
      continue;
    }
    if (std::remove(other.c_str()) == 0) {
      LOG(INFO) << "Deleted " << other;
    } else {
      LOG(ERROR) << "Cannot delete " << other;
    }
  }
}

bool WriteSums(const std::string& path, const Sums& sums) {
  // Serialized in memory first, so a failure here leaves the file at the path untouched.
  std::ostringstream bytes;
  const ::fst::FstWriteOptions options(path, /*write_header=*/true, /*write_isymbols=*/false,
                                       /*write_osymbols=*/false, /*align=*/true);
  if (sums.Write(bytes, options)) {
    VLOG(1) << "Wrote accumulator: " << bytes.tellp() << " bytes";
    // Held until the block is left, and so during the whole replacement.
    const FileLock lock(path);
    const FileStep failure = ReplaceFile(path, bytes.str(), FileAccess::kByUmask);
    if (failure == FileStep::kNone) {
      LOG(INFO) << "Created LM accumulator " << path;
      return true;
    }
    if (failure == FileStep::kRename) {
      LOG(ERROR) << "Cannot rename " << path << ".tmp to " << path;
    }
  }
  LOG(ERROR) << "Cannot create accumulator data";
  LOG(ERROR) << "Cannot write LM accumulator to " << path;
  return false;
}

}  // namespace

std::unique_ptr<Sums> ReadAccumulatorFile(const std::string& path, const Lm& lm) {
  if (path.empty()) return nullptr;
  std::ifstream stream(path, std::ios::binary);
  // This is -1 if the file could not be opened, which the error line then shows as the offset.
  const std::streamoff position = stream.tellg();
  std::unique_ptr<Sums> sums;
  if (stream) sums = Sums::Read(stream, speech::ReadOptions(path, /*map=*/true));
  // Bytes left over count as damage too: a file one byte too long is refused like one that is too
  // short.
  if (sums != nullptr && speech::BytesLeft(stream) == 0 && Fits(*sums, lm)) return sums;
  LOG(ERROR) << "Can't read from file " << path << " offset " << position;
  return nullptr;
}

std::shared_ptr<::fst::FastLogAccumulatorData> GetOrCreateAccumulator(const std::string& path,
                                                                      const FstModelParams& params,
                                                                      const Lm* lm) {
  if (lm == nullptr) return nullptr;
  const bool exists = !path.empty() && FileExists(path);
  if (!params.use_lm_accumulator()) {
    if (exists) LOG(WARNING) << "LM accumulator file exists, but is disabled.";
    // Must not be filled later: the decoders of a model share it.
    return std::make_shared<Sums>(*::fst::FastLogAccumulator<StdArc>().GetData());
  }
  if (exists) {
    if (auto sums = ReadAccumulatorFile(path, *lm)) return sums;
    // Removed at once, so the bad file is gone even if no new one gets written.
    std::remove(path.c_str());
  }
  std::unique_ptr<Sums> sums = Compute(params, *lm);
  if (path.empty()) return sums;
  const std::string directory = path.substr(0, path.rfind('/'));
  // The directory is not created; the sums then stay in memory.
  if (!FileExists(directory)) {
    LOG(INFO) << "Skipping LM accumulator file creation " << path;
    return sums;
  }
  RemoveStaleFiles(directory, path);
  if (WriteSums(path, *sums)) {
    // The copy read back can be mapped from the file, and reading also checks what was written. If
    // that fails, the sums in memory serve.
    if (auto mapped = ReadAccumulatorFile(path, *lm)) return mapped;
  }
  return sums;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
