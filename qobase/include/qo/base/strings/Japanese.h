#pragma once

#include <string>
#include <string_view>

/// Tells the Japanese scripts apart and sorts names written in kana. Texts are UTF-8; all functions are thread-safe.
namespace qo::base::strings {

bool isKatakana(std::string_view text);           // also true for an empty text
bool isHalfWidthKatakana(std::string_view text);  // false for an empty text
bool containsKana(std::string_view text);
bool containsKanji(std::string_view text);
bool containsJapanese(std::string_view text);  // kana, kanji, Japanese punctuation or full-width forms

/// Negative, 0 or positive, in the order of a Japanese index: first without regard to half-width voiced marks, then to
/// small kana, then by everything. 0 only for texts that are the same to a reader.
int compareKana(std::u16string_view left, std::u16string_view right);
int compareKana(const std::u16string* left, const std::u16string* right);  // null comes first
int compareJapanese(std::string_view left, std::string_view right);

}  // namespace qo::base::strings
