#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <thread>
#include <vector>

/// Threads with names, for the agents. Failures are reported by the result: nothing throws or logs. The functions are
/// thread-safe; use an object from one thread at a time.
namespace qo::core::thread {

bool sleep(std::uint32_t milliseconds);
void yield();

/// The number by which the operating system's tools show the calling thread.
pid_t kernelThreadId();

/// The name that the operating system has. On failure the first gives "noname", the second leaves `name` as it is.
bool readName(pthread_t thread, std::string& name);
bool readCurrentName(std::string& name);

/// Fails for more than 15 characters.
bool setName(pthread_t thread, const std::string& name);

namespace pthread {

/// Owns a thread from create() to join() or detach(). The destructor detaches.
class Thread {
public:
    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    ~Thread() { detach(); }

    void swap(Thread& other) noexcept { m_Thread.swap(other.m_Thread); }
    bool isValid() const { return m_Thread.joinable(); }

    /// False if it owns a thread already, or none can be created. The name is shortened by
    /// base::os::systemThreadName().
    bool create(std::function<void()> body, const std::string& name = {});

    /// False without a thread. A thread that joins itself is detached instead, and gets false.
    bool join();
    bool detach();

    /// Leaves `name` as it is on failure.
    bool readName(std::string& name);

private:
    std::thread m_Thread;
};

}  // namespace pthread

/// A fixed number of threads. Create them in the order of their indexes.
class ThreadPool {
public:
    explicit ThreadPool(std::size_t count) : m_Threads(count) {}

    std::size_t size() const { return m_Threads.size(); }
    pthread::Thread& operator[](std::size_t index) { return m_Threads[index]; }
    bool isStarted() const { return !m_Threads.empty() && m_Threads.back().isValid(); }

    /// These handle every thread, and return false if one failed.
    bool joinAll();
    bool detachAll();

    /// "name#1" for index 0, and so on; the name alone in a pool of one.
    static std::string threadName(const std::string& name, std::size_t index, std::size_t count);

private:
    std::vector<pthread::Thread> m_Threads;
};

}  // namespace qo::core::thread
