#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

/// Writes and reads the fields of binary formats: numbers of either byte order, ids of a fixed width, bit fields.
/// None of the functions has state.
namespace qo::base::log {

/// Append the lowest `size` bytes of the value, 8 at most.
void appendLittleEndian(std::string& bytes, std::uint64_t value, std::size_t size);
void appendBigEndian(std::string& bytes, std::uint64_t value, std::size_t size);

/// The lowest 64 bits of the number that all the bytes form.
std::uint64_t fromLittleEndian(std::string_view bytes);
std::uint64_t fromBigEndian(std::string_view bytes);

/// Writes exactly `width` bytes: the text, cut or filled up with NUL.
void writeFixedString(std::string& bytes, std::string_view text, std::size_t width);
void writeFixedString(std::ostream& stream, std::string_view text, std::size_t width);
inline void writePaddedString(std::ostream& stream, std::string_view text, std::size_t width) {
    writeFixedString(stream, text, width);
}

/// The field's text, up to its first NUL.
std::string readFixedString(std::string_view field);
/// Reads a field of four bytes into `text`. Does nothing unless `present` is set.
void readFixed4(std::istream& stream, bool present, std::string& text);

/// Bit fields. `shift` and `width` must be below 32.
constexpr std::uint32_t getBits(std::uint32_t value, unsigned shift, unsigned width) {
    return (value >> shift) & ((1u << width) - 1);
}
constexpr std::uint32_t setBits(std::uint32_t field, std::uint32_t value, unsigned shift, unsigned width) {
    const std::uint32_t mask = ((1u << width) - 1) << shift;
    return ((field << shift) & mask) | (value & ~mask);
}

/// Single bits. Those from 32 on read as 0 and can't be set.
constexpr std::uint32_t getBit(std::uint32_t value, unsigned index) {
    return index < 32 ? getBits(value, index, 1) : 0;
}
constexpr std::uint32_t setBit(bool bit, std::uint32_t value, unsigned index) {
    return index < 32 ? setBits(bit, value, index, 1) : value;
}

constexpr std::uint16_t swap16(std::uint16_t value) {
    return __builtin_bswap16(value);
}
constexpr std::uint32_t swap32(std::uint32_t value) {
    return __builtin_bswap32(value);
}

/// The bytes without the NULs at their end, and then without the line ends there.
std::string bytesToText(std::string_view bytes);
/// Two lower-case digits a byte.
std::string bytesToHex(std::string_view bytes);

}  // namespace qo::base::log
