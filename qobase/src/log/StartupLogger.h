#pragma once

#include <qo/base/log/IMessageLogger.h>

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace qo::base::log {

/// Keeps the first records of the process until a message logger is installed, and forwards those that still arrive
/// afterwards. Thread-safe.
class StartupLogger final : public IMessageLogger {
public:
    /// `capacity` limits the records that are ever kept, not those kept at a time.
    explicit StartupLogger(std::size_t capacity) : m_Capacity(capacity) {}

    /// Hands everything kept to the new logger, in order. When it returns, further records go there directly.
    /// Records logged meanwhile queue up behind the older ones; the capacity keeps that from going on for ever.
    void replay(const std::shared_ptr<IMessageLogger>& logger);

    void registerContext(const AnchorPtr& anchor, int level, bool enabled) override;
    bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) override;
    void logText(const RecordHead& head, std::string_view text, std::string_view summary) override;
    void logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) override;
    void logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) override;
    bool isDelivering() const override { return false; }

private:
    struct Registration {
        int level;
        bool enabled;
    };
    struct Announcement {
        RecordHead head;  // without its anchor
        std::uint16_t mask;
        std::string pattern;
    };
    /// The latest that a context has said about itself.
    struct Introduction {
        std::optional<Registration> registration;
        std::optional<Announcement> announcement;
        void sendTo(IMessageLogger& logger, const AnchorPtr& anchor) const;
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

    void sendSummary(IMessageLogger& logger, std::size_t saved, std::uint32_t lost);
    std::deque<Record> takeRecords();
    void keep(const Record& record);
    /// Call with the mutex held.
    Introduction& introductionOf(const AnchorPtr& anchor);

    const std::size_t m_Capacity;

    /// Guards all below; never held while another logger works.
    std::mutex m_Mutex;
    std::map<AnchorPtr, Introduction> m_Introductions;  // replayed first; they don't count as records
    std::deque<Record> m_Records;
    std::size_t m_EverKept = 0;
    std::uint32_t m_Lost = 0;
    std::shared_ptr<IMessageLogger> m_Target;  // set when the replay begins
    bool m_IsReplayed = false;
};

}  // namespace qo::base::log
