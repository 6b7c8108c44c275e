#pragma once

#include <cstddef>

namespace qo::comm {

/// Where the next record starts in a block of memory. Blocks come from operator new, which aligns for every record that
/// an interface can define.
constexpr std::size_t alignUp(std::size_t offset) {
    constexpr std::size_t alignment = __STDCPP_DEFAULT_NEW_ALIGNMENT__;
    return (offset + alignment - 1) / alignment * alignment;
}

}  // namespace qo::comm
