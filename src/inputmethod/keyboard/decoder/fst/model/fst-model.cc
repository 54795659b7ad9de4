/*
 * Builds an FstModel from a directory or a single file, writes the single form, and reads just the
 * parameters of one. Load picks the way by what is at the path; both ways fill the same members,
 * let IsFit judge the result and then attach the accumulator. Parameters and word symbols must be
 * in place before the syllable table and the segment symbols, which are read with their help. In
 * the single form VisitSections sets the order for reading and writing alike. A load that fails
 * leaves an ERROR line and gives null.
 */
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"

#include <fst/util.h>

#include <fstream>

#include "absl/strings/ascii.h"
#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "base/files.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/decompression.h"
#include "inputmethod/keyboard/decoder/fst/model/lm-accumulator.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"
#include "inputmethod/keyboard/decoder/fst/words/word-filter.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/lm/emoji/prefix-search-table.h"
#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"
#include "inputmethod/keyboard/neural/neural-model-serializer.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model-serializer.h"
#include "speech/portable/fst/compact/compact_symbol_table.h"
#include "speech/portable/fst/fst_file.h"
#include "speech/portable/fst/read_region.h"
#include "speech/portable/fst/symbol_files.h"

// A single model file:
//
//   uint32   magic number
//   uint32   version
//   uint64   flags, one for each section that is there
//   ...      the sections, in the order of `Section`
//   uint64   the size of everything before this
//
// Parameters and predictions are an int32 size and a message of that size.

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using metrics::MetricsManager;
using speech::CompactSymbolTable;

constexpr uint32_t kMagicNumber = 0x07506F06;
constexpr uint32_t kVersion = 2;

// Each value is one bit of the flags in the header. The order of the list, not of the numbers, is
// the order in the file. A file with parameters, predictions, lexicon and language model has 0x40
// + 0x400 + 0x1 + 0x2 = 0x443.
enum Section : uint64_t {
  kParams = 0x40,
  kPredictions = 0x400,
  kLexiconFst = 0x1,
  kLmFst = 0x2,
  kLiteralsFst = 0x4,
  kResultTransformFst = 0x8,
  kKeySymbols = 0x10,
  kLmSymbols = 0x20,
  kNeuralSpatialModel = 0x80,
  kWordFilter = 0x100,
  kNeuralCharPredictionModel = 0x200,
  kEmojiTable = 0x800,
  kWeightDiscounter = 0x1000,
  kSyllableTable = 0x2000,
  kBiseSymbols = 0x4000,
  kNeuralCharLm = 0x8000,
  kSupplementalLmFst = 0x10000,
};

// How a load went, as the host counts it.
constexpr auto kModelLoadMetric = static_cast<metrics::MetricId>(9);
// The numbers go into a histogram, so a changed one would mix with counts under its former
// meaning. None stands for success: a directory is counted before it is read, and a packed file
// before it is unpacked, when the failure of the first try has been counted too.
enum ModelLoad : int32_t {
  kDirectory = 1,
  kPackedFile = 2,
  kCannotOpen = 3,
  kInvalidHeader = 4,
  kInvalidSection = 5,
  kInvalidTrailer = 6,
};

void RecordLoad(ModelLoad load) {
  MetricsManager::GetInstance()->RecordIntegerHistogram(kModelLoadMetric, load);
}

bool FailLoad(ModelLoad failure) {
  RecordLoad(failure);
  return false;
}

void LogUnreadable(const std::string& path, int64_t offset) {
  LOG(ERROR) << "Can't read from file " << path << " offset " << offset;
}

::fst::FstWriteOptions WriteOptions(const std::string& path) {
  // Symbols are left out because they have sections of their own. Alignment is asked for because
  // ReadFst wants to map the data from the file, and mapped arrays have to start at aligned
  // offsets.
  return ::fst::FstWriteOptions(path, /*write_header=*/true, /*write_isymbols=*/false,
                                /*write_osymbols=*/false, /*align=*/true);
}

std::unique_ptr<FstModel::StdFst> ReadFst(std::istream& stream, const std::string& path) {
  // This is -1 for a stream that failed to open, which ReadFiles passes on untested. Nothing is
  // read then, and the log line shows offset -1.
  const int64_t offset = stream.tellg();
  std::unique_ptr<FstModel::StdFst> fst;
  if (offset >= 0) fst = speech::ReadFst(stream, path, /*map=*/true);
  if (fst == nullptr) LogUnreadable(path, offset);
  return fst;
}

std::unique_ptr<WeightDiscounter> ReadWeightDiscounter(std::istream& stream,
                                                       const std::string& path) {
  const int64_t offset = stream.tellg();
  auto discounter = WeightDiscounter::Read(stream, speech::ReadOptions(path, /*map=*/true));
  if (discounter == nullptr) LogUnreadable(path, offset);
  return discounter;
}

// What is there of a message is kept, even when the rest is not.
bool ReadMessage(const std::string& path, google::protobuf::MessageLite* message) {
  std::string bytes;
  return ReadWholeFile(path, &bytes) == FileReading::kDone && message->ParseFromString(bytes);
}

bool ReadMessage(std::istream& stream, google::protobuf::MessageLite* message) {
  int32_t size = -1;
  ::fst::ReadType(stream, &size);
  // The size is compared with what is left in the stream before memory is taken for it: a broken
  // size of 2000000000 in a small file is refused and not allocated.
  if (!stream || size < 0 || size > speech::BytesLeft(stream)) return false;
  std::string bytes(size, '\0');
  return stream.read(bytes.data(), size) && message->ParseFromString(bytes);
}

// WriteType puts an int32 length before the bytes of a string, which is the form that ReadMessage
// takes from a stream.
bool WriteMessage(const google::protobuf::MessageLite& message, std::ostream& stream) {
  ::fst::WriteType(stream, message.SerializeAsString());
  return static_cast<bool>(stream);
}

// Reads the header of a single model file.
bool OpenModelFile(const std::string& path, std::ifstream* stream, uint64_t* flags) {
  stream->open(path, std::ios::binary);
  if (!*stream) {
    LOG(ERROR) << "cannot open stream for path: " << path;
    return FailLoad(kCannotOpen);
  }
  uint32_t magic = 0, version = 0;
  ::fst::ReadType(*stream, &magic);
  ::fst::ReadType(*stream, &version);
  ::fst::ReadType(*stream, flags);
  // The header takes 16 bytes, and the stream is left right behind it, at the first section. In a
  // file of 12 bytes the magic number and version can both match; only the stream, failed by the
  // flags, gives it away.
  if (magic != kMagicNumber || version != kVersion || !*stream) {
    LOG(ERROR) << "invalid file: path=" << path << " id=" << magic << " version=" << version;
    return FailLoad(kInvalidHeader);
  }
  return true;
}

void UpdateLegacyParams(FstModelParams* params) {
  // Half of the legacy penalty goes to the new field: 4 becomes 2 in both places. The new field is
  // set from then on, so a model that is written and loaded again is not halved a second time.
  const float penalty = params->bikey_model_params().lattice_literals_start_penalty();
  if (penalty > 0 && !params->has_lattice_literals_start_penalty()) {
    VLOG(2) << "Updating legacy lattice_literals_start_penalty: " << penalty;
    params->set_lattice_literals_start_penalty(penalty * 0.5);
    params->mutable_bikey_model_params()->set_lattice_literals_start_penalty(penalty * 0.5);
  }
  if (params->oov_word_characters().empty()) {
    params->add_oov_word_characters("'");
    params->add_oov_word_characters("-");
  }
}

// Measures the begin prefix only and lets it speak for the others; FindFault refuses a BISE_LM
// model whose prefixes differ in length.
int32_t BisePrefixLength(const FstModelParams& params) { return params.bise_begin_prefix().size(); }

// How each kind of section is read. The table of syllables and the segment symbols need what was
// read before them.
struct SectionReader {
  // The type of the member picks the overload. The section itself matters only for symbol tables,
  // where two sections share a type but not a format.
  std::istream& stream;
  const std::string& path;
  const FstModelParams& params;
  // Refers to the member of the model and not to the table, because the reader is made before the
  // table is read; a plain pointer taken then would stay null.
  const std::unique_ptr<const ::fst::SymbolTable>& lm_symbols;

  void Read(Section, std::unique_ptr<const FstModel::StdFst>* fst) const {
    *fst = ReadFst(stream, path);
  }
  void Read(Section section, std::unique_ptr<const ::fst::SymbolTable>* symbols) const {
    if (section == kLmSymbols) {
      *symbols = CompactSymbolTable::Read(stream, path);
    } else {
      *symbols = speech::ReadBinarySymbols(stream, path);
    }
  }
  void Read(Section, std::unique_ptr<const spatial_model::NeuralSpatialModelSerializer>* m) const {
    *m = spatial_model::NeuralSpatialModelSerializer::Read(stream, path);
  }
  void Read(Section, std::unique_ptr<const WordFilter>* filter) const {
    *filter = WordFilter::Read(stream, /*memory_map=*/true, path);
  }
  void Read(Section,
            std::unique_ptr<const ::keyboard::lm::NeuralCharPredModelSerializer>* model) const {
    *model = ::keyboard::lm::NeuralCharPredModelSerializer::Read(stream, path);
  }
  void Read(Section, std::unique_ptr<const FstModel::PrefixSearchTable>* table) const {
    *table = FstModel::PrefixSearchTable::Read(stream);
  }
  void Read(Section, std::unique_ptr<const WeightDiscounter>* discounter) const {
    *discounter = ReadWeightDiscounter(stream, path);
  }
  void Read(Section, std::unique_ptr<const SyllableTable>* table) const {
    const int64_t offset = stream.tellg();
    *table = SyllableTable::Read(stream, path, /*map=*/true, params.build_syllable_reverse_lookup(),
                                 lm_symbols.get());
    if (*table == nullptr) LogUnreadable(path, offset);
  }
  void Read(Section, std::unique_ptr<const BiseSymbols>* symbols) const {
    // The member stays null, which ReadSections takes as a failed section.
    if (lm_symbols == nullptr) return;
    *symbols = BiseSymbols::Read(lm_symbols.get(), BisePrefixLength(params), stream, path);
  }
  void Read(Section, std::unique_ptr<const neural::BasicNeuralModelSerializer>* model) const {
    *model = neural::BasicNeuralModelSerializer::Read(stream);
  }
};

// How each kind is written.
struct SectionWriter {
  std::ostream& stream;
  const std::string& path;

  bool Write(Section, const FstModel::StdFst& fst) const {
    return fst.Write(stream, WriteOptions(path));
  }
  bool Write(Section section, const ::fst::SymbolTable& symbols) const {
    return section == kLmSymbols ? CompactSymbolTable(symbols).Write(stream)
                                 : symbols.Write(stream);
  }
  bool Write(Section, const FstModel::PrefixSearchTable& table) const {
    return ::keyboard::lm::emoji::Write(table, stream);
  }
  bool Write(Section, const WeightDiscounter& discounter) const {
    return discounter.Write(stream, WriteOptions(path));
  }
  template <typename Part>
  bool Write(Section, const Part& part) const {
    return part.Write(stream);
  }
};

std::unique_ptr<const BiseSymbols> MakeMissingBiseSymbols(const ::fst::SymbolTable* lm_symbols,
                                                          const FstModelParams& params) {
  // Asked when no segment symbols were read. Other model types stay without them, and so does one
  // with a result transform, which FindFault then refuses.
  if (params.lm_type() != BISE_LM || lm_symbols == nullptr ||
      !BiseSymbols::HasValidPrefixes(params)) {
    return nullptr;
  }
  LOG(WARNING) << "BiseSymbols was expected but is missing. Old model?";
  return std::make_unique<const BiseSymbols>(lm_symbols, params);
}

bool IsFileNamePart(const std::string& text) {
  // Empty text passes, so a missing variant is fine and AccumulatorPath has to test the language
  // for emptiness itself. "../x" fails at its first dot.
  for (const char c : text) {
    if (!absl::ascii_isalnum(c) && c != '-' && c != '_') return false;
  }
  return true;
}

// Empty for a model without a language: all such models would share a file. The names come from the
// model file and must not lead out of the directory.
std::string AccumulatorPath(const std::string& cache_dir, const FstModelParams& params) {
  const std::string& language = params.keyboard_language_params().language_code();
  const std::string& variant = params.keyboard_language_params().language_variant();
  if (language.empty() || !IsFileNamePart(language) || !IsFileNamePart(variant)) return "";
  // With "/cache", "en", "us" and content version 7 this gives "/cache/en_us.7.lm.acc", and
  // without a variant "/cache/en.7.lm.acc". The version in the name keeps the sums of different
  // contents apart.
  return absl::StrCat(cache_dir, "/", language, variant.empty() ? "" : "_", variant, ".",
                      params.lm_content_version(), ".lm.acc");
}

}  // namespace

// Both are defined here because the header only declares many of the member types, and a
// unique_ptr needs the whole type to delete what it holds. The setters below are here for the same
// reason.
FstModel::FstModel() = default;
FstModel::~FstModel() = default;

void FstModel::set_neural_spatial_model(
    std::unique_ptr<const spatial_model::NeuralSpatialModelSerializer> model) {
  neural_spatial_model_ = std::move(model);
}
void FstModel::set_neural_char_prediction_model(
    std::unique_ptr<const ::keyboard::lm::NeuralCharPredModelSerializer> model) {
  neural_char_prediction_model_ = std::move(model);
}
void FstModel::set_neural_char_lm(std::unique_ptr<const neural::BasicNeuralModelSerializer> model) {
  neural_char_lm_ = std::move(model);
}
void FstModel::set_word_filter(std::unique_ptr<const WordFilter> filter) {
  word_filter_ = std::move(filter);
}
void FstModel::set_weight_discounter(std::unique_ptr<const WeightDiscounter> discounter) {
  weight_discounter_ = std::move(discounter);
}
void FstModel::set_syllable_table(std::unique_ptr<const SyllableTable> table) {
  syllable_table_ = std::move(table);
}
void FstModel::set_bise_symbols(std::unique_ptr<const BiseSymbols> symbols) {
  bise_symbols_ = std::move(symbols);
}
void FstModel::set_emoji_prefix_search_table(std::unique_ptr<const PrefixSearchTable> table) {
  emoji_prefix_search_table_ = std::move(table);
}

void FstModel::ParamsLoaded() {
  UpdateLegacyParams(&params_);
  FillPhrases();
}

// Unlike ParamsLoaded this does not convert legacy fields, so the parameters are kept just as the
// caller gives them.
void FstModel::set_params(const FstModelParams& params) {
  params_ = params;
  FillPhrases();
}

void FstModel::FillPhrases() {
  // Cleared first, since set_params can run on a model that already has phrases. Repeated phrases
  // fall together in the set.
  phrases_.clear();
  for (const Phrase& phrase : params_.phrases()) {
    phrases_.emplace(phrase.label().begin(), phrase.label().end());
  }
}

void FstModel::SymbolsLoaded() {
  if (key_symbols_ == nullptr || lm_symbols_ == nullptr) return;
  literal_symbols_ = std::make_unique<const LiteralSymbols>(*key_symbols_, *lm_symbols_);
}

std::unique_ptr<FstModel> FstModel::Load(const std::string& path, const std::string& cache_dir) {
  std::unique_ptr<FstModel> model;
  if (IsDirectory(path)) {
    RecordLoad(kDirectory);
    model = LoadFromDirectory(path);
  } else {
    model = LoadFromFile(path, cache_dir);
    // A file that was unpacked before loads at the first try. A packed one fails that try, so
    // ERROR lines ahead of a good load are normal for it.
    if (model == nullptr && absl::EndsWith(path, ".dict")) {
      RecordLoad(kPackedFile);
      if (DecompressFstLanguageModel(path) != FstDecompressResponse::DECOMPRESS_SUCCESS) {
        LOG(ERROR) << "Failed to move uncompressed file " << path;
        return nullptr;
      }
      model = LoadFromFile(path, cache_dir);
    }
  }
  // IsFit lets a model without language model or word symbols through, and a single file may leave
  // out either section, so they are asked for here.
  if (model != nullptr && model->lm_fst() != nullptr && model->lm_symbols() != nullptr) {
    return model;
  }
  LOG(ERROR) << "Failed to load fst model from " << path;
  return nullptr;
}

std::unique_ptr<FstModel> FstModel::LoadFromDirectory(const std::string& directory) {
  auto model = std::make_unique<FstModel>();
  const std::string prefix = directory + "/";
  if (!model->ReadFiles(prefix) || !model->IsFit()) {
    LOG(ERROR) << "Cannot load model from " << directory;
    return nullptr;
  }
  // A file that came with the model serves whatever the parameters say.
  const std::string sums = prefix + "lm.acc";
  if (FileExists(sums)) {
    // ReadFiles has made sure that there is a language model. A null result is not final: the next
    // step gets the sums for the same path.
    model->lm_accumulator_ = ReadAccumulatorFile(sums, *model->lm_fst());
  }
  if (model->lm_accumulator_ == nullptr) {
    model->lm_accumulator_ = GetOrCreateAccumulator(sums, model->params_, model->lm_fst());
  }
  return model;
}

bool FstModel::ReadFiles(const std::string& prefix) {
  const auto read_fst = [](const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    return ReadFst(stream, path);
  };
  // True for a file that does not exist.
  const auto read_optional = [&prefix](const char* name, auto* member, const auto& read) {
    const std::string path = prefix + name;
    if (!FileExists(path)) return true;
    *member = read(path);
    return *member != nullptr;
  };

  lexicon_fst_ = read_fst(prefix + "lexicon.fst");
  if (lexicon_fst_ == nullptr) return false;
  lm_fst_ = read_fst(prefix + "lm.fst");
  if (lm_fst_ == nullptr ||
      !read_optional("supplemental_lm.fst", &supplemental_lm_fst_, read_fst) ||
      !read_optional("literals.fst", &literals_fst_, read_fst) ||
      !read_optional("result_transform.fst", &result_transform_fst_, read_fst)) {
    return false;
  }

  key_symbols_ = speech::ReadTextSymbols(prefix + "keys.sym");
  if (key_symbols_ == nullptr) return false;
  // The compact table wins when both are there, and lm.sym is not tried when the compact one turns
  // out broken.
  const std::string compact_symbols = prefix + "lm.csym";
  if (FileExists(compact_symbols)) {
    lm_symbols_ = CompactSymbolTable::Read(compact_symbols);
    if (lm_symbols_ == nullptr) {
      LOG(ERROR) << "Can't read CompactSymbolTable from file " << compact_symbols;
    }
  } else {
    lm_symbols_ = speech::ReadTextSymbols(prefix + "lm.sym");
  }
  if (lm_symbols_ == nullptr) return false;

  const std::string params = prefix + "params.pb";
  // Broken parameters or predictions do not stop the load here, as they do in ReadSections.
  if (FileExists(params) && !ReadMessage(params, &params_)) {
    LOG(ERROR) << "Cannot read or parse model params from: " << params;
  }
  // Runs without a parameter file as well, so that the default word characters are filled in.
  ParamsLoaded();
  const std::string predictions = prefix + "predictor.pb";
  if (FileExists(predictions) && !ReadMessage(predictions, &precomputed_predictions_)) {
    LOG(ERROR) << "Cannot read or parse predictor data from: " << predictions;
  }

  const auto read_discounter = [](const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    return ReadWeightDiscounter(stream, path);
  };
  // This reader and the next use the parameters and word symbols of the model, so they may run
  // only after both are loaded.
  const auto read_syllables = [this](const std::string& path) {
    return SyllableTable::Read(path, /*map=*/true, params_.build_syllable_reverse_lookup(),
                               lm_symbols());
  };
  const auto read_bise = [this](const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    return BiseSymbols::Read(lm_symbols(), BisePrefixLength(params_), stream, path);
  };
  const auto read_filter = [](const std::string& path) {
    const auto symbols = speech::ReadTextSymbols(path);
    return symbols == nullptr ? nullptr : std::make_unique<const WordFilter>(*symbols);
  };
  if (!read_optional("emoji_prefix_search_table.bin", &emoji_prefix_search_table_,
                     PrefixSearchTable::ReadFromFile) ||
      !read_optional("lm.wd", &weight_discounter_, read_discounter) ||
      !read_optional("syllables.bin", &syllable_table_, read_syllables) ||
      !read_optional("bise.bin", &bise_symbols_, read_bise) ||
      !read_optional("word_prefix_filter.sym", &word_filter_, read_filter)) {
    return false;
  }
  if (bise_symbols_ == nullptr) bise_symbols_ = MakeMissingBiseSymbols(lm_symbols(), params_);
  SymbolsLoaded();
  return true;
}

std::unique_ptr<FstModel> FstModel::LoadFromFile(const std::string& path,
                                                 const std::string& cache_dir) {
  std::ifstream stream;
  uint64_t flags = 0;
  if (!OpenModelFile(path, &stream, &flags)) return nullptr;
  auto model = std::make_unique<FstModel>();
  if (!model->ReadSections(flags, stream, path)) {
    LOG(ERROR) << "Cannot load model from " << path;
    FailLoad(kInvalidSection);
    return nullptr;
  }
  // The trailer holds the size of everything before it: when the sections end at 5000, it must say
  // 5000. A section that took too many or too few bytes shows here. The stream is tested as well,
  // because after a failure position and size can both be -1 and would agree.
  const int64_t position = stream.tellg();
  int64_t size = -1;
  ::fst::ReadType(stream, &size);
  if (!stream || size != position) {
    LOG(ERROR) << "File contains more data than LoadFromFile read from stream, file size is "
               << size << " but final stream read was at " << position;
    FailLoad(kInvalidTrailer);
    return nullptr;
  }
  if (!model->IsFit()) {
    LOG(ERROR) << "Cannot load model from " << path;
    FailLoad(kInvalidSection);
    return nullptr;
  }
  model->lm_accumulator_ = GetOrCreateAccumulator(AccumulatorPath(cache_dir, model->params_),
                                                  model->params_, model->lm_fst());
  model->SymbolsLoaded();
  return model;
}

// The sections behind the messages, in the order of the file, until one is answered with false.
template <typename Model, typename Visitor>
bool FstModel::VisitSections(Model* model, const Visitor& visit) {
  // The chain goes on from left to right while the answers are true, which makes it the file
  // format: swapping two calls would misread files already written. The word symbols must stay
  // ahead of the syllables and the segment symbols. Model is const in Write and not const in
  // ReadSections.
  return visit(kLexiconFst, &model->lexicon_fst_) && visit(kLmFst, &model->lm_fst_) &&
         visit(kLiteralsFst, &model->literals_fst_) &&
         visit(kResultTransformFst, &model->result_transform_fst_) &&
         visit(kKeySymbols, &model->key_symbols_) && visit(kLmSymbols, &model->lm_symbols_) &&
         visit(kNeuralSpatialModel, &model->neural_spatial_model_) &&
         visit(kWordFilter, &model->word_filter_) &&
         visit(kNeuralCharPredictionModel, &model->neural_char_prediction_model_) &&
         visit(kEmojiTable, &model->emoji_prefix_search_table_) &&
         visit(kWeightDiscounter, &model->weight_discounter_) &&
         visit(kSyllableTable, &model->syllable_table_) &&
         visit(kBiseSymbols, &model->bise_symbols_) &&
         visit(kNeuralCharLm, &model->neural_char_lm_) &&
         visit(kSupplementalLmFst, &model->supplemental_lm_fst_);
}

bool FstModel::ReadSections(uint64_t flags, std::istream& stream, const std::string& path) {
  if ((flags & kParams) != 0) {
    if (!ReadMessage(stream, &params_)) return false;
    ParamsLoaded();
  }
  if ((flags & kPredictions) != 0 && !ReadMessage(stream, &precomputed_predictions_)) return false;
  const SectionReader reader = {stream, path, params_, lm_symbols_};
  const auto read = [&](Section section, auto* part) {
    // A section without its flag takes no bytes and leaves its member null. One with the flag must
    // yield a part, or the load ends.
    if ((flags & section) == 0) return true;
    reader.Read(section, part);
    return *part != nullptr;
  };
  if (!VisitSections(this, read)) return false;
  if (bise_symbols_ == nullptr) bise_symbols_ = MakeMissingBiseSymbols(lm_symbols(), params_);
  return true;
}

bool FstModel::Write(const std::string& path) const {
  // Opening empties a file that is already there, so the path must not be the one that parts of
  // this model are still mapped from.
  std::ofstream stream(path, std::ios::binary);
  if (!stream) {
    LOG(ERROR) << "cannot open " << path;
    return false;
  }
  ::fst::WriteType(stream, kMagicNumber);
  ::fst::WriteType(stream, kVersion);
  // Parameters and predictions are written even when they are empty. The flags stand before the
  // sections, so a first visit only collects them and a second one writes.
  uint64_t flags = kParams | kPredictions;
  VisitSections(this, [&flags](Section section, const auto* part) {
    if (*part != nullptr) flags |= section;
    return true;
  });
  ::fst::WriteType(stream, flags);
  const SectionWriter writer = {stream, path};
  const auto write = [&writer](Section section, const auto* part) {
    return *part == nullptr || writer.Write(section, **part);
  };
  if (!WriteMessage(params_, stream) || !WriteMessage(precomputed_predictions_, stream) ||
      !VisitSections(this, write)) {
    return false;
  }
  ::fst::WriteType(stream, static_cast<int64_t>(stream.tellp()));
  // Buffered bytes may reach the disk only on closing, so a full disk can show here for the first
  // time. That is why the stream is tested afterwards.
  stream.close();
  return static_cast<bool>(stream);
}

bool ReadModelParams(const std::string& path, FstModelParams* params) {
  CHECK(params != nullptr);
  std::ifstream stream;
  uint64_t flags = 0;
  // Parameters are the first section, right behind the header, so nothing has to be skipped. They
  // come as stored, without the changes that ParamsLoaded makes. A file that cannot be opened
  // still counts as a failed load in the metric.
  return OpenModelFile(path, &stream, &flags) && (flags & kParams) != 0 &&
         ReadMessage(stream, params);
}

int64_t GetLmContentVersion(const std::string& path) {
  FstModelParams params;
  // A directory without params.pb ends as -1, although ReadFiles accepts one.
  const bool read = IsDirectory(path) ? ReadMessage(path + "/params.pb", &params)
                                      : ReadModelParams(path, &params);
  if (!read) return -1;
  return params.has_lm_content_version() ? params.lm_content_version()
                                         : params.louds_lm_params().content_version();
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
