/*
 * Reduces letters to a plain lower-case form, so that words can be compared regardless of case,
 * accents and look-alike letters. The pairs in kFolds go once into a hash map, in which
 * BaseFormFold looks up a code point beyond ASCII. ToLowerBaseForm passes the result on to
 * ToLowerCodepointSimple, and ToLowerBaseFormCodepoints does both for a whole UTF-8 text. One code
 * point goes in and one comes out at each step, so places in a word stay the same.
 */
#include "inputmethod/keyboard/decoder/base/base-form.h"

#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "i18n/utf8/case_mapping.h"
#include "i18n/utf8/codepoint_table.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// The letters of `from` fold to those at the same places in `to`.
struct Folds {
  // Both strings must have the same length, as MakeFoldMap takes the same index in `from` and
  // `to`. The index counts UTF-16 units, so a letter above U+FFFF, which takes two, cannot be
  // listed. A letter made of several gets just one in `to`: ½ gives 1, ß gives s, and ŉ gives
  // U+02BC, the first character of its decomposition.
  std::u16string_view from;
  std::u16string_view to;
};

// Accents, superscripts and spacing modifiers fold away by compatibility decomposition. Beyond
// that, each script has letters that people mix up or whose signs stand for a letter.
constexpr Folds kFolds[] = {
    // Latin, Greek and Cyrillic below U+0500
    {u"\u00A0\u00A8ª\u00AF\u00B2\u00B3\u00B4µ\u00B8\u00B9º\u00BC\u00BD\u00BEÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒ"
     u"ÓÔÕÖØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõöøùúûüýþÿĀāĂăĄąĆćĈĉĊċČčĎďĐđĒēĔĕĖėĘęĚěĜĝĞğĠġĢģĤĥĨĩĪīĬĭĮ"
     u"įİıĲĳĴĵĶķĹĺĻļĽľĿŀŁłŃńŅņŇňŉŌōŎŏŐőŔŕŖŗŘřŚśŜŝŞşŠšŢţŤťŨũŪūŬŭŮůŰűŲųŴŵŶŷŸŹźŻżŽžſƁƊƏƘƙƠơƯưƳƴǄǅǆ"
     u"ǇǈǉǊǋǌǍǎǏǐǑǒǓǔǕǖǗǘǙǚǛǜǞǟǠǡǢǣǦǧǨǩǪǫǬǭǮǯǰǱǲǳǴǵǸǹǺǻǼǽǾǿȀȁȂȃȄȅȆȇȈȉȊȋȌȍȎȏȐȑȒȓȔȕȖȗȘșȚțȞȟȦȧȨȩȪȫ"
     u"ȬȭȮȯȰȱȲȳɓɗə\u02B0\u02B1\u02B2\u02B3\u02B4\u02B5\u02B6\u02B7\u02B8\u02D8\u02D9\u02DA"
     u"\u02DB\u02DC\u02DD\u02E0\u02E1\u02E2\u02E3\u02E4\u0340\u0341\u0343\u0344\u0374\u037A"
     u"\u037E\u0384\u0385Ά\u0387ΈΉΊΌΎΏΐΪΫάέήίΰϊϋόύώϐϑϒϓϔϕϖϰϱϲϴϵϹЀЁЃЇЌЍЎЩЪщъѐёѓїќѝўѶѷҒғҘҙҠҡҢңҤҪҫ"
     u"ҮүҺһӁӂӐӑӒӓӖӗӘәӚӛӜӝӞӟӢӣӤӥӦӧӨөӪӫӬӭӮӯӰӱӲӳӴӵӸӹ",
     u"  a 23 μ 1o113AAAAAAACEEEEIIIIDNOOOOOOUUUUYTsaaaaaaaceeeeiiiidnoooooouuuuytyAaAaAaCcCcCc"
     u"CcDdDdEeEeEeEeEeGgGgGgGgHhIiIiIiIiIiIiJjKkLlLlLlLlLlNnNnNn\u02BCOoOoOoRrRrRrSsSsSsSsTtTt"
     u"UuUuUuUuUuUuWwYyYZzZzZzsBDEKkOoUuYyDDdLLlNNnAaIiOoUuUuUuUuUuAaAaÆæGgKkOoOoƷʒjDDdGgNnAaÆæ"
     u"OoAaAaEeEeIiIiOoOoRrRrUuUuSsTtHhAaEeOoOoOoOoYybdehɦjrɹɻʁwy      ɣlsxʕ\u0300\u0301\u0313"
     u"\u0308\u02B9 ; \u00A8Α\u00B7ΕΗΙΟΥΩϊΙΥαεηιϋιυουωβθΥϒϒφπκρςΘεΣЕЕГІКИУШЬшьеегікиуѴѵГгЗзКкНн"
     u"НСсУуХхЖжАаАаЕеАаӘәЖжЗзИиИиОоОоОоЭэУуУуУуЧчЫы"},
    // Latin Extended Additional
    {u"ḀḁḂḃḄḅḆḇḈḉḊḋḌḍḎḏḐḑḒḓḔḕḖḗḘḙḚḛḜḝḞḟḠḡḢḣḤḥḦḧḨḩḪḫḬḭḮḯḰḱḲḳḴḵḶḷḸḹḺḻḼḽḾḿṀṁṂṃṄṅṆṇṈṉṊṋṌṍṎṏṐṑṒṓṔṕṖṗ"
     u"ṘṙṚṛṜṝṞṟṠṡṢṣṤṥṦṧṨṩṪṫṬṭṮṯṰṱṲṳṴṵṶṷṸṹṺṻṼṽṾṿẀẁẂẃẄẅẆẇẈẉẊẋẌẍẎẏẐẑẒẓẔẕẖẗẘẙẚẛẜẝẞẟẠạẢảẤấẦầẨẩẪẫẬậẮắ"
     u"ẰằẲẳẴẵẶặẸẹẺẻẼẽẾếỀềỂểỄễỆệỈỉỊịỌọỎỏỐốỒồỔổỖỗỘộỚớỜờỞởỠỡỢợỤụỦủỨứỪừỬửỮữỰựỲỳỴỵỶỷỸỹỺỻỼỽỾỿ",
     u"AaBbBbBbCcDdDdDdDdDdEeEeEeEeEeFfGgHhHhHhHhHhIiIiKkKkKkLlLlLlLlMmMmMmNnNnNnNnOoOoOoOoPpPp"
     u"RrRrRrRrSsSsSsSsSsTtTtTtTtUuUuUuUuUuVvVvWwWwWwWwWwXxXxYyZzZzZzhtwyasssSdAaAaAaAaAaAaAaAa"
     u"AaAaAaAaEeEeEeEeEeEeEeEeIiIiOoOoOoOoOoOoOoOoOoOoOoOoUuUuUuUuUuUuUuYyYyYyYyLlVvYy"},
    // Hebrew
    {u"\u05F0\u05F1\u05F2\uFB1D\uFB1F\uFB2B\uFB2E\uFB2F\uFB31\uFB35\uFB3B\uFB44\uFB4A\uFB4B"
     u"\uFB4C\uFB4E",
     u"\u05D5\u05D5\u05D9\u05D9\u05D9\u05E9\u05D0\u05D0\u05D1\u05D5\u05DB\u05E4\u05EA\u05D5"
     u"\u05D1\u05E4"},
    // Arabic
    {u"\u0622\u0623\u0624\u0625\u0626\u0647\u0654\u0671\u0698\u06C2",
     u"\u0627\u0627\u0648\u0627\u064A\u06C1\u0621\u0627\u0632\u06C1"},
    // Devanagari
    {u"\u0921\u093E\u093F\u0940\u0941\u0943\u0947\u0948\u094B\u094C",
     u"\u090A\u0906\u0907\u0908\u0909\u090B\u090F\u0910\u0913\u0914"},
    // Bengali
    {u"\u09BE\u09BF\u09C0\u09C1\u09C2\u09C3\u09C7\u09C8\u09CB\u09CC",
     u"\u0986\u0987\u0988\u0989\u098A\u098B\u098F\u0990\u0993\u0994"},
    // Gurmukhi
    {u"\u0A3E\u0A3F\u0A40\u0A41\u0A42\u0A47\u0A48\u0A4B\u0A4C",
     u"\u0A06\u0A07\u0A08\u0A09\u0A0A\u0A0F\u0A10\u0A13\u0A14"},
    // Gujarati
    {u"\u0ABE\u0ABF\u0AC0\u0AC1\u0AC2\u0AC3\u0AC5\u0AC7\u0AC8\u0AC9\u0ACB\u0ACC",
     u"\u0A86\u0A87\u0A88\u0A89\u0A8A\u0A8B\u0A8D\u0A8F\u0A90\u0A91\u0A93\u0A94"},
    // Tamil
    {u"\u0BBE\u0BBF\u0BC0\u0BC1\u0BC2\u0BC6\u0BC7\u0BC8\u0BCA\u0BCB\u0BCC",
     u"\u0B86\u0B87\u0B88\u0B89\u0B8A\u0B8E\u0B8F\u0B90\u0B92\u0B93\u0B94"},
    // Telugu
    {u"\u0C3E\u0C3F\u0C40\u0C41\u0C42\u0C43\u0C44\u0C46\u0C47\u0C48\u0C4A\u0C4B\u0C4C",
     u"\u0C06\u0C07\u0C08\u0C09\u0C0A\u0C0B\u0C60\u0C0E\u0C0F\u0C10\u0C12\u0C13\u0C14"},
    // Kannada
    {u"\u0CBE\u0CBF\u0CC0\u0CC1\u0CC2\u0CC3\u0CC6\u0CC7\u0CC8\u0CCA\u0CCB\u0CCC",
     u"\u0C86\u0C87\u0C88\u0C89\u0C8A\u0C8B\u0C8E\u0C8F\u0C90\u0C92\u0C93\u0C94"},
    // Malayalam
    {u"\u0D3E\u0D3F\u0D40\u0D41\u0D42\u0D43\u0D46\u0D47\u0D48\u0D4A\u0D4B\u0D4C",
     u"\u0D06\u0D07\u0D08\u0D09\u0D0A\u0D0B\u0D0E\u0D0F\u0D10\u0D12\u0D13\u0D14"},
    // Oriya
    {u"\u0B0C\u0B14\u0B3E\u0B3F\u0B40\u0B41\u0B42\u0B43\u0B44\u0B47\u0B48\u0B4B\u0B4C\u0B56"
     u"\u0B57\u0B60\u0B61\u0B62\u0B63",
     u"\u0B0B\u0B13\u0B06\u0B07\u0B08\u0B09\u0B0A\u0B0B\u0B0B\u0B0F\u0B10\u0B13\u0B13\u0B10"
     u"\u0B13\u0B0B\u0B0B\u0B0B\u0B0B"},
    // Sinhala
    {u"\u0D83\u0D92\u0D95\u0DCF\u0DD0\u0DD1\u0DD2\u0DD3\u0DD4\u0DD6\u0DD8\u0DD9\u0DDA\u0DDB"
     u"\u0DDC\u0DDD\u0DDE",
     u"\u0D82\u0D91\u0D94\u0D86\u0D87\u0D88\u0D89\u0D8A\u0D8B\u0D8C\u0D8D\u0D91\u0D91\u0D93"
     u"\u0D94\u0D94\u0D96"},
    // Thai
    {u"\u0E05\u0E06\u0E09\u0E0B\u0E0C\u0E0D\u0E0E\u0E0F\u0E10\u0E11\u0E12\u0E13\u0E18\u0E24"
     u"\u0E26\u0E28\u0E29\u0E2C\u0E2E\u0E2F\u0E39\u0E3A\u0E42\u0E47\u0E4A\u0E4B\u0E4C\u0E4D",
     u"\u0E03\u0E2B\u0E41\u0E27\u0E40\u0E22\u0E33\u0E01\u0E1A\u0E1E\u0E21\u0E23\u0E30\u0E1F"
     u"\u0E1D\u0E2A\u0E32\u0E43\u0E2D\u0E19\u0E38\u0E34\u0E14\u0E49\u0E35\u0E48\u0E37\u0E31"},
    // Georgian
    {u"თჟღშჩძჭ", u"ტჯრსცზწ"},
    // Cherokee
    {u"ᎨᎩᎪᎫᎬ", u"ᎦᎦᎦᎦᎦ"},
    {u"ᎮᎯᎰᎱᎲ", u"ᎭᎭᎭᎭᎭ"},
    {u"ᎴᎵᎶᎷᎸ", u"ᎳᎳᎳᎳᎳ"},
    {u"ᎺᎻᎼᎽ", u"ᎹᎹᎹᎹ"},
    {u"ᏁᏂᏃᏄᏅ", u"ᎾᎾᎾᎾᎾ"},
    {u"ᏇᏈᏉᏊᏋ", u"ᏆᏆᏆᏆᏆ"},
    {u"ᏎᏏᏐᏑᏒ", u"ᏌᏌᏌᏌᏌ"},
    {u"ᏕᏖᏗᏘᏙᏚᏛ", u"ᏓᏔᏓᏔᏓᏓᏓ"},
    {u"ᏞᏟᏠᏡᏢ", u"ᏝᏝᏝᏝᏝ"},
    {u"ᏤᏥᏦᏧᏨ", u"ᏣᏣᏣᏣᏣ"},
    {u"ᏪᏫᏬᏭᏮ", u"ᏩᏩᏩᏩᏩ"},
    {u"ᏰᏱᏲᏳᏴ", u"ᏯᏯᏯᏯᏯ"},
    {u"Ᏽ", u"Ꮉ"},
    {u"ᏸᏹᏺᏻᏼ", u"ꮿꮿꮿꮿꮿ"},
    {u"ᏽ", u"ꮉ"},
    {u"ꭸꭹꭺꭻꭼ", u"ꭶꭶꭶꭶꭶ"},
    {u"ꭾꭿꮀꮁꮂ", u"ꭽꭽꭽꭽꭽ"},
    {u"ꮄꮅꮆꮇꮈ", u"ꮃꮃꮃꮃꮃ"},
    {u"ꮊꮋꮌꮍ", u"ꮉꮉꮉꮉ"},
    {u"ꮑꮒꮓꮔꮕ", u"ꮎꮎꮎꮎꮎ"},
    {u"ꮗꮘꮙꮚꮛ", u"ꮖꮖꮖꮖꮖ"},
    {u"ꮞꮟꮠꮡꮢ", u"ꮜꮜꮜꮜꮜ"},
    {u"ꮥꮦꮧꮨꮩꮪꮫ", u"ꮣꮤꮣꮤꮣꮣꮣ"},
    {u"ꮮꮯꮰꮱꮲ", u"ꮭꮭꮭꮭꮭ"},
    {u"ꮴꮵꮶꮷꮸ", u"ꮳꮳꮳꮳꮳ"},
    {u"ꮺꮻꮼꮽꮾ", u"ꮹꮹꮹꮹꮹ"},
};

// Capitals that stay as they are: the models never saw them in lower case.
constexpr CodepointRange kKeptCapitals[] = {
    {0x37F, 0x37F},      {0x528, 0x52E, 2},   {0x10C7, 0x10C7}, {0x10CD, 0x10CD},
    {0x1C90, 0x1CBA},    {0x1CBD, 0x1CBF},    {0x2CF2, 0x2CF2}, {0xA698, 0xA69A, 2},
    {0xA792, 0xA792},    {0xA796, 0xA79E, 2}, {0xA7AA, 0xA7AE}, {0xA7B0, 0xA7B4},
    {0xA7B6, 0xA7BE, 2}, {0xA7C2, 0xA7C4, 2}, {0xA7C5, 0xA7C6}};

absl::flat_hash_map<int32_t, int32_t>* MakeFoldMap() {
  auto* map = new absl::flat_hash_map<int32_t, int32_t>;
  for (const Folds& folds : kFolds) {
    // emplace keeps an entry that is already there, so if a letter were listed twice, its first
    // row would win.
    for (size_t i = 0; i < folds.from.size(); ++i) map->emplace(folds.from[i], folds.to[i]);
  }
  return map;
}

}  // namespace

// Makes a single lookup and doesn't fold the result again. So U+0385 gives U+00A8, although U+00A8
// by itself gives a space, and Ǽ gives Æ, although Æ gives A. Each target in the table has to be
// the final form wanted for its letter.
int32_t BaseFormFold(int32_t c) {
  // No ASCII character is a key of the table, so plain text skips the hash lookup.
  if (c < 0x80) return c;
  // The first call with a character beyond ASCII builds the map, and other threads that get here
  // meanwhile wait for it. It is never deleted, so it stays usable while the program shuts down.
  static const auto& folds = *MakeFoldMap();
  const auto fold = folds.find(c);
  return fold == folds.end() ? c : fold->second;
}

// Lower case without folding: É gives é. Unlike AppendLower in caser.cc, it gives exactly one code
// point and respects kKeptCapitals, so U+1C90 stays a capital here but is lowered there.
int32_t ToLowerCodepointSimple(int32_t c) {
  if (c < 0x80) return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
  return FindCodepoint(kKeptCapitals, c) == nullptr ? SimpleLowerCase(c) : c;
}

// The order counts. ϒ (U+03D2) has no small letter but folds to Υ, which then lowers to υ;
// lowering first would leave the capital Υ. The kept capitals are therefore looked up by the
// folded letter, not by the one given.
int32_t ToLowerBaseForm(int32_t c) { return ToLowerCodepointSimple(BaseFormFold(c)); }

std::vector<int32_t> ToLowerBaseFormCodepoints(std::string_view text) {
  std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  // An accent written as a separate mark, such as U+0301 after e, has no entry in the table and
  // remains as a code point of its own.
  for (int32_t& c : codepoints) c = ToLowerBaseForm(c);
  return codepoints;
}

}  // namespace decoder
}  // namespace keyboard
