/*
 * Runs hand-made search paths through ResultWordGenerator and compares a one-line description of
 * the resulting words with the expected text. Generate turns a list of Steps into lattice arcs,
 * using the fixture's symbol tables and parameters, and builds a new generator for each call. The
 * frames and costs of the arcs are chosen so that Describe can show which arcs went into a word
 * and where it starts and ends. One test covers whole words, the other the pieces within a single
 * word.
 */
#include "inputmethod/keyboard/decoder/fst/result/result-word-generator.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "absl/strings/str_cat.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using Arc = ::fst::StdLatticeArc;

// As the key of a Step, gives the arc input label 2, which ends a word in the cases with typed
// keys.
constexpr char kWordEndInput = '.';

// One arc of a path. The output has to be among the symbols in words_, since Generate looks its
// label up there; "" finds label 0, an epsilon.
struct Step {
  char key;  // 0 for none, 'O' for "ö"
  std::string output;
};

class ResultWordGeneratorTest : public testing::Test {
 protected:
  ResultWordGeneratorTest() {
    keys_.AddSymbol("<eps>", 0);
    keys_.AddSymbol("sil", 10);
    // "a" gets label 11 and "z" 36, so "ö" follows at 37. InputLabel repeats this arithmetic and
    // must change along with it.
    for (char c = 'a'; c <= 'z'; ++c) keys_.AddSymbol(std::string(1, c), 11 + c - 'a');
    keys_.AddSymbol("ö", 37);
    words_.AddSymbol("", 0);
    for (const char* symbol :
         {"\x86", "\x87", "\x9ax", "\x9aq", "\x99h", "\x99i", "\x99sil", "\x99[[closure]]", "_",
          "auto+", "+bahn", "hello", "to", "he\uE001y", "B___hel", "E___lo", "S___a", "x", "yz"}) {
      words_.AddSymbol(symbol);
    }
    params_.set_word_terminator_symbol("_");
    BikeyModelParams* bikey = params_.mutable_bikey_model_params();
    AlternateCode* code = bikey->add_alternate_code_groups()->add_alternate_codes();
    // 0xF6 is the code point of "ö", so words typed with that key report an "o".
    code->set_code('o');
    code->set_alternate(0xF6);
    // A typed "q" is set off by a space, which is why the last case of BuildsWords expects "o q".
    bikey->add_space_before_codes('q');
  }

  // The options: k for typed keys, c for character symbols, + for markers of compounds.
  // Arc i lies between the frames i and i + 1, counted from 1, and costs 1 and 2.
  std::vector<HypothesisAlignment> Generate(LmType lm_type, const std::string& options,
                                            const std::vector<Step>& steps) {
    const auto has = [&options](char c) { return options.find(c) != std::string::npos; };
    // The parameters live in the fixture and are shared by all cases of a loop, so both fields are
    // set on every call, the marker even when it is empty. This has to come before the objects
    // below are built from them.
    params_.set_lm_type(lm_type);
    params_.set_marker_characters(has('+') ? "+" : "");
    const LiteralSymbols literals(keys_, words_);
    const CharSymbols chars(&words_, nullptr);
    const BiseSymbols bise(&words_, params_);
    // Declared after the tables it points to, so it is destroyed before them.
    ResultWordGenerator generator(words_, &literals, lm_type == BISE_LM ? &bise : nullptr, params_,
                                  has('k') ? &keys_ : nullptr, has('c') ? &chars : nullptr);
    std::vector<Arc> path;
    for (const Step& step : steps) {
      // Taken before the arc is added: the first arc runs from frame 1 to 2, the third from 3 to
      // 4.
      const int frame = path.size() + 1;
      path.emplace_back(InputLabel(step.key), words_.Find(step.output),
                        ::fst::StdLatticeWeight(1, 2, frame, frame + 1), 0);
    }
    EXPECT_EQ(Describe(generator.GenerateWords(words_, path)),
              Describe(generator.GenerateWords(words_, path)));  // nothing is left behind
    return generator.GenerateWords(words_, path);
  }

  // As "text(keys) start-end xN", with N the number of arcs, and a "*" after the text of a literal.
  static std::string Describe(const std::vector<HypothesisAlignment>& words) {
    std::string description;
    for (const HypothesisAlignment& word : words) {
      absl::StrAppend(&description, description.empty() ? "" : ", ", word.text,
                      word.is_literal ? "*" : "", "(", word.second_text, ") ", word.start, "-",
                      word.end, " x", word.spatial_cost);
      // Each arc costs 1 and 2, so the spatial cost of a word is its number of arcs and the other
      // cost must be twice that. An arc counted for only one of them shows up here.
      EXPECT_EQ(word.lm_cost, 2 * word.spatial_cost);
    }
    return description;
  }

 private:
  static int32_t InputLabel(char key) {
    if (key == 0) return 0;
    if (key == kWordEndInput) return 2;
    // "ö" takes two bytes in UTF-8 and doesn't fit in a char, hence the "O". A "b" becomes 12.
    const int32_t label = key == ' ' ? 10 : key == 'O' ? 37 : 11 + key - 'a';
    // The labels run from 0 to 37, which makes 38 keys. The previous key is the same for each arc,
    // so the expected keys can come only from the current one.
    constexpr speech_decoder::keyboard::KeyPairLabels kLabels(/*num_keys=*/38);
    return kLabels.Label(/*previous=*/11, label);  // after an "a"
  }

  ::fst::SymbolTable keys_;
  ::fst::SymbolTable words_;
  FstModelParams params_;
};

// An arc can add to the cost of a word without moving its end: in "subwords with keys" the
// terminator lies between frames 3 and 4, yet the word is "1-3 x3", with three arcs and the end of
// the second.
TEST_F(ResultWordGeneratorTest, BuildsWords) {
  constexpr char kEnd = kWordEndInput;
  const struct {
    const char* name;
    LmType lm_type;
    std::string options;
    std::vector<Step> path;
    std::string words;
  } kCases[] = {
      {"nothing", WORD_LM, "", {}, ""},
      {"only epsilons", WORD_LM, "", {{0, ""}, {0, ""}}, ""},
      {"epsilons around a word", WORD_LM, "", {{0, ""}, {0, "hello"}, {0, ""}}, "hello() 1-3 x3"},
      {"private-use characters", WORD_LM, "", {{0, "he\uE001y"}}, "hey() 1-2 x1"},
      {"compound and word",
       WORD_LM,
       "+",
       {{0, "auto+"}, {0, "+bahn"}, {0, "hello"}},
       "autobahn() 1-3 x2, hello() 3-4 x1"},
      {"pieces that don't bind", WORD_LM, "+", {{0, "auto+"}, {0, "hello"}}, ""},
      {"unfinished compound", WORD_LM, "+", {{0, "hello"}, {0, "auto+"}}, ""},
      {"literal",
       WORD_LM,
       "",
       {{0, "\x86"}, {0, "\x9ax"}, {0, "\x9aq"}, {0, "\x87"}, {0, "to"}},
       "xq*() 1-4 x4, to() 5-6 x1"},
      {"empty literal", WORD_LM, "", {{0, "\x86"}}, ""},
      {"unfinished literal", WORD_LM, "", {{0, "\x86"}, {0, "\x9ax"}}, "x*() 1-3 x2"},
      {"literal without a beginning", WORD_LM, "", {{0, "\x9ax"}, {0, "\x9aq"}}, "xq*() 1-3 x2"},
      {"end of no literal", WORD_LM, "", {{0, "\x87"}, {0, "to"}}, "to() 2-3 x1"},
      {"literal after an epsilon", WORD_LM, "", {{0, ""}, {0, "\x86"}, {0, "\x9ax"}}, "x() 1-4 x3"},
      {"characters",
       WORD_LM,
       "c",
       {{0, "\x99h"}, {0, "\x99i"}, {0, "\x99sil"}, {0, "hello"}},
       "hi() 1-3 x3, hello() 4-5 x1"},
      {"characters at the end of the input",
       WORD_LM,
       "c",
       {{0, "\x99h"}, {0, "\x99i"}, {0, "\x99[[closure]]"}},
       "hi() 1-3 x3"},
      {"segments",
       BISE_LM,
       "",
       {{0, "B___hel"}, {0, "E___lo"}, {0, "_"}, {0, "_"}, {0, "S___a"}},
       "hello() 1-3 x4, a() 5-6 x1"},
      {"subwords with keys",
       CHAR_LM,
       "k",
       {{'a', "x"}, {'b', "yz"}, {kEnd, "_"}, {'c', "x"}},
       "xyz(ab) 1-3 x3, x(c) 4-5 x1"},
      {"keys before the word",
       WORD_LM,
       "k",
       {{'t', ""}, {'o', ""}, {kEnd, "to"}, {'h', ""}, {' ', "hello"}},
       "to(to) 1-3 x3, hello(h) 4-5 x2"},
      {"path that ends with a key", WORD_LM, "k", {{'t', ""}, {'o', "to"}}, "to(to) 1-3 x2"},
      {"two word ends", WORD_LM, "k", {{'t', "to"}, {kEnd, ""}, {kEnd, ""}}, "to(t) 1-2 x3"},
      {"alternate code and space before", WORD_LM, "k", {{'O', ""}, {'q', "to"}}, "to(o q) 1-3 x2"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Describe(Generate(c.lm_type, c.options, c.path)), c.words) << c.name;
  }
}

TEST_F(ResultWordGeneratorTest, TellsWhichKeysMadeWhichPiece) {
  // The "b" comes before any output of the second piece but belongs to it, as do the "d" and the
  // epsilon after it. So "yz" covers the arcs from frame 2 to 6, four in all.
  const auto words =
      Generate(CHAR_LM, "k", {{'a', "x"}, {'b', ""}, {'c', "yz"}, {'d', ""}, {0, ""}});
  // Stops the test here when there is no word, as words[0] is read next.
  ASSERT_EQ(words.size(), 1u);
  EXPECT_EQ(Describe(words[0].parts), "x(a) 1-2 x1, yz(bcd) 2-6 x4");
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
