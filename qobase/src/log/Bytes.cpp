/*
 * Converts integers and short texts to and from the bytes of fixed-size fields. Numbers are built
 * by shifts on a 64-bit value, so the result doesn't depend on the machine's byte order. Texts are
 * cut or padded with zeros to a width, and reading stops at the first zero.
 */
#include <qo/base/log/Bytes.h>
#include <qo/base/strings/Text.h>

#include <istream>
#include <numeric>
#include <ostream>

namespace qo::base::log {

namespace {

std::uint64_t shiftIn(std::uint64_t value, char byte) {
    // Without the cast, a byte from 0x80 up could be sign-extended and set all the higher bits.
    return value << 8 | static_cast<unsigned char>(byte);
}

}  // namespace

void appendLittleEndian(std::string& bytes, std::uint64_t value, std::size_t size) {
    // The size may be at most 8, as a shift by 64 bits is undefined. 0x1234 in 2 bytes gives 34
    // 12.
    for (std::size_t index = 0; index < size; ++index) {
        bytes += static_cast<char>(value >> 8 * index);
    }
}

void appendBigEndian(std::string& bytes, std::uint64_t value, std::size_t size) {
    for (std::size_t index = size; index-- > 0;) {
        bytes += static_cast<char>(value >> 8 * index);
    }
}

std::uint64_t fromLittleEndian(std::string_view bytes) {
    // Goes from the back, because the last byte is the highest.
    return std::accumulate(bytes.rbegin(), bytes.rend(), std::uint64_t{0}, shiftIn);
}

std::uint64_t fromBigEndian(std::string_view bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), std::uint64_t{0}, shiftIn);
}

void writeFixedString(std::string& bytes, std::string_view text, std::size_t width) {
    text = text.substr(0, width);
    // A text of the full width gets no terminating zero.
    bytes.append(text).append(width - text.size(), '\0');
}

void writeFixedString(std::ostream& stream, std::string_view text, std::size_t width) {
    std::string bytes;
    writeFixedString(bytes, text, width);
    stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
}

std::string readFixedString(std::string_view field) {
    return std::string(field.substr(0, field.find('\0')));
}

void readFixed4(std::istream& stream, bool present, std::string& text) {
    if (present) {
        char field[4] = {};
        stream.read(field, sizeof(field));
        text = readFixedString({field, sizeof(field)});
    }
}

std::string bytesToText(std::string_view bytes) {
    // The zeros go first, because they would hide line ends that stand before them.
    return std::string(strings::trimRight(strings::trimRight(bytes, std::string_view("\0", 1)), "\r\n"));
}

std::string bytesToHex(std::string_view bytes) {
    return strings::toHex(bytes);
}

}  // namespace qo::base::log
