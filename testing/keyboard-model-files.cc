#include <filesystem>
#include <fstream>
#include <system_error>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "testing/keyboard-model.h"

namespace fixtures {
namespace {

using keyboard::decoder::LanguageModelDescriptor;
using keyboard::decoder::fst::FstModelParams;

bool WriteFst(const fst::StdFst& fst, const std::string& path) {
  std::ofstream stream(path, std::ios::binary);
  const fst::FstWriteOptions options(path, /*write_header=*/true, /*write_isymbols=*/false,
                                     /*write_osymbols=*/false, /*align=*/true);
  return fst.Write(stream, options) && stream.flush();
}

bool WriteBytes(const std::string& bytes, const std::string& path) {
  std::ofstream stream(path, std::ios::binary);
  return stream << bytes && stream.flush();
}

bool WriteMessage(const google::protobuf::MessageLite& message, const std::string& path) {
  std::ofstream stream(path, std::ios::binary);
  return message.SerializeToOstream(&stream) && stream.flush();
}

}  // namespace

FstModelParams SmallModelParams() {
  FstModelParams params;
  auto* const search_params = params.mutable_search_params();
  search_params->set_response(speech_decoder::FstSearchParams::RESCORED_WORD_LATTICE);
  search_params->set_num_word_tokens(20);
  search_params->set_lattice_beam(25);
  params.mutable_bikey_model_params()->set_tap_special_cost_1(INFINITY);

  auto* const user_history = params.add_dynamic_lm_params();
  user_history->set_type(LanguageModelDescriptor::USER_HISTORY);
  user_history->mutable_weight_combination_params()->set_positive_biasing(true);
  user_history->set_min_unigram_denominator(1000);
  user_history->set_min_ngram_denominator(10);
  params.set_lm_content_version(20200101);
  return params;
}

FstModelParams LargeModelParams(const ModelExtras& extras) {
  FstModelParams params = SmallModelParams();
  params.mutable_search_params()->set_local_beam(17);
  params.mutable_search_params()->set_lattice_beam(17);
  // Where letters make no words, everything is equally likely, and a long text would take long when
  // the cursor comes to it. What real words come to is seldom beyond this, and their best answers
  // never are.
  params.mutable_search_params()->set_max_arcs(1500);
  auto* const keyboard_params = params.mutable_search_params()->MutableExtension(
      speech_decoder::keyboard::KeyboardFstDecoderParams::id);
  keyboard_params->set_reset_omission_states(true);
  keyboard_params->set_enable_first_key_omission(true);
  // Room for what a user types in a while: with less, a fifth of the work is to build the
  // same parts of the search graph again. Only what is too much goes: a little at a time.
  keyboard_params->set_decoder_graph_cache_size(12 << 20);
  keyboard_params->set_decoder_graph_cache_gc_fraction(1);
  keyboard_params->set_state_table_max_size(400000);
  keyboard_params->set_state_table_init_size(240000);  // while it grows, a key press waits

  auto* const bikey_params = params.mutable_bikey_model_params();
  bikey_params->set_spatial_score_scale(3);
  bikey_params->set_max_key_cost(8.5);
  bikey_params->set_transposition_cost(3.2);
  bikey_params->set_omission_cost(6.2);
  bikey_params->set_pair_cost(9);
  // A word costs this at its end when no space follows, so that "cannot" is no "can not".
  bikey_params->set_tap_special_cost_2(4.5);
  // A space that slipped into a word: "toge ther". With less, the search keeps more words across
  // spaces, and a key press takes longer for hardly a better one.
  bikey_params->set_separator_cost(10);
  params.mutable_autocorrection_criteria()->set_min_score_gap_type_8(3);

  // What keeps text as typed that is no word: a cost at its start, which its letters add to, and
  // one for each touch where the model has no literals or they fell out of the search.
  bikey_params->set_lattice_literals_start_penalty(extras.literals ? 7.3 : 16);
  params.set_uncovered_span_unit_cost(extras.literals ? 4 : 2.5);
  // Of two words with the same letters the typed one is meant, unless the other is much likelier.
  params.set_connector_insertion_penalty(2);     // "were" and "we're"
  params.set_case_change_penalty_in_vocab(1.5);  // "may" and "May"
  // Completions are there to be picked: a space takes none, unless only the last letter is missing.
  params.set_tap_completion_cost(8);
  for (const float gap : {3, 100}) {
    params.mutable_autocorrection_criteria()->add_min_score_gap_by_length(gap);
  }

  // What a word of the user's costs is known at its end alone. If it were free until then,
  // it would drive others out of the search that begin like it.
  params.set_dynamic_word_cost(8);
  auto* const user_history = params.mutable_dynamic_lm_params(0);
  // However little the user has typed, what he typed once is rare.
  user_history->set_min_unigram_denominator(10000);
  // What he typed in a place says half of what to expect there. If it said all, "Hi Tim" would
  // become the "Hi Tom" of yesterday, and one cheap word would drive the others out of the search.
  user_history->mutable_weight_combination_params()->set_rescore_lm_scale(0.5);
  user_history->mutable_weight_combination_params()->set_lattice_lm_scale(0.5);

  auto* const decoder_params = bikey_params->mutable_decoder_params();
  decoder_params->set_min_sample_distance(0.2);  // with less, a finger that trembles turns corners
  decoder_params->mutable_gesture_spatial_params()->set_key_score_spread(0.75);
  decoder_params->mutable_gesture_spatial_params()->set_corner_curvature_threshold(0.25);
  bikey_params->set_gesture_score_weight(2);
  bikey_params->set_gesture_special_cost_2(6);  // no word would show under way if it were infinite
  return params;
}

bool WriteKeyboardModel(const KeyboardModel& model, const FstModelParams& params,
                        const std::string& directory) {
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  const std::string prefix = directory + "/";
  // Not written over: a keyboard that uses the old model has mapped its files.
  for (const char* file : {"lexicon.fst", "lm.fst", "lm.acc", "lm.csym", "literals.fst",
                           "result_transform.fst", "syllables.bin"}) {
    std::filesystem::remove(prefix + file, error);
  }
  const bool written =
      WriteFst(*model.lexicon, prefix + "lexicon.fst") && WriteFst(*model.lm, prefix + "lm.fst") &&
      (model.literals == nullptr || WriteFst(*model.literals, prefix + "literals.fst")) &&
      (model.result_transform == nullptr ||
       WriteFst(*model.result_transform, prefix + "result_transform.fst")) &&
      (model.syllables.empty() || WriteBytes(model.syllables, prefix + "syllables.bin")) &&
      model.key_symbols.WriteText(prefix + "keys.sym") &&
      model.word_symbols.WriteText(prefix + "lm.sym") && WriteMessage(params, prefix + "params.pb");
  if (!written) LOG(ERROR) << "Cannot write a model to " << directory;
  return written;
}

bool WriteKeyboardModel(const KeyboardModel& model, const std::string& directory) {
  return WriteKeyboardModel(model, SmallModelParams(), directory);
}

}  // namespace fixtures
