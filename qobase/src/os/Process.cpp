#include <qo/base/os/Process.h>

#include <pthread.h>
#include <unistd.h>

#include <atomic>

namespace qo::base::os {

// Cached, since the system call costs as much as the rest of a log record.
std::uint32_t currentProcessId() {
    static std::atomic<pid_t> id{getpid()};
    [[maybe_unused]] static const int followsForks = pthread_atfork(nullptr, nullptr, [] { id = getpid(); });
    return static_cast<std::uint32_t>(id.load(std::memory_order_relaxed));
}

std::string stackTrace() {
    return "Creating callstack dump not implemented\n";
}

}  // namespace qo::base::os
