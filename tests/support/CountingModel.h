#pragma once

#include <qo/core/memory/Model.h>

#include <atomic>
#include <cstddef>

/// A model that counts its blocks, and can be made to run out of memory.
class CountingModel final : public qo::core::memory::Model {
public:
    void* allocate(std::size_t size, std::size_t alignment) noexcept override {
        if (isExhausted) {
            return nullptr;
        }
        ++allocations;
        ++live;
        return qo::core::memory::defaultModel().allocate(size, alignment);
    }
    void deallocate(void* block) noexcept override {
        qo::core::memory::defaultModel().deallocate(block);
        --live;
    }

    std::atomic<bool> isExhausted{false};
    std::atomic<int> allocations{0};
    std::atomic<int> live{0};
};
