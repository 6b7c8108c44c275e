#pragma once

#include <chrono>
#include <cstdint>

namespace qo::core {

/// The monotonic clock as a plain number. Thread-safe.
struct Timestamp {
    static constexpr std::uint64_t frequency() { return 1'000'000'000; }  // ticks a second

    static std::int64_t now() {
        return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    }
};

}  // namespace qo::core
