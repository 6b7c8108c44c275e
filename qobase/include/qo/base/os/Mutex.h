#pragma once

#include <pthread.h>

#include <cstdint>
#include <mutex>

namespace qo::base::os {

/// A recursive mutex that works from the first static initialiser to the last destructor of the process: it needs no
/// construction at run time and is never destroyed. Reports failures by result codes and never throws.
///
///     const Mutex::ScopedLock lock(m_Mutex);
class Mutex {
public:
    using ScopedLock = std::lock_guard<Mutex>;

    constexpr Mutex() noexcept = default;
    constexpr explicit Mutex(const char* /*name*/) noexcept {}  // the name is for the reader of the code
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    /// Both return the operating system's result code, 0 for success. Unlock as often as locked.
    int lock() noexcept { return pthread_mutex_lock(&m_Mutex); }
    int unlock() noexcept { return pthread_mutex_unlock(&m_Mutex); }

    /// False if the mutex wasn't free in time. Goes by the real-time clock: setting that moves the deadline.
    [[nodiscard]] bool timedLock(std::uint32_t milliseconds) noexcept;

private:
    pthread_mutex_t m_Mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

}  // namespace qo::base::os
