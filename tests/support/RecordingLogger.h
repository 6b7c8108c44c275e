#pragma once

#include <qo/base/log/IMessageLogger.h>
#include <qo/base/log/Level.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>

#include <gmock/gmock.h>
#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace qo::base::log {

/// Keeps what reaches the message logger. Thread-safe. Tests of anything but the log itself use LogRecorder.
class RecordingLogger : public IMessageLogger {
public:
    struct Record {
        std::string level;  // "WARN"
        std::string context;
        std::string text;
        std::string summary;
        bool isRegistered;  // the DLT library drops the records of other contexts
    };

    std::vector<Record> records() const {
        const std::lock_guard lock(m_Mutex);
        return m_Records;
    }
    std::vector<Record> takeRecords() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Records, {});
    }
    /// "WARN qo::Owner: text [summary]"
    std::vector<std::string> takeTexts() {
        std::vector<std::string> lines;
        for (const Record& record : takeRecords()) {
            lines.push_back((record.isRegistered ? "" : "unregistered: ") + record.level + ' ' + record.context + ": " +
                            record.text + (record.summary.empty() ? "" : " [" + record.summary + ']'));
        }
        return lines;
    }
    /// Waits until a text that wasn't taken yet contains the part; fails the test if none does in time.
    void waitFor(const std::string& part) const {
        const auto hasPart = [&](const Record& record) { return record.text.find(part) != std::string::npos; };
        std::unique_lock lock(m_Mutex);
        EXPECT_TRUE(m_Added.wait_for(lock, std::chrono::seconds(30),
                                     [&] { return std::any_of(m_Records.begin(), m_Records.end(), hasPart); }))
            << "never logged: " << part;
    }
    /// The structured records of one type.
    template <class Message>
    std::vector<Message> messages() const {
        const std::lock_guard lock(m_Mutex);
        std::vector<Message> found;
        for (const auto& [type, bytes] : m_Messages) {
            if (type == Message().GetTypeName()) {
                found.emplace_back().ParseFromString(bytes);
            }
        }
        return found;
    }
    /// Forgets the texts and the structured records.
    void clear() {
        const std::lock_guard lock(m_Mutex);
        m_Records.clear();
        m_Messages.clear();
    }
    /// "qo::Owner d0f pattern"
    std::vector<std::string> takeAnnouncements() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Announcements, {});
    }
    std::map<std::uint32_t, std::string> takeBinaries() {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Binaries, {});
    }

    void registerContext(const AnchorPtr& anchor, int, bool) override {
        std::atomic_store(&anchor->loggerRegistration, std::shared_ptr<void>(std::make_shared<int>()));
    }
    bool announceContext(const RecordHead& head, std::uint16_t mask, std::string_view pattern) override {
        std::ostringstream line;
        line << head.anchor->name << ' ' << std::hex << mask << ' ' << pattern;
        const std::lock_guard lock(m_Mutex);
        m_Announcements.push_back(line.str());
        return true;
    }
    void logText(const RecordHead& head, std::string_view text, std::string_view summary) override {
        const bool isRegistered = std::atomic_load(&head.anchor->loggerRegistration) != nullptr;
        const std::lock_guard lock(m_Mutex);
        m_Records.push_back({std::string(levelName(head.level)), head.anchor->name, std::string(text),
                             std::string(summary), isRegistered});
        m_Added.notify_all();
    }
    void logProtobuf(const RecordHead&, const google::protobuf::MessageLite& message) override {
        const std::lock_guard lock(m_Mutex);
        m_Binaries[0] = message.GetTypeName();
        m_Messages.emplace_back(message.GetTypeName(), message.SerializeAsString());
    }
    void logBinary(const RecordHead&, std::uint32_t typeId, std::string_view data) override {
        const std::lock_guard lock(m_Mutex);
        m_Binaries[typeId] = std::string(data);
    }

private:
    mutable std::mutex m_Mutex;  // guards all below
    mutable std::condition_variable m_Added;
    std::vector<Record> m_Records;
    std::vector<std::pair<std::string, std::string>> m_Messages;  // type name and bytes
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
        removeLogger();
        setContextLogging({});
    }

    const std::shared_ptr<RecordingLogger> m_Logger = std::make_shared<RecordingLogger>();
};

}  // namespace qo::base::log
