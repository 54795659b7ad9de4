/*
 * Reads the small language in which a model asks for features, and writes such features back as
 * text. The parser descends recursively and looks one item ahead: NextItem fills item_ and text_,
 * and each parsing method starts at the current item and, on success, leaves the first one it did
 * not use. A mistake is logged where it is found, and false then passes up through all callers.
 * Features completed before the mistake stay in the caller's vector.
 */
#include "nlp/vask/fel-parser.h"

#include "absl/strings/ascii.h"
#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "nlp/vask/parameter-context.h"

namespace nlp_vask::mobile {
namespace {

// The parser calls itself for each level, and a model file may be damaged.
constexpr int kMaxLevels = 64;

bool StartsName(char c) { return absl::ascii_isalpha(c) || c == '_' || c == '/'; }
// A "-" may continue a name but not begin one, where it is the sign of a number. So "a/b-c_d" is
// one name.
bool ContinuesName(char c) { return StartsName(c) || absl::ascii_isdigit(c) || c == '-'; }
bool ContinuesNumber(char c) { return absl::ascii_isdigit(c) || c == '.'; }

// Good for one Parse, which uses up the source. It keeps only a view, so the text must outlive it.
class FelParser {
 public:
  explicit FelParser(std::string_view source) : source_(source) {}

  bool Parse(std::vector<FeatureDescriptor>* features) {
    if (!NextItem()) return false;
    while (item_ != kEnd) {
      if (item_ != kName) return Error("Feature type name expected");
      FeatureDescriptor feature;
      feature.type = text_;
      if (!NextItem()) return false;
      // ParseRest would let "=" pass, and the feature would be appended before the next round
      // refused it.
      if (item_ == '=') return Error("Invalid syntax: feature expected");
      if (!ParseRest(&feature, 1)) return false;
      features->push_back(std::move(feature));
    }
    return true;
  }

 private:
  // Kinds of items. Any other character is an item of its own kind.
  enum : int { kEnd = -1, kName = -2, kNumber = -3, kString = -4 };

  bool AtEnd() const { return position_ == source_.size(); }

  void Advance() {
    if (source_[position_++] == '\n') {
      ++line_;
      line_start_ = position_;
    }
  }

  template <typename Predicate>
  void AdvanceWhile(Predicate predicate) {
    while (!AtEnd() && predicate(source_[position_])) Advance();
  }

  void SkipBlanksAndComments() {
    AdvanceWhile(absl::ascii_isspace);
    // Loops because a comment line may be followed by another; the second skip also takes the line
    // break.
    while (!AtEnd() && source_[position_] == '#') {
      AdvanceWhile([](char c) { return c != '\n'; });
      AdvanceWhile(absl::ascii_isspace);
    }
  }

  bool NextItem() {
    SkipBlanksAndComments();
    item_start_ = position_;
    // Kept apart from line_, as a string may run over several lines and an error must name the
    // place where its item begins.
    item_line_ = line_;
    item_line_start_ = line_start_;
    if (AtEnd()) {
      item_ = kEnd;
      return true;
    }
    const char first = source_[position_];
    Advance();
    if (first == '"') return FinishString();
    // A sign counts only at the start: "1-2" gives the items "1" and "-2". Dots are taken too, so
    // "1.5" is one item, which can be a parameter's value but not the argument.
    if (absl::ascii_isdigit(first) || first == '-' || first == '+') {
      item_ = kNumber;
      AdvanceWhile(ContinuesNumber);
    } else if (StartsName(first)) {
      item_ = kName;
      AdvanceWhile(ContinuesName);
    } else {
      // Without the cast, a byte such as 0xFF could become -1 where char is signed, and pass for
      // kEnd.
      item_ = static_cast<unsigned char>(first);
    }
    text_ = source_.substr(item_start_, position_ - item_start_);
    return true;
  }

  bool FinishString() {
    item_ = kString;
    // There are no escapes, so a string cannot hold a quotation mark.
    AdvanceWhile([](char c) { return c != '"'; });
    if (AtEnd()) return Error("Unterminated string");
    // Leaves out both marks: for "x,y" with its opening mark at 4, the closing one is at 8, and 8
    // - 4 - 1 = 3 characters remain.
    text_ = source_.substr(item_start_ + 1, position_ - item_start_ - 1);
    Advance();
    return true;
  }

  // What follows the type: parameters, name, features inside.
  bool ParseRest(FeatureDescriptor* feature, int level) {
    // The order is fixed. In "f:n(2)" the bracket comes after the name, is left over here and is
    // refused by the caller.
    if (item_ == '(' && !ParseParameters(feature)) return false;
    if (item_ == ':') {
      if (!NextItem()) return false;
      if (item_ != kName && item_ != kString) return Error("Feature name expected");
      feature->name = text_;
      if (!NextItem()) return false;
    }
    if (item_ == '{') {
      if (!NextItem()) return false;
      // The braces may be empty: "a{}" is the same as "a".
      while (item_ == kName) {
        if (!ParseNested(feature, level)) return false;
      }
      return item_ == '}' ? NextItem() : Error("Feature type name expected");
    }
    if (item_ == '.') {
      if (!NextItem()) return false;
      // Takes one feature, which reads the rest of the chain itself: in "a.b.c", c lies inside b.
      return item_ == kName ? ParseNested(feature, level) : Error("Feature type name expected");
    }
    return true;
  }

  bool ParseNested(FeatureDescriptor* outer, int level) {
    // The outermost feature is level 1, so 63 further levels fit and the next is refused.
    if (level == kMaxLevels) return Error("Features nested too deeply");
    outer->nested.emplace_back();
    outer->nested.back().type = text_;
    // The reference stays valid, because the call adds only to the inner feature's own list.
    return NextItem() && ParseRest(&outer->nested.back(), level + 1);
  }

  bool ParseParameters(FeatureDescriptor* feature) {
    // At least one parameter must follow the bracket, and one must follow each comma, so "f()" is
    // a mistake.
    do {
      if (!NextItem() || !ParseParameter(feature)) return false;
    } while (item_ == ',');
    return item_ == ')' ? NextItem() : Error(") expected");
  }

  bool ParseParameter(FeatureDescriptor* feature) {
    // A bare number is the argument. If there are several, the last one stays.
    if (item_ == kNumber) {
      if (!ParseInt32(text_, &feature->argument)) return Error("Unable to parse number");
      return NextItem();
    }
    if (item_ != kName) return Error("Syntax error in parameter list");
    // A copy, since NextItem overwrites text_.
    const std::string name = text_;
    if (!NextItem()) return false;
    if (item_ != '=') return Error("= expected");
    if (!NextItem()) return false;
    if (item_ != kName && item_ != kNumber && item_ != kString) {
      return Error("Parameter value expected");
    }
    feature->parameters.emplace_back(name, text_);
    return NextItem();
  }

  bool Error(const char* message) const {
    // The position counts from 1. The quoted line ends where reading has stopped, not at its line
    // break.
    LOG(ERROR) << "Error in feature model, line " << item_line_ << ", position "
               << item_start_ - item_line_start_ + 1 << ": " << message << "\n    "
               << source_.substr(item_line_start_, position_ - item_line_start_) << " <--HERE";
    return false;
  }

  const std::string_view source_;
  size_t position_ = 0;
  int line_ = 1;
  size_t line_start_ = 0;

  int item_ = kEnd;
  std::string text_;
  size_t item_start_ = 0;
  int item_line_ = 1;
  size_t item_line_start_ = 0;
};

// The feature without those inside it.
std::string FelFunctionToString(const FeatureDescriptor& feature) {
  std::string text = feature.type;
  // An argument of 0 is not written, which loses nothing: it is also the value when none is given.
  if (feature.argument == 0 && feature.parameters.empty()) return text;
  const char* separator = "(";
  if (feature.argument != 0) {
    absl::StrAppend(&text, separator, feature.argument);
    separator = ",";
  }
  for (const auto& [name, value] : feature.parameters) {
    // Values are always quoted, so "b=c" comes back as b="c" and a value with commas or brackets
    // stays whole.
    absl::StrAppend(&text, separator, name, "=\"", value, "\"");
    separator = ",";
  }
  return text + ")";
}

}  // namespace

bool ParseFel(std::string_view source, std::vector<FeatureDescriptor>* features) {
  return FelParser(source).Parse(features);
}

std::string FelToString(const FeatureDescriptor& feature) {
  const FeatureDescriptor* innermost = &feature;
  std::string text = FelFunctionToString(*innermost);
  // A single inner feature is written with a dot even if the source had braces: "a{b}" gives
  // "a.b".
  while (innermost->nested.size() == 1) {
    innermost = &innermost->nested[0];
    absl::StrAppend(&text, ".", FelFunctionToString(*innermost));
  }
  if (innermost->nested.empty()) return text;
  text += " { ";
  const char* separator = "";
  for (const FeatureDescriptor& nested : innermost->nested) {
    // An inner feature with braces ends in a blank of its own, hence the two blanks in "a { b { c
    // d }  e } ".
    absl::StrAppend(&text, separator, FelToString(nested));
    separator = " ";
  }
  return text + " } ";
}

}  // namespace nlp_vask::mobile
