/*
 * Writes small keyboard models and plays a host that does random things to the engine that loads
 * them. `MakeModels` has to fill the folder before a host starts a session with it. Each public
 * action makes its own generator from the seed, and the helpers go on drawing from that one, so
 * the same seed picks the same actions. The host itself holds two paths and a reference to the
 * engine, none of which change, so threads that share it meet in the engine alone.
 */
#include "testing/soak/restless-host.h"

#include <filesystem>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "testing/files.h"
#include "testing/keyboard-model.h"
#include "testing/languages.h"
#include "testing/tflite-model.h"
#include "testing/typing.h"

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here

namespace {

constexpr const char* kLanguages[] = {"en", "fr"};
constexpr const char* kModels[] = {"plain", "literals", "networks"};

struct Counts {
  std::vector<WordCount> words;
  std::vector<PairCount> pairs;
};

// Made at the first call and not deleted, so references to it stay good until the process ends.
// Models and word list both come from here, which keeps them in step.
const Counts& MadeUpCounts() {
  static const auto* const counts = [] {
    auto* const counts = new Counts;
    GenerateCounts(/*num_words=*/3000, /*num_pairs=*/9000, &counts->words, &counts->pairs);
    return counts;
  }();
  return *counts;
}

// With 70, the remainders 0 to 69 say yes: 0 percent means never and 100 always.
bool Chance(int percent, std::mt19937* random) {
  return static_cast<int>((*random)() % 100) < percent;
}

// Takes arrays as well as vectors. They must not be empty, as the remainder is taken by their
// size, and the result refers into them.
template <typename Values>
const auto& OneOf(const Values& values, std::mt19937* random) {
  return values[(*random)() % std::size(values)];
}

}  // namespace

const std::vector<std::string>& WordsOfModels() {
  static const auto* const words = [] {
    auto* const words = new std::vector<std::string>;
    for (const WordCount& count : MadeUpCounts().words) words->push_back(count.word);
    return words;
  }();
  return *words;
}

void MakeModels(const std::string& folder) {
  std::filesystem::create_directories(folder);
  const auto& [words, pairs] = MadeUpCounts();
  // The first pass writes "plain" and then "networks", which is the same model with networks
  // added; the second writes "literals".
  for (const bool literals : {false, true}) {
    const ModelExtras extras = {literals, /*user_words=*/true};
    const KeyboardModel model = BuildKeyboardModel(words, pairs, extras);
    const auto params = LargeModelParams(extras);
    CHECK(WriteKeyboardModel(model, params, folder + (literals ? "/literals" : "/plain")));
    if (!literals) CHECK(AddNetworks(model, params)->Write(folder + "/networks"));
  }
  // These two files are not part of a keyboard model; `ChangeEngines` passes their paths to the
  // engines it adds.
  WriteFile(folder + "/next-words", AsStoredModel(NextTokenModel()));
  WriteFile(folder + "/tokens",
            "<UNK> 0\n<S> 1\n</S> 2\nsha 3\nunicorn 4\nthe 5\nhold 6\ngold 7\n");
}

RestlessHost::RestlessHost(std::string models, std::string user, crank::DispatcherInterface* engine)
    : models_(std::move(models)), user_(std::move(user)), engine_(*engine) {
  // The folder may be missing, for instance when a test has just removed it.
  std::filesystem::create_directories(user_);
  // The manager is one for the whole process, so this holds for all hosts and engines in it.
  metrics::MetricsManager::GetInstance()->Enable();
}

// The decoder is created before layout, experiments and models are given to it. The first language
// is "en" in every session, and three in ten sessions have "fr" too.
void RestlessHost::BeginSession(uint32_t seed) const {
  Random random(seed);
  KeyboardDecoderParams params;
  params.set_adaptation_state_dir(user_);
  const int count = Chance(70, &random) ? 1 : 2;
  for (int i = 0; i < count; ++i) *params.add_language_params() = LanguageParams(kLanguages[i]);
  engine_.CreateOrResetDecoder(params);
  engine_.SetKeyboardLayout(QwertyLayout());
  ChangeExperiment(&random);
  for (int i = 0; i < count; ++i) {
    // One language in twenty is left without a main model, but still gets the user's words and the
    // blacklist.
    if (Chance(95, &random)) LoadModel(kLanguages[i], &random);
    engine_.LoadDynamicLanguageModel(
        UserModel(LanguageModelDescriptor::USER_HISTORY, kLanguages[i]));
    engine_.LoadDynamicLanguageModel(UserModel(LanguageModelDescriptor::BLACKLIST, kLanguages[i]));
  }
}

std::string RestlessHost::DoSomething(uint32_t seed) const {
  Random random(seed);
  // Language and type are drawn even if the chosen action has no use for them. The draws thus keep
  // their order, and the action depends on the seed alone.
  const std::string language = OneOf(kLanguages, &random);
  const auto type = Chance(70, &random) ? LanguageModelDescriptor::USER_HISTORY
                                        : LanguageModelDescriptor::BLACKLIST;
  switch (random() % 8) {
    case 0:
      BeginSession(random());
      return "new session";
    case 1:
      return LoadModel(language, &random);
    case 2:
      engine_.UnloadLanguageModel(UserModel(type, language));
      return "unload the user's words";
    case 3:
      engine_.LoadDynamicLanguageModel(UserModel(type, language));
      return "load the user's words";
    case 4:
      engine_.FlushPersonalizedDataToDisk();
      return "save";
    case 5:
      ChangeExperiment(&random);
      return "other experiments";
    case 6:
      ChangeEngines(&random);
      return "other engines";
    // Remainder 7, so questions are as likely as each of the other actions.
    default:
      AskEverything(&random);
      return "questions";
  }
}

LanguageModelDescriptor RestlessHost::UserModel(LanguageModelDescriptor::LanguageModelType type,
                                                const std::string& language) const {
  LanguageModelDescriptor model;
  model.set_type(type);
  model.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
  model.set_language_code(language);
  // The type is part of the name, so history and blacklist of a language have separate files.
  // Unloading builds the same descriptor as loading and so means the same file.
  model.set_file_path(absl::StrCat(user_, "/", language, ".", type));
  return model;
}

// The folders are not split by language: French gets the same made-up words as English. The text
// returned tells what was asked for, not whether loading worked.
std::string RestlessHost::LoadModel(const std::string& language, Random* random) const {
  const std::string name = OneOf(kModels, random);
  LanguageModelDescriptor model;
  model.set_type(LanguageModelDescriptor::MAIN);
  model.set_language_code(language);
  model.set_file_path(absl::StrCat(models_, "/", name));
  engine_.LoadLanguageModel(model);
  return absl::StrCat("load the ", name, " model for ", language);
}

// Each switch is on half of the time. They are drawn in the order written, so a new one in the
// middle changes what an old seed gives for those after it.
void RestlessHost::ChangeExperiment(Random* random) const {
  const auto chance = [&] { return Chance(50, random); };
  DecoderExperimentParams params;
  params.set_use_neural_spatial_model(chance());
  params.set_mix_spatial_models(chance());
  params.set_enable_punctuation_prediction(chance());
  params.set_enable_multi_word_decoding(chance());
  params.set_enable_multi_word_prediction(chance());
  params.set_multi_word_max_words(3);
  params.set_multi_word_min_words(1);
  params.set_multi_word_beam_width(3);
  params.set_multi_word_max_cost(20);
  params.set_decode_taps_with_dynamic_keys(chance());
  params.set_restart_with_several_languages(chance());
  params.set_learner_knows_user_words(chance());
  params.set_use_request_context_for_learning(chance());
  params.set_reset_omission_states(chance());
  params.set_enable_first_key_omission(chance());
  engine_.SetDecoderExperimentParams(params);
}

void RestlessHost::ChangeEngines(Random* random) const {
  crank::DispatcherRuntimeParams params;
  params.set_dispatch_engines(Chance(80, random));
  engine_.SetDispatcherRuntimeParams(params);
  crank::RankerDefinition ranker;
  ranker.set_type(Chance(80, random) ? crank::RULE_BASED_RANKER : crank::UNKNOWN_RANKER);
  engine_.SetRanker(ranker);

  constexpr crank::EngineType kTypes[] = {crank::FAKE, crank::HOST_APPLICATION_CANDIDATE_ENGINE,
                                          crank::TFLITE_NWP, crank::TFLITE_EMOJI_PRED,
                                          crank::TWIDDLER_MULTIWORD};
  crank::EngineDefinition engine;
  engine.set_type(OneOf(kTypes, random));
  // Makes the field present, though with nothing set in it.
  engine.mutable_params();
  for (const char* const file : {"/next-words", "/tokens", "/tokens"}) {
    engine.add_model_files()->set_file_path(models_ + file);
  }
  // The type is drawn anew at each call, so an engine may be added twice or removed without having
  // been added.
  if (Chance(70, random)) {
    engine_.AddEngine(engine);
  } else {
    engine_.RemoveEngine(engine);
  }
}

// The answers are dropped; what counts is that the engine can be asked at any moment, also between
// the steps of a typist.
void RestlessHost::AskEverything(Random* random) const {
  engine_.GetDump(true);
  engine_.GetDebugState();
  engine_.GetDebugInputContext();
  engine_.GetTrainingContext();
  engine_.GetBlacklistedWords();
  engine_.FinishSession();
  const std::string word = OneOf(WordsOfModels(), random);
  engine_.GetLanguageModelsContainingTerms(word);
  CheckSpellingRequest spelling;
  // A known word with one letter too many gives the spelling check something to look for.
  spelling.set_word(word + "x");
  spelling.set_max_suggestions(3);
  engine_.CheckSpelling(spelling);
  KeyCorrectionRequest tap;
  tap.set_x((*random)() % 1000);
  tap.set_y((*random)() % 600);
  engine_.PerformKeyCorrection(tap);
  metrics::MetricsManager::GetInstance()->GetAllPendingMetrics();
}

}  // namespace fixtures
