#include "inputmethod/keyboard/decoder/base/base-form.h"

#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "i18n/utf8/codepoint_table.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// The letters of `from` fold to those at the same places in `to`.
struct Folds {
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
    {u"ᎨᎩᎪᎫᎬᎮᎯᎰᎱᎲᎴᎵᎶᎷᎸᎺᎻᎼᎽᏁᏂᏃᏄᏅᏇᏈᏉᏊᏋᏎᏏᏐᏑᏒᏕᏖᏗᏘᏙᏚᏛᏞᏟᏠᏡᏢᏤᏥᏦᏧᏨᏪᏫᏬᏭᏮᏰᏱᏲᏳᏴᏵᏸᏹᏺᏻᏼᏽꭸꭹꭺ"
     u"ꭻꭼꭾꭿꮀꮁꮂꮄꮅꮆꮇꮈꮊꮋꮌꮍꮑ"
     u"ꮒꮓꮔꮕꮗꮘꮙꮚꮛꮞꮟꮠꮡꮢꮥꮦꮧꮨꮩꮪꮫꮮꮯꮰꮱꮲꮴꮵꮶꮷ"
     u"ꮸꮺꮻꮼꮽꮾ",
     u"ᎦᎦᎦᎦᎦᎭᎭᎭᎭᎭᎳᎳᎳᎳᎳᎹᎹᎹᎹᎾᎾᎾᎾᎾᏆᏆᏆᏆᏆᏌᏌᏌᏌᏌᏓᏔᏓᏔᏓᏓᏓᏝᏝᏝᏝᏝᏣᏣᏣᏣᏣᏩᏩᏩᏩᏩᏯᏯᏯᏯᏯᎹꮿꮿꮿꮿꮿꮉꭶꭶꭶꭶ"
     u"ꭶꭽꭽꭽꭽꭽꮃꮃꮃꮃꮃꮉꮉꮉꮉꮎ"
     u"ꮎꮎꮎꮎꮖꮖꮖꮖꮖꮜꮜꮜꮜꮜꮣꮤꮣꮤꮣꮣꮣꮭꮭꮭꮭꮭꮳꮳꮳꮳ"
     u"ꮳꮹꮹꮹꮹꮹ"},
};

// The simple lower-case mappings above ASCII, generated with ICU 72. Newer letters are left out, as
// the models never saw them folded.
constexpr CodepointMapping kToLower[] = {
    {0xC0, 0xD6, 1, 32},         {0xD8, 0xDE, 1, 32},         {0x100, 0x12E, 2, 1},
    {0x130, 0x130, 1, -199},     {0x132, 0x136, 2, 1},        {0x139, 0x147, 2, 1},
    {0x14A, 0x176, 2, 1},        {0x178, 0x178, 1, -121},     {0x179, 0x17D, 2, 1},
    {0x181, 0x181, 1, 210},      {0x182, 0x182, 1, 1},        {0x184, 0x184, 1, 1},
    {0x186, 0x186, 1, 206},      {0x187, 0x187, 1, 1},        {0x189, 0x18A, 1, 205},
    {0x18B, 0x18B, 1, 1},        {0x18E, 0x18E, 1, 79},       {0x18F, 0x18F, 1, 202},
    {0x190, 0x190, 1, 203},      {0x191, 0x191, 1, 1},        {0x193, 0x193, 1, 205},
    {0x194, 0x194, 1, 207},      {0x196, 0x196, 1, 211},      {0x197, 0x197, 1, 209},
    {0x198, 0x198, 1, 1},        {0x19C, 0x19C, 1, 211},      {0x19D, 0x19D, 1, 213},
    {0x19F, 0x19F, 1, 214},      {0x1A0, 0x1A4, 2, 1},        {0x1A6, 0x1A6, 1, 218},
    {0x1A7, 0x1A7, 1, 1},        {0x1A9, 0x1A9, 1, 218},      {0x1AC, 0x1AC, 1, 1},
    {0x1AE, 0x1AE, 1, 218},      {0x1AF, 0x1AF, 1, 1},        {0x1B1, 0x1B2, 1, 217},
    {0x1B3, 0x1B3, 1, 1},        {0x1B5, 0x1B5, 1, 1},        {0x1B7, 0x1B7, 1, 219},
    {0x1B8, 0x1B8, 1, 1},        {0x1BC, 0x1BC, 1, 1},        {0x1C4, 0x1C4, 1, 2},
    {0x1C5, 0x1C5, 1, 1},        {0x1C7, 0x1C7, 1, 2},        {0x1C8, 0x1C8, 1, 1},
    {0x1CA, 0x1CA, 1, 2},        {0x1CB, 0x1DB, 2, 1},        {0x1DE, 0x1EE, 2, 1},
    {0x1F1, 0x1F1, 1, 2},        {0x1F2, 0x1F2, 1, 1},        {0x1F4, 0x1F4, 1, 1},
    {0x1F6, 0x1F6, 1, -97},      {0x1F7, 0x1F7, 1, -56},      {0x1F8, 0x21E, 2, 1},
    {0x220, 0x220, 1, -130},     {0x222, 0x232, 2, 1},        {0x23A, 0x23A, 1, 10795},
    {0x23B, 0x23B, 1, 1},        {0x23D, 0x23D, 1, -163},     {0x23E, 0x23E, 1, 10792},
    {0x241, 0x241, 1, 1},        {0x243, 0x243, 1, -195},     {0x244, 0x244, 1, 69},
    {0x245, 0x245, 1, 71},       {0x246, 0x24E, 2, 1},        {0x370, 0x370, 1, 1},
    {0x372, 0x372, 1, 1},        {0x376, 0x376, 1, 1},        {0x386, 0x386, 1, 38},
    {0x388, 0x38A, 1, 37},       {0x38C, 0x38C, 1, 64},       {0x38E, 0x38F, 1, 63},
    {0x391, 0x3A1, 1, 32},       {0x3A3, 0x3AB, 1, 32},       {0x3CF, 0x3CF, 1, 8},
    {0x3D8, 0x3EE, 2, 1},        {0x3F4, 0x3F4, 1, -60},      {0x3F7, 0x3F7, 1, 1},
    {0x3F9, 0x3F9, 1, -7},       {0x3FA, 0x3FA, 1, 1},        {0x3FD, 0x3FF, 1, -130},
    {0x400, 0x40F, 1, 80},       {0x410, 0x42F, 1, 32},       {0x460, 0x480, 2, 1},
    {0x48A, 0x4BE, 2, 1},        {0x4C0, 0x4C0, 1, 15},       {0x4C1, 0x4CD, 2, 1},
    {0x4D0, 0x526, 2, 1},        {0x531, 0x556, 1, 48},       {0x10A0, 0x10C5, 1, 7264},
    {0x13A0, 0x13EF, 1, 38864},  {0x13F0, 0x13F5, 1, 8},      {0x1E00, 0x1E94, 2, 1},
    {0x1E9E, 0x1E9E, 1, -7615},  {0x1EA0, 0x1EFE, 2, 1},      {0x1F08, 0x1F0F, 1, -8},
    {0x1F18, 0x1F1D, 1, -8},     {0x1F28, 0x1F2F, 1, -8},     {0x1F38, 0x1F3F, 1, -8},
    {0x1F48, 0x1F4D, 1, -8},     {0x1F59, 0x1F5F, 2, -8},     {0x1F68, 0x1F6F, 1, -8},
    {0x1F88, 0x1F8F, 1, -8},     {0x1F98, 0x1F9F, 1, -8},     {0x1FA8, 0x1FAF, 1, -8},
    {0x1FB8, 0x1FB9, 1, -8},     {0x1FBA, 0x1FBB, 1, -74},    {0x1FBC, 0x1FBC, 1, -9},
    {0x1FC8, 0x1FCB, 1, -86},    {0x1FCC, 0x1FCC, 1, -9},     {0x1FD8, 0x1FD9, 1, -8},
    {0x1FDA, 0x1FDB, 1, -100},   {0x1FE8, 0x1FE9, 1, -8},     {0x1FEA, 0x1FEB, 1, -112},
    {0x1FEC, 0x1FEC, 1, -7},     {0x1FF8, 0x1FF9, 1, -128},   {0x1FFA, 0x1FFB, 1, -126},
    {0x1FFC, 0x1FFC, 1, -9},     {0x2126, 0x2126, 1, -7517},  {0x212A, 0x212A, 1, -8383},
    {0x212B, 0x212B, 1, -8262},  {0x2132, 0x2132, 1, 28},     {0x2160, 0x216F, 1, 16},
    {0x2183, 0x2183, 1, 1},      {0x24B6, 0x24CF, 1, 26},     {0x2C00, 0x2C2E, 1, 48},
    {0x2C60, 0x2C60, 1, 1},      {0x2C62, 0x2C62, 1, -10743}, {0x2C63, 0x2C63, 1, -3814},
    {0x2C64, 0x2C64, 1, -10727}, {0x2C67, 0x2C6B, 2, 1},      {0x2C6D, 0x2C6D, 1, -10780},
    {0x2C6E, 0x2C6E, 1, -10749}, {0x2C6F, 0x2C6F, 1, -10783}, {0x2C70, 0x2C70, 1, -10782},
    {0x2C72, 0x2C72, 1, 1},      {0x2C75, 0x2C75, 1, 1},      {0x2C7E, 0x2C7F, 1, -10815},
    {0x2C80, 0x2CE2, 2, 1},      {0x2CEB, 0x2CEB, 1, 1},      {0x2CED, 0x2CED, 1, 1},
    {0xA640, 0xA66C, 2, 1},      {0xA680, 0xA696, 2, 1},      {0xA722, 0xA72E, 2, 1},
    {0xA732, 0xA76E, 2, 1},      {0xA779, 0xA779, 1, 1},      {0xA77B, 0xA77B, 1, 1},
    {0xA77D, 0xA77D, 1, -35332}, {0xA77E, 0xA786, 2, 1},      {0xA78B, 0xA78B, 1, 1},
    {0xA78D, 0xA78D, 1, -42280}, {0xA790, 0xA790, 1, 1},      {0xA7A0, 0xA7A8, 2, 1},
    {0xFF21, 0xFF3A, 1, 32},     {0x10400, 0x10427, 1, 40},   {0x104B0, 0x104D3, 1, 40},
    {0x10C80, 0x10CB2, 1, 64},   {0x118A0, 0x118BF, 1, 32},   {0x16E40, 0x16E5F, 1, 32},
    {0x1E900, 0x1E921, 1, 34}};

absl::flat_hash_map<int32_t, int32_t>* MakeFoldMap() {
  auto* map = new absl::flat_hash_map<int32_t, int32_t>;
  for (const Folds& folds : kFolds) {
    for (size_t i = 0; i < folds.from.size(); ++i) map->emplace(folds.from[i], folds.to[i]);
  }
  return map;
}

}  // namespace

int32_t BaseFormFold(int32_t c) {
  if (c < 0x80) return c;
  static const auto& folds = *MakeFoldMap();
  const auto fold = folds.find(c);
  return fold == folds.end() ? c : fold->second;
}

int32_t ToLowerCodepointSimple(int32_t c) {
  if (c < 0x80) return c >= 'A' && c <= 'Z' ? c + 32 : c;
  return MapCodepoint(kToLower, c);
}

int32_t ToLowerBaseForm(int32_t c) { return ToLowerCodepointSimple(BaseFormFold(c)); }

std::vector<int32_t> ToLowerBaseFormCodepoints(std::string_view text) {
  std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  for (int32_t& c : codepoints) c = ToLowerBaseForm(c);
  return codepoints;
}

}  // namespace decoder
}  // namespace keyboard
