#pragma once

#include <qo/base/cpu/ThreadMon.h>

#include <cstdint>
#include <string>
#include <vector>

namespace qo::base::cpu {

/// One sample of a process and its threads, for a monitor of processor load. A plain value; the library fills none.
struct ProcessMon {
    static constexpr std::int32_t noProcess = -1;

    std::string name;
    std::int32_t id = noProcess;
    std::uint32_t parentId = 0;
    std::uint64_t userTime = 0;  // times are in the ticks of os::Stopwatch
    std::uint64_t systemTime = 0;
    std::uint32_t load = 0;  // percent of one processor
    std::uint32_t residentKilobytes = 0;
    std::uint32_t virtualKilobytes = 0;
    std::vector<ThreadMon> threads;
    std::uint32_t openFiles = 0;
    std::vector<std::string> arguments;
    bool hasEnded = false;
    bool isFirstSample = true;
};

}  // namespace qo::base::cpu
