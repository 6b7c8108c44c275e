#pragma once

#include "RecordingLogger.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

/// Takes the place of the log's output while it lives, and shows what was logged meanwhile. Thread-safe.
class LogRecorder {
public:
    /// Shows only the texts of the contexts whose names begin with the prefix.
    explicit LogRecorder(std::string contextPrefix = {}) : m_Prefix(std::move(contextPrefix)) {
        qo::base::log::setOutputFlags(qo::base::log::flag::dlt);
        qo::base::log::installLogger(m_Logger);
        m_Logger->clear();  // of what earlier tests have left
    }
    LogRecorder(const LogRecorder&) = delete;
    LogRecorder& operator=(const LogRecorder&) = delete;
    ~LogRecorder() { qo::base::log::removeLogger(); }

    /// "ERROR can't parse script '...'"
    std::vector<std::string> lines() const { return show(m_Logger->records(), true); }

    bool has(const std::string& line) const {
        const auto all = lines();
        return std::find(all.begin(), all.end(), line) != all.end();
    }

    /// The texts without their levels. Forgets them.
    std::vector<std::string> takeTexts() { return show(m_Logger->takeRecords(), false); }

    /// Waits until a text contains the part; fails the test if none does in time.
    void waitFor(const std::string& part) const { m_Logger->waitFor(part); }

    /// The structured records of one type, from all contexts.
    template <class Message>
    std::vector<Message> messages() const {
        return m_Logger->messages<Message>();
    }

private:
    using Logger = qo::base::log::RecordingLogger;

    std::vector<std::string> show(const std::vector<Logger::Record>& records, bool withLevels) const {
        std::vector<std::string> shown;
        for (const Logger::Record& record : records) {
            if (record.context.rfind(m_Prefix, 0) == 0) {
                shown.push_back(withLevels ? record.level + ' ' + record.text : record.text);
            }
        }
        return shown;
    }

    const std::string m_Prefix;
    const std::shared_ptr<Logger> m_Logger = std::make_shared<Logger>();
};
