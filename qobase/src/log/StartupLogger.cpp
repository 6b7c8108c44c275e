#include "StartupLogger.h"

#include "ContextName.h"
#include "Globals.h"

#include <qo/base/log/MessageLogger.h>
#include <qo/base/strings/Hash.h>

#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <exception>

namespace qo::base::log {

void StartupLogger::Text::sendTo(IMessageLogger& logger) const {
    logger.logText(head, text, summary);
}

void StartupLogger::Binary::sendTo(IMessageLogger& logger) const {
    logger.logBinary(head, typeId, data);
}

void StartupLogger::Waiting::sendTo(IMessageLogger& logger) const {
    for (const auto& [anchor, registration] : registrations) {
        logger.registerContext(anchor, registration.level, registration.enabled);
    }
    for (const auto& [anchor, announcement] : announcements) {
        logger.announceContext(announcement.head, announcement.mask, announcement.pattern);
    }
    for (const Record& record : records) {
        std::visit([&logger](const auto& kind) { kind.sendTo(logger); }, record);
    }
}

void StartupLogger::replay(const std::shared_ptr<IMessageLogger>& logger) {
    sendSummary(*logger);
    while (true) {
        Waiting waiting;
        {
            const std::lock_guard lock(m_Mutex);
            if (m_Waiting.isEmpty()) {
                m_Target = logger;
                return;
            }
            std::swap(waiting, m_Waiting);
        }
        waiting.sendTo(*logger);
    }
}

void StartupLogger::sendSummary(IMessageLogger& logger) {
    std::string text;
    {
        const std::lock_guard lock(m_Mutex);
        text = "Queue saved:" + std::to_string(m_Waiting.records.size()) + " lost:" + std::to_string(m_Lost) +
               " (startup)";
    }
    ContextImplementation& context =
        Globals::get().findContext(prepareContextName(typeid(StartupLogger).name()), flag::standardMask);
    context.ensureRegistered();
    const AnchorPtr anchor = context.getAnchor();
    if (getOutputFlags() & flag::dlt) {
        logger.registerContext(anchor, level::debug, true);
    }
    logger.logText({anchor, level::debug, getTimestamp(), makeTender()}, text, {});
}

void StartupLogger::keep(const Record& record) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        std::visit([&target](const auto& kind) { kind.sendTo(*target); }, record);
    } else if (m_Waiting.records.size() < m_Capacity) {
        m_Waiting.records.push_back(record);
    } else {
        ++m_Lost;
    }
}

void StartupLogger::registerContext(const AnchorPtr& anchor, int level, bool enabled) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        target->registerContext(anchor, level, enabled);
        return;
    }
    m_Waiting.registrations[anchor] = {level, enabled};
}

bool StartupLogger::announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        return target->announceContext(head, mask, pattern);
    }
    m_Waiting.announcements.insert_or_assign(head.anchor, Announcement{head, mask, std::string(pattern)});
    return true;
}

void StartupLogger::logText(const RecordHead& head, std::string_view text, std::string_view summary) {
    keep(Text{head, std::string(text), std::string(summary)});
}

// Serialised at once: the message may be gone when its turn comes.
void StartupLogger::logProtobuf(const RecordHead& head, const google::protobuf::MessageLite& message) {
    const std::string type = message.GetTypeName();
    std::string error;
    if (const std::size_t size = message.ByteSizeLong(); size >= getLogContainerMaxSize()) {
        error = "Can't serialize message of type \"" + type + "\", size error:" + std::to_string(size);
    } else if (!message.IsInitialized()) {
        error = "Can't serialize message of type \"" + type + "\" because it is missing required fields";
    } else {
        try {
            keep(Binary{head, strings::hashString(type), message.SerializeAsString()});
            return;
        } catch (const std::exception&) {
            error = "try/catch: Serialize message of type \"" + type +
                    "\" failed - message probably modified concurrently during serialization";
        }
    }
    RecordHead errorHead = head;
    errorHead.level = std::min<int>(head.level, level::warn);
    keep(Text{std::move(errorHead), std::move(error), {}});
}

void StartupLogger::logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) {
    keep(Binary{head, typeId, std::string(data)});
}

}  // namespace qo::base::log
