#pragma once

#include <chrono>
#include <string_view>

namespace qo::base::log {

/// A destination of log records: a file, a callback, peers over TCP. A record is the body of one DLT message, from the
/// ECU id on; the stream frames it. A LogContentQueue owns the stream and serialises all calls but finish.
class ILogStream {
public:
    virtual ~ILogStream() = default;

    /// Whether a record written now would be delivered. When that becomes true, call LogContentQueue::flushQueued().
    virtual bool isConnected() const = 0;

    /// True for a stream that delivers nothing and still counts as connected, so that no records are kept for it.
    virtual bool isDropping() const { return false; }

    /// Don't wait for a slow reader, unless the configuration asks for it.
    virtual void write(std::string_view record) = 0;

    /// Deliver what waits, within `timeout`. Called before the stream is destroyed or the process is aborted, for
    /// example: from any thread, and while records may still be written.
    virtual void finish(std::chrono::milliseconds /*timeout*/) {}
};

}  // namespace qo::base::log
