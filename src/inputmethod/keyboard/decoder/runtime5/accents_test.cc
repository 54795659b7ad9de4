// Lines in languages with accents, typed on a keyboard whose keys have none.

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/strings/str_split.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace {

// `typed_before` is typed first, then `keys` is drawn as one gesture, without accents; `text` is
// what the whole field must hold afterwards.
struct Gesture {
  const char *typed_before, *keys, *text;
};

// A small vocabulary and what is tried on it. An entry of `pairs` is a word, the word that follows
// it, and a count.
struct Language {
  const char* code;
  const char* words;  // the most frequent first
  std::vector<fixtures::PairCount> pairs;
  std::vector<std::pair<std::string, std::string>> lines;  // as typed and as meant
  std::vector<Gesture> gestures;
};

// The order of the lines matters, as they share one client: "Zoë" is not among the German words,
// so "das zoe " and the gesture "zoe" depend on the two lines before that type it with its accent.
// The pairs let context decide between words with the same keys: "schon" stays after "ist" but
// becomes "schön" after "sehr". In Italian "mamma è" counts 5 and "mamma e" 4, yet a typed "e" has
// to stay there, while after "non" it becomes "è".
const Language kLanguages[] = {
    {"de",
     "die das ist uns für über schon sehr machen schön große Mädchen Straße Größe",
     {{"ist", "schon", 9}, {"sehr", "schön", 5}},
     {{"das ist schon ", "das ist schon "},
      {"das ist sehr schon ", "das ist sehr schön "},
      {"uber uns ", "über uns "},
      {"die strasse ", "die Straße "},
      {"die strase ", "die Straße "},
      {"die Größe ", "die Größe "},
      {"für das madvhen ", "für das Mädchen "},
      {"das Zoë ", "das Zoë "},  // twice, and it is a word
      {"das Zoë ", "das Zoë "},
      {"das zoe ", "das Zoë "}},
     {{"das ", "madchen", "das Mädchen"}, {"", "grosse", "große"}, {"das ", "zoe", "das Zoë"}}},
    {"fr",
     "le un ça va tout l'a cœur élève l'œil élevé",
     {},
     {{"ca va ", "ça va "},
      {"ça va ", "ça va "},
      {"le coeur ", "le cœur "},
      {"le cœur ", "le cœur "},
      {"tout loeil ", "tout l'œil "},
      {"tout l'oeil ", "tout l'œil "},
      {"un eleve ", "un élève "},
      {"un élevé ", "un élevé "}},
     {{"un ", "coeur", "un cœur"}, {"l'", "eleve", "l'élève"}}},
    {"it",
     "la e è non perché cosa più era così città c'è dov'è ci mamma",
     {{"non", "è", 9}, {"perché", "non", 9}, {"mamma", "è", 5}, {"mamma", "e", 4}},
     {{"perche non e ", "perché non è "},
      {"la citta e piu ", "la città e più "},
      {"ce cosi ", "c'è così "},
      {"c'e cosi ", "c'è così "},
      {"mamma e la ", "mamma e la "},  // letters that are words are sooner meant
      {"perché è la ", "perché è la "}},
     {{"", "perche", "perché"}, {"la ", "citta", "la città"}, {"c'", "era", "c'era"}}}};

std::vector<fixtures::WordCount> Count(std::string_view words) {
  std::vector<fixtures::WordCount> counts;
  for (const absl::string_view word : absl::StrSplit(Sv(words), ' ')) {
    // The count falls with the place in the list: 1000 for the first word, 500 for the second,
    // about 333 for the third. The size is read before the word is added, hence the + 1.
    counts.push_back({std::string(word), 1000.0 / (counts.size() + 1)});
  }
  return counts;
}

TEST(AccentsTest, ComeByThemselves) {
  const fixtures::ModelExtras extras = {/*literals=*/true, /*user_words=*/true};
  for (const Language& language : kLanguages) {
    // Directory, decoders and client are made anew for each language, so what is learnt in one
    // cannot change the results of the next.
    const fixtures::TemporaryDirectory directory;
    fixtures::WriteKeyboardModel(
        fixtures::BuildKeyboardModel(Count(language.words), language.pairs, extras),
        fixtures::LargeModelParams(extras), directory.path());
    Decoders decoders;
    bad_word::BadWordServiceDelegator bad_words;
    CreateDecoderSession(fixtures::SessionParams({language.code}), &decoders, &bad_words);
    fixtures::KeyboardClient client(&decoders);
    // Without a model or history the lines below would mean nothing, so a failure here ends the
    // test, the remaining languages included. A wrong text further down is just reported, and the
    // loop goes on.
    ASSERT_TRUE(client.LoadModel(language.code, directory.path()));
    ASSERT_TRUE(client.LoadUserHistory(language.code, directory.path() + "/history"));
    for (const auto& [typed, meant] : language.lines) {
      // A new field for each line keeps earlier text out of the comparison, while the client and
      // its loaded history stay the same.
      client.OpenField();
      client.Type(typed);
      EXPECT_EQ(client.text(), meant) << typed;
    }
    for (const auto& gesture : language.gestures) {
      // The result must not depend on whether the gesture arrives in one part or in eight.
      for (const int num_parts : {1, 8}) {
        client.OpenField();
        client.Type(gesture.typed_before);
        client.Gesture(gesture.keys, num_parts);
        EXPECT_EQ(client.text(), gesture.text) << num_parts;
      }
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
