#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace qo::base::strings {

/// The published Jenkins lookup2 hash, bit for bit: it turns names into the compact identifiers of log records, and the
/// tools that read the logs compute the same ones. Works at compile time:
///
///     constexpr std::uint32_t typeId = hashString("NDltTender.DltTender");
constexpr std::uint32_t hashString(std::string_view text, std::uint32_t initialValue = 0);

namespace detail {

struct HashState {
    std::uint32_t a = 0x9e3779b9;  // the golden ratio
    std::uint32_t b = 0x9e3779b9;
    std::uint32_t c;

    constexpr void mix() {
        a = (a - b - c) ^ (c >> 13);
        b = (b - c - a) ^ (a << 8);
        c = (c - a - b) ^ (b >> 13);
        a = (a - b - c) ^ (c >> 12);
        b = (b - c - a) ^ (a << 16);
        c = (c - a - b) ^ (b >> 5);
        a = (a - b - c) ^ (c >> 3);
        b = (b - c - a) ^ (a << 10);
        c = (c - a - b) ^ (b >> 15);
    }
};

/// Up to four bytes from `offset` on, the least significant first; bytes beyond the end count as 0.
constexpr std::uint32_t littleEndianWord(std::string_view bytes, std::size_t offset) {
    std::uint32_t word = 0;
    for (std::size_t i = 0; i < 4 && offset + i < bytes.size(); ++i) {
        word |= static_cast<std::uint32_t>(static_cast<unsigned char>(bytes[offset + i])) << (8 * i);
    }
    return word;
}

}  // namespace detail

constexpr std::uint32_t hashString(std::string_view text, std::uint32_t initialValue) {
    detail::HashState state{0x9e3779b9, 0x9e3779b9, initialValue};
    const auto length = static_cast<std::uint32_t>(text.size());
    for (; text.size() >= 12; text.remove_prefix(12)) {
        state.a += detail::littleEndianWord(text, 0);
        state.b += detail::littleEndianWord(text, 4);
        state.c += detail::littleEndianWord(text, 8);
        state.mix();
    }
    state.a += detail::littleEndianWord(text, 0);
    state.b += detail::littleEndianWord(text, 4);
    state.c += (detail::littleEndianWord(text, 8) << 8) + length;  // the length takes the lowest byte's place
    state.mix();
    return state.c;
}

/// A null pointer hashes like no bytes at all, whatever the length says.
inline std::uint32_t hashBytes(const void* data, std::size_t length, std::uint32_t initialValue = 0) {
    return hashString({static_cast<const char*>(data), data ? length : 0}, initialValue);
}

/// `text` must not be null.
constexpr std::uint32_t hashText(const char* text, std::uint32_t initialValue = 0) {
    return hashString(text, initialValue);
}

/// Hashes the value's four bytes, the least significant first, on every processor.
constexpr std::uint32_t hashUInt32(std::uint32_t value, std::uint32_t initialValue = 0) {
    const char bytes[] = {static_cast<char>(value), static_cast<char>(value >> 8), static_cast<char>(value >> 16),
                          static_cast<char>(value >> 24)};
    return hashString({bytes, sizeof(bytes)}, initialValue);
}

}  // namespace qo::base::strings
