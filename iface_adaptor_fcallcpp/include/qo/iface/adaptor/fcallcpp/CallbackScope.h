#pragma once

#include <qo/comm/InterfaceType.h>

namespace qo::iface::adaptor::fcallcpp {

/// Marks the calling thread while the library runs the application's code with a lock held. Whoever would wait for that
/// lock asks here first, and refuses instead of waiting for itself. Scopes nest.
class CallbackScope {
public:
    /// Pass the interface when the code belongs to its implementation.
    explicit CallbackScope(const comm::InterfaceType* implemented = nullptr)
        : m_Implemented(implemented),
          m_Outer(s_Innermost) {
        s_Innermost = this;
    }
    CallbackScope(const CallbackScope&) = delete;
    CallbackScope& operator=(const CallbackScope&) = delete;
    ~CallbackScope() { s_Innermost = m_Outer; }

    /// Whether the calling thread is inside any scope.
    static bool isActive() { return s_Innermost != nullptr; }

    /// Whether the calling thread is inside a function of the implementation of this interface.
    static bool isInImplementationOf(const comm::InterfaceType& interface) {
        const CallbackScope* scope = s_Innermost;
        while (scope != nullptr && scope->m_Implemented != &interface) {
            scope = scope->m_Outer;
        }
        return scope != nullptr;
    }

private:
    static inline thread_local const CallbackScope* s_Innermost = nullptr;

    const comm::InterfaceType* const m_Implemented;
    const CallbackScope* const m_Outer;
};

}  // namespace qo::iface::adaptor::fcallcpp
