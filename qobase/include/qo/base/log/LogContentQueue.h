#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/log/ILogStream.h>

#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Passes log records on to a stream while it is connected, and otherwise keeps the newest ones for it.
/// Any thread may call it; records leave in the order in which they came.
///
/// A stream's own thread logs too, and may for a moment hold the last reference to the queue. So whoever set the stream
/// takes it away again, with setStream(nullptr), before letting go of the queue.
class LogContentQueue {
public:
    /// A DLT message counts its length, four bytes of header included, in 16 bits. Longer records are lost.
    static constexpr std::size_t maxRecordSize = 65531;

    /// The oldest records go earlier than the capacity says when all together are larger than this.
    static constexpr std::size_t maxKeptSize = 16 * 1024 * 1024;

    /// capacity: how many records are kept.
    explicit LogContentQueue(unsigned capacity);
    ~LogContentQueue();

    LogContentQueue(const LogContentQueue&) = delete;
    LogContentQueue& operator=(const LogContentQueue&) = delete;

    /// The old stream is gone when this returns.
    void setStream(std::unique_ptr<ILogStream> stream);

    void write(std::string_view record);

    /// Called by a stream that has just become connected: reports what was kept and lost, and delivers it.
    void flushQueued();

    std::size_t queuedCount() const;
    bool isStreamConnected() const;

private:
    std::string takeOldest();

    ContextStandard m_Log;
    const std::size_t m_Capacity;

    /// Guards what follows, and lets one thread at a time into the stream. Recursive, because the application's
    /// callback behind a stream may log.
    mutable std::recursive_mutex m_Mutex;
    std::unique_ptr<ILogStream> m_Stream;
    std::deque<std::string> m_Kept;  // oldest first
    std::size_t m_KeptSize = 0;      // of all of them, in bytes
    unsigned m_Lost = 0;             // since the last flush
};

}  // namespace qo::base::log
