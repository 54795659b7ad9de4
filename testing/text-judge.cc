#include "testing/text-judge.h"

#include <algorithm>
#include <map>
#include <utility>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "absl/strings/strip.h"
#include "base/strings.h"
#include "util/utf8/utf8.h"

namespace fixtures {

using namespace keyboard::decoder;  // NOLINT: nothing else is named here

namespace {

constexpr std::string_view kJoiner = "\u200D";
constexpr size_t kMaxWordDeletion = 10;  // in characters
constexpr size_t kMaxCorrection = 60;    // how far back one goes, in bytes

const std::map<std::string, Keys, std::less<>>& AllKeys() {
  static const auto* const keys = new std::map<std::string, Keys, std::less<>>{
      {"en",
       {{"a", "b", "e", "é", "o", "'", "m", "r", "3"}, {" ", " ", "\n", ",", ".", "!", "\""}, "x"}},
      {"fr", {{"a", "e", "é", "l", "’"}, {" ", " ", "\n", ",", ".", "!"}, "x", {"!"}}},
      {"hi", {{"क", "ष", "ि", "्", "्\u200D"}, {" ", " ", ",", "."}, "ञ"}},
      {"ja", {{"か", "な", "さ", "n"}, {" ", "。", "、"}, "ん", {}, false}},
      {"ko", {{"한", "국", "말", "어"}, {" ", " ", ",", "."}, "끝"}},
      {"si", {{"ශ", "ර", "්", "්\u200D"}, {" ", " ", ",", "."}, "ක"}},
      {"th", {{"ท", "ี", "่", "น"}, {" ", ",", "."}, "ฮ", {}, false}},
      {"zh", {{"n", "i", "h", "a", "o", "你"}, {" ", "。", "，"}, "x", {}, false}},
  };
  return *keys;
}

// The one that the text starts with, or an empty text.
std::string_view FindStart(const std::vector<std::string>& keys, std::string_view text) {
  const auto found = std::find_if(keys.begin(), keys.end(), [&](const std::string& key) {
    return absl::StartsWith(Sv(text), key);
  });
  return found == keys.end() ? std::string_view() : *found;
}

std::string WithoutLastCharacter(const std::string& text) {
  const auto emoji = std::find_if(Emoji().begin(), Emoji().end(), [&](const std::string& emoji) {
    return absl::EndsWith(text, emoji);
  });
  if (emoji != Emoji().end()) return text.substr(0, text.size() - emoji->size());
  return text.substr(0, Utf8PrevCharStart(text.data(), text.data() + text.size()) - text.data());
}

// Whether a text has only got blanks.
bool AddsBlanks(std::string_view old_text, std::string_view text) {
  size_t at = 0;
  for (const char c : text) {
    if (at < old_text.size() && c == old_text[at]) {
      ++at;
    } else if (c != ' ') {
      return false;
    }
  }
  return at == old_text.size();
}

// How many bytes are the same, in whole characters.
size_t CommonStart(std::string_view a, std::string_view b) {
  size_t same =
      std::mismatch(a.begin(), a.begin() + std::min(a.size(), b.size()), b.begin()).first -
      a.begin();
  while (same > 0 && ((same < a.size() && IsUtf8Continuation(a[same])) ||
                      (same < b.size() && IsUtf8Continuation(b[same])))) {
    --same;
  }
  return same;
}
size_t CommonEnd(std::string_view a, std::string_view b) {
  size_t same =
      std::mismatch(a.rbegin(), a.rbegin() + std::min(a.size(), b.size()), b.rbegin()).first -
      a.rbegin();
  while (same > 0 && IsUtf8Continuation(a[a.size() - same])) --same;
  return same;
}

void Append(const std::vector<std::string>& more, std::vector<std::string>* texts) {
  texts->insert(texts->end(), more.begin(), more.end());
}

}  // namespace

std::vector<std::string> Languages() {
  std::vector<std::string> languages;
  for (const auto& [language, keys] : AllKeys()) languages.push_back(language);
  return languages;
}

const Keys& KeysOf(std::string_view language) { return AllKeys().find(language)->second; }

const std::vector<std::string>& Emoji() {
  static const auto* const emoji = new std::vector<std::string>{
      "😀", "👍🏽", "👨‍👩‍👧", "🇩🇪", "1\uFE0F\u20E3", "❤\uFE0F"};
  return *emoji;
}

std::vector<size_t> CursorPlaces(std::string_view text) {
  std::vector<size_t> places = {0};
  for (size_t i = 0; i < text.size(); places.push_back(i)) {
    const std::string_view emoji = FindStart(Emoji(), text.substr(i));
    i += emoji.empty() ? Utf8CharLength(text[i]) : emoji.size();
    if (absl::StartsWith(Sv(text.substr(i)), Sv(kJoiner))) i += kJoiner.size();
  }
  return places;
}

std::string Text::line() const {
  return absl::StrCat("«", before, selected.empty() ? "|" : absl::StrCat("<", selected, ">"), after,
                      "»");
}

TextJudge::TextJudge(const std::vector<std::string>& languages, const Settings* settings,
                     bool knows_corrections, bool joins_words)
    : keys_(KeysOf(languages[0])),
      settings_(*settings),
      knows_corrections_(knows_corrections),
      joins_words_(joins_words),
      caser_(MakeCaser(languages[0])) {
  for (const std::string& language : languages) {
    Append(KeysOf(language).spaced_marks, &spaced_marks_);
    adds_blanks_behind_marks_ |= language == "en";
  }
}

// What happened

std::string TextJudge::Exactly(const Text& expected, const Text& now) {
  if (expected.selected.empty()) return Expect({expected.before}, expected.after, now);
  std::string error = Difference(expected, now);
  if (error.empty()) Note(now.all(), now);
  return error;
}

std::string TextJudge::Difference(const Text& expected, const Text& now) {
  const bool is_same = now.before == expected.before && now.selected == expected.selected &&
                       now.after == expected.after;
  return is_same ? ""
                 : absl::StrCat("the field holds ", now.line(), " instead of ", expected.line());
}

std::string TextJudge::AfterKey(const Text& old_text, const std::string& key, const Text& now) {
  Text old = old_text;
  if (IsMark(key)) DropBlankBehind(now, &old);
  Texts before;
  for (const std::string& text : Readings(old.before)) Append(WithKey(text, key), &before);
  // Behind the full stop of an address no word was finished.
  const bool is_behind_stop = absl::EndsWith(old.before, ".");
  if (is_behind_stop && IsLetter(key)) before.push_back(typed_before_stop_ + key);
  std::string error = Expect(before, old.after, now);
  // A word is capitalised at its first letter with a capital. This may stand behind the cursor.
  const bool has_capital = caser_->ToUpper(key) != caser_->ToLower(key);
  if (!error.empty() && IsLetter(key) && !has_capital &&
      Expect(before, caser_->ToTitle(old.after), now).empty()) {
    error.clear();
  }
  if (!error.empty()) return error;  // it did not take over the text
  if (key == "." && !is_behind_stop) typed_before_stop_ = old.before + key;
  if (key == " " && absl::EndsWith(old.before, " ")) {
    const size_t end = now.before.size();
    const bool ends_sentence =
        absl::EndsWith(now.before, ". ") && !absl::EndsWith(old.before, ". ");
    std::fill(&origins_[ends_sentence ? end - 2 : end - 1], &origins_[end], kOwn);
  }
  taken_back_.clear();
  for (const std::string& corrected : Corrected(old.before)) {
    if (IsLetter(key) || !absl::StartsWith(now.before, corrected + key)) continue;
    Texts words = {old.before};
    if (settings_.experiment_values().revert_offers_typed_word()) words.push_back(corrected);
    taken_back_ = Joined(words, {key, ""});
  }
  return error;
}

std::string TextJudge::AfterBackspace(const Text& old_text, int held, const Text& now) {
  Text old = old_text;
  DropBlankBehind(now, &old);
  if (!old.selected.empty()) return Expect({old.before}, old.after, now);
  const ExperimentValues& values = settings_.experiment_values();
  const bool deletes_words =
      settings_.word_delete_on_repeat() && held >= values.word_delete_start_repeat();
  const bool is_due = held >= values.word_delete_every_repeat() ||
                      held % std::max(values.word_delete_repeat_period(), 1) == 0;
  Texts before;
  for (const std::string& text : Readings(old.before)) {
    if (deletes_words) Append(is_due ? WithoutWord(text) : Texts{text}, &before);
    Append(WithoutCharacter(text), &before);
  }
  Append(taken_back_, &before);
  std::string error = Expect(before, old.after, now);
  if (old.before != now.before + " ") taken_back_.clear();
  return error;
}

std::string TextJudge::AfterScrub(const Text& old_text, size_t start, const Text& now) {
  Text old = old_text;
  DropBlankBehind(now, &old);
  return Exactly({old.before.substr(0, start), "", old.after}, now);
}

std::string TextJudge::AfterGesture(const Text& old, const std::string& word, const Text& now) {
  taken_back_ = BeforeWord(old.before);
  std::string error;
  if (word.empty()) {
    const size_t start = CommonStart(old.before, now.before);
    const std::string drawn(absl::StripPrefix(now.before.substr(start), " "));
    const Texts drawn_texts = {old.before.substr(0, start) + drawn, now.before};
    error = drawn.empty() ? Expect(drawn_texts, old.after, now)
                          : ExpectWord(drawn_texts, old.after, now);
  } else {
    // It takes over the capitals of what was typed right before it.
    Texts words = Capitalized(word);
    const std::string typed = old.before.substr(LastWordStart(old.before));
    if (typed != caser_->ToLower(typed))
      Append({caser_->ToTitle(word), caser_->ToUpper(word)}, &words);
    // Who has taken it back before gets another one.
    words = Joined(words, {"", keys_.extra, caser_->ToUpper(keys_.extra)});
    error = ExpectWord(Joined(taken_back_, words), old.after, now);
  }
  SetWord(old.before.size(), now.before.size());
  return error;
}

std::string TextJudge::AfterWordEnd(const Text& old, const Text& now) {
  if (!now.selected.empty()) return now.all() == old.all() ? "" : Exactly(old, now);
  Texts before = {old.before};
  Append(Corrected(old.before), &before);
  return Expect(before, old.after, now);
}

std::string TextJudge::AfterDictation(const Text& old, const std::vector<std::string>& words,
                                      const Text& now) {
  Texts before = BeforeWord(old.before);
  for (size_t i = 0; i < words.size(); ++i) {
    // Recognisers begin what they send with a capital. It stays with words that somebody knows.
    const std::string lower = caser_->ToLower(words[i]);
    const bool is_title = caser_->ToTitle(lower) == words[i];
    if (i > 0) before = Joined(before, {" "});
    before = Joined(before, Capitalized(is_title ? lower : words[i]));
  }
  // The session may know a part of the selected word alone, and not what it goes on with.
  const bool goes_on = !old.selected.empty() && now.after == old.after;
  std::string error = goes_on ? Expect(before, old.after, now) : ExpectWord(before, old.after, now);
  SetWord(old.before.size(), now.before.size());
  return error;
}

// A suggestion replaces what it was made for, or what this has become since.
std::string TextJudge::AfterPick(const Text& old, const DecodedCandidate& candidate,
                                 const Text& now) {
  taken_back_.clear();
  const std::string text = old.all(), &picked = candidate.text();
  size_t start = offer_start_, end = offer_end_;
  if (offer_is_old_ && now.all() == text) {
    const size_t at = text.find(picked, start);
    if (at <= start + 1) {
      // The session may have finished it like that.
      if (origins_.find_first_not_of(kOwn, end) >= at + picked.size()) {
        offer_start_ = at;
        offer_end_ = at + picked.size();
      }
      SetWord(at, at + picked.size());
    }
    return "";  // or it is offered no more
  }
  const bool is_old = offer_is_old_;
  std::string error = AfterPickFor(start, end, old, candidate, now);
  if (is_old) {
    if (start == end && text[start] == ' ') start = ++end;
    // It has grown by what came there in the same way, or by that before the cursor.
    const size_t word_end = WordEnd(text, end), cursor = old.before.size();
    for (size_t at = end; at <= word_end && !error.empty(); ++at) {
      const bool is_end = at == word_end || at == cursor || origins_[at] != origins_[at - (at > 0)];
      if (is_end) error = AfterPickFor(start, at, old, candidate, now);
    }
  }
  // Several words can be for those before, too.
  int words = std::count(picked.begin(), picked.end(), ' ') + joins_words_;
  for (; words > 0 && start > 0 && !error.empty(); --words) {
    start = LastWordStart(text.substr(0, text[start - 1] == ' ' ? start - 1 : start));
    error = AfterPickFor(start, end, old, candidate, now);
  }
  return error;
}

std::string TextJudge::AfterPickFor(size_t start, size_t end, const Text& old,
                                    const DecodedCandidate& candidate, const Text& now) {
  const std::string text = old.all(), &picked = candidate.text();
  const Texts before = Joined(BeforeWord(text.substr(0, start)), {picked});
  Texts ends = {"", " "};
  if (const int length = candidate.partial_selection_length()) {  // for the first letters alone
    const std::string replaced = text.substr(start, end - start);
    if (Utf8CodepointCount(replaced) > length) {
      ends = Joined(ends, {Utf8SkipChars(replaced.data(), length)});
    }
  }
  std::string error = Expect(Joined(before, ends), text.substr(end), now);
  if (!error.empty() && picked.back() == '.' && text[end] == '.') {  // it was picked before
    error = Expect(Joined(before, ends), text.substr(++end), now);
  }
  if (!error.empty() && end <= old.before.size()) {  // the user has gone on typing behind it
    error = Expect(Joined(before, {old.before.substr(end)}), old.after, now);
  }
  if (const size_t at = text_.find(picked, start); error.empty() && at != text_.npos) {
    offer_start_ = at;
    offer_end_ = offer_start_ + picked.size();
    SetWord(offer_start_, offer_end_);
  }
  return error;
}

std::string TextJudge::AfterNewCapitals(const Text& old, const Text& now) {
  if (caser_->ToUpper(now.selected) != caser_->ToUpper(old.selected)) {
    return absl::StrCat("the selection is ", now.selected);
  }
  return Exactly({old.before, now.selected, old.after}, now);
}

std::string TextJudge::AfterForeignText(const Text& expected, const Text& now) {
  text_ = now.all();
  origins_.resize(text_.size());
  SetWord(0, text_.size());
  return Difference(expected, now);
}

void TextJudge::NoteSuggestions(const TextField& field, bool with_old_ones) {
  offer_start_ = field.before.size();
  offer_end_ = field.text().size() - field.after.size();
  offer_is_old_ = with_old_ones;
}

// What may stand there

TextJudge::Texts TextJudge::Joined(const Texts& starts, const Texts& ends) {
  Texts joined;
  for (const std::string& start : starts) {
    for (const std::string& end : ends) joined.push_back(start + end);
  }
  return joined;
}

TextJudge::Texts TextJudge::WithKey(const std::string& text, const std::string& key) const {
  Texts starts = {text};
  if (IsMark(key) && !text.empty() && text.back() == ' ' && origins_[text.size() - 1] == kOwn) {
    starts.push_back(text.substr(0, text.size() - 1));  // the blank makes room for it
  }
  Texts before = Joined(starts, {key});
  const bool is_spaced = !IsMark(key) || !FindStart(spaced_marks_, key).empty();
  if (is_spaced && FollowsWord(text)) before.push_back(text + " " + key);
  // The session may only find now that a new word has begun.
  for (const std::string& start : starts) {
    const size_t last = LastWordStart(start), behind_stop = start.rfind('.') + 1;
    for (const size_t word : CursorPlaces(start)) {
      const bool is_entered = word > last && origins_.find(kWordStart, word) == word;
      if (word != last && word != behind_stop && word != start.size() && !is_entered) continue;
      if ((!IsLetter(key) && key != ".") || !FollowsWord(start.substr(0, word))) continue;
      Append(Joined({start.substr(0, word) + " "}, Capitalized(start.substr(word) + key)), &before);
    }
  }
  if (!IsLetter(key) && settings_.auto_correction()) {
    Append(Joined(Corrected(text), {key}), &before);
  }
  if (key == " " && settings_.double_space_period() && absl::EndsWith(text, " ")) {
    before.push_back(text.substr(0, text.size() - 1) + ". ");
  }
  const bool ends_part = key == "," || key == "." || key == "!" || key == "\"";
  if (ends_part && adds_blanks_behind_marks_ && settings_.autospace_after_punctuation()) {
    before = Joined(before, {"", " "});
  }
  return before;
}

// A letter goes with the one that it is joined to.
TextJudge::Texts TextJudge::WithoutCharacter(const std::string& text) const {
  Texts rests = {WithoutLastCharacter(text)};
  while (rests.back().size() > kJoiner.size() && absl::EndsWith(rests.back(), Sv(kJoiner))) {
    rests.push_back(WithoutLastCharacter(WithoutLastCharacter(rests.back())));
  }
  return rests;
}

// What can be left without the last word, or a part of that, and the marks behind it. The session
// deletes only so much at once.
TextJudge::Texts TextJudge::WithoutWord(const std::string& text) const {
  std::string rest = text;
  while (!rest.empty() && IsMark(rest.substr(WithoutLastCharacter(rest).size()))) {
    rest = WithoutLastCharacter(rest);
  }
  size_t start = keys_.has_spaces ? LastWordStart(rest) : 0;
  while (start > 0 && text[start - 1] == '.') --start;
  Texts rests;
  for (rest = text; rest.size() > start && rests.size() < kMaxWordDeletion;) {
    rest = WithoutLastCharacter(rest);
    rests.push_back(rest);
  }
  return rests;
}

// What may stand before a word that is entered at once: the last one is finished, and a blank parts
// them.
TextJudge::Texts TextJudge::BeforeWord(const std::string& text) const {
  if (text.empty() || text.back() == ' ') return {text};
  Texts before = {text};
  // A blank also comes before the last one, when it was still being typed.
  const size_t word = LastWordStart(text);
  for (size_t start = word; start <= text.size(); ++start) {
    if (start > word && text[start - 1] != '.' && !IsTransliterating()) continue;
    before.push_back(text.substr(0, start) + " " + text.substr(start));
  }
  Texts finished = before;
  for (const std::string& text : before) Append(Corrected(text), &finished);
  return Joined(finished, {"", " "});
}

// The session may finish the last word with the extra letter, and change capitals within it.
TextJudge::Texts TextJudge::Corrected(const std::string& text) const {
  if (!settings_.auto_correction()) return {};
  const size_t start = LastWordStart(text);
  const std::string before = text.substr(0, start), word = text.substr(start);
  const std::string lower = caser_->ToLower(word), extra = caser_->ToUpper(keys_.extra);
  Texts words = {word + keys_.extra};
  if (word != lower) {
    words.push_back(word + extra);
    Append(Joined({lower, caser_->ToTitle(lower)}, {"", keys_.extra}), &words);
    // It may have been typed behind a word that was entered at once, or behind any other.
    const size_t typed = origins_.find_last_of(kWord, text.size() - 1) + 1;
    for (const size_t place : CursorPlaces(text)) {
      if (place <= start || (place != typed && keys_.has_spaces)) continue;
      const std::string last = caser_->ToLower(text.substr(place));
      Append(Joined(Joined({text.substr(start, place - start)}, {last, caser_->ToTitle(last)}),
                    {"", keys_.extra}),
             &words);
    }
  }
  return Joined({before}, words);
}

TextJudge::Texts TextJudge::Capitalized(const std::string& word) const {
  if (settings_.caps_mode() == Settings::CAPS_MODE_OFF) return {word};
  return {word, caser_->ToTitle(word)};
}

// Keys that are transliterated are read anew with each request for suggestions, with or without the
// extra letter. Capitals that came by themselves may go, and a word may be parted from the last
// one.
TextJudge::Texts TextJudge::Readings(const std::string& text) const {
  if (!IsTransliterating()) return {text};
  const std::string extra = caser_->ToUpper(keys_.extra);
  const std::string keys(absl::StripSuffix(absl::StripSuffix(text, keys_.extra), extra));
  const size_t start = LastWordStart(keys);
  const std::string before = keys.substr(0, start), word = keys.substr(start);
  Texts readings = {text};
  Append(Joined(Joined({before}, FollowsWord(before) ? Texts{"", " "} : Texts{""}),
                Joined({word, caser_->ToLower(word)}, {"", keys_.extra, extra})),
         &readings);
  return readings;
}

std::string TextJudge::Expect(Texts before, const std::string& after, const Text& now) {
  for (size_t i = 0, size = before.size(); i < size && IsTransliterating(); ++i) {
    Append(Readings(before[i]), &before);
  }
  const auto found = std::find(before.begin(), before.end(), now.before);
  if (now.selected.empty() && now.after == after && found != before.end()) {
    const auto plain = std::find_if(before.begin(), found, [&](const std::string& text) {
      return AddsBlanks(caser_->ToLower(text), caser_->ToLower(now.before));
    });
    Note(*plain + after, now);
    return "";
  }
  // What a real model does may change the last words, and nothing else.
  const size_t fixed = std::max(before[0].size(), kMaxCorrection) - kMaxCorrection;
  if (!knows_corrections_ && now.after == after &&
      now.before.compare(0, fixed, before[0], 0, fixed) == 0) {
    Note(now.all(), now);
    return "";
  }
  return Difference(Text(before[0], "", after), now);
}

std::string TextJudge::ExpectWord(const Texts& before, const std::string& after, const Text& now) {
  const bool is_apart = after.empty() || IsMark(after) || !FindStart({"'", "’"}, after).empty();
  // One of several languages may want a blank before a mark.
  const bool is_spaced = now.after == " " + after && !FindStart(spaced_marks_, after).empty();
  if ((is_apart && !is_spaced) || !keys_.has_spaces) return Expect(before, after, now);
  if (now.after != " " + after) return Difference(Text(before[0], "", " " + after), now);
  std::string error = Expect(before, after, Text(now.before, now.selected, after));
  if (error.empty()) Replace(now.before.size(), now.before.size(), " ", kOwn);
  return error;
}

void TextJudge::DropBlankBehind(const Text& now, Text* old) {
  const size_t cursor = old->before.size();
  if (!old->selected.empty() || old->after != " " + now.after || origins_[cursor] != kOwn) return;
  old->after = now.after;
  Replace(cursor, cursor + 1, "", kOwn);
}

// Where the text came from

// `plain` is what a plain editor would have made of the old text.
void TextJudge::Note(const std::string& plain, const Text& now) {
  offer_is_old_ = true;
  const size_t after = now.after.size();
  std::string_view old_text(text_), new_text(plain);
  old_text.remove_suffix(std::min(old_text.size(), after));
  new_text.remove_suffix(after);
  const size_t start = CommonStart(old_text, new_text);
  const size_t same = CommonEnd(old_text.substr(start), new_text.substr(start));
  Replace(start, old_text.size() - same, new_text.substr(start, new_text.size() - same - start),
          kTyped);
  // What the session has changed by itself: a blank that was added or made room, letters in
  // between.
  const std::string text = now.before + now.selected;
  for (size_t at = 0; at < text.size(); ++at) {
    const auto has = [&](char c) { return at + after < text_.size() && text_[at] == c; };
    if (has(' ') && text[at] != ' ') Replace(at, at + 1, "", kOwn);
    if (has(text[at])) continue;
    Replace(at, at + (text_.size() == now.all().size()), text.substr(at, 1), kOwn);
  }
  // What a word that was entered at once is joined with becomes a part of it.
  const size_t cursor = now.before.size();
  if (FollowsWord(now.before)) {
    std::fill(&origins_[cursor], &origins_[WordEnd(text_, cursor)], kWordRest);
  }
}

void TextJudge::Replace(size_t start, size_t end, std::string_view text, Origin origin) {
  const size_t goes = end - start;
  if (end < offer_start_ || (end == offer_start_ && offer_end_ > offer_start_)) {
    offer_start_ += text.size() - goes;
    offer_end_ += text.size() - goes;
  } else if (start < offer_end_) {
    offer_start_ = std::min(offer_start_, start);
    offer_end_ = std::max(offer_end_, end) + text.size() - goes;
  }
  text_.replace(start, end - start, text);
  origins_.replace(start, end - start, std::string(text.size(), origin));
}

void TextJudge::SetWord(size_t start, size_t end) {
  for (size_t i = start; i < std::min(end, text_.size()); ++i) {
    const bool is_start = i == start || text_[i - 1] == ' ';
    origins_[i] = text_[i] == ' ' ? kOwn : is_start ? kWordStart : kWordRest;
  }
}

// Words

bool TextJudge::IsTransliterating() const {
  return settings_.keyboard_mode() == Settings::KEYBOARD_MODE_TRANSLITERATION;
}

bool TextJudge::IsMark(std::string_view text) const {
  return !FindStart(keys_.marks, text).empty();
}

bool TextJudge::IsLetter(std::string_view text) const {
  return !IsMark(text) && FindStart(Emoji(), text).empty();
}

// Where the word begins that the text ends with. Full stops may be part of it, as in "e.g".
size_t TextJudge::LastWordStart(std::string_view text) const {
  const std::vector<size_t> places = CursorPlaces(text);
  const auto is_in_word = [&](size_t at) { return text[at] == '.' || IsLetter(text.substr(at)); };
  size_t place = places.size() - 1;
  while (place > 0 && is_in_word(places[place - 1])) --place;
  size_t start = places[place];
  while (start < text.size() && text[start] == '.') ++start;
  return start;
}

// Where the word ends that goes on there.
size_t TextJudge::WordEnd(std::string_view text, size_t at) const {
  while (at < text.size() && IsLetter(text.substr(at))) at += Utf8CharLength(text[at]);
  return at;
}

// Right behind a word that was entered at once, or marks behind that, a new one begins.
bool TextJudge::FollowsWord(std::string_view text) const {
  const std::vector<size_t> places = CursorPlaces(text);
  size_t place = places.size() - 1;
  const auto is_mark = [&](size_t at) { return text[at] != ' ' && IsMark(text.substr(at)); };
  while (place > 0 && is_mark(places[place - 1])) --place;
  size_t start = LastWordStart(text.substr(0, places[place]));
  if (start == places[place] && place > 0) start = places[place - 1];  // an emoji
  return origins_.find_first_of(kWord, start) < text.size();  // the text may be longer than it was
}

}  // namespace fixtures
