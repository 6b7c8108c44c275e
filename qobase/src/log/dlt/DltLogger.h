#pragma once

#include <qo/base/log/IMessageLogger.h>

#include <atomic>
#include <cstddef>

namespace qo::base::log {

/// Base of the message loggers that write DLT. Compresses a protobuf message if that pays, and cuts what doesn't fit
/// into one record into several; the pieces of a message are numbered (see DltTender.proto). Thread-safe.
class DltLogger : public IMessageLogger {
public:
    /// What a record needs for itself, and some content. Smaller sizes count as this one.
    static constexpr std::uint16_t minimumSize = 500;

    void logText(const RecordHead& head, std::string_view text, std::string_view summary) final;
    void logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) final;
    void logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) final;

protected:
    /// recordSize: the most bytes that the output takes at once.
    explicit DltLogger(std::size_t recordSize);

    /// Called with no more than fits into one record.
    virtual void sendText(const RecordHead& head, std::string_view text, std::string_view summary) = 0;
    virtual void sendBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) = 0;

private:
    const std::size_t m_TextSize;
    const std::size_t m_ChunkSize;
    std::atomic<std::uint32_t> m_LastMessageId;
};

}  // namespace qo::base::log
