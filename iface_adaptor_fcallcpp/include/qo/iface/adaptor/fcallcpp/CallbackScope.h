#pragma once

namespace qo::iface::adaptor::fcallcpp {

/// Marks a thread of the application on which the library calls back while it holds a lock: a listener's first
/// onAvailable, and an implementation's addListener. Ending the deployment there would wait for that lock for ever.
class CallbackScope {
public:
    CallbackScope() { ++s_Depth; }
    CallbackScope(const CallbackScope&) = delete;
    CallbackScope& operator=(const CallbackScope&) = delete;
    ~CallbackScope() { --s_Depth; }

    /// Whether the calling thread is inside such a callback.
    static bool isActive() { return s_Depth != 0; }

private:
    static inline thread_local int s_Depth = 0;
};

}  // namespace qo::iface::adaptor::fcallcpp
