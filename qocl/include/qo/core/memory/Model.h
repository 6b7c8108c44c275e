#pragma once

#include <cstddef>

namespace qo::core::memory {

/// An allocator for the objects that cross threads: calls, values, subscriptions, handlers, facades and client objects.
///
/// A component gets its model in its ResourcesBinder. A model must be thread-safe, because a block is often freed by
/// another thread than the one that allocated it, and it must outlive all of its blocks.
class Model {
public:
    virtual ~Model() = default;

    /// Returns null if there is no memory. The alignment is at most that of std::max_align_t.
    virtual void* allocate(std::size_t size, std::size_t alignment) noexcept = 0;
    virtual void deallocate(void* block) noexcept = 0;
};

/// The model that the deployer gives to every component. It calls memtracker_malloc and memtracker_free if the process
/// defines them, and otherwise malloc and free.
///
/// It is never destroyed, because the application's client objects outlive their deployment.
Model& defaultModel();

}  // namespace qo::core::memory
