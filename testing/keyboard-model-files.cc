#include <filesystem>
#include <fstream>
#include <system_error>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "testing/keyboard-model.h"

namespace fixtures {
namespace {

using keyboard::decoder::fst::FstModelParams;

bool WriteFst(const fst::StdFst& fst, const std::string& path) {
  std::ofstream stream(path, std::ios::binary);
  const fst::FstWriteOptions options(path, /*write_header=*/true, /*write_isymbols=*/false,
                                     /*write_osymbols=*/false, /*align=*/true);
  return fst.Write(stream, options) && stream.flush();
}

bool WriteMessage(const google::protobuf::MessageLite& message, const std::string& path) {
  std::ofstream stream(path, std::ios::binary);
  return message.SerializeToOstream(&stream) && stream.flush();
}

}  // namespace

FstModelParams SmallModelParams() {
  FstModelParams params;
  params.mutable_search_params()->set_response(speech_decoder::FstSearchParams::WORD_LATTICE);
  params.mutable_search_params()->set_lattice_beam(25);
  params.set_lm_content_version(20200101);
  return params;
}

FstModelParams LargeModelParams() {
  FstModelParams params = SmallModelParams();
  params.mutable_search_params()->set_local_beam(17);
  params.mutable_search_params()->set_lattice_beam(17);
  auto* const keyboard_params = params.mutable_search_params()->MutableExtension(
      speech_decoder::keyboard::KeyboardFstDecoderParams::id);
  keyboard_params->set_reset_omission_states(true);
  keyboard_params->set_enable_first_key_omission(true);
  auto* const bikey_params = params.mutable_bikey_model_params();
  bikey_params->set_spatial_score_scale(2.5);
  bikey_params->set_max_key_cost(7);
  bikey_params->set_transposition_cost(4);
  bikey_params->set_omission_cost(6);
  bikey_params->set_pair_cost(12);
  return params;
}

bool WriteKeyboardModel(const KeyboardModel& model, const FstModelParams& params,
                        const std::string& directory) {
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  const std::string prefix = directory + "/";
  for (const char* file : {"lm.acc", "lm.csym", "literals.fst"}) {
    std::filesystem::remove(prefix + file, error);
  }
  const bool written =
      WriteFst(*model.lexicon, prefix + "lexicon.fst") && WriteFst(*model.lm, prefix + "lm.fst") &&
      (model.literals == nullptr || WriteFst(*model.literals, prefix + "literals.fst")) &&
      model.key_symbols.WriteText(prefix + "keys.sym") &&
      model.word_symbols.WriteText(prefix + "lm.sym") && WriteMessage(params, prefix + "params.pb");
  if (!written) LOG(ERROR) << "Cannot write a model to " << directory;
  return written;
}

bool WriteKeyboardModel(const KeyboardModel& model, const std::string& directory) {
  return WriteKeyboardModel(model, SmallModelParams(), directory);
}

}  // namespace fixtures
