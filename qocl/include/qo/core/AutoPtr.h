#pragma once

#include <qo/core/memory/Control.h>
#include <qo/core/memory/InPlace.h>

#include <cstddef>
#include <type_traits>
#include <utility>

// Pointers that acquire and release the control of their object; see memory/Control.h.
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

namespace memory::pointer::refcounted {

using Block = control::inplacement::Untyped<control::refcounted::Implementation>;

/// Shares the ownership of an object in a reference-counted block. Copying it is one atomic increment.
///
/// It is one word wide, because the job that delivers a value to a subscriber holds two of them. It finds the control
/// in front of the object, so T must be the object's exact type: use an AutoPtr to point to a base class.
template <class T>
class RefCountedPtr {
public:
    RefCountedPtr() = default;
    RefCountedPtr(std::nullptr_t) {}

    /// Takes over a reference that is counted already: that of a new block, or one from detach().
    [[nodiscard]] static RefCountedPtr adopt(T* object) noexcept {
        RefCountedPtr pointer;
        pointer.m_Object = object;
        return pointer;
    }

    /// Adds a reference to an object that another reference keeps alive.
    static RefCountedPtr share(T& object) noexcept {
        Block::of(&object).acquire();
        return adopt(&object);
    }

    RefCountedPtr(const RefCountedPtr& other) noexcept : m_Object(other.m_Object) { acquireControl(control()); }
    RefCountedPtr(RefCountedPtr&& other) noexcept : m_Object(other.detach()) {}

    /// Converts to a pointer to const.
    template <class Mutable, class = std::enable_if_t<std::is_same_v<const Mutable, T>>>
    RefCountedPtr(RefCountedPtr<Mutable> other) noexcept : m_Object(other.detach()) {}

    RefCountedPtr& operator=(RefCountedPtr other) noexcept {
        std::swap(m_Object, other.m_Object);
        return *this;
    }
    ~RefCountedPtr() { releaseControl(control()); }

    T* get() const { return m_Object; }
    T* operator->() const { return m_Object; }
    T& operator*() const { return *m_Object; }
    explicit operator bool() const { return m_Object != nullptr; }

    /// Null if the pointer is empty.
    Block* control() const { return m_Object ? &Block::of(m_Object) : nullptr; }

    /// Empties the pointer without releasing its reference. Give the result to adopt() later.
    T* detach() noexcept { return std::exchange(m_Object, nullptr); }

private:
    T* m_Object = nullptr;
};

/// Constructs a T with one allocation from the model. If the model is null or has no memory, the result is empty and
/// the arguments are left as they were.
template <class T, class... Arguments>
RefCountedPtr<T> makeRefCounted(Model* model, Arguments&&... arguments) {
    return RefCountedPtr<T>::adopt(Block::create<T>(model, std::forward<Arguments>(arguments)...).object);
}

/// The same for an object that keeps more data behind itself; see Untyped::createSized().
template <class T, class Construct>
RefCountedPtr<T> makeRefCountedSized(Model* model, std::size_t size, const Construct& construct) {
    return RefCountedPtr<T>::adopt(Block::createSized<T>(model, size, construct).object);
}

}  // namespace memory::pointer::refcounted

using memory::pointer::refcounted::makeRefCounted;
using memory::pointer::refcounted::makeRefCountedSized;
using memory::pointer::refcounted::RefCountedPtr;

/// Points to an object with any control, and owns it only if that control counts. Copying it is one virtual call.
template <class T>
class AutoPtr {
    template <class Other>
    using IfConvertible = std::enable_if_t<std::is_convertible_v<Other*, T*>>;

public:
    AutoPtr() = default;
    AutoPtr(std::nullptr_t) {}

    /// Acquires the control. Both are null, or neither is.
    AutoPtr(T* object, memory::Control* control) noexcept : m_Object(object), m_Control(control) {
        memory::acquireControl(m_Control);
    }

    /// Points to an object without ever destroying it.
    explicit AutoPtr(T* object) : AutoPtr(object, object ? &memory::control::none::instance() : nullptr) {}

    AutoPtr(const AutoPtr& other) noexcept : AutoPtr(other.m_Object, other.m_Control) {}
    AutoPtr(AutoPtr&& other) noexcept { swap(other); }

    template <class Other, class = IfConvertible<Other>>
    AutoPtr(const AutoPtr<Other>& other) noexcept : AutoPtr(other.get(), other.control()) {}
    template <class Other, class = IfConvertible<Other>>
    AutoPtr(RefCountedPtr<Other> other) noexcept : m_Object(other.get()),
                                                   m_Control(other.control()) {
        other.detach();
    }

    AutoPtr& operator=(AutoPtr other) noexcept {
        swap(other);
        return *this;
    }
    ~AutoPtr() { memory::releaseControl(m_Control); }

    T* get() const { return m_Object; }
    T* operator->() const { return m_Object; }
    std::add_lvalue_reference_t<T> operator*() const { return *m_Object; }
    explicit operator bool() const { return m_Object != nullptr; }

    /// Null if the pointer is empty.
    memory::Control* control() const { return m_Control; }

private:
    void swap(AutoPtr& other) noexcept {
        std::swap(m_Object, other.m_Object);
        std::swap(m_Control, other.m_Control);
    }

    T* m_Object = nullptr;
    memory::Control* m_Control = nullptr;
};

}  // namespace qo::core
