#include "testing/random-typist.h"

#include <algorithm>
#include <map>
#include <random>
#include <utility>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "absl/strings/strip.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/base/caser.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/context-text.h"
#include "testing/keyboard-client.h"
#include "util/utf8/utf8.h"

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here

namespace {

constexpr int kMaxCharacterLength = 8;  // in code points: what one backspace removes
constexpr int kMaxWordDeletion = 10;
constexpr size_t kMaxCorrection = 60;  // how far back one goes, in bytes

struct Keys {
  std::vector<std::string> letters;
  std::vector<std::string> marks;  // what stands between words
  std::string extra;
};

const Keys& KeysOf(std::string_view language) {
  static const auto* const keys = new std::map<std::string, Keys, std::less<>>{
      {"en", {{"a", "b", "e", "é", "o", "'", "m", "r", "3"}, {" ", " ", ",", ".", "!", "\""}, "x"}},
      {"fr", {{"a", "e", "é", "l", "’"}, {" ", " ", ",", ".", "!", "»"}, "x"}},
      {"hi", {{"क", "ष", "्", "ि", "\u200D"}, {" ", " ", ",", "."}, "ञ"}},
      {"si", {{"ශ", "්", "\u200D", "ර"}, {" ", " ", ",", "."}, "ක"}},
      {"ko", {{"한", "국", "말", "어"}, {" ", " ", ",", "."}, "끝"}},
      {"th", {{"ท", "ี", "่", "น"}, {" ", ",", "."}, "ฮ"}},
      {"zh", {{"n", "i", "h", "a", "o", "你"}, {" ", "。", "，"}, "x"}},
      {"ja", {{"か", "な", "さ", "n"}, {" ", "。", "、"}, "ん"}},
  };
  return keys->find(language)->second;
}

const std::vector<std::string>& Emoji() {
  static const auto* const emoji = new std::vector<std::string>{
      "😀", "👍🏽", "👨‍👩‍👧", "🇩🇪", "1\uFE0F\u20E3", "❤\uFE0F"};
  return *emoji;
}

// Where a cursor can stand: not within an emoji.
std::vector<size_t> CursorPlaces(std::string_view text) {
  std::vector<size_t> places;
  for (size_t i = 0; i < text.size();) {
    places.push_back(i);
    const auto emoji = std::find_if(Emoji().begin(), Emoji().end(), [&](const std::string& emoji) {
      return text.substr(i, emoji.size()) == emoji;
    });
    i += emoji == Emoji().end() ? Utf8CharLength(text[i]) : emoji->size();
  }
  places.push_back(text.size());
  return places;
}

int CountCoveredSpans(const DecodedCandidate& candidate) {
  int count = 0;
  for (CandidateAlignmentIterator unit(candidate, AlignmentEntry::ALIGNMENT_END); !unit.done();
       unit.Next()) {
    count += unit.spans();
  }
  return std::max(count, 1);
}

// The text around the cursor without what the session may change by itself.
struct CleanText {
  std::string before, selected, after;

  bool operator==(const CleanText& other) const {
    return before == other.before && selected == other.selected && after == other.after;
  }
  std::string line() const { return absl::StrCat(before, "|", selected, "|", after); }
};

template <typename Engine>
class Typist {
 public:
  Typist(const TypistOptions& options, Engine* engine)
      : options_(options),
        keys_(KeysOf(options.language)),
        caser_(MakeCaser(options.language)),
        client_(engine, options.params) {
    client_.set_suggests(false);
    client_.OpenField();
  }

  // What was done, and what is wrong after it.
  std::string Step(uint32_t seed) {
    random_.seed(seed);
    done_.clear();
    std::string error = Act();
    if (error.empty()) error = CheckSession();
    absl::StrAppend(&log_, done_, "    ", client_.field().line(), "    ", LineOf(client_.context()),
                    "\n");
    return error;
  }

  const std::string& log() const { return log_; }

 private:
  int Below(int n) { return static_cast<int>(random_() % n); }
  template <typename Values>
  const auto& OneOf(const Values& values) {
    return values[Below(static_cast<int>(std::size(values)))];
  }

  std::string Clean(std::string_view text) const {
    std::string clean;
    const std::string lower = caser_->ToLower(text);
    for (const int32_t codepoint : CodepointsFromUtf8(lower)) {
      if (!IsWhitespaceCodepoint(codepoint)) AppendUtf8(codepoint, &clean);
    }
    if (!options_.knows_corrections) return clean;
    for (size_t at; (at = clean.find(keys_.extra)) != clean.npos;) {
      clean.erase(at, keys_.extra.size());
    }
    return clean;
  }

  CleanText Text() const {
    const TextField& field = client_.field();
    return {Clean(field.text_before_cursor()), Clean(field.selected),
            Clean(field.text_after_cursor())};
  }

  // The same letters, around the cursor where it is now.
  CleanText WithCursorAnywhere(const CleanText& expected) const {
    const std::string all = expected.before + expected.after, after = Text().after;
    if (!expected.selected.empty() || !absl::EndsWith(all, after)) return expected;
    return {all.substr(0, all.size() - after.size()), "", after};
  }

  std::string Expect(const CleanText& expected) const {
    if (Text() == expected) return "";
    if (!options_.knows_corrections) return ExpectNearly(expected);
    return absl::StrCat("the field holds ", Text().line(), " instead of ", expected.line());
  }

  // What a real model does may change the last words, and nothing else.
  std::string ExpectNearly(const CleanText& expected) const {
    const CleanText text = Text();
    const size_t fixed = std::max(expected.before.size(), kMaxCorrection) - kMaxCorrection;
    if (text.after == expected.after &&
        text.before.compare(0, fixed, expected.before, 0, fixed) == 0) {
      return "";
    }
    return absl::StrCat("the field holds ", text.line(), ", which is far from ", expected.line());
  }

  std::string Act() {
    if (options_.change_session && Below(40) == 0) return ChangeSession();
    if (!options_.words.empty() && Below(4) == 0) return TypeWord();
    const int action = Below(100);
    if (action < 40) return TypeKey(OneOf(keys_.letters), true);
    if (action < 55) return TypeKey(OneOf(keys_.marks), false);
    if (action < 57) return TypeKey(OneOf(Emoji()), false);
    if (action < 72) return Backspace();
    if (action < 78) return Pick();
    if (action < 82) return Gesture();
    if (action < 89) return MoveCursor();
    if (action < 93) return SelectSome();
    if (action < 95) return Recapitalize();
    if (action < 97) return Scrub();
    if (action < 99) return Dictate();
    return Abort();
  }

  // Keys become text with the next suggestions only.
  void Transliterate() {
    if (options_.params.keyboard_mode() == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION) {
      client_.Suggest();
    }
  }

  void MaybeSuggest() {
    if (Below(5) == 0) return;
    client_.Suggest();
    done_ += " (suggestions)";
  }

  std::string TypeKey(const std::string& text, bool is_letter) {
    const CleanText old = Text();
    if (!done_.empty()) done_ += ", ";
    if (Below(20) == 0) {
      BasicKeyboardClient<Engine>(client_).Type(OneOf(keys_.letters));  // the reply gets lost
      done_ += "lose a key, ";
    }
    done_ += "type " + text;
    if (Utf8CodepointCount(text) == 1) {
      client_.Type(text);
    } else {
      TouchPoint key;
      key.set_text(text);
      client_.Press(key);
    }
    Transliterate();
    CleanText expected = {old.before + Clean(text), "", old.after};
    if (text == " " && Text().before == old.before + ".") expected.before += '.';  // two blanks
    std::string error = Expect(expected);
    if (error.empty() && is_letter) error = CheckTypedLetter();
    MaybeSuggest();
    return error.empty() ? Expect(expected) : error;
  }

  std::string TypeWord() {
    for (const char letter : std::string(OneOf(options_.words))) {
      const std::string error = TypeKey(std::string(1, letter), true);
      if (!error.empty()) return error;
    }
    return TypeKey(" ", false);
  }

  // Words that are typed are words for the session, too.
  std::string CheckTypedLetter() const {
    if (options_.params.keyboard_mode() == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION) {
      return "";  // it is a key first, and no text yet
    }
    const InputContext context = client_.context();
    const SpanView spans = GetTextSpanTextsBeforeCursor(context);
    const auto span = std::find_if(spans.rbegin(), spans.rend(),
                                   [](const TextSpan* span) { return !span->text().empty(); });
    const bool wrong = span != spans.rend() && (*span)->is_separator() &&
                       !ContainsChineseOrJapanese((*span)->text());
    return wrong ? "a typed letter is in a separator" : "";
  }

  // What was corrected may stay until the user picks what he had typed.
  bool OffersTypedWord() const {
    const InputContext context = client_.context();
    return std::any_of(context.spans().begin(), context.spans().end(),
                       [](const TextSpan& span) { return span.source() == TextSpan::REVERT; });
  }

  std::string Backspace() {
    const CleanText old = Text();
    const int held = old.selected.empty() && Below(4) == 0 ? 1 + Below(30) : 0;
    done_ = absl::StrCat("backspace ", held);
    const TextField field = client_.field();
    client_.Backspace(held);
    Transliterate();
    if (held == 0 && !field.text_before_cursor().empty() &&
        client_.field().text() == field.text() && !OffersTypedWord()) {
      return "a backspace did nothing";
    }
    const CleanText text = Text();
    MaybeSuggest();
    if (!options_.knows_corrections) return "";
    if (text.after != old.after) return absl::StrCat("lost text behind: ", text.line());
    if (!old.selected.empty()) return Expect({old.before, "", old.after});
    const bool takes_back_gesture =  // and leaves the letters that it began with
        !options_.knows_gestures && !last_word_.empty() && absl::EndsWith(old.before, last_word_);
    if (takes_back_gesture) return ExpectNearly(old);
    if (!absl::StartsWith(old.before, text.before)) {
      return absl::StrCat("changed ", old.line(), " to ", text.line());
    }
    const std::string removed = old.before.substr(text.before.size());
    const int length = Utf8LengthInChars(removed);
    const bool whole_word = length <= Utf8LengthInChars(last_word_) && last_word_ == removed;
    const int allowed = held > 0 ? kMaxWordDeletion : kMaxCharacterLength;
    if (length > allowed && !whole_word) return absl::StrCat("removed all of ", removed);
    return "";
  }

  // What is still on the strip may be older than the text. A pick replaces what it was offered for.
  std::string Pick() {
    if (client_.candidates().empty()) return "";
    const std::string text = OneOf(client_.candidates()).text();
    const auto candidate =
        std::find_if(client_.candidates().begin(), client_.candidates().end(),
                     [&](const DecodedCandidate& other) { return other.text() == text; });
    const InputContext context = client_.context();
    const auto position = FindCandidateById(context, candidate->candidate_id(), true);
    const CleanText old = Text();
    done_ = "pick " + text;
    const bool is_syllable = candidate->kind() == DecodedCandidate::KIND_TRANSLITERATED_PART;
    client_.Pick(text);
    if (!position) return Expect(old);
    if (is_syllable) return Expect(WithCursorAnywhere(old));  // it goes behind the other keys

    last_word_ = Clean(text);
    const int size = context.spans_size();
    const std::string after = Clean(JoinTexts(SpansBetween(context, position->span + 1, size)));
    const int first = position->span + 1 - CountCoveredSpans(*candidate);
    const std::string known = Clean(JoinTexts(SpansBetween(context, first, size)));
    const std::string all = old.before + old.selected + old.after;
    const std::string before = all.substr(0, all.size() - known.size());
    if (first < 0) {  // the session has forgotten since what its first words were for
      const CleanText now = Text();
      const absl::string_view words =
          Sv(now.before).substr(std::min(before.size(), now.before.size()));
      const absl::string_view last = absl::StripSuffix(words, after);
      if (!last.empty() && absl::EndsWith(last_word_, last)) last_word_ = std::string(last);
    }
    CleanText expected = {before + last_word_, "", after};
    if (candidate->partial_selection_length() > 0) {  // for the first characters alone
      std::vector<int32_t> rest = CodepointsFromUtf8(context.spans(position->span).text());
      const size_t length = std::min<size_t>(candidate->partial_selection_length(), rest.size());
      rest.erase(rest.begin(), rest.begin() + length);
      expected.before += Clean(CodepointsToUtf8(rest));
    }
    if (position->span != LastComposingSpanIndex(context)) expected = WithCursorAnywhere(expected);
    const std::string error = Expect(expected);
    MaybeSuggest();
    return error;
  }

  std::string Gesture() {
    const CleanText old = Text();
    const std::string word = options_.words.empty() ? "hello" : OneOf(options_.words);
    done_ = "gesture " + word;
    client_.Gesture(word);
    last_word_ = Clean(word);
    if (options_.knows_gestures) return Expect({old.before + last_word_, "", old.after});
    // It may begin with letters that were typed before.
    const InputContext context = client_.context();
    if (context.spans().empty()) return "the session is another one";
    last_word_ = Clean(context.spans(LastComposingSpanIndex(context)).text());
    return ExpectNearly({old.before + last_word_, "", old.after});
  }

  std::string MoveCursor() {
    const std::string text = client_.field().text();
    const size_t at = OneOf(CursorPlaces(text));
    done_ = absl::StrCat("cursor to ", at);
    client_.Select(at, at);
    const std::string error = Expect({Clean(text.substr(0, at)), "", Clean(text.substr(at))});
    MaybeSuggest();
    return error;
  }

  std::string SelectSome() {
    const std::string text = client_.field().text();
    const std::vector<size_t> starts = CursorPlaces(text);
    size_t start = OneOf(starts), end = OneOf(starts);
    if (start > end) std::swap(start, end);
    done_ = absl::StrCat("select ", start, " to ", end);
    client_.Select(start, end);
    return "";
  }

  std::string Recapitalize() {
    SelectSome();
    const CleanText old = Text();
    done_ += ", recapitalize";
    client_.Recapitalize();
    const std::string error = Expect(old);
    MaybeSuggest();
    return error.empty() ? Expect(old) : error;
  }

  // A finger that slides from the backspace key selects what it will delete.
  std::string Scrub() {
    const TextField& field = client_.field();
    const std::string before = field.text_before_cursor();
    const size_t start = OneOf(CursorPlaces(before));
    if (!field.selected.empty() || start == before.size()) return "";
    const std::string after = Clean(field.text_after_cursor());
    done_ = "scrub " + before.substr(start);
    client_.Scrub(before.substr(start));
    return Expect({Clean(before.substr(0, start)), "", after});
  }

  std::string Dictate() {
    static constexpr std::string_view kWords[] = {"two", "words", "no", "I", "3.5", "so,"};
    done_ = "dictate";
    client_.BeginDictation();
    const CleanText old = Text();  // without the word that the cursor was in
    std::string text, pending;
    for (int updates = 1 + Below(6); updates > 0; --updates) {
      const std::string word(OneOf(kWords));
      pending += text.empty() ? word : " " + word;
      text += text.empty() ? word : " " + word;
      const std::string final_text = Below(3) == 0 ? std::exchange(pending, "") : "";
      absl::StrAppend(&done_, " [", final_text, "|", pending, "]");
      client_.Dictate(final_text, pending);
      const std::string error = Expect({old.before + Clean(text), "", old.after});
      if (!error.empty()) return error;
    }
    client_.EndDictation();
    last_word_.clear();
    return Expect({old.before + Clean(text), "", old.after});
  }

  std::string Abort() {
    const CleanText old = Text();
    done_ = "abort";
    client_.AbortComposing();
    return Expect(old);
  }

  // The host has other settings, too. A new session has to be told what stands in the text field.
  std::string ChangeSession() {
    const CleanText old = Text();
    done_ = options_.change_session(random_());
    KeyboardRuntimeParams params = RandomSettings(random_());
    params.set_auto_correction(options_.params.auto_correction());
    client_.SetParams(params);
    if (client_.context().spans().empty()) {
      const size_t cursor = client_.field().text_before_cursor().size();
      client_.Select(cursor, cursor + client_.field().selected.size());
    }
    return Expect(old);
  }

  // The session knows the text field: all of it behind the cursor, and the end of what is before.
  std::string CheckSession() const {
    const InputContext context = client_.context();
    const InputContextError error = ValidateInputContext(context);
    if (error != InputContextError::kNone) return InputContextErrorText(error, context);
    if (!client_.Agrees()) return "a diff did not fit";
    const TextField& field = client_.field();
    std::string before = JoinTexts(SpansBetween(context, 0, context.spans_size()));
    const std::string after = GetTextAfterCursor(context);
    const std::string selected = GetSelectedText(context);
    before.resize(before.size() - after.size() - selected.size());
    if (after == field.text_after_cursor() && selected == field.selected &&
        absl::EndsWith(field.text_before_cursor(), before)) {
      return "";
    }
    return absl::StrCat("the session holds ", before, "<", selected, ">", after);
  }

  const TypistOptions options_;
  const Keys& keys_;
  const std::unique_ptr<CaserInterface> caser_;
  BasicKeyboardClient<Engine> client_;
  std::mt19937 random_;
  std::string last_word_;  // entered at once, and so taken back at once
  std::string done_;
  std::string log_;
};

// What is wrong in the end, with all that was done; nothing when all went well.
template <typename Engine>
std::string Run(const TypistOptions& options, Engine* engine, std::vector<uint32_t>* steps) {
  Typist<Engine> typist(options, engine);
  for (size_t i = 0; i < steps->size(); ++i) {
    const std::string error = typist.Step((*steps)[i]);
    if (error.empty()) continue;
    steps->resize(i + 1);
    return absl::StrCat(options.language, "\n", typist.log(), error, "\n");
  }
  return "";
}

std::vector<uint32_t> RandomSteps(int count, std::mt19937* random) {
  std::vector<uint32_t> steps(count);
  for (uint32_t& step : steps) step = (*random)();
  return steps;
}

template <typename Engine>
std::string FindShortestFailure(const TypistOptions& options,
                                const EngineFactory<Engine>& make_engine, uint32_t seed, int runs,
                                int run_length) {
  std::mt19937 random(seed);
  for (; runs > 0; --runs) {
    std::vector<uint32_t> steps = RandomSteps(run_length, &random);
    std::string failure = Run(options, make_engine(options).get(), &steps);
    if (failure.empty()) continue;
    // Leave out what is not needed to make it fail.
    for (size_t length = steps.size() / 2; length > 0;) {
      const size_t old_size = steps.size();
      for (size_t at = 0; at + length <= steps.size();) {
        std::vector<uint32_t> fewer = steps;
        fewer.erase(fewer.begin() + at, fewer.begin() + at + length);
        const std::string still = Run(options, make_engine(options).get(), &fewer);
        if (still.empty()) {
          at += length;
        } else {
          steps = std::move(fewer);
          failure = still;
        }
      }
      if (steps.size() == old_size || length > 1) length /= 2;
    }
    return failure;
  }
  return "";
}

}  // namespace

std::string_view ExtraLetter(std::string_view language) { return KeysOf(language).extra; }

KeyboardRuntimeParams RandomSettings(uint32_t choice) {
  const auto chosen = [&] {
    const bool bit = choice & 1;
    choice >>= 1;
    return bit;
  };
  const bool forgets_soon = chosen();
  KeyboardRuntimeParams params;
  params.set_prune_trigger_length(forgets_soon ? 12 : 120);
  params.set_prune_trigger_depth(forgets_soon ? 4 : 15);
  params.set_prune_kept_length(forgets_soon ? 5 : 40);
  params.set_prune_kept_depth(2);
  params.set_pruned_context_min_length(forgets_soon ? 3 : 20);
  params.set_auto_correction(true);
  params.set_hide_composing(chosen());
  params.set_user_pref_predictions(chosen());
  params.set_auto_space_after_suggestion(chosen());
  params.set_autospace_after_punctuation(chosen());
  params.set_quotation_mark_spacing(chosen());
  params.set_double_space_period(chosen());
  params.set_word_delete_on_repeat(chosen());
  ExperimentValues* const values = params.mutable_experiment_values();
  values->set_word_delete_start_repeat(5);
  values->set_word_delete_repeat_period(2);
  values->set_word_delete_every_repeat(15);
  values->set_revert_offers_typed_word(chosen());
  params.set_auto_capitalization(chosen());
  params.set_caps_mode(chosen() ? KeyboardRuntimeParams::CAPS_MODE_WORDS
                                : KeyboardRuntimeParams::CAPS_MODE_SENTENCES);
  params.set_hold_typed_text_candidate_for_taps(chosen());
  params.set_hold_typed_text_candidate_for_gestures(chosen());
  params.set_user_history_learning(chosen());
  params.set_mark_unknown_words(chosen());
  params.set_inline_multi_word_suggestions(chosen());
  params.set_drop_bad_top_candidate(chosen());
  values->set_emoji_suggestions(chosen());
  values->set_greylist(chosen());
  values->set_greylist_threshold(1);
  return params;
}

std::string TypeAtRandom(const TypistOptions& options, const EngineFactory<Decoders>& make_session,
                         uint32_t seed, int runs, int run_length) {
  return FindShortestFailure(options, make_session, seed, runs, run_length);
}

std::string TypeAtRandom(const TypistOptions& options,
                         const EngineFactory<crank::DispatcherInterface>& make_engine,
                         uint32_t seed, int runs, int run_length) {
  return FindShortestFailure(options, make_engine, seed, runs, run_length);
}

void TypeBesideOthers(const TypistOptions& options, uint32_t seed, int num_steps,
                      crank::DispatcherInterface* engine) {
  std::mt19937 random(seed);
  std::vector<uint32_t> steps = RandomSteps(num_steps, &random);
  Run(options, engine, &steps);
}

}  // namespace fixtures
