/*
 * Chooses the partial selection generators that fit a model and wraps them in one composite.
 * Models other than CHAR_LM start with whole words and may add generators that work on syllables;
 * CHAR_LM models get either prefixes of pieces or syllables. The order of insertion is the order
 * in which the composite asks them, so it decides who sees whose readings.
 */
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection-generator-factory.h"

#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection.h"
#include "inputmethod/keyboard/decoder/fst/selection/reading-text-partial-selection.h"
#include "inputmethod/keyboard/decoder/fst/selection/syllable-partial-selection.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"

namespace keyboard {
namespace decoder {
namespace fst {

std::unique_ptr<PartialSelectionGeneratorInterface> CreatePartialSelectionGenerator(
    const FstModel* model, const KeyboardLayout* layout, UnigramCostFn unigram_cost,
    PointOfFrameFn point_of_frame, FrameOfPointFn frame_of_point) {
  CHECK(model != nullptr);
  const FstModelParams& params = model->params();
  const bool spells_words = params.lm_type() == CHAR_LM;
  const bool has_syllables = params.HasExtension(SyllablePartialSelectionParams::id);
  if (!params.enable_partial_selection()) return nullptr;

  // Later ones take up the readings that earlier ones find.
  CompositePartialSelectionGenerator::Generators generators;
  if (!spells_words) {
    generators.push_back(std::make_unique<WordPartialSelectionGenerator>(point_of_frame));
  } else if (!has_syllables) {
    // A CHAR_LM model with neither extension has nothing to offer, so the caller gets null and not
    // an empty composite.
    if (!params.HasExtension(PrefixPartialSelectionParams::id)) return nullptr;
    generators.push_back(std::make_unique<PrefixPartialSelectionGenerator>(
        params.GetExtension(PrefixPartialSelectionParams::id), point_of_frame));
  }

  const SyllableTable* const table = model->syllable_table();
  // False only for a CHAR_LM model with prefixes, which works without a table.
  const bool needs_table = !spells_words || has_syllables;
  // Not fatal: a word model keeps its word generator, while a CHAR_LM model with syllables ends up
  // with a composite that returns no candidates.
  if (needs_table && table == nullptr) {
    LOG(ERROR) << "No syllable table found thus no syllable based partial selection";
  }
  if (needs_table && table != nullptr) {
    // Without the extension this is the default message, so the flag below then has its default
    // value.
    const auto& reading_params = params.GetExtension(ReadingTextPartialSelectionParams::id);
    if (!spells_words && reading_params.enable_hypotheses_based_selection()) {
      generators.push_back(std::make_unique<ReadingTextHypothesesBasedPartialSelectionGenerator>(
          reading_params, *layout, table, point_of_frame, frame_of_point));
    }
    if (!spells_words && has_syllables) {
      generators.push_back(std::make_unique<ReadingTextSyllableBasedPartialSelectionGenerator>(
          reading_params, *layout, table, point_of_frame, frame_of_point));
    }
    if (has_syllables) {
      generators.push_back(std::make_unique<SyllablePartialSelectionGenerator>(
          params.GetExtension(SyllablePartialSelectionParams::id), *layout, point_of_frame,
          frame_of_point, table, model->lm_symbols(), unigram_cost));
    }
  }
  return std::make_unique<CompositePartialSelectionGenerator>(std::move(generators));
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
