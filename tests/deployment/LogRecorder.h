/*
 * Replaces the installed logger with one that keeps the deployer's text lines and deployment
 * records in memory. The logger's callbacks filter and store what arrives, and the accessors hand
 * out copies taken under the same mutex, so a test can go on reading while other threads log.
 */
#pragma once

#include <qo/base/log/Level.h>
#include <qo/base/log/MessageLogger.h>
#include <qo/base/log/Settings.h>

#include <DeployLog.pb.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// Keeps what the deployer logs, in place of a log, for as long as it lives.
class LogRecorder {
public:
    LogRecorder() {
        qo::base::log::setOutputFlags(qo::base::log::flag::dlt);
        qo::base::log::installLogger(m_Records);
    }
    ~LogRecorder() { qo::base::log::removeLogger(); }

    /// "ERROR can't parse script '...'"
    std::vector<std::string> lines() const {
        const std::lock_guard lock(m_Records->mutex);
        return m_Records->lines;
    }
    // The whole line must match, level included. The search runs on the copy from lines(), after
    // the mutex is released.
    bool has(const std::string& line) const {
        const auto all = lines();
        return std::find(all.begin(), all.end(), line) != all.end();
    }

    std::vector<NDeployLog::DeployLog> deployLogs() const {
        const std::lock_guard lock(m_Records->mutex);
        return m_Records->deployLogs;
    }

private:
    struct Records final : qo::base::log::IMessageLogger {
        void registerContext(const qo::base::log::AnchorPtr&, int, bool) override {}
        bool announceContext(const qo::base::log::RecordHead&, std::uint16_t, std::string_view) override {
            return true;
        }
        void logText(const qo::base::log::RecordHead& head, std::string_view text, std::string_view) override {
            // True only if the name begins with the prefix, because rfind may not look beyond
            // position 0.
            if (head.anchor->name.rfind("qo::app::deploy::", 0) == 0) {
                const std::lock_guard lock(mutex);
                lines.push_back(std::string(qo::base::log::levelName(head.level)) + " " + std::string(text));
            }
        }
        void logProtobuf(const qo::base::log::RecordHead&, const google::protobuf::MessageLite& message) override {
            if (message.GetTypeName() == "NDeployLog.DeployLog") {
                const std::lock_guard lock(mutex);
                // MessageLite has no typed access to the fields, so the message is copied by way
                // of its serialized bytes.
                deployLogs.emplace_back().ParseFromString(message.SerializeAsString());
            }
        }
        void logBinary(const qo::base::log::RecordHead&, std::uint32_t, std::string_view) override {}

        std::mutex mutex;  // guards the others
        std::vector<std::string> lines;
        std::vector<NDeployLog::DeployLog> deployLogs;
    };

    // Initialised before the constructor's body installs it. The pointer is const but the records
    // are not, so const accessors can lock the mutex.
    const std::shared_ptr<Records> m_Records = std::make_shared<Records>();
};
