#pragma once

#include <qo/base/log/IMessageLogger.h>

#include <atomic>
#include <cstddef>

namespace qo::base::log {

/// What all ways into the DLT world have in common. A protobuf message is compressed if that pays; what doesn't fit
/// into one record is cut into several, a message so that a reader can put it together again (see DltTender.proto).
class DltLogger : public IMessageLogger {
public:
    void logText(const RecordHead& head, std::string_view text, std::string_view summary) final;
    void logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) final;
    void logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) final;

protected:
    /// recordSize: the most bytes that the output takes at once.
    explicit DltLogger(std::size_t recordSize);

    /// These get what fits into one record.
    virtual void sendText(const RecordHead& head, std::string_view text, std::string_view summary) = 0;
    virtual void sendBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) = 0;

private:
    const std::size_t m_TextSize;
    const std::size_t m_ChunkSize;
    std::atomic<std::uint32_t> m_LastMessageId;
};

}  // namespace qo::base::log
