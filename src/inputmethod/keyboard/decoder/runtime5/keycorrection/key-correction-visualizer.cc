/*
 * Computes for each cell of the layout which key a tap there would end at, and marks the cells
 * where that key changes. The constructor tabulates the spatial factors once, as they depend on
 * the layout alone; UpdateKeyBorders then combines them with the current scores of the language
 * model. It must run again after each change of the predictions, since visual_info keeps the last
 * result. Both grids are stored column by column, with cell (x, y) at x * height + y.
 */
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-visualizer.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-language-model.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-spatial-model.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {
namespace {

// Some phones at once. Each cell travels to the host as a byte.
constexpr float kMaxCells = 4'000'000;

int Clip(float position, int size) {
  // The limit is applied before the conversion, so the float always fits an int. With size 30, -3
  // gives 0, 26.5 gives 26 and 33 gives 30.
  if (!(position > 0)) return 0;  // a position that is no number, too
  return static_cast<int>(std::min(position, static_cast<float>(size)));
}

}  // namespace

std::unique_ptr<KeyCorrectionVisualizer> KeyCorrectionVisualizer::Make(
    const KeyboardLayout& layout, const KeyCorrectionSpatialModel& spatial_model,
    const KeyCorrectionLanguageModel& language_model, float min_key_score) {
  // Written so that sizes that are no numbers fail, too.
  if (!(layout.width() <= kMaxCells && layout.height() <= kMaxCells &&
        layout.width() * layout.height() <= kMaxCells)) {
    return nullptr;
  }
  const Timer timer;
  std::unique_ptr<KeyCorrectionVisualizer> visualizer(
      new KeyCorrectionVisualizer(layout, spatial_model, language_model, min_key_score));
  LOG(INFO) << "Initialized KeyCorrectionVisualizer in " << timer.ElapsedMilliseconds();
  return visualizer;
}

KeyCorrectionVisualizer::KeyCorrectionVisualizer(const KeyboardLayout& layout,
                                                 const KeyCorrectionSpatialModel& spatial_model,
                                                 const KeyCorrectionLanguageModel& language_model,
                                                 float min_key_score)
    : layout_(layout),
      spatial_model_(spatial_model),
      language_model_(language_model),
      min_key_score_(min_key_score),
      width_(layout.width()),
      height_(layout.height()) {
  for (int key = 0; key < layout.keys_size(); ++key) {
    const KeyGaussian& gaussian = spatial_model.gaussian(key);
    Factors factors;
    for (int x = 0; x < width_; ++x) {
      // The normalizer goes into the columns, so that a column factor times a row factor is the
      // full spatial score. For 30 by 20 cells this takes 50 factors per key instead of computing
      // 600 scores.
      factors.columns.push_back(gaussian.normalizer() * gaussian.XFactor(x));
    }
    for (int y = 0; y < height_; ++y) factors.rows.push_back(gaussian.YFactor(y));
    factors_.push_back(std::move(factors));
  }
  visual_info_.set_grid_dimension_1(width_);
  visual_info_.set_grid_dimension_2(height_);
  // No cell is marked until UpdateKeyBorders has run.
  visual_info_.mutable_cells()->Resize(width_ * height_, false);
}

// Clipped to the grid, because the result indexes the tables directly. A key at 28 with width 10
// in a layout of 30 gets columns 23 to 29.
KeyCorrectionVisualizer::Rectangle KeyCorrectionVisualizer::Cells(const Key& key) const {
  return {Clip(key.x() - key.width() / 2, width_), Clip(key.x() + key.width() / 2, width_),
          Clip(key.y() - key.height() / 2, height_), Clip(key.y() + key.height() / 2, height_)};
}

// Which key each tap on this key ends at.
void KeyCorrectionVisualizer::FindWinners(int key, std::vector<int>* winners) const {
  // The tapped key takes part whatever its score is, while neighbours need a score of at least the
  // minimum. The scores do not depend on the cell, so they are fetched once before the loops.
  std::vector<std::pair<int, float>> rivals = {
      {key, language_model_.Score(layout_.keys(key), /*tapped=*/true)}};
  for (const int neighbour : spatial_model_.neighbours(key)) {
    const float score = language_model_.Score(layout_.keys(neighbour), /*tapped=*/false);
    if (score != KeyCorrectionLanguageModel::kNoScore && score >= min_key_score_) {
      rivals.emplace_back(neighbour, score);
    }
  }
  const Rectangle cells = Cells(layout_.keys(key));
  for (int x = cells.left; x < cells.right; ++x) {
    for (int y = cells.top; y < cells.bottom; ++y) {
      float best = 0;
      int winner = key;
      for (const auto& [rival, score] : rivals) {
        const float total = factors_[rival].columns[x] * factors_[rival].rows[y] * score;
        // Only a greater total wins, so a tie stays with the rival that comes first, and the
        // tapped key is first of all. When all totals are 0, it keeps the cell.
        if (total > best) {
          best = total;
          winner = rival;
        }
      }
      (*winners)[x * height_ + y] = winner;
    }
  }
}

void KeyCorrectionVisualizer::UpdateKeyBorders() {
  const Timer timer;
  // -1 stands for cells without a key. It differs from all key indices, so the edge of a key next
  // to an empty area is a border, too.
  std::vector<int> winners(width_ * height_, -1);
  for (int key = 0; key < layout_.keys_size(); ++key) {
    if (!layout_.keys(key).exclude_from_decoding()) FindWinners(key, &winners);
  }
  // Compares a cell with up to eight around it, cut off at the edges of the grid, which are no
  // borders by themselves. The cells on both sides of a change differ, so a border is two cells
  // thick.
  const auto is_border = [&](int x, int y) {
    const int winner = winners[x * height_ + y];
    for (int i = std::max(x - 1, 0); i < std::min(x + 2, width_); ++i) {
      for (int k = std::max(y - 1, 0); k < std::min(y + 2, height_); ++k) {
        if (winners[i * height_ + k] != winner) return true;
      }
    }
    return false;
  };
  // Needs the finished winners, since a cell also looks at the column after it. Each cell is
  // written, marked or not, which removes the former borders.
  for (int x = 0; x < width_; ++x) {
    for (int y = 0; y < height_; ++y) visual_info_.set_cells(x * height_ + y, is_border(x, y));
  }
  LOG(INFO) << "UpdateKeyBorders in " << timer.ElapsedMilliseconds();
}

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard
