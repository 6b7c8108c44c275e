#include "JsonWriter.h"

#include <qo/iface/adaptor/jsonws/JsonText.h>

#include <json/value.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace qo::iface::adaptor::jsonws {

void JsonWriter::real(double value) {
    if (!std::isfinite(value)) {
        return raw("null");
    }
    char digits[32];
    const char* const end = std::to_chars(digits, std::end(digits), value, std::chars_format::general, 17).ptr;
    const std::string_view text(digits, static_cast<std::size_t>(end - digits));
    raw(text);
    if (text.find_first_of(".e") == std::string_view::npos) {
        raw(".0");
    }
}

void JsonWriter::string(std::string_view value) {
    unsigned char needsEscapes = 0;
    for (const unsigned char character : value) {  // without a branch, so that it is vectorised
        needsEscapes |= (character < 0x20) | (character > 0x7f) | (character == '"') | (character == '\\');
    }
    if (needsEscapes != 0) {
        // jsoncpp has its own way with broken UTF-8, and peers know that one.
        return raw(JsonText::of(Json::Value(value.data(), value.data() + value.size())).view());
    }
    raw('"');
    raw(value);
    raw('"');
}

std::string JsonWriter::take() {
    m_Text.resize(m_Size);
    return std::move(m_Text);
}

void JsonWriter::grow(std::size_t size) {
    // In steps, so that the string's spare capacity isn't touched before it is needed.
    constexpr std::size_t smallestStep = 128;
    constexpr std::size_t largestStep = 16 * 1024;
    m_Text.resize(m_Size + std::max(size, std::clamp(m_Size, smallestStep, largestStep)));
}

}  // namespace qo::iface::adaptor::jsonws
