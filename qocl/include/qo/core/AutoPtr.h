#pragma once

#include <qo/core/memory/Control.h>
#include <qo/core/memory/InPlace.h>

#include <cstddef>
#include <type_traits>
#include <utility>

// Pointers that carry the control of their object; see memory/Control.h.
//
//     RefCountedPtr<Clock> clock = makeRefCounted<Clock>(resources.model, timeZone);
//     if (!clock) {
//         return false;  // no memory
//     }
//     AutoPtr<IClock> shared = clock;        // keeps the clock alive, too
//     AutoPtr<IClock> borrowed(&wallClock);  // keeps nothing alive
//
// They have no weak form: use makeShared() of Allocator.h for an object that others refer to weakly. As with
// std::shared_ptr, different pointers to one object may be used from different threads, but one pointer may not.
namespace qo::core {

namespace memory::pointer {

/// The implementation of AutoPtr and RefCountedPtr. Use one of those names.
template <class T, class Policy>
class Basic {
public:
    Basic() = default;
    Basic(std::nullptr_t) {}

    /// Only for AutoPtr: points to an object without ever destroying it.
    template <class Same = Policy, class = std::enable_if_t<std::is_same_v<Same, Control>>>
    explicit Basic(T* object) : m_Target{object, object ? &control::none::instance() : nullptr} {}

    /// Takes over a reference that is counted already: that of a new block, or one from detach().
    static Basic adopt(T* object, Policy* control) noexcept {
        Basic pointer;
        pointer.m_Target = {object, control};
        return pointer;
    }

    Basic(const Basic& other) noexcept : m_Target(other.m_Target) { acquireControl(m_Target.control); }
    Basic(Basic&& other) noexcept : m_Target(other.detach()) {}

    /// Converts to a base class or to const, and from RefCountedPtr to AutoPtr.
    template <class Other, class OtherPolicy,
              class = std::enable_if_t<std::is_convertible_v<Other*, T*> && std::is_base_of_v<Policy, OtherPolicy>>>
    Basic(Basic<Other, OtherPolicy> other) noexcept {
        const auto target = other.detach();
        m_Target = {target.object, target.control};
    }

    Basic& operator=(Basic other) noexcept {
        std::swap(m_Target, other.m_Target);
        return *this;
    }
    ~Basic() { releaseControl(m_Target.control); }

    T* get() const { return m_Target.object; }
    T* operator->() const { return get(); }
    std::add_lvalue_reference_t<T> operator*() const { return *get(); }
    explicit operator bool() const { return get() != nullptr; }

    /// Null if the pointer is empty.
    Policy* control() const { return m_Target.control; }

    /// Empties the pointer without releasing its reference. Give that to adopt() later.
    Controlled<T, Policy> detach() noexcept { return std::exchange(m_Target, {}); }

private:
    Controlled<T, Policy> m_Target;
};

namespace refcounted {

/// Shares the ownership of an object in a reference-counted block. Copying it is one atomic increment.
template <class T>
using RefCountedPtr = Basic<T, control::refcounted::Implementation>;

}  // namespace refcounted

}  // namespace memory::pointer

using memory::pointer::refcounted::RefCountedPtr;

/// Points to an object with any control, and owns it only if that control counts. Copying it is one virtual call.
template <class T>
using AutoPtr = memory::pointer::Basic<T, memory::Control>;

/// The control of a RefCountedPtr.
using RefCount = memory::control::refcounted::Implementation;

/// Constructs a T with one allocation from the model. If the model is null or has no memory, the result is empty and
/// the arguments are left as they were.
template <class T, class... Arguments>
RefCountedPtr<T> makeRefCounted(memory::Model* model, Arguments&&... arguments) {
    using Block = memory::control::inplacement::Untyped<RefCount>;
    const auto block = Block::create<T>(model, std::forward<Arguments>(arguments)...);
    return RefCountedPtr<T>::adopt(block.object, block.control);
}

/// The same for an object that keeps more data behind itself; see Untyped::createSized().
template <class T, class Construct>
RefCountedPtr<T> makeRefCountedSized(memory::Model* model, std::size_t size, const Construct& construct) {
    using Block = memory::control::inplacement::Untyped<RefCount>;
    const auto block = Block::createSized<T>(model, size, construct);
    return RefCountedPtr<T>::adopt(block.object, block.control);
}

}  // namespace qo::core
