#pragma once

#include <qo/base/log/Context.h>
#include <qo/base/log/DltFormat.h>
#include <qo/base/log/ILogStream.h>

#include <chrono>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace qo::base::log {

/// Passes log records on to a stream while it is connected, and otherwise keeps the newest ones for it.
/// Records leave in the order in which they came. Thread-safe, except setStream.
///
/// Call setStream(nullptr) before you release a shared queue: the stream's thread logs too, so it could otherwise drop
/// the last reference and have to join itself.
class LogContentQueue {
public:
    /// A DLT message counts its length, four bytes of header included, in 16 bits. Longer records are lost.
    static constexpr std::size_t maxRecordSize = UINT16_MAX - dlt::startSize;

    /// The most bytes that are kept, whatever the capacity.
    static constexpr std::size_t maxKeptSize = 16 * 1024 * 1024;

    /// How long finish() waits.
    static constexpr std::chrono::seconds finishTimeout{1};

    /// `capacity` is the number of records that are kept.
    explicit LogContentQueue(unsigned capacity);
    ~LogContentQueue();

    LogContentQueue(const LogContentQueue&) = delete;
    LogContentQueue& operator=(const LogContentQueue&) = delete;

    /// Lets the old stream finish, and destroys it. Call it from one thread at a time.
    void setStream(std::shared_ptr<ILogStream> stream);

    void write(std::string_view record);

    /// Waits until the stream has delivered what was written, for finishTimeout at most.
    void finish();

    /// For a stream that has just connected: delivers the kept records, then logs how many were kept and lost.
    void flushQueued();

    std::size_t queuedCount() const;
    bool isStreamConnected() const;
    bool isStreamDelivering() const;

private:
    std::string takeOldest();

    const ContextStandard m_Log;
    const std::size_t m_Capacity;

    /// Guards what follows, and lets one thread at a time into the stream. Recursive, because the application's
    /// callback behind a stream may log.
    mutable std::recursive_mutex m_Mutex;
    std::shared_ptr<ILogStream> m_Stream;  // shared with those in finish()
    std::deque<std::string> m_Kept;        // oldest first
    std::size_t m_KeptSize = 0;            // of all of them, in bytes
    unsigned m_Lost = 0;                   // since the last flush
};

}  // namespace qo::base::log
