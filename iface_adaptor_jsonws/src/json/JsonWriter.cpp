/*
 * Formats reals and strings and manages the buffer behind the writer's inline methods. A string
 * without escapes is copied whole; otherwise each character that needs one is decoded from UTF-8
 * and written as an escape, so bytes above 0x7f never reach the output. The buffer is kept longer
 * than the text, and take() cuts it to size.
 */
#include "JsonWriter.h"

#include "LargeMessages.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

namespace qo::iface::adaptor::jsonws {

namespace {

bool needsEscape(unsigned char character) {
    return (character < 0x20) | (character > 0x7f) | (character == '"') | (character == '\\');
}

/// Takes one character off a text in UTF-8; U+FFFD for a broken one. As in jsoncpp, the first byte alone tells the
/// length, and the marks of the bytes that follow aren't checked.
std::uint32_t takeCodePoint(std::string_view& text) {
    constexpr std::uint32_t replacement = 0xfffd;
    constexpr std::uint32_t leadMask[] = {0, 0x7f, 0x1f, 0x0f, 0x07};
    constexpr std::uint32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    const auto lead = static_cast<unsigned char>(text.front());
    const std::size_t length = lead < 0x80 ? 1 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
    if (lead >= 0xf8 || text.size() < length) {
        // Only one byte goes, so that the bytes behind a broken one are looked at again.
        text.remove_prefix(1);
        return replacement;
    }
    std::uint32_t codePoint = lead & leadMask[length];
    for (std::size_t index = 1; index < length; ++index) {
        // Each following byte adds six bits: E2 82 AC gives 2, then 0x82, then 0x20ac.
        codePoint = codePoint << 6 | (static_cast<unsigned char>(text[index]) & 0x3fU);
    }
    text.remove_prefix(length);
    // Overlong forms such as C0 80, and surrogates, are replaced too.
    return codePoint < smallest[length] || (codePoint >= 0xd800 && codePoint <= 0xdfff) ? replacement : codePoint;
}

void writeUtf16(JsonWriter& writer, std::uint32_t unit) {
    constexpr char hex[] = "0123456789abcdef";
    const char text[] = {'\\', 'u', hex[unit >> 12 & 15], hex[unit >> 8 & 15], hex[unit >> 4 & 15], hex[unit & 15]};
    writer.raw({text, sizeof(text)});
}

void writeEscaped(JsonWriter& writer, std::uint32_t codePoint) {
    constexpr std::string_view characters = "\"\\\b\f\n\r\t";
    constexpr std::string_view letters = "\"\\bfnrt";
    // Without the range check the cast would drop bits, and U+0122 would pass for a quote.
    const std::size_t index = codePoint < 0x80 ? characters.find(static_cast<char>(codePoint)) : characters.npos;
    if (index != characters.npos) {
        writer.raw('\\');
        writer.raw(letters[index]);
    } else if (codePoint < 0x10000) {
        writeUtf16(writer, codePoint);
    } else {
        writeUtf16(writer, 0xd800 + ((codePoint - 0x10000) >> 10 & 0x3ff));
        writeUtf16(writer, 0xdc00 + (codePoint & 0x3ff));
    }
}

}  // namespace

void JsonWriter::real(double value) {
    if (!std::isfinite(value)) {
        return raw("null");
    }
    char digits[32];
    // 17 significant digits bring back the same double; 0.1 comes out as 0.10000000000000001.
    const char* const end = std::to_chars(digits, std::end(digits), value, std::chars_format::general, 17).ptr;
    const std::string_view text(digits, static_cast<std::size_t>(end - digits));
    raw(text);
    // Keeps a whole number recognisable as a real: 1 becomes 1.0, while 1e+20 stays.
    if (text.find_first_of(".e") == std::string_view::npos) {
        raw(".0");
    }
}

void JsonWriter::string(std::string_view value) {
    unsigned char hasEscapes = 0;
    for (const char character : value) {  // without a branch, so that it is vectorised
        hasEscapes |= needsEscape(character);
    }
    raw('"');
    while (hasEscapes != 0 && !value.empty()) {
        if (needsEscape(value.front())) {
            writeEscaped(*this, takeCodePoint(value));
        } else {
            raw(value.front());
            value.remove_prefix(1);
        }
    }
    raw(value);
    raw('"');
}

std::string JsonWriter::take() {
    noteMessageSize(m_Size);
    m_Text.resize(m_Size);
    return std::move(m_Text);
}

void JsonWriter::grow(std::size_t size) {
    // Small texts double and large ones grow by 16 KiB, unless the piece needs more: at 1000 bytes
    // written, a piece of 10 makes room for 1000 more.
    m_Text.resize(m_Size + std::max(size, std::clamp(m_Size, SmallestStep, LargestStep)));
}

}  // namespace qo::iface::adaptor::jsonws
