#pragma once

#include <cstdint>

namespace qo::base::memory {

/// What went through the process's malloc, calloc, realloc and free since it started. Bytes are the blocks' usable
/// sizes. Memory from aligned_alloc and its relatives is seen only when it is freed.
struct ProcessAllocations {
    std::uint32_t allocations = 0;  // wraps around, like frees
    std::uint32_t frees = 0;
    std::uint64_t allocatedBytes = 0;
    std::uint64_t freedBytes = 0;

    std::uint64_t activeBytes() const { return allocatedBytes > freedBytes ? allocatedBytes - freedBytes : 0; }
};

/// Adds up the counts of all threads. Defined only together with the exported malloc: test its address for null before
/// the call. Thread-safe.
[[gnu::weak]] ProcessAllocations processAllocations();

}  // namespace qo::base::memory
