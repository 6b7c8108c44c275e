#pragma once

#include <cstdint>

namespace qo::base::log {

/// The levels of a log record, numbered as DLT numbers them.
namespace level {
enum : int { none = -1, fatal = 1, error = 2, warn = 3, info = 4, debug = 5, verbose = 6 };
}

/// "FATAL", "ERROR" and so on; "NONE" for -1 and "?" for what is no level.
const char* levelName(int level);

/// The bits of a context's flags word. The low 28 are the enable mask, which the configuration may set.
namespace flag {
constexpr std::uint32_t debug = 0x1;
constexpr std::uint32_t warn = 0x2;
constexpr std::uint32_t error = 0x4;
constexpr std::uint32_t fatal = 0x8;
constexpr std::uint32_t verbose = 0x10;
constexpr std::uint32_t console = 0x100;  // records are copied to standard output
constexpr std::uint32_t dlt = 0x400;      // the context is registered at the message logger; the DLT library needs that
constexpr std::uint32_t bit11 = 0x800;    // has no effect
constexpr std::uint32_t enableMask = 0x0FFFFFFF;
constexpr std::uint32_t muted = 0x20000000;  // overrules all the bits above
constexpr std::uint32_t registering = 0x40000000;
constexpr std::uint32_t registered = 0x80000000;

constexpr std::uint32_t standardMask = 0xD0F;  // everything but VERBOSE

/// True if the word has any of the bits and isn't muted.
constexpr bool allow(std::uint32_t flags, std::uint32_t bits) {
    return (flags & bits) != 0 && (flags & muted) == 0;
}

/// The level that a bit switches on; DEBUG for any other value.
int toLevel(std::uint32_t levelBit);
}  // namespace flag

}  // namespace qo::base::log
