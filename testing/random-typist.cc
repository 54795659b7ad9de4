/*
 * Drives a keyboard engine with random actions and shrinks a failing run to a short one. Each step
 * is nothing but a seed: a typist seeds its generator with it, picks an action, sends it through
 * the client and has the judge compare the text field before and after. Then the session's own
 * view of the text is compared with the field. A run ends at the first error, and the search plays
 * it again with fewer steps, each time on a fresh engine. This works only as long as the same
 * seeds on a fresh engine lead to the same actions.
 */
#include "testing/random-typist.h"

#include <algorithm>
#include <random>
#include <utility>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/caser.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/context-text.h"
#include "testing/keyboard-client.h"
#include "testing/text-judge.h"

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here

namespace {

constexpr size_t kMinExcerpt = 8;  // how many characters an application sends at least

// One user with one text field on one engine. Actions return an empty string when all is well, or
// else what is wrong. They take the text before they act, since the judge needs both states.
template <typename Engine>
class Typist {
 public:
  Typist(const TypistOptions& options, Engine* engine)
      : options_(options),
        keys_(KeysOf(options.languages[0])),
        caser_(MakeCaser(options.languages[0])),
        client_(engine, options.params),
        judge_(options.languages, &client_.sent_params(), options.knows_corrections,
               /*joins_words=*/!options.knows_gestures) {
    // The typist asks for suggestions itself, so that it can also leave them out.
    client_.set_suggests(false);
    client_.OpenField();
  }

  // What was done, and what is wrong after it.
  std::string Step(uint32_t seed) {
    // Seeding anew makes the draws of a step independent of how many numbers earlier steps used.
    // Without this, leaving out one step would change all later ones, and shrinking a failure
    // would not work.
    random_.seed(seed);
    done_.clear();
    // Comes before the action, so that `Undo` always finds at least one entry.
    history_.push_back(Now());
    std::string error = Act();
    if (error.empty()) error = CheckSession();
    // The log is written for a failing step, too, so its last line shows the action that went
    // wrong.
    absl::StrAppend(&log_, done_, "    ", client_.field().line(), "    ", LineOf(client_.context()),
                    "\n");
    return error;
  }

  const std::string& log() const { return log_; }

 private:
  // Gives 0 to n - 1; n must be above zero.
  int Below(int n) { return static_cast<int>(random_() % n); }
  template <typename Values>
  const auto& OneOf(const Values& values) {
    // The values must not be empty. The result refers into them, so callers that pass a temporary
    // copy it at once.
    return values[Below(static_cast<int>(std::size(values)))];
  }

  using Action = std::string (Typist::*)();
  // The weights add up to 100, which `Act` relies on: with less, some draws would do nothing; with
  // more, the last actions would come up too seldom or never.
  static constexpr std::pair<int, Action> kActions[] = {
      {33, &Typist::TypeLetter}, {15, &Typist::TypeMark},  {2, &Typist::TypeEmoji},
      {15, &Typist::Backspace},  {6, &Typist::Pick},       {4, &Typist::Gesture},
      {7, &Typist::MoveCursor},  {3, &Typist::SelectSome}, {3, &Typist::Recapitalize},
      {2, &Typist::Scrub},       {2, &Typist::Dictate},    {1, &Typist::Abort},
      {2, &Typist::Paste},       {1, &Typist::Undo},       {2, &Typist::ParseAnew},
      {2, &Typist::SuggestMore},
  };

  Text Now() const { return Text(client_.field()); }

  std::string Act() {
    // Without a `change_session` nothing is drawn here, so the same seed leads to other actions
    // than with one.
    if (options_.change_session && Below(40) == 0) return ChangeSession();
    if (!options_.words.empty() && Below(4) == 0) return TypeWord();
    // Takes off weights until the number falls below zero. A draw of 50 goes to 17, 2, 0 and then
    // -15, which is `Backspace`; 50 to 64 all end there.
    int chance = Below(100);
    for (const auto& [weight, act] : kActions) {
      if ((chance -= weight) < 0) return (this->*act)();
    }
    return "";
  }

  // Asking for suggestions must not change the text. The judge learns of them only after that
  // check, for the picks to come.
  std::string Suggest() {
    const Text old = Now();
    client_.Suggest();
    std::string error = judge_.Exactly(old, Now());
    judge_.NoteSuggestions(client_.field());
    return error;
  }

  // Some are too fast for suggestions.
  std::string MaybeSuggest(std::string error) {
    // An error from the action itself goes through untouched, so that the first thing that went
    // wrong is reported. Otherwise four of five actions are followed by suggestions.
    if (!error.empty() || Below(5) == 0) return error;
    done_ += " (suggestions)";
    return Suggest();
  }

  // Keys that are transliterated become text with the next suggestions only.
  bool IsTransliterating() const {
    return options_.params.keyboard_mode() == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
  }

  std::string TypeLetter() {
    const std::string& letter = OneOf(keys_.letters);
    // Keys that are transliterated stay in small letters.
    const bool is_capital = !IsTransliterating() && Below(10) == 0;
    const std::string key = is_capital ? caser_->ToUpper(letter) : letter;
    const std::string error = TypeKey(key, /*as_text=*/Below(10) == 0);  // as popups send it
    // While transliterating, the letter need not be text yet, so its span says nothing.
    return error.empty() && !IsTransliterating() ? CheckTypedLetter() : error;
  }

  // Words that are typed are words for the session, too.
  std::string CheckTypedLetter() const {
    const InputContext context = client_.context();
    const TextSpan* const span = GetLastWordSpanBeforeCursor(context);
    // No span before the cursor is no error. Chinese and Japanese text is exempt.
    const bool is_wrong =
        span != nullptr && span->is_separator() && !ContainsChineseOrJapanese(span->text());
    return is_wrong ? "a typed letter is in a separator" : "";
  }

  std::string TypeMark() { return TypeKey(OneOf(keys_.marks)); }
  std::string TypeEmoji() { return TypeKey(OneOf(Emoji()), /*as_text=*/true); }

  std::string TypeKey(const std::string& key, bool as_text = false) {
    const Text old = Now();
    // `TypeWord` comes here once per letter, so earlier keys of the same step have to stay in the
    // description.
    if (!done_.empty()) done_ += ", ";
    if (Below(20) == 0) {
      // The key goes through a temporary copy of the client. `client_` does not see the reply, and
      // `old` stays the text against which the next key is judged.
      BasicKeyboardClient<Engine>(client_).Type(keys_.letters[0]);  // the reply gets lost
      done_ += "lose a key, ";
    }
    absl::StrAppend(&done_, "type ", as_text ? "text " : "", key);
    if (as_text) {
      TouchPoint touch;
      touch.set_text(key);
      client_.Press(touch);
    } else {
      client_.Type(key);
    }
    // Has to come before the judge looks, or the key would not be text yet.
    if (IsTransliterating()) client_.Suggest();
    std::string error = judge_.AfterKey(old, key, Now());
    if (IsTransliterating()) judge_.NoteSuggestions(client_.field());
    return MaybeSuggest(std::move(error));
  }

  std::string TypeWord() {
    // Sends single bytes, so the words have to be ASCII. The first error ends the word, and the
    // space is typed only after a whole one.
    for (const char letter : std::string(OneOf(options_.words))) {
      const std::string error = TypeKey(std::string(1, letter));
      if (!error.empty()) return error;
    }
    return TypeKey(" ");
  }

  std::string Backspace() {
    const Text old = Now();
    // Zero stands for a key that is not held. With a selection it is always zero; else one time in
    // four it is 1 to 30.
    const int held = old.selected.empty() && Below(4) == 0 ? 1 + Below(30) : 0;
    done_ = absl::StrCat("backspace ", held);
    client_.Backspace(held);
    if (IsTransliterating()) client_.Suggest();
    std::string error = judge_.AfterBackspace(old, held, Now());
    if (IsTransliterating()) judge_.NoteSuggestions(client_.field());
    return MaybeSuggest(std::move(error));
  }

  // What is still on the strip may be older than the text.
  std::string Pick() {
    // An empty strip makes this a step without effect, not an error. It also keeps `OneOf` from
    // drawing out of nothing.
    if (client_.candidates().empty()) return "";
    // A copy, because the pick may replace the list while the judge still needs what was chosen.
    const DecodedCandidate candidate = OneOf(client_.candidates());
    const Text old = Now();
    done_ = "pick " + candidate.text();
    client_.Pick(candidate.text());
    std::string error = judge_.AfterPick(old, candidate, Now());
    // What was offered for all keys says nothing about those that are left.
    const bool leaves_keys = IsTransliterating() && candidate.partial_selection_length() > 0;
    // When keys are left, suggestions are asked for in any case, instead of four times in five.
    return error.empty() && leaves_keys ? Suggest() : MaybeSuggest(std::move(error));
  }

  std::string Gesture() {
    const Text old = Now();
    const std::string word = options_.words.empty() ? "hello" : OneOf(options_.words);
    if (word.size() == 1) return "";  // a finger that does not move draws nothing
    done_ = "gesture " + word;
    // One gesture in three is sent in 2 to 5 parts.
    const int parts = Below(3) == 0 ? 2 + Below(4) : 1;
    if (parts > 1) absl::StrAppend(&done_, " in ", parts, " parts");
    client_.Gesture(word, parts);
    // An empty word tells the judge that the drawn word cannot be expected in the text.
    std::string error = judge_.AfterGesture(old, options_.knows_gestures ? word : "", Now());
    judge_.NoteSuggestions(client_.field());
    return error;
  }

  std::string MoveCursor() {
    const std::string text = client_.text();
    // Offsets are in bytes, and `CursorPlaces` lists those where a cursor may stand.
    const size_t at = OneOf(CursorPlaces(text));
    done_ = absl::StrCat("cursor to ", at);
    client_.Select(at, at);
    // The expected text is cut out of the whole one: a former selection is gone, but its
    // characters stay.
    return MaybeSuggest(judge_.Exactly({text.substr(0, at), "", text.substr(at)}, Now()));
  }

  // Often a few characters, beside or across what was selected before.
  std::string SelectSome() {
    const Text old = Now();
    const std::string text = old.all();
    const std::vector<size_t> places = CursorPlaces(text);
    size_t start = OneOf(places), end = OneOf(places);
    // Half of the time both ends lie within three places of the start of the old selection, or of
    // the cursor. With `near` at 1, a draw of 0 gives -2, which is clamped to the first place.
    if (Below(2) == 0) {
      const int last = static_cast<int>(places.size()) - 1;
      const int near = std::find(places.begin(), places.end(), old.before.size()) - places.begin();
      start = places[std::clamp(near - 3 + Below(7), 0, last)];
      end = places[std::clamp(near - 3 + Below(7), 0, last)];
    }
    // Both ends are drawn on their own, so they may come in the wrong order. Equal ends are
    // allowed and just set the cursor.
    if (start > end) std::swap(start, end);
    absl::StrAppend(&done_, "select ", start, " to ", end);
    client_.Select(start, end);
    return judge_.Exactly(
        {text.substr(0, start), text.substr(start, end - start), text.substr(end)}, Now());
  }

  std::string Recapitalize() {
    // Without a selection one is made first; with one, a third of the steps still choose another.
    // The new one may be empty as well.
    if (Now().selected.empty() || Below(3) == 0) {
      const std::string error = SelectSome();
      if (!error.empty()) return error;
      done_ += ", ";
    }
    // Taken only now, since `SelectSome` may have changed what is selected.
    const Text old = Now();
    done_ += "recapitalize";
    client_.Recapitalize();
    return MaybeSuggest(judge_.AfterNewCapitals(old, Now()));
  }

  // A finger that slides from the backspace key selects what it will delete.
  std::string Scrub() {
    const Text old = Now();
    const size_t start = OneOf(CursorPlaces(old.before));
    // Does nothing when text is selected already or when there would be nothing to slide over.
    if (!old.selected.empty() || start == old.before.size()) return "";
    done_ = "scrub " + old.before.substr(start);
    client_.Scrub(old.before.substr(start));
    return judge_.AfterScrub(old, start, Now());
  }

  std::string Dictate() {
    static constexpr std::string_view kWords[] = {"two", "words", "no", "I", "3.5", "so,"};
    done_ = "dictate";
    const Text typed = Now();
    client_.BeginDictation();
    const Text old = Now();
    // Beginning to dictate may end the word that was being typed. That is judged by itself, and
    // the result is the base for all dictated words.
    std::string error = judge_.AfterWordEnd(typed, old);
    std::vector<std::string> words;
    size_t num_final = 0;
    for (int updates = 1 + Below(6); updates > 0 && error.empty(); --updates) {
      if (words.size() > num_final && Below(3) == 0) {
        // Drops at least one pending word but never a final one: with 2 final words of 5, between
        // 2 and 4 are left.
        words.resize(num_final + Below(words.size() - num_final));  // it was heard otherwise
      }
      words.emplace_back(OneOf(kWords));
      const auto pending = words.begin() + num_final;
      // Only words that are not final yet are sent. The space in front parts them from the final
      // ones, which are not sent again: after a final "two words" comes " no".
      const std::string text =
          (num_final > 0 ? " " : "") + absl::StrJoin(pending, words.end(), " ");
      const bool is_final = Below(3) == 0;
      absl::StrAppend(&done_, " [", text, is_final ? "|]" : "]");
      // Each update is either all final or all pending; the other argument stays empty.
      client_.Dictate(is_final ? text : "", is_final ? "" : text);
      if (is_final) num_final = words.size();
      error = judge_.AfterDictation(old, words, Now());
    }
    // Dictation is ended even after an error. If there was none, the words still pending must stay
    // in the text, so the whole list is judged once more.
    client_.EndDictation();
    return error.empty() ? judge_.AfterDictation(old, words, Now()) : error;
  }

  // The application does this by itself.
  std::string Paste() {
    const Text old = Now();
    std::string text;
    for (int keys = 1 + Below(6); keys > 0; --keys) {
      text += Below(3) == 0 ? OneOf(keys_.marks) : OneOf(keys_.letters);
    }
    done_ = absl::StrCat("paste \"", text, "\"");
    // Selected text is left out on both sides, so the paste replaces it.
    return ChangeText(old.before + text, old.after);
  }

  std::string Undo() {
    // Any earlier state will do, even the one from just before this step, so this also redoes. The
    // selection is not restored: its text comes to stand behind the cursor.
    const Text old = OneOf(history_);
    done_ = "undo";
    return ChangeText(old.before, old.selected + old.after);
  }

  // The cursor ends up between the two parts, with nothing selected.
  std::string ChangeText(const std::string& before, const std::string& after) {
    client_.ChangeText(before, after);
    return MaybeSuggest(judge_.AfterForeignText({before, "", after}, Now()));
  }

  // It may send a part of a long text.
  std::string ParseAnew() {
    const Text old = Now();
    const std::vector<size_t> before = CursorPlaces(old.before), after = CursorPlaces(old.after);
    // Keeps at least `kMinExcerpt` places before the cursor: of 20 places, one of the first 12 is
    // drawn. With 9 or fewer the draw is always 0, so the excerpt begins at the first place.
    const size_t start = before[Below(std::max<int>(before.size(), kMinExcerpt + 1) - kMinExcerpt)];
    // Goes 8 to 27 places on, but not past the last one.
    const size_t end = after[std::min<size_t>(after.size() - 1, kMinExcerpt + Below(20))];
    const bool is_same_field = Below(2) == 0;
    done_ =
        absl::StrCat("parse ", is_same_field ? "" : "anew ", "from ", start, ", ", end, " behind");
    // `end` counts from the end of the selection, while the client wants an offset in the whole
    // text.
    client_.Parse(is_same_field, start, old.before.size() + old.selected.size() + end);
    return MaybeSuggest(judge_.Exactly(old, Now()));
  }

  std::string SuggestMore() {
    // Asks for the first suggestions in any case, so that there is something to go on from. The
    // text is taken again afterwards for a check of its own.
    std::string error = Suggest();
    if (!error.empty()) return error;
    const Text old = Now();
    done_ = "more suggestions";
    client_.SuggestMore();
    error = judge_.Exactly(old, Now());
    judge_.NoteSuggestions(client_.field(), /*with_old_ones=*/true);
    return error;
  }

  std::string Abort() {
    const Text old = Now();
    done_ = "abort";
    // Only the composing ends; the text has to stay as it is, selection included.
    client_.AbortComposing();
    return judge_.Exactly(old, Now());
  }

  // The host has other settings, too. A new session has to be told what stands in the text field.
  std::string ChangeSession() {
    const Text old = Now();
    done_ = options_.change_session(random_());
    KeyboardRuntimeParams params = RandomSettings(random_());
    // `RandomSettings` always turns corrections on, so the choice of the options is put back.
    params.set_auto_correction(options_.params.auto_correction());
    client_.SetParams(params);
    // No spans mean that the session knows no text. Selecting the same range again tells it,
    // without changing the field.
    if (client_.context().spans().empty()) {
      client_.Select(old.before.size(), old.before.size() + old.selected.size());
    }
    return judge_.Exactly(old, Now());
  }

  // The session knows the text around the cursor.
  std::string CheckSession() const {
    const InputContext context = client_.context();
    // Comes first, because the comparisons below take a context in good order for granted.
    const InputContextError error = ValidateInputContext(context);
    if (error != InputContextError::kNone) return InputContextErrorText(error, context);
    if (!client_.Agrees()) return "a diff did not fit";
    const TextField& field = client_.field();
    std::string before = JoinTexts(SpansBetween(context, 0, context.spans_size()));
    const std::string after = GetTextAfterCursor(context);
    const std::string selected = GetSelectedText(context);
    // The spans hold the text before the cursor, the selection and the text after it, in this
    // order. With "hello world", "wor" selected and "ld" after it, 11 - 2 - 3 leaves "hello ".
    before.resize(before.size() - after.size() - selected.size());
    // The session may hold just an excerpt, so its outer ends may fall short of the field's. What
    // touches the cursor must fit exactly, and the selection must be the same in full.
    if (absl::StartsWith(field.text_after_cursor(), after) && selected == field.selected &&
        absl::EndsWith(field.text_before_cursor(), before)) {
      return "";
    }
    return absl::StrCat("the session holds ", before, "<", selected, ">", after);
  }

  const TypistOptions options_;
  const Keys& keys_;
  const std::unique_ptr<CaserInterface> caser_;
  // Has to stand before `judge_`: members are built in the order of their declaration, and the
  // judge gets the address of settings that the client holds.
  BasicKeyboardClient<Engine> client_;
  TextJudge judge_;
  std::mt19937 random_;
  std::vector<Text> history_;
  // What the current step does. `Step` clears it, and actions that call others add to it.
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
    // Cuts off the steps that were never taken, so that the caller's list ends with the failing
    // one.
    steps->resize(i + 1);
    return absl::StrCat(options.languages[0], "\n", typist.log(), error, "\n");
  }
  return "";
}

// Moves the generator on, so each run of a search gets steps of its own.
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
    // The engine is a temporary that lives until the end of the statement, and thus longer than
    // the typist that points to it.
    std::string failure = Run(options, make_engine(options).get(), &steps);
    if (failure.empty()) continue;
    // Leave out what is not needed to make it fail.
    for (size_t length = steps.size() / 2; length > 0;) {
      const size_t old_size = steps.size();
      for (size_t at = 0; at + length <= steps.size();) {
        // Tries on a copy, as `Run` also shortens the list it gets, and `steps` must stay a list
        // that fails.
        std::vector<uint32_t> fewer = steps;
        fewer.erase(fewer.begin() + at, fewer.begin() + at + length);
        const std::string still = Run(options, make_engine(options).get(), &fewer);
        if (still.empty()) {
          // This block is needed, so go on behind it. After a success `at` stays, since the next
          // block has moved up to it.
          at += length;
        } else {
          steps = std::move(fewer);
          // The shorter run may fail in another way; the message always belongs to the steps that
          // are kept.
          failure = still;
        }
      }
      // Blocks of one step are tried again until a whole pass removes none, since leaving out a
      // late step can make an earlier one needless. From 8 steps the lengths are 4, 2, 1 and
      // perhaps 1 again.
      if (steps.size() == old_size || length > 1) length /= 2;
    }
    return failure;
  }
  return "";
}

}  // namespace

std::string_view ExtraLetter(std::string_view language) { return KeysOf(language).extra; }

KeyboardRuntimeParams RandomSettings(uint32_t choice) {
  // Hands out the bits from the lowest up, so the order of the calls decides which setting a bit
  // stands for. With 5, the first and third calls give true and the second false. A call put in
  // between shifts all later settings, and old seeds then mean something else.
  const auto chosen = [&] {
    const bool bit = choice & 1;
    choice >>= 1;
    return bit;
  };
  // One bit moves these limits together, so that they keep fitting each other: what is kept stays
  // below what triggers the pruning.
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
  // The answer is dropped, since others may change the engine's text between two steps. `Run`
  // stops at the first mismatch, so fewer than `num_steps` may be taken.
  Run(options, engine, &steps);
}

}  // namespace fixtures
