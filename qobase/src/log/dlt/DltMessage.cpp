/*
 * Decodes DLT messages from bytes and turns them into readable text. DltMessage::read() takes one
 * message off the front of the caller's view: it finds the length, then a Reader limited to that
 * length passes through the headers and takePayload(). Verbose payloads become typed arguments,
 * others a text id with raw data, and what can't be decoded is kept as bytes. The text functions
 * work on the stored arguments later and rely on the payload sizes that takeArgument() chose from
 * the type word.
 */
#include <qo/base/log/Bytes.h>
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/DltMessage.h>
#include <qo/base/log/Settings.h>
#include <qo/base/strings/Text.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

namespace qo::base::log {

namespace {

// Extends the sign from the top bit of the last byte: the single byte 0xFE is shifted left by 56
// bits and back, which gives -2. Empty input has to leave early, as a shift by 64 bits is
// undefined.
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
        // A field that is too long takes nothing, so a shorter one could still succeed afterwards.
        // That is why the failure is remembered, and callers can check once after several fields.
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

    std::size_t size() const { return m_Bytes.size(); }
    void fail() { m_IsSound = false; }
    bool isSound() const { return m_IsSound; }

private:
    std::string_view m_Bytes;
    bool m_IsSound = true;
};

// The low four bits hold a code, not a size: 1 to 5 mean 1, 2, 4, 8 and 16 bytes. Other codes give
// 0.
std::size_t numberSize(std::uint32_t type) {
    const std::uint32_t length = type & 0xF;
    return length >= 1 && length <= 5 ? 1u << (length - 1) : 0;
}

// A factor and an offset stand in front of the number; the offset grows with it.
std::size_t fixedPointOffsetSize(std::uint32_t type) {
    return std::max<std::size_t>(numberSize(type), 4);
}

// Needs at least sizeof(Number) bytes. They are copied because the view may start at an address
// that isn't aligned for a number.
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

// An integer of one byte is shown as the character itself, so 65 becomes "A". More than 8 bytes
// don't fit the 64-bit conversion and give an empty text.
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

// The payload is a 4-byte factor, the offset, then the number. For a 16-bit number that is 4 + 4 +
// 2 bytes; factor 0.5, offset -40 and number 300 give 110.
std::string fixedPointToString(std::uint32_t type, std::string_view payload) {
    const double factor = toFloat<float>(payload);
    const std::string_view offset = payload.substr(4, fixedPointOffsetSize(type));
    const std::string_view number = payload.substr(4 + offset.size());
    const auto value = type & dlt::signedInteger ? static_cast<double>(signedFromLittleEndian(number))
                                                 : static_cast<double>(fromLittleEndian(number));
    return toShortText(value * factor + static_cast<double>(signedFromLittleEndian(offset)));
}

// Texts and bytes have a length of their own, which stands in front of their name. Only numbers have a unit.
DltMessage::Argument takeArgument(Reader& reader, std::uint32_t type) {
    std::size_t size = 0;
    bool isNumber = false;
    if (type & (dlt::text | dlt::bytes | dlt::traceInfo)) {
        size = reader.takeNumber(2);
    } else if (type & (dlt::fixedPoint | dlt::signedInteger | dlt::unsignedInteger | dlt::floatingPoint)) {
        size = numberSize(type) + (type & dlt::fixedPoint ? 4 + fixedPointOffsetSize(type) : 0);
        isNumber = true;
    } else if (type & dlt::boolean) {
        size = 1;
    } else {
        reader.fail();
    }
    DltMessage::Argument argument{type, {}};
    if (type & dlt::variableInfo) {
        // Both lengths stand in front of both strings, so they have to be read first.
        const std::size_t nameSize = reader.takeNumber(2);
        const std::size_t unitSize = isNumber ? reader.takeNumber(2) : 0;
        argument.name = readFixedString(reader.take(nameSize));
        argument.unit = readFixedString(reader.take(unitSize));
    }
    argument.payload = reader.take(size);
    return argument;
}

// Leaves the reader in front of a damaged argument.
void takeArguments(Reader& reader, DltMessage& message) {
    while (message.arguments.size() < message.argumentCount) {
        // Works on a copy, so that a failure halfway leaves the original in front of the type word
        // and takePayload() can keep the raw bytes.
        Reader attempt = reader;
        const std::uint32_t type = attempt.takeNumber(4);
        // The size of arrays and structures isn't worked out, so what follows the type word, later
        // arguments included, becomes one bytes argument. There can then be fewer arguments than
        // argumentCount.
        if (type & (dlt::array | dlt::structure)) {
            message.arguments.push_back({dlt::bytes, attempt.takeRest()});
            return;
        }
        DltMessage::Argument argument = takeArgument(attempt, type);
        if (!attempt.isSound()) {
            message.isDamaged = true;
            return;
        }
        message.arguments.push_back(std::move(argument));
        reader = attempt;
    }
}

void takePayload(Reader& reader, bool isBigEndian, DltMessage& message) {
    if (message.isVerbose && isBigEndian) {
        message.arguments.push_back({dlt::bytes, reader.takeRest()});
    } else if (message.isVerbose) {
        takeArguments(reader, message);
    } else if (reader.size() >= 4) {
        message.textId = isBigEndian ? reader.takeBigEndian(4) : reader.takeNumber(4);
        message.textData = reader.takeRest();
    } else {
        message.isDamaged = true;
    }
    // Keeps the undecoded rest behind the arguments that were still readable.
    if (message.isDamaged && reader.size() != 0) {
        message.arguments.push_back({dlt::bytes, reader.takeRest()});
    }
}

// read() has already checked the size. Unlike the lengths and times in the message's own headers,
// these numbers are little-endian.
DltMessage::StorageHeader readStorageHeader(std::string_view bytes) {
    Reader reader(bytes.substr(dlt::storagePattern.size()));
    return {reader.takeNumber(4), static_cast<std::int32_t>(reader.takeNumber(4)), reader.takeId()};
}

void takeExtendedHeader(Reader& reader, DltMessage& message) {
    // Bit 0 is the verbose flag, bits 1 to 3 are the type, bits 4 to 7 the level: 0x41 is verbose,
    // type 0, level 4.
    const unsigned info = reader.takeNumber(1);
    message.isVerbose = getBit(info, 0);
    message.type = static_cast<DltMessage::Type>(getBits(info, 1, 3));
    message.level = static_cast<int>(getBits(info, 4, 4));
    message.argumentCount = reader.takeNumber(1);
    message.applicationId = reader.takeId();
    message.contextId = reader.takeId();
}

}  // namespace

// An incomplete message and headers that don't fit the length both give an empty result and leave
// the view as it was. On success the view starts behind this message, so that callers can read in
// a loop.
std::optional<DltMessage> DltMessage::read(std::string_view& bytes, Extent extent) {
    const std::size_t start = strings::startsWith(bytes, dlt::storagePattern) ? dlt::storageHeaderSize : 0;
    if (bytes.size() < start + dlt::startSize) {
        return {};
    }
    // The length counts from the standard header, without a storage header in front, hence start +
    // length below.
    const std::size_t length = Reader(bytes.substr(start + 2)).takeBigEndian(2);
    Reader reader(bytes.substr(start, length));
    if (bytes.size() - start < length) {
        return {};
    }
    DltMessage message;
    if (start != 0) {
        message.storageHeader = readStorageHeader(bytes);
    }
    const unsigned flags = reader.takeNumber(1);
    message.counter = static_cast<std::uint8_t>(reader.takeNumber(1));
    reader.take(2);
    message.ecuId = flags & dlt::hasEcuId ? reader.takeId() : std::string();
    message.sessionId = flags & dlt::hasSessionId ? reader.takeBigEndian(4) : 0;
    message.timestamp = flags & dlt::hasTimestamp ? reader.takeBigEndian(4) : 0;
    if (flags & dlt::hasExtendedHeader) {
        takeExtendedHeader(reader, message);
    }
    if (!reader.isSound()) {
        return {};
    }
    if (extent == Extent::whole) {
        takePayload(reader, (flags & dlt::isBigEndian) != 0, message);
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

std::string DltMessage::argumentsText() const {
    if (textId) {
        return "ID=" + std::to_string(*textId) + ' ' + bytesToHex(textData);
    }
    std::string result;
    for (const Argument& argument : arguments) {
        const std::string text = argument.toString();
        // Quotes keep a text with blanks apart from its neighbours: the text a b and the 32-bit
        // number 5 become "a b" 5. A single argument goes without them.
        const bool needsQuotes = arguments.size() > 1 && text.find_first_of(" \t") != std::string::npos;
        result += result.empty() ? "" : " ";
        result += text.empty() ? "[null]" : needsQuotes ? '"' + text + '"' : text;
    }
    return result;
}

bool DltMessage::isBinaryMessage() const {
    // Marker, type id and data are the first three arguments, in the order in which
    // DltStreamLogger::sendBinary() writes them.
    return arguments.size() >= 3 && (arguments[0].type == dlt::int32 || arguments[0].type == dlt::uint32) &&
           fromLittleEndian(arguments[0].payload) == dlt::protobufMarker;
}

std::string formatDltRecordLine(const DltMessage& message) {
    std::string name;
    // Without a registry, or for a context that it doesn't know, the short id stands in for the
    // name.
    const auto registry = getContextLogging();
    if (!registry || !registry->findContextName(message.contextId, name)) {
        name = message.contextId;
    }
    return message.ecuId + ':' + message.applicationId + ':' + name + " \"" + message.argumentsText() + '"';
}

}  // namespace qo::base::log
