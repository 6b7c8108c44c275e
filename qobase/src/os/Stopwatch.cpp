/*
 * Measures time on a POSIX clock in ticks of 10 microseconds, summed over several periods.
 * m_Elapsed holds the periods that stop() has closed, and m_StartTime marks the beginning of the
 * current one. Calling start() while running drops the time since the previous start.
 */
#include <qo/base/os/Stopwatch.h>

namespace qo::base::os {

namespace {

// Marks a clock that couldn't be obtained; now() then returns 0, and no time is added.
constexpr clockid_t noClock = -1;
constexpr std::uint64_t ticksPerSecond = 100'000;
// Must match ticksPerSecond: the two multiplied make one second in nanoseconds.
constexpr long nanosecondsPerTick = 10'000;

}  // namespace

Stopwatch::Stopwatch(clockid_t clock, Start start) : m_Clock(clock) {
    if (start == Start::now) {
        this->start();
    }
}

Stopwatch Stopwatch::ofProcess(pid_t process, Start start) {
    clockid_t clock = noClock;
    return Stopwatch(clock_getcpuclockid(process, &clock) == 0 ? clock : noClock, start);
}

Stopwatch Stopwatch::ofThread(pthread_t thread, Start start) {
    clockid_t clock = noClock;
    // A thread of 0 means the calling thread.
    return Stopwatch(pthread_getcpuclockid(thread != 0 ? thread : pthread_self(), &clock) == 0 ? clock : noClock,
                     start);
}

std::uint64_t Stopwatch::now() const {
    timespec time{};
    if (m_Clock == noClock || clock_gettime(m_Clock, &time) != 0) {
        return 0;
    }
    return static_cast<std::uint64_t>(time.tv_sec) * ticksPerSecond +
           static_cast<std::uint64_t>(time.tv_nsec / nanosecondsPerTick);
}

void Stopwatch::start() {
    m_StartTime = now();
    m_IsRunning = true;
}

void Stopwatch::stop() {
    // Must come before m_IsRunning is cleared, or getTicks() would leave out the current period.
    m_Elapsed = getTicks();
    m_IsRunning = false;
}

void Stopwatch::reset() {
    m_IsRunning = false;
    m_Elapsed = 0;
}

void Stopwatch::restart() {
    reset();
    start();
}

std::uint64_t Stopwatch::getTicks() const {
    const std::uint64_t end = m_IsRunning ? now() : 0;  // 0 too when the thread has ended meanwhile
    return m_Elapsed + (end > m_StartTime ? end - m_StartTime : 0);
}

std::uint32_t Stopwatch::getMilliseconds() const {
    // A millisecond has 100 ticks, and the 50 rounds to the nearest: 149 ticks give 1, 150 give 2.
    return static_cast<std::uint32_t>((getTicks() + 50) / 100);
}

double Stopwatch::getSeconds() const {
    return static_cast<double>(getTicks()) / ticksPerSecond;
}

}  // namespace qo::base::os
