#pragma once

#include <qo/core/memory/Model.h>

#include <cstddef>
#include <memory>
#include <new>
#include <utility>

namespace qo::core {

/// Lets the standard library allocate from a model. Throws std::bad_alloc if the model is null or has no memory.
template <class T>
class Allocator {
public:
    using value_type = T;

    explicit Allocator(memory::Model* model) : m_Model(model) {}
    template <class Other>
    Allocator(const Allocator<Other>& other) : m_Model(other.model()) {}

    memory::Model* model() const { return m_Model; }

    T* allocate(std::size_t count) {
        const bool isPossible = m_Model && count <= std::allocator_traits<Allocator>::max_size(*this);
        void* const block = isPossible ? m_Model->allocate(count * sizeof(T), alignof(T)) : nullptr;
        return block ? static_cast<T*>(block) : throw std::bad_alloc();
    }
    void deallocate(T* block, std::size_t /*count*/) noexcept { m_Model->deallocate(block); }

    /// A class with a private constructor can declare Allocator a friend, and so allow makeShared().
    template <class Object, class... Arguments>
    void construct(Object* storage, Arguments&&... arguments) {
        ::new (static_cast<void*>(storage)) Object(std::forward<Arguments>(arguments)...);
    }

    friend bool operator==(const Allocator& one, const Allocator& other) { return one.m_Model == other.m_Model; }
    friend bool operator!=(const Allocator& one, const Allocator& other) { return !(one == other); }

private:
    memory::Model* m_Model;  // outlives its blocks
};

/// std::make_shared with the memory of a model, for objects that others refer to weakly. Throws std::bad_alloc.
template <class T, class... Arguments>
std::shared_ptr<T> makeShared(memory::Model* model, Arguments&&... arguments) {
    return std::allocate_shared<T>(Allocator<T>(model), std::forward<Arguments>(arguments)...);
}

}  // namespace qo::core
