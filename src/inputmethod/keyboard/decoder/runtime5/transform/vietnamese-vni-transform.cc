/*
 * Finds the row and column of the letter in a table; a tone digit then moves along the row, and
 * another digit moves to a row of the same base in the same column.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/vietnamese-vni-transform.h"

#include <string_view>

namespace keyboard {
namespace decoder {
namespace {

struct Vowel {
  char base;
  char digit;                 // that makes the letter from its base, 0 for the base itself
  std::u32string_view tones;  // by the digits 0 to 5
};

// Rows of one base need equally many tones, as the column found in one is used unchecked in the
// other.
constexpr Vowel kLetters[] = {
    {'a', 0, U"aáàảãạ"},   {'a', '8', U"ăắằẳẵặ"}, {'a', '6', U"âấầẩẫậ"}, {'e', 0, U"eéèẻẽẹ"},
    {'e', '6', U"êếềểễệ"}, {'i', 0, U"iíìỉĩị"},   {'o', 0, U"oóòỏõọ"},   {'o', '6', U"ôốồổỗộ"},
    {'o', '7', U"ơớờởỡợ"}, {'u', 0, U"uúùủũụ"},   {'u', '7', U"ưứừửữự"}, {'y', 0, U"yýỳỷỹỵ"},
    {'d', 0, U"d"},        {'d', '9', U"đ"},      {'A', 0, U"AÁÀẢÃẠ"},   {'A', '8', U"ĂẮẰẲẴẶ"},
    {'A', '6', U"ÂẤẦẨẪẬ"}, {'E', 0, U"EÉÈẺẼẸ"},   {'E', '6', U"ÊẾỀỂỄỆ"}, {'I', 0, U"IÍÌỈĨỊ"},
    {'O', 0, U"OÓÒỎÕỌ"},   {'O', '6', U"ÔỐỒỔỖỘ"}, {'O', '7', U"ƠỚỜỞỠỢ"}, {'U', 0, U"UÚÙỦŨỤ"},
    {'U', '7', U"ƯỨỪỬỮỰ"}, {'Y', 0, U"YÝỲỶỸỴ"},   {'D', 0, U"D"},        {'D', '9', U"Đ"}};

}  // namespace

int32_t VietnameseVniTransform(int32_t letter, char digit) {
  for (const Vowel& row : kLetters) {
    const size_t tone = row.tones.find(static_cast<char32_t>(letter));
    if (tone == row.tones.npos) continue;
    if (digit <= '5') {
      // A character below '0' wraps round to a huge number and fails the size check, as '1' does
      // for "d", which has one tone.
      const size_t wanted = digit - '0';
      return wanted < row.tones.size() ? row.tones[wanted] : letter;
    }
    // For 'á' and '8' the tone is 1, which gives 'ắ'.
    for (const Vowel& other : kLetters) {
      if (other.base == row.base && other.digit == digit) return other.tones[tone];
    }
    return letter;
  }
  return letter;
}

}  // namespace decoder
}  // namespace keyboard
