#pragma once

#include <cstdint>
#include <string>

namespace qo::base::cpu {

/// One sample of a thread, for a monitor of processor load. A plain value; the library fills none.
struct ThreadMon {
    std::string name;
    std::uint32_t id = 0;
    std::uint32_t priority = 0;
    std::uint64_t userTime = 0;  // times are in the ticks of os::Stopwatch
    std::uint64_t systemTime = 0;
    std::uint32_t voluntarySwitches = 0;
    std::uint32_t forcedSwitches = 0;
    std::uint64_t startTime = 0;
    std::uint32_t load = 0;  // percent of one processor
};

}  // namespace qo::base::cpu
