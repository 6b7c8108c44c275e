#include <qo/base/log/Bytes.h>
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltMessage.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace qo::base::log {

namespace {

std::int64_t signedFromLittleEndian(std::string_view bytes) {
    if (bytes.empty()) {
        return 0;
    }
    const auto unusedBits = 64 - 8 * std::min<std::size_t>(bytes.size(), 8);
    return static_cast<std::int64_t>(fromLittleEndian(bytes) << unusedBits) >> unusedBits;
}

// Takes fields off the front. Beyond the end they are empty, and isSound() is false from then on.
class Reader {
public:
    explicit Reader(std::string_view bytes) : m_Bytes(bytes) {}

    std::string_view take(std::size_t size) {
        if (size > m_Bytes.size()) {
            m_IsSound = false;
            return {};
        }
        const std::string_view field = m_Bytes.substr(0, size);
        m_Bytes.remove_prefix(size);
        return field;
    }
    std::uint32_t takeNumber(std::size_t size) { return static_cast<std::uint32_t>(fromLittleEndian(take(size))); }
    std::uint32_t takeBigEndian(std::size_t size) { return static_cast<std::uint32_t>(fromBigEndian(take(size))); }
    std::string takeId() { return readFixedString(take(dlt::idSize)); }
    std::string takeRest() { return std::string(take(m_Bytes.size())); }

    void fail() { m_IsSound = false; }
    bool isSound() const { return m_IsSound; }

private:
    std::string_view m_Bytes;
    bool m_IsSound = true;
};

std::size_t numberSize(std::uint32_t type) {
    const std::uint32_t length = type & 0xF;
    return length >= 1 && length <= 5 ? 1u << (length - 1) : 0;
}

// A factor and an offset stand in front of the number; the offset grows with it.
std::size_t fixedPointOffsetSize(std::uint32_t type) {
    return std::max<std::size_t>(numberSize(type), 4);
}

template <typename Number>
double toFloat(std::string_view bytes) {
    Number number;
    std::memcpy(&number, bytes.data(), sizeof(number));
    return number;
}

std::string toShortText(double number) {
    char text[32];
    std::snprintf(text, sizeof(text), "%g", number);
    return text;
}

std::string integerToString(std::uint32_t type, std::string_view payload) {
    if (payload.size() == 1) {
        return std::string(payload);  // a character
    }
    if (payload.size() > 8) {
        return {};
    }
    return type & dlt::signedInteger ? std::to_string(signedFromLittleEndian(payload))
                                     : std::to_string(fromLittleEndian(payload));
}

std::string floatToString(std::string_view payload) {
    if (payload.size() == sizeof(float)) {
        return toShortText(toFloat<float>(payload));
    }
    return payload.size() == sizeof(double) ? toShortText(toFloat<double>(payload)) : std::string();
}

std::string fixedPointToString(std::uint32_t type, std::string_view payload) {
    const double factor = toFloat<float>(payload);
    const std::string_view offset = payload.substr(4, fixedPointOffsetSize(type));
    const std::string_view number = payload.substr(4 + offset.size());
    const auto value = type & dlt::signedInteger ? static_cast<double>(signedFromLittleEndian(number))
                                                 : static_cast<double>(fromLittleEndian(number));
    return toShortText(value * factor + static_cast<double>(signedFromLittleEndian(offset)));
}

DltMessage::Argument takeArgument(Reader& reader) {
    const std::uint32_t type = reader.takeNumber(4);
    std::size_t size = 0;
    if (type & (dlt::array | dlt::structure | dlt::variableInfo)) {
        reader.fail();
    } else if (type & (dlt::text | dlt::bytes | dlt::traceInfo)) {
        size = reader.takeNumber(2);
    } else if (type & dlt::fixedPoint) {
        size = 4 + fixedPointOffsetSize(type) + numberSize(type);
    } else if (type & (dlt::signedInteger | dlt::unsignedInteger | dlt::floatingPoint)) {
        size = numberSize(type);
    } else if (type & dlt::boolean) {
        size = 1;
    } else {
        reader.fail();
    }
    return {type, std::string(reader.take(size))};
}

void takeExtendedHeader(Reader& reader, DltMessage& message, bool& isVerbose, unsigned& argumentCount) {
    const unsigned info = reader.takeNumber(1);
    isVerbose = info & 1;
    message.level = static_cast<int>(info >> 4);
    argumentCount = reader.takeNumber(1);
    message.applicationId = reader.takeId();
    message.contextId = reader.takeId();
}

}  // namespace

std::optional<DltMessage> DltMessage::read(std::string_view& bytes) {
    const std::size_t start = strings::startsWith(bytes, dlt::storagePattern) ? dlt::storageHeaderSize : 0;
    if (bytes.size() < start + 4) {
        return {};
    }
    const std::size_t length = Reader(bytes.substr(start + 2)).takeBigEndian(2);
    Reader reader(bytes.substr(start, length));
    if (bytes.size() - start < length) {
        return {};
    }
    DltMessage message;
    const unsigned flags = reader.takeNumber(1);
    message.counter = static_cast<std::uint8_t>(reader.takeNumber(1));
    reader.take(2);
    message.ecuId = flags & dlt::hasEcuId ? reader.takeId() : std::string();
    message.sessionId = flags & dlt::hasSessionId ? reader.takeBigEndian(4) : 0;
    message.timestamp = flags & dlt::hasTimestamp ? reader.takeBigEndian(4) : 0;

    bool isVerbose = false;
    unsigned argumentCount = 0;
    if (flags & dlt::hasExtendedHeader) {
        takeExtendedHeader(reader, message, isVerbose, argumentCount);
    }
    if (!isVerbose) {
        message.textId = flags & dlt::isBigEndian ? reader.takeBigEndian(4) : reader.takeNumber(4);
        message.textData = reader.takeRest();
    } else if (flags & dlt::isBigEndian) {
        return {};  // nobody sends arguments this way
    }
    for (unsigned index = 0; index < argumentCount && isVerbose && reader.isSound(); ++index) {
        message.arguments.push_back(takeArgument(reader));
    }
    if (!reader.isSound()) {
        return {};
    }
    bytes.remove_prefix(start + length);
    return message;
}

std::string DltMessage::Argument::toString() const {
    if (payload.empty()) {
        return {};
    }
    if (type & dlt::bytes) {
        return '[' + bytesToHex(payload) + ']';
    }
    if (type & (dlt::text | dlt::traceInfo)) {
        return bytesToText(payload);
    }
    if (type & dlt::boolean) {
        return payload[0] ? "true" : "false";
    }
    if (type & dlt::fixedPoint) {
        return fixedPointToString(type, payload);
    }
    return type & dlt::floatingPoint ? floatToString(payload) : integerToString(type, payload);
}

std::string DltMessage::getText() const {
    if (textId) {
        return "ID=" + std::to_string(*textId) + ' ' + bytesToHex(textData);
    }
    std::string result;
    for (const Argument& argument : arguments) {
        const std::string text = argument.toString();
        const bool needsQuotes = arguments.size() > 1 && text.find_first_of(" \t") != std::string::npos;
        result += result.empty() ? "" : " ";
        result += text.empty() ? "[null]" : needsQuotes ? '"' + text + '"' : text;
    }
    return result;
}

std::string toTextLine(const DltMessage& message) {
    std::string name;
    const auto registry = getContextLogging();
    if (!registry || !registry->findContextName(message.contextId, name)) {
        name = message.contextId;
    }
    return message.ecuId + ':' + message.applicationId + ':' + name + " \"" + message.getText() + '"';
}

}  // namespace qo::base::log
