#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// What happened on one side, in order, to be waited for. From any thread.
class Events {
public:
    /// May act on an event where it happens; set while nothing happens.
    std::function<void(const std::string&)> hook;

    void add(const std::string& event) {
        {
            const std::lock_guard lock(m_Mutex);
            m_Events.push_back(event);
            m_Added.notify_all();
        }
        if (hook) {
            hook(event);
        }
    }

    /// The oldest event; "nothing" when none comes.
    std::string next() {
        std::unique_lock lock(m_Mutex);
        if (!m_Added.wait_for(lock, patience, [this] { return !m_Events.empty(); })) {
            return "nothing";
        }
        auto event = std::move(m_Events.front());
        m_Events.erase(m_Events.begin());
        return event;
    }

    /// Forgets all up to the first such event, which has to come.
    void waitFor(const std::string& event) {
        std::unique_lock lock(m_Mutex);
        auto found = m_Events.end();
        EXPECT_TRUE(m_Added.wait_for(lock, patience, [&] {
            found = std::find(m_Events.begin(), m_Events.end(), event);
            return found != m_Events.end();
        })) << event;
        m_Events.erase(m_Events.begin(), found == m_Events.end() ? found : found + 1);
    }

    /// All that happened so far, without waiting.
    std::vector<std::string> take() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Events, {});
    }
    bool empty() const {
        const std::lock_guard lock(m_Mutex);
        return m_Events.empty();
    }

private:
    static constexpr std::chrono::seconds patience{30};

    mutable std::mutex m_Mutex;  // guards the events
    std::condition_variable m_Added;
    std::vector<std::string> m_Events;
};
