#pragma once

#include <string_view>

namespace qo::base::log {

/// A place where log records go: a file, a callback, peers over TCP. LogContentQueue owns it and calls it, one call at
/// a time. A record is the body of one DLT message, from the ECU id on; the stream adds what its kind of frame needs.
class ILogStream {
public:
    virtual ~ILogStream() = default;

    /// Whether a record written now would be delivered. A stream that becomes connected later calls
    /// LogContentQueue::flushQueued() from its own thread.
    virtual bool isConnected() const = 0;

    /// Never waits for a slow reader, except where the configuration asks for it.
    virtual void write(std::string_view record) = 0;
};

}  // namespace qo::base::log
