/*
 * Installs a logger for as long as the recorder lives and keeps the text of each message under a
 * mutex, so threads may log while a test reads. Contexts, protobuf messages and binary data leave
 * no trace. takeTexts() hands over what has gathered and starts again from nothing.
 */
#pragma once

#include <qo/base/log/MessageLogger.h>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace qo::base {

/// Collects the texts of all log messages while it lives.
class LogRecorder {
public:
    LogRecorder() : m_Logger(std::make_shared<Logger>()) { log::installLogger(m_Logger); }
    ~LogRecorder() { log::removeLogger(); }

    std::vector<std::string> takeTexts() {
        const std::lock_guard lock(m_Logger->mutex);
        // The move leaves the vector empty, so a second call returns only newer texts. The lock is
        // held until the result is built.
        return std::move(m_Logger->texts);
    }

private:
    struct Logger final : log::IMessageLogger {
        void registerContext(const log::AnchorPtr&, int, bool) override {}
        bool announceContext(const log::RecordHead&, std::uint16_t, std::string_view) override { return true; }
        void logText(const log::RecordHead&, std::string_view text, std::string_view) override {
            const std::lock_guard lock(mutex);
            texts.emplace_back(text);
        }
        void logProtobuf(const log::RecordHead&, const google::protobuf::MessageLite&) override {}
        void logBinary(const log::RecordHead&, std::uint32_t, std::string_view) override {}

        std::mutex mutex;
        std::vector<std::string> texts;  // guarded by mutex
    };

    const std::shared_ptr<Logger> m_Logger;
};

}  // namespace qo::base
