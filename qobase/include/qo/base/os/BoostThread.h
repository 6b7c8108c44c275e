#pragma once

#include <qo/base/log/Context.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

namespace qo::base::os {

/// A named thread that calls one function again and again, until it returns false or the thread is stopped. An
/// exception from the function is logged, and the function is called again a second later.
///
///     BoostThread thread("receiver");
///     thread.start([&] { return socket.receive(); }, [&] { socket.shutDown(); });
///     thread.stop();
///
/// Thread-safe. Don't destroy it from its own thread. It runs on std::thread; the name is the one that the log's
/// context patterns know.
class BoostThread {
public:
    /// The name appears in the log and, shortened by systemThreadName, in the operating system's tools.
    explicit BoostThread(std::string name);

    /// Stops the thread.
    ~BoostThread();

    /// `function` returns true to be called again. `stopFunction` runs inside stop(), to wake a function that blocks;
    /// it may be empty. Stop or join an earlier run first. Throws std::system_error if the system has no thread left.
    void start(std::function<bool()> function, std::function<void()> stopFunction = {});

    /// Requests the stop, calls the stop function and joins. Does nothing if the thread isn't running.
    void stop();

    /// Waits for the thread's end. Returns at once on the thread itself.
    void join();

    /// True from start() until the thread has been joined.
    bool isRunning() const;
    bool isStopRequested() const;
    const std::string& name() const { return m_Name; }

private:
    void worker(const std::function<bool()>& function);
    void callGuarded(const char* functionName, const std::function<void()>& function);
    void joinSilently();

    const std::string m_Name;
    const log::ContextStandard m_Log;

    std::mutex m_JoinMutex;  // guards m_Thread; taken before m_Mutex
    std::thread m_Thread;

    mutable std::mutex m_Mutex;  // guards what follows
    std::thread::id m_Id;        // of no thread while it isn't running
    std::function<void()> m_StopFunction;
    bool m_IsStopRequested = false;
    std::condition_variable m_StopRequested;
};

}  // namespace qo::base::os
