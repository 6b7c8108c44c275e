#pragma once

#include <qo/base/strings/NullableText.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

/// Everyday functions for byte strings. Case and character classes are those of ASCII, whatever the process's locale;
/// for letters beyond ASCII see Utf8.h. Thread-safe.
namespace qo::base::strings {

enum class Case { sensitive, insensitive };

/// Control characters, blanks and punctuation; bytes from 128 up never separate.
constexpr bool isSeparator(char32_t character) {
    const bool isAlphanumeric = (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
                                (character >= 'a' && character <= 'z');
    return character < 128 && !isAlphanumeric;
}

constexpr char toLower(char character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
}
constexpr char toUpper(char character) {
    return character >= 'a' && character <= 'z' ? static_cast<char>(character - ('a' - 'A')) : character;
}
std::string toLower(std::string_view text);
std::string toUpper(std::string_view text);

bool equals(std::string_view left, std::string_view right, Case = Case::sensitive);
bool startsWith(std::string_view text, std::string_view start, Case = Case::sensitive);
bool endsWith(std::string_view text, std::string_view end, Case = Case::sensitive);
bool contains(std::string_view text, std::string_view part, Case = Case::sensitive);

/// The text without the given characters at its ends. The result points into `text`: keep that alive.
std::string_view trimLeft(std::string_view text, NullableText characters);
std::string_view trimRight(std::string_view text, NullableText characters);
std::string_view trim(std::string_view text, NullableText characters);

enum class EmptyPieces { keep, skip };

/// Cuts the text at every occurrence of the whole separator and trims the pieces; an empty separator cuts nowhere.
/// Skipping happens before trimming: a piece of nothing but `trimCharacters` is kept, as an empty one.
std::vector<std::string> split(std::string_view text, std::string_view separator, EmptyPieces = EmptyPieces::keep,
                               NullableText trimCharacters = {});

/// Cuts the text at blanks, but not between double quotes. Quotes stay in the tokens, and so does a backslash, which
/// keeps the quote after it from ending the quoted part.
std::vector<std::string> tokenize(std::string_view text);

/// Replaces from left to right and never looks into what it has inserted. An empty `search` replaces nothing.
void replaceAll(std::string& text, std::string_view search, std::string_view replacement);

/// Replaces each name that stands between the delimiters, and the delimiters with it, by what `resolve` gives for the
/// name: "${user}" between "${" and "}". Where both delimiters are the same character, two in a row stand for one.
std::string replaceDelimited(std::string_view text, std::string_view opening, std::string_view closing,
                             const std::function<std::string(std::string_view name)>& resolve);

/// Cuts suffixes off until the text ends with none of them.
std::string_view removeSuffixes(std::string_view text, const std::vector<std::string>& suffixes,
                                Case = Case::sensitive);

/// "Main Street, 5" swapped around ", " gives "5Main Street"; a text without the separator stays as it is.
std::string swapAround(std::string_view text, std::string_view separator);

/// Fills a fixed buffer: always terminated, cut when too long. False if it was cut or there is no buffer.
bool copyString(char* destination, NullableText source, std::size_t destinationSize);

/// The number of bytes before the first NUL. Reads no more than `maximum`.
std::size_t boundedLength(const char* bytes, std::size_t maximum);

/// Two hexadecimal digits a byte.
std::string toHex(std::string_view bytes, bool upperCase = false);

/// "0x000000FF"; a negative value shows all its 64 bits.
std::string toHexString(std::int32_t value);

/// 15 significant digits: 0.1 gives "0.1", 1e20 gives "1e+20".
std::string toString(double value);

/// Decimal, with all digits.
template <class Integer, class = std::enable_if_t<std::is_integral_v<Integer>>>
std::string toString(Integer value) {
    return std::to_string(value);
}

/// The decimal number that the text begins with, after blanks and a '+'; 0 when there is none or it is too large.
std::uint32_t toUInt(std::string_view text);

}  // namespace qo::base::strings
