#pragma once

#include "DltLogger.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace qo::base::log {

/// Hands all records to the DLT user library, which finds the daemon by itself. The library is shared with the rest of
/// the process: this class unregisters only its own contexts. Thread-safe.
class DltLibraryLogger final : public DltLogger {
public:
    /// externalLevels: the daemon's configuration says which levels the contexts have, not ours.
    DltLibraryLogger(const std::string& applicationId, const std::string& description, bool externalLevels);
    ~DltLibraryLogger() override;

    void registerContext(const AnchorPtr& anchor, int level, bool enabled) override;
    bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) override;

    /// False until the DLT library has heard from a daemon, which takes a moment.
    bool isDelivering() const override;

private:
    class Registration;
    class Message;

    /// Null for a context that wants no DLT output.
    static std::shared_ptr<Registration> findRegistration(const Anchor& anchor);

    template <class Write>
    void send(const RecordHead& head, Write write);
    void sendText(const RecordHead& head, std::string_view text, std::string_view summary) override;
    void sendBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) override;

    const bool m_HasExternalLevels;

    /// Guards what follows, and the building of a message.
    std::mutex m_Mutex;
    std::map<std::string, std::shared_ptr<Registration>> m_Registrations;  // by context id
    std::unique_ptr<Registration> m_Announcements;
};

}  // namespace qo::base::log
