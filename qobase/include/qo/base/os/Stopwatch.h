#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <type_traits>

namespace qo::base::os {

/// Measures durations: the time that passes, or the time that a process or a thread spends on a processor. Counts in
/// ticks of 10 microseconds and adds up over several starts.
///
///     Stopwatch watch;  // runs
///     log.warn("need %.2fs", watch.getSeconds());
///
/// Use it from one thread at a time.
class Stopwatch {
public:
    enum class Start { now, later };

    explicit Stopwatch(Start start = Start::now) : Stopwatch(CLOCK_MONOTONIC, start) {}

    /// A process or thread that can't be found measures 0. Process 0 is this one, and thread 0 the calling one.
    static Stopwatch ofProcess(pid_t process, Start start = Start::now);
    static Stopwatch ofThread(pthread_t thread, Start start = Start::now);

    /// The number from currentThreadId() isn't a thread's handle: on 64 bits it is only half of one.
    template <typename Id, typename = std::enable_if_t<std::is_same_v<Id, std::uint32_t>>>
    static Stopwatch ofThread(Id thread, Start start = Start::now) = delete;

    void start();  // keeps the time of earlier runs that were stopped
    void stop();
    void reset();    // stops, and sets the time to 0
    void restart();  // reset() and start()

    std::uint64_t getTicks() const;
    std::uint32_t getMilliseconds() const;  // rounded
    double getSeconds() const;

private:
    Stopwatch(clockid_t clock, Start start);
    std::uint64_t now() const;

    clockid_t m_Clock;
    bool m_IsRunning = false;
    std::uint64_t m_StartTime = 0;
    std::uint64_t m_Elapsed = 0;  // in earlier runs
};

}  // namespace qo::base::os
