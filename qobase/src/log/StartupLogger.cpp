/*
 * Buffers log calls that arrive before a real logger exists and passes them on once replay() names
 * one. Text, binary and protobuf records go through keep(), which queues them, counts them as lost
 * or forwards them. Context registrations and announcements wait in a map keyed by anchor and go
 * out ahead of the queue. Setting m_Target makes new introductions bypass this class at once,
 * while records do so only after takeRecords() has found the queue empty. The mutex is released
 * before the target is called, so a target that logs back in here doesn't deadlock.
 */
#include "StartupLogger.h"

#include "Globals.h"

#include <qo/base/log/ContextName.h>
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

void StartupLogger::Introduction::sendTo(IMessageLogger& logger, const AnchorPtr& anchor) const {
    if (registration) {
        logger.registerContext(anchor, registration->level, registration->enabled);
    }
    if (announcement) {
        // The stored head has no anchor; the map key supplies it.
        RecordHead head = announcement->head;
        head.anchor = anchor;
        logger.announceContext(head, announcement->mask, announcement->pattern);
    }
}

void StartupLogger::replay(const std::shared_ptr<IMessageLogger>& logger) {
    std::unique_lock lock(m_Mutex);
    m_Target = logger;
    // Emptied under the same lock that sets m_Target, so an introduction is either in this copy or
    // goes straight to the target.
    const auto introductions = std::exchange(m_Introductions, {});
    const std::size_t saved = m_Records.size();
    const std::uint32_t lostBefore = m_Lost;
    lock.unlock();

    sendSummary(*logger, saved, lostBefore);
    for (const auto& [anchor, introduction] : introductions) {
        introduction.sendTo(*logger, anchor);
    }
    // Each batch is sent without the lock while other threads may fill the next one.
    for (auto records = takeRecords(); !records.empty(); records = takeRecords()) {
        for (const Record& record : records) {
            std::visit([&logger](const auto& kind) { kind.sendTo(*logger); }, record);
        }
    }

    lock.lock();
    const std::uint32_t lost = m_Lost;
    lock.unlock();
    // Reports the new total, not the difference: 2 lost before and 3 during the replay give
    // "saved:0 lost:5".
    if (lost != lostBefore) {
        sendSummary(*logger, 0, lost);
    }
}

// Finding none ends the replay.
std::deque<StartupLogger::Record> StartupLogger::takeRecords() {
    const std::lock_guard lock(m_Mutex);
    // Set under the same lock as the look at the queue; otherwise a record could be queued after
    // the last look and stay there.
    m_IsReplayed = m_Records.empty();
    return std::exchange(m_Records, {});
}

void StartupLogger::sendSummary(IMessageLogger& logger, std::size_t saved, std::uint32_t lost) {
    const std::string text = "Queue saved:" + std::to_string(saved) + " lost:" + std::to_string(lost) + " (startup)";
    ContextImplementation& context =
        Globals::get().findContext(prepareContextName(typeid(StartupLogger).name()), nullptr, flag::standardMask);
    context.ensureRegistered();
    const AnchorPtr anchor = context.anchor();
    // Has to precede logText(): DltLibraryLogger, for one, sends nothing for an anchor without a
    // registration.
    if (getOutputFlags() & flag::dlt) {
        logger.registerContext(anchor, level::debug, true);
    }
    logger.logText({anchor, level::debug, getTimestamp(), makeTender()}, text, {});
}

void StartupLogger::keep(const Record& record) {
    std::unique_lock lock(m_Mutex);
    if (m_IsReplayed) {
        // The copy keeps the target alive after unlocking.
        const auto target = m_Target;
        lock.unlock();
        std::visit([&target](const auto& kind) { kind.sendTo(*target); }, record);
    } else if (m_EverKept < m_Capacity) {
        // Never reduced when the queue is drained: with a capacity of 3, the fourth record is lost
        // even if the first three have been sent.
        ++m_EverKept;
        m_Records.push_back(record);
    } else {
        ++m_Lost;
    }
}

// The sweep runs only for an unknown anchor. The reference is valid only under the mutex, since
// replay() moves the map's content away.
StartupLogger::Introduction& StartupLogger::introductionOf(const AnchorPtr& anchor) {
    if (m_Introductions.count(anchor) == 0) {
        // Contexts get new anchors with each registry. Forget those that neither a context nor a record holds.
        for (auto entry = m_Introductions.begin(); entry != m_Introductions.end();) {
            entry = entry->first.use_count() == 1 ? m_Introductions.erase(entry) : std::next(entry);
        }
    }
    return m_Introductions[anchor];
}

void StartupLogger::registerContext(const AnchorPtr& anchor, int level, bool enabled) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        target->registerContext(anchor, level, enabled);
        return;
    }
    // Replaces an earlier registration, so only the last one is replayed.
    introductionOf(anchor).registration = {level, enabled};
}

bool StartupLogger::announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) {
    std::unique_lock lock(m_Mutex);
    if (const auto target = m_Target) {
        lock.unlock();
        return target->announceContext(head, mask, pattern);
    }
    // The head is stored without its anchor because a second owner would keep use_count() above 1,
    // and introductionOf() could never drop the entry.
    introductionOf(head.anchor).announcement = {
        {nullptr, head.level, head.timestamp, head.tender}, mask, std::string(pattern)};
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
    // Lower numbers are more severe: an info record is raised to a warning, an error stays an
    // error.
    errorHead.level = std::min<int>(head.level, level::warn);
    keep(Text{std::move(errorHead), std::move(error), {}});
}

void StartupLogger::logBinary(const RecordHead& head, std::uint32_t typeId, std::string_view data) {
    keep(Binary{head, typeId, std::string(data)});
}

}  // namespace qo::base::log
