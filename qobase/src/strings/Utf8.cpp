#include <qo/base/strings/Text.h>
#include <qo/base/strings/Utf8.h>

#include <algorithm>
#include <array>

namespace qo::base::strings {

namespace {

constexpr char32_t caseDistance = 0x20;  // from an upper case letter to its lower case one, in every alphabet here

constexpr bool isBetween(char32_t codePoint, char32_t first, char32_t last) {
    return codePoint >= first && codePoint <= last;
}

template <typename Map>
std::string mapped(std::string_view text, Map map) {
    std::string result(text);
    std::string_view rest = text;
    // A letter and its counterpart have the same length, so whatever isn't a letter stays where it is, byte for byte.
    while (const char32_t codePoint = utf8Decode(rest)) {
        const char32_t replacement = map(codePoint);
        if (replacement != codePoint) {
            const std::string encoded = utf8EncodeToString(replacement);
            const std::size_t end = text.size() - rest.size();
            result.replace(end - encoded.size(), encoded.size(), encoded);
        }
    }
    return result;
}

std::uint32_t collationKey(char32_t codePoint) {
    constexpr std::string_view latin1Letters = "AAAAAAACEEEEIIIIDNOOOOO OUUUUYD";  // U+00C0 .. U+00DE, U+00E0 .. U+00FE
    constexpr std::uint32_t digit = 0x10000000;
    constexpr std::uint32_t other = 0x20000000;
    const auto letter = [](char base, std::uint32_t variant) {
        return static_cast<std::uint32_t>(base) * 256 + variant;
    };

    if (codePoint >= 0x100) {
        return codePoint * 256;
    }
    if (isBetween(codePoint, 'A', 'Z')) {
        return letter(static_cast<char>(codePoint), 0);
    }
    if (isBetween(codePoint, 'a', 'z')) {
        return letter(static_cast<char>(codePoint - caseDistance), 1);
    }
    if (isBetween(codePoint, '0', '9')) {
        return digit + codePoint;
    }
    if (codePoint < 0xC0 || codePoint == 0xD7 || codePoint == 0xF7) {
        return other + codePoint;
    }
    if (codePoint == 0xDF || codePoint == 0xFF) {
        return letter(codePoint == 0xDF ? 'S' : 'Y', 64);
    }
    const std::uint32_t index = codePoint & 0x1F;
    return letter(latin1Letters[index], 2 * index + (codePoint < 0xE0 ? 1 : 2));
}

template <typename Key>
int compare(NullableText left, NullableText right, Key key) {
    if (left.isNull() || right.isNull()) {
        return right.isNull() - left.isNull();
    }
    while (true) {
        const char32_t l = utf8Decode(left);
        const char32_t r = utf8Decode(right);
        if (l == 0 || r == 0) {
            return (l != 0) - (r != 0);
        }
        if (key(l) != key(r)) {
            return key(l) < key(r) ? -1 : 1;
        }
    }
}

std::string capitalizeWord(std::string_view upperCaseWord, bool beginsText) {
    constexpr std::array<std::string_view, 10> upperCaseWords = {"AG", "II",  "IV",  "IX",  "VI",
                                                                 "XI", "BMW", "VII", "III", "VIII"};
    constexpr std::array<std::string_view, 16> lowerCaseWords = {"AM",  "AN", "AUF", "BEI", "DE", "DEL", "DEN", "DER",
                                                                 "DES", "DU", "LA",  "LE",  "OF", "UND", "VAN", "VON"};
    const auto isIn = [&](const auto& words) {
        return std::find(words.begin(), words.end(), upperCaseWord) != words.end();
    };

    if (isIn(upperCaseWords)) {
        return std::string(upperCaseWord);
    }
    if (!beginsText && isIn(lowerCaseWords)) {
        return utf8ToLower(upperCaseWord);
    }
    std::string_view rest = upperCaseWord;
    utf8Decode(rest);
    return std::string(upperCaseWord.substr(0, upperCaseWord.size() - rest.size())) + utf8ToLower(rest);
}

}  // namespace

char32_t utf8Decode(std::string_view& text) {
    const auto lead = static_cast<unsigned char>(text.empty() ? 0 : text.front());
    if (lead == 0) {
        return 0;
    }
    text.remove_prefix(1);
    if (lead < 0x80) {
        return lead;
    }
    const int following = (lead & 0xE0) == 0xC0 ? 1 : (lead & 0xF0) == 0xE0 ? 2 : 3;
    char32_t codePoint = lead & (0x3F >> following);
    for (int i = 0; i < following; ++i) {
        if (text.empty() || text.front() == '\0') {
            return 0;
        }
        codePoint = codePoint << 6 | (static_cast<unsigned char>(text.front()) & 0x3F);
        text.remove_prefix(1);
    }
    return codePoint;
}

char32_t utf8Decode(const char*& text) {
    std::string_view rest(text, boundedLength(text, 4));
    const char32_t codePoint = utf8Decode(rest);
    text = rest.data();
    return codePoint;
}

void utf8Encode(char32_t codePoint, char*& output) {
    if (output) {
        output += utf8EncodeToString(codePoint).copy(output, 4);
    }
}

std::string utf8EncodeToString(char32_t codePoint) {
    const auto following = [&](int shift) { return static_cast<char>(0x80 | (codePoint >> shift & 0x3F)); };
    if (codePoint < 0x80) {
        return {static_cast<char>(codePoint)};
    }
    if (codePoint < 0x800) {
        return {static_cast<char>(0xC0 | codePoint >> 6), following(0)};
    }
    if (codePoint < 0x10000) {
        return {static_cast<char>(0xE0 | codePoint >> 12), following(6), following(0)};
    }
    if (codePoint <= 0x10FFFF) {
        return {static_cast<char>(0xF0 | codePoint >> 18), following(12), following(6), following(0)};
    }
    return {};
}

bool utf8IsValid(NullableText text) {
    const auto isFollowing = [](char byte) { return (byte & 0xC0) == 0x80; };
    while (!text.empty() && text.front() != '\0') {
        const auto lead = static_cast<unsigned char>(text.front());
        if (isBetween(lead, 0x80, 0xC1) || lead >= 0xF8) {
            return false;
        }
        const std::size_t length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
        const std::string_view following = text.substr(1, length - 1);
        if (following.size() != length - 1 || !std::all_of(following.begin(), following.end(), isFollowing) ||
            utf8Decode(text) > 0x10FFFF) {
            return false;
        }
    }
    return !text.isNull();
}

std::size_t utf8Length(NullableText text) {
    std::size_t length = 0;
    while (utf8Decode(text)) {
        ++length;
    }
    return length;
}

bool isUpperCodePoint(char32_t codePoint) {
    return isBetween(codePoint, 'A', 'Z') || (isBetween(codePoint, 0xC0, 0xDE) && codePoint != 0xD7) ||
           isBetween(codePoint, 0xFF21, 0xFF3A);
}

bool isLowerCodePoint(char32_t codePoint) {
    return codePoint == 0xFF || (codePoint >= caseDistance && isUpperCodePoint(codePoint - caseDistance));
}

char32_t upperCodePoint(char32_t codePoint) {
    return isLowerCodePoint(codePoint) && codePoint != 0xFF ? codePoint - caseDistance : codePoint;
}

char32_t lowerCodePoint(char32_t codePoint) {
    return isUpperCodePoint(codePoint) ? codePoint + caseDistance : codePoint;
}

char32_t toggleCaseCodePoint(char32_t codePoint) {
    return isUpperCodePoint(codePoint) ? lowerCodePoint(codePoint) : upperCodePoint(codePoint);
}

std::string utf8ToUpper(std::string_view text) {
    return mapped(text, upperCodePoint);
}
std::string utf8ToLower(std::string_view text) {
    return mapped(text, lowerCodePoint);
}

std::string capitalize(std::string_view text) {
    const std::string upperCase = utf8ToUpper(text);
    std::string result;
    for (auto position = upperCase.begin(); position != upperCase.end();) {
        const auto wordEnd = std::find_if(position, upperCase.end(), [](char byte) { return isSeparator(byte); });
        const std::string_view word(&*position, wordEnd - position);
        result += capitalizeWord(word, result.empty());
        position = std::find_if_not(wordEnd, upperCase.end(), [](char byte) { return isSeparator(byte); });
        result.append(wordEnd, position);
    }
    return result;
}

int utf8Compare(NullableText left, NullableText right) {
    return compare(left, right, [](char32_t codePoint) { return codePoint; });
}

int utf8CompareCollated(NullableText left, NullableText right) {
    return compare(left, right, collationKey);
}

int utf8CompareCollated(char32_t left, char32_t right) {
    return (collationKey(left) > collationKey(right)) - (collationKey(left) < collationKey(right));
}

std::u16string utf8ToUtf16(std::string_view text) {
    std::u16string units;
    while (const char32_t codePoint = utf8Decode(text)) {
        if (codePoint < 0x10000) {
            units += static_cast<char16_t>(codePoint);
        } else {
            units += static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
            units += static_cast<char16_t>(0xDC00 | (codePoint & 0x3FF));
        }
    }
    return units;
}

std::string utf16ToUtf8(std::u16string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        char32_t codePoint = text[i];
        const bool isPair =
            isBetween(codePoint, 0xD800, 0xDBFF) && i + 1 < text.size() && isBetween(text[i + 1], 0xDC00, 0xDFFF);
        if (isPair) {
            codePoint = 0x10000 + ((codePoint & 0x3FF) << 10 | (text[++i] & 0x3FF));
        }
        result += utf8EncodeToString(codePoint);
    }
    return result;
}

std::string removeCharacters(std::string_view text, std::u32string_view characters) {
    std::string result;
    std::string_view rest = text;
    while (const char32_t codePoint = utf8Decode(rest)) {
        if (characters.find(codePoint) == std::u32string_view::npos) {
            result.append(text.substr(0, text.size() - rest.size()));
        }
        text = rest;
    }
    return result;
}

}  // namespace qo::base::strings
