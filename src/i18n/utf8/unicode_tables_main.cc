// Prints the tables of `case_mapping_data.h` ("case"), `unicode_property_data.h` ("property") or
// `nlp/vask/script-data.h` ("script") from the Unicode data of the installed ICU, restricted to
// what Unicode 12.1 knew. From the root:
//
//   ninja -C build/release unicode_tables
//   build/release/unicode_tables case | clang-format > src/i18n/utf8/case_mapping_data.h

#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/uscript.h>

#include <cstdint>
#include <cstdio>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "i18n/utf8/codepoint_table.h"

namespace {

constexpr int32_t kLastCodepoint = 0x10FFFF;

// Compares major before minor: for 6.3 an age of 6.2 passes and 7.0 does not. Unassigned code
// points have age 0 and fail for any version.
bool IsAssignedIn(int32_t c, int major, int minor) {
  UVersionInfo age;
  u_charAge(c, age);
  return age[0] != 0 && (age[0] < major || (age[0] == major && age[1] <= minor));
}

// Has to name the same version as IsInUnicode12 in unicode_property_test.cc, which checks the
// printed tables. PrintScripts uses 12.0 instead.
bool IsKnown(int32_t c) { return IsAssignedIn(c, 12, 1); }

// `delta` says what is added to a code point; one without an entry in the table adds 0.
std::vector<CodepointMapping> MakeRows(const std::function<int32_t(int32_t)>& delta) {
  // Goes through the code points in ascending order and either extends the last row or starts a
  // new one, so the rows come out sorted by their first code point.
  std::vector<CodepointMapping> rows;
  for (int32_t c = 0; c <= kLastCodepoint; ++c) {
    const int32_t d = IsKnown(c) ? delta(c) : 0;
    if (d == 0) continue;
    // Fetched anew each time round, since push_back may move the rows.
    CodepointMapping* const row = rows.empty() ? nullptr : &rows.back();
    const int32_t step = row == nullptr ? 0 : c - row->last;
    // A row with one code point accepts a step of 1 or 2, and its second member then fixes the
    // step. With equal deltas, 0x100, 0x102 and 0x104 become one row with step 2, but 0x105 after
    // them starts another.
    if (row != nullptr && row->delta == d && step <= 2 &&
        (row->first == row->last || row->step == step)) {
      row->last = c;
      row->step = step;
    } else {
      rows.push_back({c, c, 1, d});
    }
  }
  return rows;
}

void PrintMapping(const char* name, const std::function<int32_t(int32_t)>& map) {
  std::printf("constexpr CodepointMapping %s[] = {\n", name);
  for (const CodepointMapping& row : MakeRows([&map](int32_t c) {
         const int32_t mapped = map(c);
         // MakeRows checks c but not its target. A mapping to a character newer than 12.1 becomes
         // 0 here and gets no row. For lower case, A to Z each differ by 32 and make the row
         // {0x41, 0x5A, 1, 32}.
         return IsKnown(mapped) ? mapped - c : 0;
       })) {
    std::printf("{0x%X, 0x%X, %d, %d},\n", row.first, row.last, row.step, row.delta);
  }
  std::printf("};\n\n");
}

void PrintSet(const char* name, const std::function<bool(int32_t)>& holds) {
  std::printf("constexpr CodepointRange %s[] = {\n", name);
  // A set is treated as a mapping that adds 1 to each member, so MakeRows can join its ranges; the
  // delta itself is not printed.
  for (const CodepointMapping& row : MakeRows([&holds](int32_t c) { return holds(c) ? 1 : 0; })) {
    std::printf("{0x%X, 0x%X", row.first, row.last);
    // The step is printed if it is not 1. With the shorter format printf ignores the extra
    // argument.
    std::printf(row.step == 1 ? "},\n" : ", %d},\n", row.step);
  }
  std::printf("};\n\n");
}

// Counts code points, not UTF-16 units, so a single folding outside the basic plane is not taken
// for several. ß folds to "ss" and is.
bool FoldsToSeveral(int32_t c) {
  return icu::UnicodeString(static_cast<UChar32>(c)).foldCase().countChar32() > 1;
}

void PrintFullFoldings() {
  std::printf("constexpr FullFolding kFullFold[] = {\n");
  for (int32_t c = 0; c <= kLastCodepoint; ++c) {
    if (!FoldsToSeveral(c) || !IsKnown(c)) continue;
    const icu::UnicodeString folded = icu::UnicodeString(static_cast<UChar32>(c)).foldCase();
    std::printf("{0x%X, \"", c);
    for (int32_t i = 0; i < folded.length(); ++i) {
      std::printf(folded[i] < 0x80 ? "%c" : "\\u%04X", folded[i]);
    }
    std::printf("\"},\n");
  }
  std::printf("};\n\n");
}

// Opens the include guard; the caller prints the matching #endif after its tables. The first two
// characters of U_ICU_VERSION are the major version.
void PrintHead(const char* guard, const char* contents) {
  std::printf(
      "#ifndef I18N_UTF8_%s_H_\n#define I18N_UTF8_%s_H_\n\n#include "
      "\"i18n/utf8/codepoint_table.h\"\n\n// Written by `unicode_tables_main.cc` with ICU %s from "
      "the %s data of Unicode 12.1.\n\n",
      guard, guard, std::string(U_ICU_VERSION, 2).c_str(), contents);
}

void PrintCaseMappings() {
  PrintHead("CASE_MAPPING_DATA", "case");
  std::printf("struct FullFolding {\nint32_t codepoint;\nconst char* folded;\n};\n\n");
  PrintMapping("kToLower", u_tolower);
  PrintMapping("kToUpper", u_toupper);
  PrintMapping("kToTitle", u_totitle);
  std::printf("// Capitals that had no lower case in Unicode 6.3.\n");
  PrintSet("kLowerSince63", [](int32_t c) {
    const int32_t lower = u_tolower(c);
    // Holds when either letter of the pair came after 6.3, so an old capital whose small letter
    // was added later is listed too.
    return lower != c && IsKnown(lower) && !(IsAssignedIn(c, 6, 3) && IsAssignedIn(lower, 6, 3));
  });
  PrintMapping("kFold", [](int32_t c) {
    // Returning c makes the delta 0, which leaves these characters out of kFold; PrintFullFoldings
    // lists them with their whole strings.
    return FoldsToSeveral(c) ? c : u_foldCase(c, U_FOLD_CASE_DEFAULT);
  });
  PrintFullFoldings();
  std::printf("#endif  // I18N_UTF8_CASE_MAPPING_DATA_H_\n");
}

void PrintProperties() {
  PrintHead("UNICODE_PROPERTY_DATA", "character");
  const auto in = [](uint32_t categories) {
    // The mask is captured by value because the returned lambda outlives this call.
    return [categories](int32_t c) { return (U_GET_GC_MASK(c) & categories) != 0; };
  };
  std::printf("// Categories Lu, Lt and Ll.\n");
  PrintSet("kUpper", in(U_GC_LU_MASK));
  PrintSet("kTitle", in(U_GC_LT_MASK));
  PrintSet("kLower", in(U_GC_LL_MASK));
  std::printf(
      "// Categories L, M and N with \"+\", \"_\", the joiners and some letter-like signs.\n");
  // Repeated as kTypedInWords in unicode_property_test.cc, which fails when the two lists differ.
  const std::set<int32_t> others = {'+',     '_',     0x200C,  0x200D, 0x309B, 0x309C,
                                    0x30A0,  0x32FF,  0xFF06,  0xFF0B, 0xFF3F, 0x1F19B,
                                    0x1F19E, 0x1F19F, 0x1F1A5, 0x1F23B};
  PrintSet("kAlnum", [&](int32_t c) {
    return in(U_GC_L_MASK | U_GC_M_MASK | U_GC_N_MASK)(c) || others.count(c) != 0;
  });
  std::printf("#endif  // I18N_UTF8_UNICODE_PROPERTY_DATA_H_\n");
}

// Neighbouring ranges of a script are one, across up to four code points that mean nothing yet.
// Characters that several scripts share belong to none.
void PrintScripts() {
  constexpr int32_t kArmenianFullStop = 0x589;
  constexpr int32_t kWidestGap = 4;
  std::printf(
      "#ifndef NLP_VASK_SCRIPT_DATA_H_\n#define NLP_VASK_SCRIPT_DATA_H_\n\n#include "
      "\"i18n/utf8/codepoint_table.h\"\n\n// Written by `unicode_tables_main.cc` with ICU %s from "
      "the script data of Unicode 12.0.\n\nstruct ScriptRange : CodepointRange {\nint32_t "
      "script;  // a UScriptCode\n};\n\nconstexpr ScriptRange kScripts[] = {\n",
      std::string(U_ICU_VERSION, 2).c_str());
  int32_t first = 0;
  int32_t last = 0;
  int32_t script = USCRIPT_COMMON;  // none yet
  // Runs one past the last code point. That extra round counts as common, which differs from any
  // open script and so prints the last range.
  for (int32_t c = 0; c <= kLastCodepoint + 1; ++c) {
    // Skipped code points do not move last, so the distance to the next assigned one shows how
    // wide the gap is.
    if (c <= kLastCodepoint && !IsAssignedIn(c, 12, 0)) continue;
    // Reset for each call, since ICU functions do nothing when they are given an earlier failure.
    UErrorCode error = U_ZERO_ERROR;
    int32_t next = c > kLastCodepoint ? USCRIPT_COMMON : uscript_getScript(c, &error);
    if (next == USCRIPT_INHERITED || next == USCRIPT_UNKNOWN || c == kArmenianFullStop) {
      next = USCRIPT_COMMON;
    }
    // With last at 10, a c of 15 leaves four code points between and continues the range, while 16
    // starts a new one. An assigned common character in between ends the range whatever the
    // distance.
    if (next != script || c - last > kWidestGap + 1) {
      // The inner braces fill the CodepointRange base of ScriptRange. Common ranges are followed
      // but not printed.
      if (script != USCRIPT_COMMON) std::printf("{{0x%X, 0x%X}, %d},\n", first, last, script);
      first = c;
      script = next;
    }
    last = c;
  }
  std::printf("};\n\n#endif  // NLP_VASK_SCRIPT_DATA_H_\n");
}

}  // namespace

int main(int argc, char** argv) {
  // A wrong number of arguments becomes an empty name, which matches no table and leads to the
  // usage message.
  const std::string_view table = argc == 2 ? argv[1] : "";
  if (table == "case") {
    PrintCaseMappings();
  } else if (table == "property") {
    PrintProperties();
  } else if (table == "script") {
    PrintScripts();
  } else {
    // Goes to stderr because stdout is usually redirected into a header.
    std::fprintf(stderr, "Usage: unicode_tables case|property|script\n");
    return 2;
  }
  return 0;
}
