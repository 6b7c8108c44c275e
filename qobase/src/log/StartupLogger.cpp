#include "StartupLogger.h"

#include "ContextName.h"
#include "Globals.h"

#include <qo/base/log/MessageLogger.h>
#include <qo/base/strings/Hash.h>

#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <exception>

namespace qo::base::log {

bool StartupLogger::Announcement::sendTo(IMessageLogger& logger) const {
    return logger.announceContext(head, mask, pattern);
}

bool StartupLogger::Text::sendTo(IMessageLogger& logger) const {
    logger.logText(head, text, summary);
    return true;
}

bool StartupLogger::Binary::sendTo(IMessageLogger& logger) const {
    logger.logBinary(head, typeId, data);
    return true;
}

void StartupLogger::replay(const std::shared_ptr<IMessageLogger>& logger) {
    sendSummary(*logger);
    while (true) {
        std::map<AnchorPtr, Registration> registrations;
        std::deque<Record> records;
        {
            std::lock_guard lock(m_Mutex);
            if (m_Registrations.empty() && m_Records.empty()) {
                m_Target = logger;
                return;
            }
            registrations.swap(m_Registrations);
            records.swap(m_Records);
        }
        for (const auto& [anchor, registration] : registrations) {
            logger->registerContext(anchor, registration.level, registration.enabled);
        }
        for (const Record& record : records) {
            send(*logger, record);
        }
    }
}

void StartupLogger::sendSummary(IMessageLogger& logger) {
    std::string text;
    {
        std::lock_guard lock(m_Mutex);
        text = "Queue saved:" + std::to_string(m_Records.size()) + " lost:" + std::to_string(m_Lost) + " (startup)";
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

bool StartupLogger::send(IMessageLogger& logger, const Record& record) {
    return std::visit([&logger](const auto& kind) { return kind.sendTo(logger); }, record);
}

bool StartupLogger::keep(Record record) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        return send(*target, record);
    }
    if (m_Records.size() >= m_Capacity) {
        ++m_Lost;
        return false;
    }
    m_Records.push_back(std::move(record));
    return true;
}

void StartupLogger::registerContext(const AnchorPtr& anchor, int level, bool enabled) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        target->registerContext(anchor, level, enabled);
        return;
    }
    m_Registrations[anchor] = {level, enabled};
}

bool StartupLogger::announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) {
    return keep(Announcement{head, mask, std::string(pattern)});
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
