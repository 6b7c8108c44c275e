#pragma once

#include <qo/base/strings/NullableText.h>

#include <cstdint>
#include <string>
#include <string_view>

/// Functions for text in UTF-8, which know the letters of ASCII, Latin-1 and full-width Latin. A text ends at its first
/// NUL. Thread-safe.
namespace qo::base::strings {

/// Takes the next code point off the text's front. 0 at the end, also where the end cuts a character short:
///
///     while (const char32_t codePoint = utf8Decode(text)) {
///         codePoints.push_back(codePoint);
///     }
char32_t utf8Decode(std::string_view& text);
char32_t utf8Decode(const char*& text);  // 0 for null

/// Empty above U+10FFFF.
std::string utf8EncodeToString(char32_t codePoint);

/// Writes those bytes, four at most and no NUL after them, and moves `output` behind them. Does nothing for null.
void utf8Encode(char32_t codePoint, char*& output);

bool utf8IsValid(NullableText text);        // false for null
std::size_t utf8Length(NullableText text);  // in code points

bool isUpperCodePoint(char32_t codePoint);
bool isLowerCodePoint(char32_t codePoint);
char32_t upperCodePoint(char32_t codePoint);
char32_t lowerCodePoint(char32_t codePoint);
char32_t toggleCaseCodePoint(char32_t codePoint);

std::string utf8ToUpper(std::string_view text);
std::string utf8ToLower(std::string_view text);

/// Gives a name its usual capitalisation: "LUDWIG VAN BEETHOVEN" becomes "Ludwig van Beethoven", "HENRY IV" "Henry IV".
std::string capitalize(std::string_view text);

/// -1, 0 or 1, by code points. Null comes before every text, also in the collated order.
int utf8Compare(NullableText left, NullableText right);

/// -1, 0 or 1, in the order of a phone book: accented letters stand with their base letter, letters before digits,
/// digits before everything else.
int utf8CompareCollated(NullableText left, NullableText right);
int utf8CompareCollated(char32_t left, char32_t right);

std::u16string utf8ToUtf16(std::string_view text);
std::string utf16ToUtf8(std::u16string_view text);

std::string removeCharacters(std::string_view text, std::u32string_view characters);

}  // namespace qo::base::strings
