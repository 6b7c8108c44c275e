#pragma once

#include <qo/core/memory/Model.h>

#include <atomic>
#include <cstdint>

namespace qo::core::memory {

/// Decides when an object is destroyed. A pointer to the object (see AutoPtr.h) calls the control's acquire() when
/// it is copied, and its release() when it is destroyed. There are four policies:
///
///     control::refcounted   the last release() destroys the object
///     control::explicit_    whoever holds the object at the end of its work calls destroy()
///     control::unique       the object's only owner calls destroy()
///     control::none         the object is never destroyed through a pointer
///
/// InPlace.h creates an object together with its control.
class Control {
public:
    Control(const Control&) = delete;
    Control& operator=(const Control&) = delete;
    virtual ~Control() = default;

    virtual void acquire() noexcept {}
    virtual void release() noexcept {}

    /// The name of the policy, such as "memory::control::RefCounted".
    virtual const char* getName() const = 0;

    /// Zero for the policies that don't count.
    virtual std::uint32_t getUseCount() const { return 0; }

protected:
    Control() = default;
};

namespace control {

/// Base of the controls that are at the start of a block from a model.
class BlockControl : public Control {
public:
    /// If the owner is null, the memory isn't freed when the block is destroyed.
    explicit BlockControl(Model* owner) : m_Owner(owner) {}

    /// For the policies. Destroys the control and its object, then returns the block to its owner. Ignores null.
    static void destroyBlock(BlockControl* control) noexcept;

private:
    Model* const m_Owner;  // outlives its blocks
};

namespace refcounted {

/// Starts with a count of one. Thread-safe: the thread that releases the last reference destroys the object.
class Implementation : public BlockControl {
public:
    using BlockControl::BlockControl;

    void acquire() noexcept final { m_UseCount.fetch_add(1, std::memory_order_relaxed); }
    void release() noexcept final {
        if (m_UseCount.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            destroyBlock(this);
        }
    }
    const char* getName() const final { return "memory::control::RefCounted"; }
    std::uint32_t getUseCount() const final { return m_UseCount; }

private:
    std::atomic<std::uint32_t> m_UseCount{1};
};

}  // namespace refcounted

namespace explicit_ {

class Implementation : public BlockControl {
public:
    using BlockControl::BlockControl;
    const char* getName() const final { return "memory::control::Explicit"; }
};

/// Call it exactly once. Ignores null.
inline void destroy(Implementation* control) noexcept {
    BlockControl::destroyBlock(control);
}

}  // namespace explicit_

namespace unique {

class Implementation : public BlockControl {
public:
    using BlockControl::BlockControl;
    const char* getName() const final { return "memory::control::Unique"; }
};

/// Call it exactly once. Ignores null.
inline void destroy(Implementation* control) noexcept {
    BlockControl::destroyBlock(control);
}

/// The process-wide control for objects whose only owner keeps them outside a block.
Control& instance();

}  // namespace unique

namespace none {

class Implementation final : public Control {
public:
    const char* getName() const override { return "memory::control::None"; }
};

/// The process-wide control for objects that are reached through a raw pointer.
Control& instance();

}  // namespace none

}  // namespace control

/// These two ignore null. They are templates so that a reference count is changed without a virtual call.
template <class Policy>
void acquireControl(Policy* control) noexcept {
    if (control) {
        control->acquire();
    }
}
template <class Policy>
void releaseControl(Policy* control) noexcept {
    if (control) {
        control->release();
    }
}

}  // namespace qo::core::memory
