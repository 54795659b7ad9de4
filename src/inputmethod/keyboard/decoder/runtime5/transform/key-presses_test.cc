/*
 * Plays whole typing sessions through the transformers and checks text, spans and the diffs for
 * the text field. Keys holds the session: a press copies the context, lets the transformers change
 * it and gives both states to the store, whose diff is applied to a simulated field. The field
 * must then hold the same text as the context, so each press is checked even where a test looks
 * only at the end. New settings reach the transformers through SetParams alone. In the lines of a
 * context, bars part the spans, ^ is the cursor, and < and > enclose a selection.
 */
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/autospace-punctuation-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/delete-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/revert-transformer.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/scripted-decoder.h"
#include "testing/text-field.h"
#include "testing/typing.h"
#include "testing/usage-log.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Press sends this code to the transformers that delete, not to the one for key presses.
constexpr int32_t kBackspace = 8;

// Types on the transformers of key presses, in the order of a session, into a text field that
// changes by diffs alone.
class Keys {
 public:
  explicit Keys(KeyboardLanguageParams language = LanguageParams("en"))
      : language_(MakeLanguageUtils(&decoding_context_, language)) {
    params_.set_auto_correction(true);
    params_.set_prune_trigger_length(120);
    params_.set_prune_kept_length(40);
    params_.set_prune_trigger_depth(15);
    params_.set_prune_kept_depth(2);
    // The settings come first, since Start already sends an update through the store.
    SetParams();
    Start("[^]");
  }

  // Begins again with a text as it would have been typed.
  void Start(std::string_view line) {
    // Field and store begin empty, and the first update leads from there to the given text. So the
    // field gets this text by a diff, too.
    InputContext empty = ContextOf("[^]");
    context_ = ContextOf(line);
    context_.mutable_spans(0)->set_starts_sentence(true);
    field_ = TextField();
    store_.ResetInputContext(empty, request_);
    Update(std::move(empty));
  }

  // A change here has no effect until SetParams hands it on.
  KeyboardRuntimeParams& params() { return params_; }
  void SetParams() {
    decoding_context_.SetRuntimeParams(params_);
    store_.SetParams(params_);
  }
  void SetLayout(const KeyboardLayout& layout) { key_press_.SetKeyboardLayout(layout); }

  void Press(const TouchPoint& touch_point) {
    TouchData touch_data;
    *touch_data.add_touch_points() = touch_point;
    // The store compares the states before and after, so the copy is made ahead of any change.
    InputContext before = context_;
    if (touch_point.tapped_code() == kBackspace) {
      Backspace();
    } else {
      // Only the press just before can be taken back. Backspace leaves the index alone, as the
      // revert still has to find it.
      context_.set_revertible_span_index(-1);
      key_press_.Transform(touch_data, &context_);
      commit_.Transform(&context_);
      autospace_.Transform(touch_data, &context_);
    }
    Update(std::move(before));
  }

  // Presses the key of each character. `<` is backspace, `_` the blank.
  void Type(std::string_view keys) {
    // Goes by code points, not bytes: "ä" is one press.
    for (const int32_t c : CodepointsFromUtf8(keys)) {
      TouchPoint touch_point;
      touch_point.set_tapped_code(c == '<' ? kBackspace : c == '_' ? ' ' : c);
      // Keys come 100 ms apart, so two blanks in a row are quick enough for a full stop.
      touch_point.set_time(time_ += 100);
      Press(touch_point);
    }
  }

  // Without a code, letters count as coming from a popup and can join the word; with one they do
  // not. The time stays unset.
  void PressText(std::string_view text, int32_t code = -1) {
    TouchPoint touch_point;
    touch_point.set_text(std::string(text));
    if (code != -1) touch_point.set_tapped_code(code);
    Press(touch_point);
  }

  // Takes off the 100 that Type adds to the next key, so the gap is exact: 1001 adds 901 here and
  // 100 there.
  void Wait(int milliseconds) { time_ += milliseconds - 100; }

  // Offers candidates for the word at the cursor, the first as its correction.
  void Suggest(std::initializer_list<std::string_view> texts) {
    // Needs at least one text, because the first is marked below.
    InputContext before = context_;
    TextSpan* span = context_.mutable_spans(LastComposingSpanIndex(context_));
    span->clear_candidates();
    for (const std::string_view text : texts) {
      span->add_candidates()->set_text(std::string(text));
    }
    span->mutable_candidates(0)->set_is_autocorrection(true);
    Update(std::move(before));
  }

  // As a decode does it where the keys are no text yet.
  void Transliterate(std::string_view text) {
    // Changes the shown text but not the touches, as these are still the keys. The cursor goes to
    // the end, counted in characters: 2 for "αβ", though it has 4 bytes.
    InputContext before = context_;
    TextSpan* span = context_.mutable_spans(LastComposingSpanIndex(context_));
    span->set_text(std::string(text));
    const int length = Utf8LengthInChars(text);
    context_.set_start_of_selection_character_index(length);
    context_.set_end_of_selection_character_index(length);
    Update(std::move(before));
  }

  const KeyPressTransformer& key_press() const { return key_press_; }
  InputContext& context() { return context_; }
  std::string line() const { return LineOf(context_); }
  std::string text() const { return field_.text(); }
  // What the field shows, with blanks as `_`.
  std::string field() const {
    std::string line = absl::StrCat(field_.before, "[", field_.composing_before,
                                    field_.composing_after, "]", field_.after);
    std::replace(line.begin(), line.end(), ' ', '_');
    return line;
  }
  // The texts of the last diff by their numbers.
  std::string diff() const {
    // Empty texts are left out. Blanks are shown as they are, so "1:the  6:teh" means that "the "
    // with its blank gives way to "teh".
    const TextFieldDiff& diff = diff_.text_field_diff();
    std::string line;
    const auto add = [&line](int number, const std::string& text) {
      if (!text.empty()) absl::StrAppend(&line, line.empty() ? "" : " ", number, ":", text);
    };
    add(1, diff.replaced_text_before());
    add(3, diff.new_text_before());
    add(6, diff.composing_text_before_cursor());
    return line;
  }
  const fixtures::UsageLog& usage_log() const { return usage_log_; }

 private:
  static std::string TextOf(const InputContext& context) {
    std::string text;
    for (const TextSpan& span : context.spans()) text += span.text();
    return text;
  }
  void Update(InputContext before) {
    // Nothing of the last diff may remain, since diff() reads this one.
    diff_.Clear();
    store_.UpdateInputContext(DecodeTouch, std::make_shared<InputContext>(std::move(before)),
                              std::make_shared<InputContext>(context_), request_, {}, &diff_);
    // The next request has to name the state that this diff led to.
    request_.set_input_context_sequence_number(diff_.sequence_number());
    EXPECT_TRUE(field_.Apply(diff_));
    EXPECT_EQ(field_.text(), TextOf(context_));
  }

  // The first step that applies ends the press: a blank that came by itself, then a correction,
  // then a character.
  void Backspace() {
    if (autospace_.DeleteAutospace(&context_)) return;
    if (revert_.Transform(&context_)) return;
    // One character can be several code points, such as two for a flag.
    deletion_.Transform(&context_, NumCodepointsInLastCharacter(context_));
  }

  // The order matters: the language and the transformers are given pointers to members above them,
  // which have to be made before and destroyed after them.
  DecodingContext decoding_context_;
  KeyboardRuntimeParams params_;
  LanguageUtilsDelegator language_;
  fixtures::ScriptedDecoder decoder_;
  fixtures::UsageLog usage_log_;
  KeyPressTransformer key_press_{&language_, &decoding_context_, &usage_log_};
  AutospacePunctuationTransformer autospace_{&language_, &decoding_context_, &usage_log_};
  CommitTransformer commit_{&language_, &decoding_context_, &decoder_, nullptr};
  RevertTransformer revert_{&decoding_context_};
  DeleteTransformer deletion_{&decoding_context_, &usage_log_};
  InputContextStore store_{&language_};
  DecoderRequestMetadata request_;
  InputContext context_;
  TextField field_;
  ClientDiff diff_;
  // Runs on through Start, so a second text in one test is typed later than the first.
  int time_ = 0;
};

struct Step {
  std::string_view key, field, diff;
};

// With several keys in a step, the diff is that of the last one alone.
void ExpectSteps(Keys* keys, const std::vector<Step>& steps) {
  for (const Step& step : steps) {
    keys->Type(step.key);
    EXPECT_EQ(keys->field(), step.field) << step.key;
    EXPECT_EQ(keys->diff(), step.diff) << step.key;
  }
}

TEST(KeyPressesTest, BackspaceTakesBackACorrection) {
  Keys keys;
  keys.Type("teh");
  EXPECT_EQ(keys.field(), "[teh]");
  keys.Suggest({"the", "tea"});
  // The first backspace brings back what was typed, with the word open again; only the second
  // takes a letter.
  ExpectSteps(&keys,
              {{"_", "the_[]", "3:the "}, {"<", "[teh]", "1:the  6:teh"}, {"<", "[te]", "6:te"}});
}

TEST(KeyPressesTest, BackspaceTakesBackTheSpaceThenTheCorrectionThenTheKey) {
  Keys keys;
  keys.params().set_autospace_after_punctuation(true);
  keys.SetParams();
  keys.Type("teh");
  keys.Suggest({"the"});
  // The comma both corrects the word and brings a blank, and three backspaces undo this in
  // reverse. The diffs leave out what both texts share: from "the," to "teh," only "he," becomes
  // "eh,".
  ExpectSteps(&keys, {{",", "the,_[]", "3:the, "},
                      {"<", "the,[]", "1: "},
                      {"<", "teh,[]", "1:he, 3:eh,"},
                      {"<", "[teh]", "1:teh, 6:teh"}});
}

// A suggestion may have become what is typed.
TEST(KeyPressesTest, ACorrectionThatChangesNothingIsNone) {
  Keys keys;
  keys.Type("hello");
  keys.Suggest({"hello"});
  // A revert would show the same word again. The backspace has to take the "!" instead.
  keys.Type("!<");
  EXPECT_EQ(keys.text(), "hello");
}

TEST(KeyPressesTest, TwoQuickSpacesEndTheSentence) {
  Keys keys;
  keys.params().set_double_space_period(true);
  keys.SetParams();
  keys.Type("hi_");
  // The full stop takes the place of the first blank. Once a "y" has followed, the change is no
  // longer taken back as one: backspaces remove the blank, then the full stop, and "hi" is open
  // again.
  ExpectSteps(&keys, {{"_", "hi._[]", "1:  3:. "},
                      {"y", "hi._[y]", "6:y"},
                      {"<", "hi._[]", ""},
                      {"<", "hi.[]", "1: "},
                      {"<", "[hi]", "1:hi. 6:hi"}});
  keys.Start("[^]");
  keys.Type("hi_");
  // One millisecond over the limit, so both blanks stay.
  keys.Wait(1001);
  keys.Type("_");
  EXPECT_EQ(keys.text(), "hi  ");
}

// Words that are typed faster than suggestions come.
TEST(KeyPressesTest, KeepsEveryLetterWithoutNewSuggestions) {
  Keys keys;
  keys.Type("th");
  // This correction belongs to "th". Were it kept while "is" follows, the blank would turn "this"
  // into "the".
  keys.Suggest({"the"});
  keys.Type("is_");
  EXPECT_EQ(keys.text(), "this ");

  keys.Start("[^]");
  keys.Type("k");
  keys.Suggest({"ok"});
  keys.PressText("क्ष", 'x');  // a key that enters several characters
  keys.Type("_");
  EXPECT_EQ(keys.text(), "kक्ष ");
}

// Accents, skin tones, joined emoji and both halves of a flag go together with what they belong
// to. The Thai tone mark and the Devanagari vowel sign go alone, and the rest of their cluster
// stays.
TEST(KeyPressesTest, ABackspaceRemovesWhatLooksLikeOneCharacter) {
  const struct {
    std::string_view text, rest;
  } kCases[] = {
      {"ae\u0301", "a"},
      {"a👍🏽", "a"},
      {"❤️", ""},
      {"1️⃣", ""},
      {"🇩🇪🇫🇷", "🇩🇪"},
      {"a👨‍👩‍👧", "a"},
      {"👩‍❤️‍👨", ""},
      {"ที่", "ที"},
      {"한", ""},
      {"क्षि", "क्ष"},
      {"\U0001F3F4\U000E0067\U000E0062\U000E0065\U000E006E\U000E0067\U000E007F", ""},
  };
  for (const auto& c : kCases) {
    Keys keys;
    keys.PressText(c.text);
    keys.Type("<");
    EXPECT_EQ(keys.text(), c.rest);
  }
}

TEST(KeyPressesTest, EditsInsideWords) {
  // A letter within a word stays in it, while a blank splits it and leaves the cursor before the
  // rest. A letter typed right before a word, or over a selection at its start, gets a span of its
  // own: "u" over "oo" in "ood" gives "u" and "d". Taking away the blank between two words joins
  // them.
  const struct {
    std::string_view before, keys, after;
  } kCases[] = {
      {"[wo^ld]", "r", "[wor^ld]"},           {"[wor^ld]", "<", "[wo^ld]"},
      {"[wor^ld]", "_", "wor| |[^ld]"},       {"good| |[^moon]", "x", "good| |[x^]|moon"},
      {"good| |[^moon]", "<", "[good^moon]"}, {"g|,|[<oo>d]", "u", "g|,|[u^]|d"},
      {"[<good| |mo>on]", "x", "[x^]|on"},    {"a|😀|[^]", "b", "a|😀|[b^]"},
  };
  for (const auto& c : kCases) {
    Keys keys;
    keys.Start(c.before);
    for (int i = 0; i < keys.context().spans_size(); ++i) {
      if (!keys.context().spans(i).is_separator())
        keys.context().mutable_spans(i)->set_segment_id(-1);
    }
    keys.Type(c.keys);
    EXPECT_EQ(keys.line(), c.after) << c.before << " " << c.keys;
  }
}

// Else the word would be corrected together with the full stop.
TEST(KeyPressesTest, AWordBeginsBehindWhatIsLeftOfAnother) {
  Keys keys;
  keys.Start("[.^]");
  keys.context().mutable_spans(0)->set_is_separator(false);  // as after "e.g" and two backspaces
  keys.Type("a");
  EXPECT_EQ(keys.line(), ".|[a^]");
}

TEST(KeyPressesTest, GoesOnBehindAGestureWithoutResult) {
  const struct {
    std::string_view before, keys, after;
  } kCases[] = {{"word|[^]", "b", "word| |[b^]"}, {"word| |[^]", ",", "word|,|[^]"}};
  for (const auto& c : kCases) {
    Keys keys;
    keys.Start(c.before);
    for (TextSpan& span : *keys.context().mutable_spans()) {
      // The empty last span becomes a gesture, too, and gets its touches below, yet it has no
      // text. A letter must then start a word behind a blank, and a comma takes the place of the
      // blank that came by itself.
      span.set_source(span.text() == " " ? TextSpan::AUTO_GENERATED : TextSpan::GESTURE);
    }
    *keys.context().mutable_spans()->rbegin()->mutable_touch_data() = fixtures::Gesture("hello");
    keys.Type(c.keys);
    EXPECT_EQ(keys.line(), c.after);
  }
}

TEST(KeyPressesTest, WordsThatEndInAFullStopAreCommitted) {
  // The full stops inside do not split the word, which is one span in the expected line.
  for (const std::string_view word : {"mr.", "e.g.", "u.s."}) {
    Keys keys;
    keys.Type(word);
    keys.Type("_");
    EXPECT_EQ(keys.line(), std::string(word) + "| |[^]");
    EXPECT_GT(keys.context().spans(0).segment_id(), 0) << word;
  }
}

TEST(KeyPressesTest, KeepsWhatAnEditedWordWas) {
  Keys keys;
  keys.Start("[wo^ld]");
  // The id has to move into the original span together with the text before the edit, while the
  // edited word starts again with 0.
  keys.context().mutable_spans(0)->set_segment_id(4);
  keys.Type("r");
  const TextSpan& span = keys.context().spans(0);
  EXPECT_EQ(span.source(), TextSpan::USER_EDIT);
  EXPECT_EQ(span.original_span().text(), "wold");
  EXPECT_EQ(span.original_span().segment_id(), 4);
  EXPECT_EQ(span.segment_id(), 0);
}

// A space that came by itself behind a picked word gives way to punctuation, where the language
// wants none before it.
TEST(KeyPressesTest, PutsPunctuationWhereTheLanguageWantsIt) {
  // English moves the blank from before "!" to behind it. French keeps it before "!" but not
  // before a comma. A letter leaves it where it is, and a typed blank does not add a second.
  const struct {
    std::string_view language, keys, text;
  } kCases[] = {{"en", "!", "hello! "}, {"fr", "!", "hello !"}, {"en", "x", "hello x"},
                {"en", "(", "hello("},  {"en", "_", "hello "},  {"fr", ",", "hello,"}};
  for (const auto& c : kCases) {
    Keys keys(LanguageParams(c.language));
    keys.params().set_autospace_after_punctuation(true);
    keys.SetParams();
    keys.Start("hello| |[^]");
    keys.context().mutable_spans(0)->set_source(TextSpan::SUGGESTION);
    // The source marks the blank as one that was not typed; the cases depend on it.
    keys.context().mutable_spans(1)->set_source(TextSpan::AUTO_GENERATED);
    keys.Type(c.keys);
    EXPECT_EQ(keys.text(), c.text) << c.language;
  }
}

TEST(KeyPressesTest, TellsOpeningQuotationMarksFromClosingOnes) {
  for (const bool quotation_mark_spacing : {true, false}) {
    Keys keys;
    keys.params().set_autospace_after_punctuation(true);
    keys.params().set_quotation_mark_spacing(quotation_mark_spacing);
    keys.SetParams();
    // The first mark follows a comma and opens, so the blank goes before it; the second follows a
    // word and closes, so the blank goes behind it. With the setting off there is neither,
    // although blanks after punctuation are on.
    keys.Type("so,\"hi\"x");
    EXPECT_EQ(keys.text(), quotation_mark_spacing ? "so, \"hi\" x" : "so,\"hi\"x");
  }

  // Where they are letters like others, the cursor stays in the word.
  KeyboardLanguageParams params = LanguageParams("en");
  // The quotation mark is missing from this list, so here it is no separator.
  params.set_separator_characters(" .,");
  Keys keys(params);
  keys.params().set_autospace_after_punctuation(true);
  keys.params().set_quotation_mark_spacing(true);
  keys.SetParams();
  // The word ends in such a mark already, and the cursor is not there. The "x" has to land right
  // behind the new mark.
  keys.Start("[he^lo\"]");
  keys.context().mutable_spans(0)->set_source(TextSpan::USER_EDIT);
  keys.Type("\"x");
  EXPECT_EQ(keys.text(), "he\"xlo\"");
}

TEST(KeyPressesTest, SpacesFollowPunctuationAtTheEndOnly) {
  // No blank follows a full stop without a word, a comma behind a digit, or a semicolon. In "a?!"
  // the blank ends up behind the second mark, and before " so" the one that is there suffices.
  const struct {
    std::string_view before, keys, text;
  } kCases[] = {{"[^]", "ok.", "ok. "},        {"[^]", ".", "."},
                {"[^]", "5,", "5,"},           {"[^]", "a?!", "a?! "},
                {"[ok^]| |so", ",", "ok, so"}, {"[^]", "hm;", "hm;"}};
  for (const auto& c : kCases) {
    Keys keys;
    keys.params().set_autospace_after_punctuation(true);
    keys.SetParams();
    keys.Start(c.before);
    keys.Type(c.keys);
    EXPECT_EQ(keys.text(), c.text);
  }
}

TEST(KeyPressesTest, ReadsMorseCode) {
  // A blank without signs types a blank. Four dashes give no text but an action. In the last case
  // the run of dots comes out as a blank, and the next pattern starts anew with "a".
  const struct {
    std::string_view keys, text;
    MorseAction action;
  } kCases[] = {{".-_", "a", MORSE_ACTION_NONE},    {"_", " ", MORSE_ACTION_NONE},
                {"..--_", " ", MORSE_ACTION_NONE},  {"-.-.--_", "!", MORSE_ACTION_NONE},
                {"----_", "", MORSE_ACTION_DELETE}, {"......._.-_", " a", MORSE_ACTION_NONE}};
  for (const auto& c : kCases) {
    Keys keys;
    keys.params().set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_MORSE);
    keys.SetParams();
    keys.Type(c.keys);
    EXPECT_EQ(keys.text(), c.text) << c.keys;
    EXPECT_EQ(keys.context().morse_action(), c.action) << c.keys;
  }
}

TEST(KeyPressesTest, TypesVietnameseWithDigits) {
  Keys keys;
  keys.params().set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_VNI);
  keys.SetParams();
  // The first 1 has no letter before it and the 2 follows a "g", so both stay digits. Two digits
  // can change one letter: "e" becomes "ê" with 6 and "ệ" with 5. The last 1 finds an "á" that it
  // cannot change and is typed.
  keys.Type("1d9u7o7ng2_Vie65t_a11");
  EXPECT_EQ(keys.text(), "1đương2 Việt á1");
}

TEST(KeyPressesTest, RewritesTextByTheRulesOfTheLayout) {
  KeyboardLayout layout;
  const auto add_rule = [&layout](const char* pattern, const char* text) {
    DynamicRule* rule = layout.add_dynamic_rules();
    rule->set_pattern(pattern);
    rule->set_text(text);
  };
  // Does not compile, because the group is left open. It must not keep the next rule from working.
  add_rule("(broken", "never");
  // The placeholder U+EE5C becomes a backslash, so the text reads "\1c": the "a" stays, and "c"
  // replaces the "b".
  add_rule("(a)b", "\uEE5C1c");
  for (const bool has_dynamic_keys : {true, false}) {
    Keys keys;
    keys.SetLayout(layout);
    // Without a dynamic key that has a text, the rules are not applied at all.
    if (has_dynamic_keys) keys.context().add_dynamic_key_mappings()->add_texts("x");
    keys.Type("xab");
    EXPECT_EQ(keys.text(), has_dynamic_keys ? "xac" : "xab");
  }
}

TEST(KeyPressesTest, GoesOnWithAWordThatTheLanguageRewrote) {
  KeyboardLanguageParams language = LanguageParams("en");
  CombinationRule* rule = language.mutable_combination_rules()->add_rules();
  rule->set_pattern("aa$");
  rule->set_replacement("â");
  // With the "x", the word has more characters than touches even before the rule shortens it, and
  // the "b" must still come right behind the "â".
  for (const std::string_view before : {"[^]", "[x^]"}) {  // the x has no touch point
    Keys keys(language);
    keys.Start(before);
    keys.Type("aab");
    EXPECT_EQ(keys.line(), before == "[^]" ? "[âb^]" : "[xâb^]");
  }
}

// Letters are keys first, and a decode turns them into text.
TEST(KeyPressesTest, KeepsKeysThatNothingTransliterated) {
  // No decode comes here, so the letters of the keys themselves have to remain when a blank or a
  // digit ends the word. Backspaces take keys away before that: "äöü" less two leaves "ä".
  const struct {
    std::string_view keys, text;
  } kCases[] = {{"ab_", "ab "}, {"ab1", "ab1"}, {"äöü<<_", "ä "}, {"ab<<", ""}, {"1a_", "1a "}};
  for (const auto& c : kCases) {
    Keys keys;
    keys.params().set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
    keys.SetParams();
    keys.Type(c.keys);
    EXPECT_EQ(keys.text(), c.text) << c.keys;
  }
}

// A fast typist: the decode of the first keys comes before the last ones, and no other one.
TEST(KeyPressesTest, KeepsKeysBehindTransliteratedOnes) {
  // "ab" has become "αβ", and later keys are added behind it as they are. Backspaces take keys,
  // not shown letters: in "c<<" the second one takes the "b" while "αβ" stays, and a third takes
  // the last key and with it the text.
  const struct {
    std::string_view keys, text;
  } kCases[] = {{"c_", "αβc "},     {"cd1", "αβcd1"}, {"cd<_", "αβc "},
                {"cd<<e_", "αβe "}, {"c<<_", "αβ "},  {"c<<<", ""}};
  for (const auto& c : kCases) {
    Keys keys;
    keys.params().set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
    keys.SetParams();
    keys.Type("ab");
    keys.Transliterate("αβ");
    keys.Type(c.keys);
    EXPECT_EQ(keys.text(), c.text) << c.keys;
  }
}

// As after a gesture that was taken back.
TEST(KeyPressesTest, BackspaceGoesOnInTheTransliteratedWordBefore) {
  Keys keys;
  keys.params().set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  keys.SetParams();
  keys.Start("αβ|[^]");
  // The word has no touches here, only the keys that its text came from. Backspace shortens these
  // from "ab" to "a", and the shown text stays until a decode.
  keys.context().mutable_spans(0)->set_transliteration("ab");
  keys.Type("<");
  EXPECT_EQ(keys.line(), "[αβ^]");
  EXPECT_EQ(keys.context().spans(0).transliteration(), "a");
}

TEST(KeyPressesTest, MarksTextsThatAreNoWords) {
  Keys keys;
  keys.params().set_ltr_isolate_key(true);
  keys.SetParams();
  // The code says that the text is no word. With the setting it is put between U+2066 and U+2069,
  // which keep its direction apart from the text around it.
  keys.PressText("a.b", -10027);
  EXPECT_EQ(keys.text(), "\u2066a.b\u2069");
  EXPECT_TRUE(keys.context().spans(0).is_separator());
}

TEST(KeyPressesTest, TouchesBesideTheLayoutHaveNoPlace) {
  KeyboardLayout layout;
  layout.add_keys()->set_code('a');
  Keys keys;
  keys.SetLayout(layout);
  // "A" is found on the layout by its small letter and keeps the unset place 0. "b" is not on it,
  // and its place becomes minus infinity.
  keys.Type("Ab");
  const auto& touch_points = keys.context().spans(0).touch_data().touch_points();
  EXPECT_EQ(touch_points[0].x(), 0);
  EXPECT_LT(touch_points[1].x(), 0);
}

// For ThreadSanitizer: the host changes settings and layout while the user types.
TEST(KeyPressesTest, TypesWhileSettingsChange) {
  Keys keys;
  // Only this thread touches the parameters, and the other one only types, so what they share lies
  // within the transformers, the language and the store.
  std::thread host([&keys] {
    for (int i = 0; i < 200; ++i) {
      keys.params().set_double_space_period(i % 2 == 0);
      keys.params().set_double_space_period_text(i % 3 == 0 ? ". " : "! ");
      keys.SetParams();
      KeyboardLayout layout;
      layout.add_keys()->set_code('a' + i % 26);
      layout.add_dynamic_rules()->set_pattern("a");
      keys.SetLayout(layout);
    }
  });
  // The text depends on which settings are met and is not compared with a fixed one, but Update
  // still checks at each press that field and context agree.
  for (int i = 0; i < 20; ++i) keys.Type("hello, world__<<");
  // Has to come before the end of the test, as the thread uses the local session.
  host.join();
}

TEST(KeyPressesTest, RefusesMoreThanOneTouch) {
  Keys keys;
  keys.Type("a");
  // Compares the whole context in serialized form, so a change to the cursor, an id or a touch
  // would show as well as one to the text.
  const std::string before = keys.context().SerializeAsString();
  TouchData two;
  two.add_touch_points()->set_tapped_code('b');
  two.add_touch_points()->set_tapped_code('c');
  // Goes to the transformer directly, because Press sends just one touch point.
  keys.key_press().Transform(two, &keys.context());
  EXPECT_EQ(keys.context().SerializeAsString(), before);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
