#pragma once

#include <qo/core/memory/Control.h>
#include <qo/core/memory/Model.h>

#include <cstddef>
#include <memory>
#include <new>
#include <utility>

namespace qo::core::memory {

/// An object and its control; both are null if there is no object. It doesn't acquire or release anything.
template <class T, class Policy>
struct Controlled {
    T* object = nullptr;
    Policy* control = nullptr;
};

/// Rounds an offset in a block up to where an object of any type may start.
constexpr std::size_t alignUp(std::size_t offset) {
    constexpr std::size_t alignment = alignof(std::max_align_t);
    return (offset + alignment - 1) / alignment * alignment;
}

namespace control::inplacement {

/// An in-place block: a control, followed by its object in the same allocation. `Policy` is the Implementation of
/// control::refcounted, control::explicit_ or control::unique.
///
///     using Block = control::inplacement::Untyped<control::unique::Implementation>;
///     const auto clock = Block::create<Clock>(model, timeZone);
///     ...
///     control::unique::destroy(clock.control);
///
/// For a reference-counted object, use core::makeRefCounted().
template <class Policy>
class Untyped final : public Policy {
public:
    /// Constructs a T from the arguments. If the model is null or has no memory, the result is null and the arguments
    /// are left as they were. If the constructor throws, the block is freed.
    template <class T, class... Arguments>
    [[nodiscard]] static Controlled<T, Policy> create(Model* model, Arguments&&... arguments) {
        return createSized<T>(model, sizeof(T), [&](std::byte* storage) {
            return ::new (storage) T(std::forward<Arguments>(arguments)...);
        });
    }

    /// The same for an object that keeps more data behind itself. `construct(storage)` gets `size` bytes, constructs
    /// the T at their start and returns its address.
    template <class T, class Construct>
    [[nodiscard]] static Controlled<T, Policy> createSized(Model* model, std::size_t size, const Construct& construct) {
        static_assert(alignof(T) <= alignof(std::max_align_t));
        void* const memory = model ? model->allocate(objectOffset() + size, alignof(std::max_align_t)) : nullptr;
        if (!memory) {
            return {};
        }
        std::unique_ptr<Untyped, Destroyer> block(::new (memory) Untyped(model));
        T* const object = construct(storageOf(memory));
        block->m_Destroy = [](void* target) noexcept { static_cast<T*>(target)->~T(); };
        return {object, block.release()};
    }

    /// The block of an object that create() or createSized() has returned.
    static Untyped& of(const void* object) noexcept {
        void* const block = static_cast<std::byte*>(const_cast<void*>(object)) - objectOffset();
        return *static_cast<Untyped*>(block);
    }

private:
    static constexpr std::size_t objectOffset() { return alignUp(sizeof(Untyped)); }
    static std::byte* storageOf(void* block) { return static_cast<std::byte*>(block) + objectOffset(); }

    struct Destroyer {
        void operator()(Untyped* block) const noexcept { BlockControl::destroyBlock(block); }
    };

    explicit Untyped(Model* owner) : Policy(owner) {}
    ~Untyped() override {
        if (m_Destroy) {
            m_Destroy(storageOf(this));
        }
    }

    void (*m_Destroy)(void* object) noexcept = nullptr;  // null until the object has been constructed
};

}  // namespace control::inplacement

}  // namespace qo::core::memory
