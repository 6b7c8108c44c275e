#pragma once

#include <qo/base/log/Anchor.h>

#include <DltTender.pb.h>

#include <cstdint>
#include <memory>
#include <string_view>

namespace qo::base::log {

/// What every log record carries besides its content.
struct RecordHead {
    AnchorPtr anchor;
    int level;
    std::uint32_t timestamp;  // steady clock, 0.1 ms
    NDltTender::DltTender tender;
};

/// Receives all log records and writes them to an output. Install one with installLogger (see MessageLogger.h).
///
/// Make it thread-safe. It is called without any lock of the logging core.
class IMessageLogger {
public:
    virtual ~IMessageLogger() = default;

    /// Called before each record of a context that wants DLT output. Return quickly for a known anchor.
    virtual void registerContext(const AnchorPtr& anchor, int level, bool enabled) = 0;

    /// Tells the log's readers the name behind an id, the context's flags and the pattern that set them (may be empty).
    /// Return false if it couldn't be sent, to be called again with the next record.
    virtual bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) = 0;

    /// `summary` tells what a limiter has dropped since the last record; mostly empty.
    virtual void logText(const RecordHead& head, std::string_view text, std::string_view summary) = 0;

    virtual void logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) = 0;

    /// An already serialised message; `typeId` is the hash of its type's name.
    virtual void logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) = 0;

    /// Deliver the records that still wait, within about a second. Called before the process is aborted, for example.
    virtual void flush() {}

    /// Return false if a record logged now would be dropped, or only kept for later.
    virtual bool isDelivering() const { return true; }
};

}  // namespace qo::base::log
