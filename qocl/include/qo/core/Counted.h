#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>

namespace qo::core {

/// Base of reference-counted objects; see Ref. The last Ref deletes the object, on any thread. Counting is thread-safe.
class Counted {
public:
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    friend void intrusive_ptr_add_ref(const Counted* object) noexcept {
        object->m_Uses.fetch_add(1, std::memory_order_relaxed);
    }
    friend void intrusive_ptr_release(const Counted* object) noexcept {
        if (object->m_Uses.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete object;
        }
    }

    mutable std::atomic<std::uint32_t> m_Uses{0};
};

/// A counted handle to a Counted object: one pointer wide, no allocation of its own.
template <class T>
using Ref = boost::intrusive_ptr<T>;

/// Wraps a pointer from Ref::detach() without counting it again.
template <class T>
Ref<T> adopt(T* object) noexcept {
    return Ref<T>(object, false);
}

}  // namespace qo::core
