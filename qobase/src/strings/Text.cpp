#include <qo/base/strings/Text.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <cstring>

namespace qo::base::strings {

namespace {

constexpr std::string_view blanks = " \t\n\v\f\r";

template <typename Map>
std::string mapped(std::string_view text, Map map) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), map);
    return result;
}

bool equalIgnoringCase(char left, char right) {
    return toLower(left) == toLower(right);
}

}  // namespace

std::string toLower(std::string_view text) {
    return mapped(text, [](char character) { return toLower(character); });
}

std::string toUpper(std::string_view text) {
    return mapped(text, [](char character) { return toUpper(character); });
}

bool equals(std::string_view left, std::string_view right, Case mode) {
    if (mode == Case::sensitive) {
        return left == right;
    }
    return std::equal(left.begin(), left.end(), right.begin(), right.end(), equalIgnoringCase);
}

bool startsWith(std::string_view text, std::string_view start, Case mode) {
    return equals(text.substr(0, start.size()), start, mode);
}

bool endsWith(std::string_view text, std::string_view end, Case mode) {
    return text.size() >= end.size() && equals(text.substr(text.size() - end.size()), end, mode);
}

bool contains(std::string_view text, std::string_view part, Case mode) {
    if (mode == Case::sensitive) {
        return text.find(part) != std::string_view::npos;
    }
    return part.empty() ||
           std::search(text.begin(), text.end(), part.begin(), part.end(), equalIgnoringCase) != text.end();
}

std::string_view trimLeft(std::string_view text, NullableText characters) {
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
    return text;
}

std::string_view trimRight(std::string_view text, NullableText characters) {
    return text.substr(0, text.find_last_not_of(characters) + 1);
}

std::string_view trim(std::string_view text, NullableText characters) {
    return trimLeft(trimRight(text, characters), characters);
}

std::vector<std::string> split(std::string_view text, std::string_view separator, EmptyPieces emptyPieces,
                               NullableText trimCharacters) {
    std::vector<std::string> pieces;
    for (bool isLast = false; !isLast;) {
        const std::size_t end = separator.empty() ? std::string_view::npos : text.find(separator);
        isLast = end == std::string_view::npos;
        const std::string_view piece = text.substr(0, end);
        if (!piece.empty() || emptyPieces == EmptyPieces::keep) {
            pieces.emplace_back(trim(piece, trimCharacters));
        }
        text.remove_prefix(isLast ? text.size() : end + separator.size());
    }
    return pieces;
}

std::vector<std::string> tokenize(std::string_view text) {
    std::vector<std::string> tokens;
    std::string token;
    const auto finishToken = [&] {
        if (!token.empty()) {
            tokens.push_back(std::move(token));
            token.clear();
        }
    };
    bool isQuoted = false;
    char previous = '\0';
    for (const char character : text) {
        if (character == '"' && !(isQuoted && previous == '\\')) {
            isQuoted = !isQuoted;
        }
        if (!isQuoted && blanks.find(character) != std::string_view::npos) {
            finishToken();
        } else {
            token += character;
        }
        previous = character;
    }
    finishToken();
    return tokens;
}

void replaceAll(std::string& text, std::string_view search, std::string_view replacement) {
    if (search.empty()) {
        return;
    }
    std::string result;
    std::size_t position = 0;
    for (std::size_t found; (found = text.find(search, position)) != std::string::npos;) {
        result.append(text, position, found - position).append(replacement);
        position = found + search.size();
    }
    if (position > 0) {
        text = result.append(text, position);
    }
}

std::string replaceDelimited(std::string_view text, std::string_view opening, std::string_view closing,
                             const std::function<std::string(std::string_view name)>& resolve) {
    std::string result;
    while (true) {
        const std::size_t begin = text.find(opening);
        const std::size_t end = begin == std::string_view::npos ? begin : text.find(closing, begin + opening.size());
        if (end == std::string_view::npos) {
            return result.append(text);
        }
        const std::string_view name = text.substr(begin + opening.size(), end - begin - opening.size());
        result.append(text.substr(0, begin));
        if (name.empty() && opening == closing && opening.size() == 1) {
            result.append(opening);
        } else {
            result.append(resolve(name));
        }
        text.remove_prefix(end + closing.size());
    }
}

std::string_view removeSuffixes(std::string_view text, const std::vector<std::string>& suffixes, Case mode) {
    const auto cutOne = [&](const std::string& suffix) {
        const bool isCut = !suffix.empty() && endsWith(text, suffix, mode);
        text.remove_suffix(isCut ? suffix.size() : 0);
        return isCut;
    };
    while (std::count_if(suffixes.begin(), suffixes.end(), cutOne) > 0) {
    }
    return text;
}

std::string swapAround(std::string_view text, std::string_view separator) {
    const std::size_t found = separator.empty() ? std::string_view::npos : text.find(separator);
    if (found == std::string_view::npos) {
        return std::string(text);
    }
    return std::string(text.substr(found + separator.size())).append(text.substr(0, found));
}

bool copyString(char* destination, NullableText source, std::size_t destinationSize) {
    if (!destination || destinationSize == 0) {
        return false;
    }
    destination[source.copy(destination, destinationSize - 1)] = '\0';
    return source.size() < destinationSize;
}

std::size_t boundedLength(const char* bytes, std::size_t maximum) {
    return bytes ? strnlen(bytes, maximum) : 0;
}

std::string toHex(std::string_view bytes, bool upperCase) {
    const char* const digits = upperCase ? "0123456789ABCDEF" : "0123456789abcdef";
    std::string result;
    result.reserve(2 * bytes.size());
    for (const unsigned char byte : bytes) {
        result += digits[byte >> 4];
        result += digits[byte & 0xF];
    }
    return result;
}

std::string toHexString(std::int32_t value) {
    std::array<char, 24> buffer;
    std::snprintf(buffer.data(), buffer.size(), "0x%08llX", static_cast<unsigned long long>(value));
    return buffer.data();
}

std::string toString(double value) {
    std::array<char, 32> buffer;
    const auto end =
        std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::general, 15).ptr;
    return {buffer.data(), end};
}

std::uint32_t toUInt(std::string_view text) {
    text = trimLeft(text, blanks);
    if (startsWith(text, "+")) {
        text.remove_prefix(1);
    }
    std::uint32_t value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

}  // namespace qo::base::strings
