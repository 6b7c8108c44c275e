#pragma once

#include <qo/base/log/IMessageLogger.h>

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <variant>

namespace qo::base::log {

/// Keeps the first records of the process until a real message logger is installed, and passes on to that one what
/// still comes afterwards.
class StartupLogger final : public IMessageLogger {
public:
    explicit StartupLogger(std::size_t capacity) : m_Capacity(capacity) {}

    /// Hands everything kept to the new logger, in order. When it returns, further records go there directly.
    void replay(const std::shared_ptr<IMessageLogger>& logger);

    void registerContext(const AnchorPtr& anchor, int level, bool enabled) override;
    bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) override;
    void logText(const RecordHead& head, std::string_view text, std::string_view summary) override;
    void logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) override;
    void logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) override;

private:
    struct Registration {
        int level;
        bool enabled;
    };
    struct Announcement {
        RecordHead head;
        std::uint16_t mask;
        std::string pattern;
    };
    struct Text {
        RecordHead head;
        std::string text;
        std::string summary;
        void sendTo(IMessageLogger& logger) const;
    };
    struct Binary {
        RecordHead head;
        std::uint32_t typeId;
        std::string data;
        void sendTo(IMessageLogger& logger) const;
    };
    using Record = std::variant<Text, Binary>;

    /// What waits for the real logger.
    struct Waiting {
        /// The last of each context. They go first and take no room from the records.
        std::map<AnchorPtr, Registration> registrations;
        std::map<AnchorPtr, Announcement> announcements;
        std::deque<Record> records;

        bool isEmpty() const { return registrations.empty() && announcements.empty() && records.empty(); }
        void sendTo(IMessageLogger& logger) const;
    };

    void sendSummary(IMessageLogger& logger);
    void keep(const Record& record);

    const std::size_t m_Capacity;

    /// Guards all below; never held while another logger works.
    std::mutex m_Mutex;
    Waiting m_Waiting;
    std::uint32_t m_Lost = 0;
    std::shared_ptr<IMessageLogger> m_Target;  // set once nothing is left to replay
};

}  // namespace qo::base::log
