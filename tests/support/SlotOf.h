#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

/// The place of a virtual function in its class's table, which applications are compiled against.
template <class Function>
std::size_t slotOf(Function function) {
    std::uintptr_t offset = 0;
    std::memcpy(&offset, &function, sizeof offset);
    return offset / sizeof(void*);  // some processors mark virtual functions in the lowest bit
}
