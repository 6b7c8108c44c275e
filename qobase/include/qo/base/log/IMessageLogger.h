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

/// Where all log records end: the DLT library, the daemon or a stream. Install one with installLogger (see
/// MessageLogger.h).
///
/// Any thread may call any operation at any time, and holds no lock of the logging core then.
class IMessageLogger {
public:
    virtual ~IMessageLogger() = default;

    /// Comes before each record of a context that wants DLT output; a known anchor costs next to nothing.
    virtual void registerContext(const AnchorPtr& anchor, int level, bool enabled) = 0;

    /// Tells the log's readers the name behind an id, the context's flags and the pattern that set them (may be empty).
    /// False when it couldn't be sent: it then comes again.
    virtual bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) = 0;

    /// `summary` tells what a limiter has dropped since the last record; mostly empty.
    virtual void logText(const RecordHead& head, std::string_view text, std::string_view summary) = 0;

    virtual void logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) = 0;

    /// An already serialised message; `typeId` is the hash of its type's name.
    virtual void logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) = 0;
};

}  // namespace qo::base::log
