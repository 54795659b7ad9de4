// Types with a keyboard model: reads touches line by line and answers with the words they mean.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <optional>
#include <string>
#include <string_view>

#include "absl/strings/numbers.h"
#include "absl/strings/str_split.h"
#include "base/strings.h"
#include "i18n/utf8/case_mapping.h"
#include "i18n/utf8/keyboard_text.h"
#include "testing/typing.h"
#include "testing/typist.h"
#include "testing/word-keys.h"

namespace {

using keyboard::decoder::TouchData;
using keyboard::decoder::fst::FstDecoderHypothesis;
using keyboard::decoder::fst::FstModel;

constexpr char kUsage[] =
    "usage: type MODEL\n"
    "\n"
    "MODEL  a model of whole words, as `model` writes it: a directory, or a file with networks\n"
    "\n"
    "Reads lines of CONTEXT<TAB>TYPED and answers each with up to ten candidates, best first, as\n"
    "\"word cost\" between tabs; with an empty line when there is none.\n"
    "\n"
    "CONTEXT  the text before the cursor; <S> stands for the start of a sentence\n"
    "TYPED    letters and blanks, or the places touched on a keyboard of 1000 by 600:\n"
    "         tap X,Y X,Y ...\n"
    "         gesture X,Y X,Y ...\n";

// The usage text promises "up to ten", so the two have to change together.
constexpr size_t kNumCandidates = 10;

// Nothing when a field is no place.
std::optional<fixtures::Places> ParsePlaces(std::string_view text) {
  fixtures::Places places;
  for (const absl::string_view field : absl::StrSplit(Sv(text), ' ', absl::SkipEmpty())) {
    // A pair takes the first two parts. "12" leaves the second one empty, which SimpleAtof
    // refuses; of "1,2,3" the 3 is dropped.
    const std::pair<absl::string_view, absl::string_view> place = absl::StrSplit(field, ',');
    float x, y;
    // SimpleAtof reads "inf" and "nan" as numbers, and neither is a place.
    if (!absl::SimpleAtof(place.first, &x) || !absl::SimpleAtof(place.second, &y) ||
        !std::isfinite(x) || !std::isfinite(y)) {
      return std::nullopt;
    }
    places.emplace_back(x, y);
  }
  return places;
}

// A gesture is read from the samples of a moving finger, not from its corners alone: adds those
// between places that are more than half a key apart.
fixtures::Places FingerPath(const fixtures::Places& places) {
  constexpr float kLongestMove = 50;
  // The diagonal of the 1000 by 600 keyboard is about 1166 long and makes ceil(23.3) = 24 steps,
  // so the limit cuts only moves that leave the keyboard. It is a float because std::min wants
  // both arguments of one type.
  constexpr float kMostSteps = 24;  // from corner to corner
  fixtures::Places path;
  for (const auto& [x, y] : places) {
    if (!path.empty()) {
      // This is the previous corner, since each turn ends by adding its own. It has to be a copy:
      // emplace_back below may move the elements of `path` while the loop still needs the start.
      const auto [from_x, from_y] = path.back();
      const float distance = std::hypot(x - from_x, y - from_y);
      // From (0,0) to (120,0), 120 / 50 is rounded up to 3 steps: samples at about 40 and 80, then
      // the corner itself. The same place twice gives 0 steps and no samples between.
      const int steps = std::min(std::ceil(distance / kLongestMove), kMostSteps);
      for (int step = 1; step < steps; ++step) {
        const float t = static_cast<float>(step) / steps;
        path.emplace_back(from_x + t * (x - from_x), from_y + t * (y - from_y));
      }
    }
    path.emplace_back(x, y);
  }
  return path;
}

// Nothing for what cannot be typed. "tap" and "gesture" are also words.
std::optional<TouchData> ParseTouches(std::string_view typed) {
  for (const std::string_view kind : {"tap ", "gesture "}) {
    // Both the word with its blank and a comma are needed: "tap 10,20" is a list of places, while
    // "tap dance" goes on to be typed as letters.
    if (typed.substr(0, kind.size()) != kind || typed.find(',') == typed.npos) continue;
    const auto places = ParsePlaces(typed.substr(kind.size()));
    // Once the line counts as places, a bad one refuses it all; it is not tried again as letters.
    if (!places) return std::nullopt;
    return kind == "tap " ? fixtures::TapsAt(*places) : fixtures::GestureAlong(FingerPath(*places));
  }
  // Words are checked one by one because the blanks between them are allowed. Blanks alone pass as
  // well, and Answer then finds no touch points.
  for (const absl::string_view word : absl::StrSplit(Sv(typed), ' ', absl::SkipEmpty())) {
    if (!fixtures::IsMadeOfLetters(StdSv(word))) return std::nullopt;
  }
  return fixtures::Taps(Utf8ToLowerText(typed));
}

// Problems go to stderr and give an empty answer, so main still prints one line for each line read
// and the two stay in step.
std::string Answer(std::string_view line, fixtures::Typist* typist) {
  // The first tab divides the line, so the context cannot hold one.
  const size_t tab = line.find('\t');
  if (tab == line.npos) {
    std::cerr << "no tab between context and touches\n";
    return "";
  }
  const auto touches = ParseTouches(line.substr(tab + 1));
  if (!touches) {
    std::cerr << "neither letters and blanks nor places\n";
    return "";
  }
  // Returns before the typist is given the new context, as there is nothing to decode.
  if (touches->touch_points().empty()) return "";
  typist->SetContext(line.substr(0, tab));
  const auto candidates = typist->Type(*touches, /*with_completions=*/true);
  std::string answer;
  for (size_t i = 0; i < candidates.hypotheses().size() && i < kNumCandidates; ++i) {
    const FstDecoderHypothesis& candidate = candidates.hypotheses()[i];
    char cost[32];
    // The sign is turned, so a score of -1.5 is shown as 1.500 and a lower cost is better. The
    // blank in front parts it from the word.
    std::snprintf(cost, sizeof cost, " %.3f", -candidate.score());
    if (i > 0) answer += '\t';
    answer += RemoveZeroWidthSpaces(candidate.text) + cost;
  }
  return answer;
}

}  // namespace

int main(int argc, char** argv) {
  // A model whose name starts with a dash has to be given as "./-name".
  if (argc != 2 || argv[1][0] == '-') {
    std::cerr << kUsage;
    return 2;
  }
  // The path is made absolute first because a bare name such as "model" has no parent; in /tmp
  // this gives "/tmp".
  const std::string folder = std::filesystem::absolute(argv[1]).parent_path();
  const auto model = FstModel::Load(argv[1], /*cache_dir=*/folder);
  if (model == nullptr || model->params().lm_type() != keyboard::decoder::fst::WORD_LM) {
    std::cerr << argv[1] << ": no model of whole words\n";
    return 1;
  }
  const auto typist = fixtures::Typist::Create(*model);
  if (typist == nullptr) return 1;
  for (std::string line; std::getline(std::cin, line);) {
    if (!line.empty() && line.back() == '\r') line.pop_back();
    std::cout << Answer(line, typist.get()) << std::endl;  // someone may wait for it
  }
}
