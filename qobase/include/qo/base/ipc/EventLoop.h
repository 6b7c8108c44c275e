#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/os/BoostThread.h>

#include <boost/asio/io_context.hpp>

#include <chrono>
#include <functional>

namespace qo::base::ipc {

/// The thread of a socket adapter, and the Asio context that it serves. An exception from a handler is logged, and the
/// loop goes on: so let a handler start the next operation before it calls foreign code.
///
/// Call start and stop from one thread at a time, and not from the loop's own.
class EventLoop {
public:
    /// The thread is named like the log context.
    explicit EventLoop(const log::Context& log);

    boost::asio::io_context& context() { return m_Context; }

    /// `begin` is the first thing that runs on the thread, `end` the last: let it cancel all operations. If the
    /// system has no thread left, that is logged and nothing runs.
    void start(std::function<void()> begin, std::function<void()> end);
    void stop() { m_Thread.stop(); }
    bool isRunning() const { return m_Thread.isRunning(); }

    /// Waits until `condition` holds, or for `timeout`. The condition is tested on the loop's thread whenever no
    /// handler is ready, possibly still after the time-out. Thread-safe. Always times out on the loop's thread, or if a
    /// later call replaces the condition.
    void waitUntil(std::function<bool()> condition, std::chrono::milliseconds timeout);

private:
    void run(const std::function<void()>& begin, const std::function<void()>& end);
    void serve();
    void callGuarded(const std::function<void()>& function) const;

    const log::Context m_Log;
    boost::asio::io_context m_Context{1};
    std::function<bool()> m_WhenIdle;  // until it returns true; the loop's thread alone
    os::BoostThread m_Thread;          // last: it uses the others
};

}  // namespace qo::base::ipc
