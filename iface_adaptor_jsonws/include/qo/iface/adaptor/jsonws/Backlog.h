#pragma once

#include <qo/iface/adaptor/jsonws/IEndpoint.h>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

namespace qo::iface::adaptor::jsonws {

/// How much of what peers sent may wait for the application, in bytes. A message counts with the size of its text or
/// with the memory of its record, whichever is more.
struct BacklogLimits {
    std::size_t usual = 4 * 1024 * 1024;    // of one peer
    std::size_t utmost = 48 * 1024 * 1024;  // of one peer that owes an answer, or whose messages are few and large
    std::size_t ofAll = 96 * 1024 * 1024;   // of all peers, those that have left included

    /// How long reading pauses before that is logged, and before it goes on to find an answer.
    std::chrono::milliseconds patience{2000};
};

/// Counts the values and requests of one peer that the application hasn't finished with, and decides whether more is
/// read from that peer.
///
/// Reading pauses at the usual limit. While the peer owes an answer it goes on to the utmost limit, because the
/// application may be waiting for that answer, which is behind the rest. If the application takes nothing even then,
/// for as long as the patience lasts, reading goes on to find the answer, and values and requests are refused.
///
/// Call mayRead, takeLongPause and admit on the connection's thread; the rest is thread-safe.
class Backlog : public std::enable_shared_from_this<Backlog> {
public:
    enum class Kind { Value, Request };

    /// Counts one message for as long as it lives.
    class Share {
    public:
        Share(std::shared_ptr<Backlog> backlog, Kind kind, std::size_t size);
        Share(const Share&) = delete;
        Share& operator=(const Share&) = delete;
        ~Share();

        /// Call it on the connection's thread with the memory of the message's record, once that has been read.
        void raiseTo(std::size_t size);

    private:
        const std::shared_ptr<Backlog> m_Backlog;
        const Kind m_Kind;
        std::size_t m_Size;
    };
    using Entry = std::shared_ptr<Share>;

    /// What waits while reading pauses.
    struct Pause {
        std::size_t values;
        std::size_t requests;
        std::size_t bytes;
        std::size_t bytesOfAll;
    };

    using Total = std::shared_ptr<std::atomic<std::size_t>>;

    Backlog(std::shared_ptr<IMessageQueue> queue, const BacklogLimits& limits, Total total);

    /// After false, the queue is told to resume when a part of the backlog has gone.
    bool mayRead(bool isAnswerOwed);

    /// Call it after mayRead has returned false. Gives a result once for each pause that outlasts the patience.
    std::optional<Pause> takeLongPause();

    /// Counts a message with a text of this size. Null if it has to be refused.
    [[nodiscard]] Entry admit(Kind kind, std::size_t size);

    /// Makes a connection that pauses ask mayRead again.
    void resume();

private:
    using Clock = std::chrono::steady_clock;

    void add(std::size_t bytes);
    bool isStalled(std::size_t count);

    const std::shared_ptr<IMessageQueue> m_Queue;
    const BacklogLimits m_Limits;
    const Total m_Total;

    std::atomic<std::size_t> m_Bytes{0};
    std::atomic<std::size_t> m_Count{0};
    std::atomic<std::size_t> m_Requests{0};     // of that count
    std::atomic<std::size_t> m_ResumeBelow{0};  // a count; 0 while reading doesn't pause

    // The connection's thread alone.
    std::size_t m_CountWhenFull = SIZE_MAX;  // SIZE_MAX while there is space
    Clock::time_point m_FullSince;           // with that count
    bool m_HasStalled = false;               // until the backlog is usual again
    bool m_IsRefusing = false;
    std::optional<Clock::time_point> m_PausedSince;
    bool m_IsPauseReported = false;
};

}  // namespace qo::iface::adaptor::jsonws
