#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace qo::core {

/// Base of objects that several owners share through Ref. The last Ref deletes the object, on whatever thread it goes.
class Counted {
public:
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    template <class T>
    friend class Ref;

    void acquire() const noexcept { m_Uses.fetch_add(1, std::memory_order_relaxed); }
    void release() const noexcept {
        if (m_Uses.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }

    mutable std::atomic<std::uint32_t> m_Uses{0};
};

/// A counted handle to a Counted object: one pointer wide, no allocation of its own.
template <class T>
class Ref {
public:
    Ref() = default;
    explicit Ref(T* object) noexcept : m_Object(object) { acquire(); }
    Ref(const Ref& other) noexcept : m_Object(other.m_Object) { acquire(); }
    Ref(Ref&& other) noexcept : m_Object(std::exchange(other.m_Object, nullptr)) {}
    template <class U>
    Ref(Ref<U> other) noexcept : m_Object(other.detach()) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(m_Object, other.m_Object);
        return *this;
    }
    ~Ref() {
        if (m_Object) {
            static_cast<const Counted*>(m_Object)->release();
        }
    }

    T* get() const noexcept { return m_Object; }
    T& operator*() const noexcept { return *m_Object; }
    T* operator->() const noexcept { return m_Object; }
    explicit operator bool() const noexcept { return m_Object != nullptr; }

    /// Gives the pointer and its count away; adopt() takes them back.
    T* detach() noexcept { return std::exchange(m_Object, nullptr); }
    static Ref adopt(T* object) noexcept {
        Ref ref;
        ref.m_Object = object;
        return ref;
    }

private:
    void acquire() const noexcept {
        if (m_Object) {
            static_cast<const Counted*>(m_Object)->acquire();
        }
    }

    T* m_Object = nullptr;
};

}  // namespace qo::core
