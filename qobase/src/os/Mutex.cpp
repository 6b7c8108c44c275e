/*
 * Waits for a pthread mutex for a limited time, by turning the milliseconds into the absolute time
 * that pthread_mutex_timedlock() expects.
 */
#include <qo/base/os/Mutex.h>

#include <ctime>

namespace qo::base::os {

bool Mutex::timedLock(std::uint32_t milliseconds) noexcept {
    timespec deadline{};
    if (clock_gettime(CLOCK_REALTIME, &deadline) != 0) {
        return false;
    }
    constexpr long second = 1'000'000'000;
    // With 1500 ms at 0.7 s past a second, tv_nsec reaches 1'200'000'000: one second is carried
    // and 200'000'000 stays.
    deadline.tv_nsec += static_cast<long>(milliseconds % 1000) * 1'000'000;
    deadline.tv_sec += static_cast<std::time_t>(milliseconds / 1000) + deadline.tv_nsec / second;
    deadline.tv_nsec %= second;
    return pthread_mutex_timedlock(&m_Mutex, &deadline) == 0;
}

}  // namespace qo::base::os
