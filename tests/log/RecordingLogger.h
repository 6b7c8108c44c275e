/*
 * Supplies a message logger that stores what it receives, and a fixture that resets the global
 * logging state before each test. Logging code writes through the interface from whatever thread
 * it runs on; the test collects with the take functions, which hand over what has come since the
 * last take and leave the store empty. The fixture makes a recording logger but does not install
 * it, so a test decides whether records wait first or go straight through.
 */
#pragma once

#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>

#include <gmock/gmock.h>
#include <google/protobuf/message_lite.h>

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace qo::base::log {

/// Keeps what reaches the message logger.
class RecordingLogger final : public IMessageLogger {
public:
    /// "WARN qo::Owner: text [summary]"
    std::vector<std::string> takeTexts() {
        const std::lock_guard lock(m_Mutex);
        // Reading and emptying happen under one lock, so a record that arrives meanwhile is either
        // in this result or in the next.
        return std::exchange(m_Texts, {});
    }
    /// "qo::Owner d0f pattern"
    std::vector<std::string> takeAnnouncements() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Announcements, {});
    }
    // Keyed by type id; a later message of the same type replaces the earlier one.
    std::map<std::uint32_t, std::string> takeBinaries() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Binaries, {});
    }

    void registerContext(const AnchorPtr& anchor, int, bool) override {
        // Any pointer that is not null marks the context as known, which logText() looks for; the
        // int itself has no meaning. The store is atomic because other threads may be loading the
        // same pointer.
        std::atomic_store(&anchor->loggerRegistration, std::shared_ptr<void>(std::make_shared<int>()));
    }
    bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) override {
        std::ostringstream line;
        // The mask is written in hex without a prefix, so 0xD0F reads d0f. Without a pattern the
        // line ends in a space, which expected texts must include.
        line << head.anchor->name << ' ' << std::hex << mask << ' ' << pattern;
        const std::lock_guard lock(m_Mutex);
        m_Announcements.push_back(line.str());
        return true;
    }
    void logText(const RecordHead& head, std::string_view text, std::string_view summary) override {
        std::string line = std::string(levelName(head.level)) + ' ' + head.anchor->name + ": " + std::string(text);
        if (!summary.empty()) {
            line += " [" + std::string(summary) + ']';
        }
        /// As the DLT library does, which knows no other contexts.
        const bool isKnown = std::atomic_load(&head.anchor->loggerRegistration) != nullptr;
        const std::lock_guard lock(m_Mutex);
        // The lock is gone once this function returns, so a derived logger may log again after
        // calling it without blocking on itself.
        m_Texts.push_back(isKnown ? line : "unregistered: " + line);
    }
    void logProtobuf(const RecordHead&, const google::protobuf::MessageLite& message) override {
        const std::lock_guard lock(m_Mutex);
        // Entry 0 holds the type name in place of the content, which lets a test tell a message
        // that came as an object from one that came as bytes.
        m_Binaries[0] = message.GetTypeName();
    }
    void logBinary(const RecordHead&, std::uint32_t typeId, std::string_view data) override {
        const std::lock_guard lock(m_Mutex);
        m_Binaries[typeId] = std::string(data);
    }

private:
    std::mutex m_Mutex;  // guards all below
    std::vector<std::string> m_Texts;
    std::vector<std::string> m_Announcements;
    std::map<std::uint32_t, std::string> m_Binaries;
};

/// Each test finds logging as a process that has just started finds it, but without the copies on standard output.
class LogTest : public testing::Test {
protected:
    LogTest() {
        setOutputFlags(flag::dlt);
        setIdentity({"----", "----"});
        setLogContainerMaxSize(1024);
        installLogger(std::make_shared<RecordingLogger>());  // takes what earlier tests have left
        // Has to follow the installation above, which empties the queue. With the temporary logger
        // still in place, records would go to it instead of waiting for the test's own.
        removeLogger();
        // An empty pointer drops the registry together with its definitions and known names.
        setContextLogging({});
    }

    // Tests also look at its use count to see whether logging has let go of the logger.
    const std::shared_ptr<RecordingLogger> m_Logger = std::make_shared<RecordingLogger>();
};

}  // namespace qo::base::log
