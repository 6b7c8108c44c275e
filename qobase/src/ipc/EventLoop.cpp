#include <qo/base/ipc/EventLoop.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>

#include <exception>
#include <future>
#include <memory>
#include <system_error>
#include <utility>

namespace qo::base::ipc {

EventLoop::EventLoop(const log::Context& log) : m_Log(log), m_Thread(log.getName()) {}

void EventLoop::start(std::function<void()> begin, std::function<void()> end) {
    m_Context.restart();
    try {
        m_Thread.start(
            [this, begin = std::move(begin), end = std::move(end)] {
                run(begin, end);
                return false;
            },
            [this] { m_Context.stop(); });
    } catch (const std::system_error& error) {
        m_Log.error("Can't start the thread: %s", error.what());
    }
}

void EventLoop::run(const std::function<void()>& begin, const std::function<void()>& end) {
    const auto work = boost::asio::make_work_guard(m_Context);
    callGuarded(begin);
    while (!m_Context.stopped()) {
        callGuarded([this] { serve(); });
    }
    callGuarded(end);
    // The handlers of the cancelled operations hold the connections, and must not be left for the next start.
    m_Context.restart();
    callGuarded([this] { m_Context.poll(); });
}

void EventLoop::serve() {
    m_Context.run_one();
    if (m_WhenIdle) {
        m_Context.poll();
        if (m_WhenIdle()) {
            m_WhenIdle = nullptr;
        }
    }
}

void EventLoop::callGuarded(const std::function<void()>& function) const {
    try {
        function();
    } catch (const std::exception& exception) {
        m_Log.error("IOService: %s", exception.what());
    } catch (...) {
        m_Log.error("IOService: unknown exception");
    }
}

void EventLoop::waitUntil(std::function<bool()> condition, std::chrono::milliseconds timeout) {
    if (!isRunning()) {
        return;
    }
    const auto reached = std::make_shared<std::promise<void>>();
    const std::future<void> future = reached->get_future();
    const auto test = [condition = std::move(condition), reached] {
        const bool holds = condition();
        if (holds) {
            reached->set_value();
        }
        return holds;
    };
    boost::asio::post(m_Context, [this, test] { m_WhenIdle = test; });
    future.wait_for(timeout);
}

}  // namespace qo::base::ipc
